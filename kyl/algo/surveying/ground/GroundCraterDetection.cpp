// A vertex is the bottom of a crater when the triangles that rise steeply from it fill a third of the circle around it,
// as seen from above. Removing one may lay the next one bare, so the search is repeated.
#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>
#include <unordered_set>

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/Trigo.h"

namespace kyl::Data::Surface {
namespace {

using Multithread::Indices;
namespace TBBHelper = Multithread::TBBHelper;

constexpr int MaxPasses = 100;                // ends passes that go in circles
constexpr double LeastSteepDegrees = 120.0;   // of steep triangles around the bottom: a third of a turn
constexpr double MaxTriangleDegrees = 56.0;   // so that it takes three triangles
constexpr double RemovalCosine = 0.99999999;  // as good as 1: the hole may be closed in any shape

struct CraterScale {
    double Length;     // twice the mean edge: what is shorter tells nothing
    double Steepness;  // the sine of the least slope of a crater's wall
};

struct Crater {
    float Radius = 0.0f;
    bool IsAtBorder = false;
};

std::optional<double> MeanInteriorEdge(const GPolyhedron& mesh) {
    struct Sum {
        double Length = 0.0, Count = 0.0;
    };
    const Sum all = TBBHelper::ParallelDeterministicReduce(
        Indices(mesh.Triangles), Sum(),
        [&](const auto& range, Sum sum) {
            for (const std::size_t i : range) {
                const Triangle& t = *mesh.Triangles[i];
                for (int k = 0; k < 3; ++k)
                    if (t.Neighbor[k] && t.TableIndex <= t.Neighbor[k]->TableIndex)
                        sum.Length += (t.Corner((k + 1) % 3) - t.Corner(k)).Length(), ++sum.Count;
            }
            return sum;
        },
        [](Sum a, Sum b) {
            return Sum{a.Length + b.Length, a.Count + b.Count};
        });
    return all.Count > 0.0 ? std::optional(all.Length / all.Count) : std::nullopt;
}

// The two edges of a triangle that leave a vertex.
struct Wedge {
    GVector3 A, B;

    Wedge(const Triangle& t, int corner)
        : A(t.Corner((corner + 1) % 3) - t.Corner(corner)), B(t.Corner((corner + 2) % 3) - t.Corner(corner)) {}
    bool Rises() const { return A.z > 0.0 && B.z > 0.0; }
    bool DescendsBriefly(double length) const {
        return (A.z <= 0.0 && A.Length() < length) || (B.z <= 0.0 && B.Length() < length);
    }
    bool IsSteep(const CraterScale& scale) const {
        return (A.z + B.z) / 2.0 >= scale.Length * scale.Steepness &&
               (A.Normalized().z + B.Normalized().z) / 2.0 >= scale.Steepness;
    }
    double MeanLength() const { return (A.Length() + B.Length()) / 2.0; }
    double SquaredReach() const { return std::max(A.x * A.x + A.y * A.y, B.x * B.x + B.y * B.y); }
    double DegreesFromAbove() const {
        const double cosine = Dot(GVector3(A.x, A.y, 0.0).Normalized(), GVector3(B.x, B.y, 0.0).Normalized());
        return Math::Trigo::FastACos(cosine) * (180.0 / std::numbers::pi);
    }
};

std::optional<Crater> CraterVertexTest(const MeshVertex& v, const CraterScale& scale) {
    bool isAtBorder = false, hasDescendingSide = false;
    double squaredRadius = 0.0, degrees = 0.0, lengths = 0.0;
    int steepCount = 0;
    Primitive::WalkFan(v.TriUsing, &v, [&](const Triangle& t, int corner) {
        const Wedge wedge(t, corner);
        isAtBorder |= !t.Neighbor[0] || !t.Neighbor[1] || !t.Neighbor[2];
        squaredRadius = std::max(squaredRadius, wedge.SquaredReach());
        if (!wedge.Rises()) {
            hasDescendingSide |= !wedge.DescendsBriefly(scale.Length);
        } else if (wedge.IsSteep(scale)) {
            ++steepCount;
            lengths += wedge.MeanLength();
            degrees += std::min(wedge.DegreesFromAbove(), MaxTriangleDegrees);
        }
    });
    if (degrees >= LeastSteepDegrees && hasDescendingSide) {  // long ways down tell a slope from a pit
        Primitive::WalkFan(v.TriUsing, &v, [&](const Triangle& t, int corner) {
            const Wedge wedge(t, corner);
            if (wedge.Rises() || wedge.DescendsBriefly(scale.Length) || wedge.MeanLength() < scale.Length) return;
            degrees += wedge.DegreesFromAbove() * std::min(wedge.A.z, wedge.B.z) / (lengths / steepCount);
        });
    }
    if (!(degrees >= LeastSteepDegrees)) return std::nullopt;
    return Crater{float(std::sqrt(squaredRadius)), isAtBorder};
}

bool RemoveBottom(MeshVertex& v) {
    using Option = GPolyhedron::VertexRemovalOption;
    GVector3 up = GVector3::ZDir;
    return v.TriUsing &&
           GPolyhedron::RemoveVertex_Private(
               v, nullptr, *v.TriUsing, Option::FlipAfterwards | Option::AlsoOnBorders | Option::AvoidFlatTriangles,
               GPolyhedron::VertexRemovalCriterion::MeanShape, &up,
               RemovalCosine) == GPolyhedron::VertexRemovalResult::Removed;
}

}  // namespace

short GPolyhedron::GroundCraterDetection(std::vector<Primitive::VertexBase>& craters, double angle) {
    const std::optional<double> meanEdge = MeanInteriorEdge(*this);
    if (!meanEdge) return CraterResult::None;
    // A pit that a cone has cut is just as steep as that: the limit lies a sixth of the way on towards level.
    const CraterScale scale{2.0 * *meanEdge, std::cos(angle + (1.57 - angle) * 0.16666)};
    UpdateTriUsing(CountTriangles);

    short result = CraterResult::None;
    std::optional<MeshEdit> edit;
    std::unordered_set<const MeshVertex*> stuck;
    for (int pass = 0; pass < MaxPasses; ++pass) {
        std::vector<std::optional<Crater>> verdicts(Vertices.size());
        TBBHelper::ParallelForEach(Indices(verdicts), [&](std::size_t i) {
            const MeshVertex& v = *Vertices[i];
            if (v.HolderCount > 2 && !stuck.contains(&v)) verdicts[i] = CraterVertexTest(v, scale);
        });
        std::vector<std::pair<MeshVertex*, Crater>> found;
        for (std::size_t i = 0; i < verdicts.size(); ++i)
            if (verdicts[i]) found.emplace_back(Vertices[i], *verdicts[i]);
        if (found.empty()) break;

        if (!edit) edit.emplace(*this);
        for (const auto& [v, crater] : found) {
            craters.emplace_back(*v).Colour.SetValueFloat(crater.Radius);
            const bool isRemoved = RemoveBottom(*v);
            if (!isRemoved) stuck.insert(v);
            result = std::max<short>(result,
                                     isRemoved && !crater.IsAtBorder ? CraterResult::Removed : CraterResult::AtBorder);
        }
        UpdateTriUsing(DeleteUnused | CountTriangles);
    }
    return result;
}

}  // namespace kyl::Data::Surface
