// Above the former surface, what is carried goes on by its slope: that of the plane in space which fits best what lies
// around the foot. Where the surface bends there, that also tells how values change along its normal.
#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <numeric>
#include <optional>
#include <utility>
#include <vector>

#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/primitive/TriangleFeet_internal.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/attribute/VertexColors_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/query/ClosestTriangleWalk_internal.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"

namespace kyl::Data::Surface {

using Math::Algebra::Point2D;
using Multithread::TBBHelper::MakeBlockedRange;
using Multithread::TBBHelper::ParallelForEach;

namespace {

GPointDouble PlaceAt(const Triangle& t, const std::array<double, 3>& weights) {
    return t.Corner(0) + weights[1] * (t.Corner(1) - t.Corner(0)) + weights[2] * (t.Corner(2) - t.Corner(0));
}

bool IsAbove(const Triangle& t, const GPointDouble& p) {
    constexpr double Slightly = 0.1;  // in edges
    return t.GetNormal(0).SquareLength() > 0.0 &&
           (p - PlaceAt(t, WeightsAt(t, p))).Length() > Slightly * t.LongestEdge();
}

// By how much anything changes between a place above a triangle and its foot there: the sum of what some corners around
// have, times their shares, which add up to 0.
class Slope {
public:
    struct Part {
        const Triangle* Of;
        int Corner;
        double Share;
    };
    std::array<Part, SlopeSize> Parts;

    // The place is above the triangle. Only the same piece of the texture counts.
    Slope(Triangle& below, const GPointDouble& p) {
        constexpr std::array Reaches{1.5, 3.0};  // in heights: less would magnify noise, more may lie round a corner
        constexpr double LeastSpread = 0.05;     // in heights: what is flatter tells nothing along its normal
        const GPointDouble foot = PlaceAt(below, WeightsAt(below, p));
        const double height = (p - foot).Length();
        const GVector3 along = (below.Corner(1) - below.Corner(0)).Normalized();
        const GVector3 across = Cross(std::as_const(below).GetNormal(1), along);
        GVector3 mean;
        for (std::size_t i = 0; i < SlopeSize; ++i) {
            const double angle = 2.0 * std::numbers::pi * double(i) / SlopeSize;
            const double reach = height * Reaches[i % Reaches.size()];
            const GPointDouble aside = foot + reach * (std::cos(angle) * along + std::sin(angle) * across);
            double square = 0.0;
            const Triangle* const found = ClosestTriangleWalkInRegion(aside, &below, 0.0, IsSeam, square);
            const Triangle& t = found ? *found : below;
            const auto weights = WeightsAt(t, aside);
            const int corner = int(std::ranges::max_element(weights) - weights.begin());
            Parts[i] = {&t, corner, 0.0};
            m_Places[i] = (t.Corner(corner) - foot) / height;
            mean += m_Places[i] / double(SlopeSize);
        }
        constexpr double Least = SlopeSize * LeastSpread * LeastSpread;
        Matrix3x3 spread(Least, 0.0, 0.0, 0.0, Least, 0.0, 0.0, 0.0, Least);
        for (GVector3& place : m_Places) {
            place -= mean;
            for (int row = 0; row < 3; ++row)
                for (int column = 0; column < 3; ++column) spread.m[row][column] += place[row] * place[column];
        }
        m_Fit = spread.Inverse();
        const GVector3 way = m_Fit * ((p - foot) / height);
        for (std::size_t i = 0; i < SlopeSize; ++i) Parts[i].Share = Dot(m_Places[i], way);
    }

    // How evenly colours or values change around: 1 if they follow their slope, and 0 if they are a pattern or scatter.
    double EvennessOf(const VertexColors& colors) const {
        constexpr double LeastEven = 0.8;  // of the variance, that the slope explains
        double variance = 0.0, left = 0.0;
        for (std::size_t k = 0; k < VertexColors::Parts().size(); ++k) {
            std::array<double, SlopeSize> values;
            std::ranges::transform(Parts, values.begin(), [&](const Part& part) {
                return colors.Of(part.Of->Vertex[part.Corner]->Colour)[k];
            });
            const double mean = std::accumulate(values.begin(), values.end(), 0.0) / SlopeSize;
            GVector3 sum;
            for (std::size_t i = 0; i < SlopeSize; ++i) sum += (values[i] - mean) * m_Places[i];
            const GVector3 slope = m_Fit * sum;
            for (std::size_t i = 0; i < SlopeSize; ++i) {
                const double difference = values[i] - mean, rest = difference - Dot(slope, m_Places[i]);
                variance += difference * difference;
                left += rest * rest;
            }
        }
        return variance > 0.0 ? std::max(1.0 - left / variance / (1.0 - LeastEven), 0.0) : 1.0;
    }

private:
    std::array<GVector3, SlopeSize> m_Places;  // from their mean, in heights
    Matrix3x3 m_Fit;
};

// For the vertices of a mesh, what lies under them and the slope there; none for those on the former surface.
struct Raised {
    Triangle* Below;
    Slope Change;
};
using RaisedVertices = std::vector<std::optional<Raised>>;

RaisedVertices FindRaised(const GPolyhedron& former, const GPolyhedron& mesh) {
    Primitive::TriangleSearchOctree search(former, nullptr);
    RaisedVertices raised(mesh.Vertices.size());
    ParallelForEach(MakeBlockedRange(mesh.Vertices), [&](const MeshVertex* v) {
        const MeshVertex* const same =
            v->TableIndex < former.Vertices.size() ? former.Vertices[v->TableIndex] : nullptr;
        if (same && (same->Position - v->Position).SquareLength() == 0.0) return;  // as most are
        const auto [below, where, square] = NearestTriangleTo(search, v->Position, NoLimit);
        if (below && IsAbove(*below, v->Position)) raised[v->TableIndex] = {below, Slope(*below, v->Position)};
    });
    return raised;
}

// Whether a corner shows what lies under its vertex, and not another piece of the texture.
bool ShowsBelow(const Triangle& below, const GPointDouble& corner, const Point2D& shown) {
    constexpr double Nearly = 0.1;  // of an edge in the image
    const auto* const given = TextureCoordinatesOf(below);
    const auto place = TextureAt(below, corner);
    return place && (*place - shown).Length() <= Nearly * (given->GetCoords(1) - given->GetCoords(0)).Length();
}

// The triangle has the texture that lies under its centre.
void RaiseTexture(const RaisedVertices& raised, Triangle& t) {
    auto* const coordinates = TextureCoordinatesOf(t);
    for (unsigned short k = 0; coordinates && k < 3; ++k) {
        const auto& vertex = raised[t.Vertex[k]->TableIndex];
        if (!vertex) continue;
        Point2D place = coordinates->GetCoords(k);
        const auto add = [&place](const Slope& change) {
            for (const auto& [of, corner, share] : change.Parts)
                place = place + TextureCoordinatesOf(*of)->GetCoords(static_cast<unsigned short>(corner)) * share;
        };
        if (ShowsBelow(*vertex->Below, t.Corner(k), place)) {
            add(vertex->Change);
        } else {
            const GPointDouble centre = t.Corner(0) + ((t.Corner(1) - t.Corner(0)) + (t.Corner(2) - t.Corner(0))) / 3.0;
            double square = 0.0;
            Triangle* below = ClosestTriangleWalkInRegion(centre, vertex->Below, 0.0, nullptr, square);
            if (below) below = ClosestTriangleWalkInRegion(t.Corner(k), below, 0.0, IsSeam, square);
            if (below && TextureCoordinatesOf(*below) && IsAbove(*below, t.Corner(k))) add(Slope(*below, t.Corner(k)));
        }
        coordinates->SetCoords(k, place);
    }
}

}  // namespace

void CarryUpwards(const GPolyhedron& former, GPolyhedron& mesh) {
    if (former.Triangles.empty()) return;
    const RaisedVertices raised = FindRaised(former, mesh);
    const VertexColors colors(former);
    ParallelForEach(MakeBlockedRange(mesh.Triangles), [&](Triangle* t) { RaiseTexture(raised, *t); });
    ParallelForEach(MakeBlockedRange(mesh.Vertices), [&](MeshVertex* v) {
        if (!raised[v->TableIndex]) return;
        const double evenness = colors.IsEmpty() ? 1.0 : raised[v->TableIndex]->Change.EvennessOf(colors);
        std::array<const MeshVertex*, SlopeSize> of;
        std::array<double, SlopeSize> shares;
        for (std::size_t i = 0; i < SlopeSize; ++i) {
            const auto& [t, corner, share] = raised[v->TableIndex]->Change.Parts[i];
            of[i] = t->Vertex[corner];
            shares[i] = evenness * share;
        }
        CarryAlongSlope(*v, mesh, of, shares);
    });
}

}  // namespace kyl::Data::Surface
