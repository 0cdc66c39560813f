// Where a scan lies farther off than a wall is thick, the points of one side are nearest to the other, and each vertex
// by itself would go to the wrong one. A motion that depends on the place alone takes both sides along: what the points
// of one ask for too much, those of the other ask for too little. So the mesh is bent by polynomials of the place. They
// are fitted to the distances from the planes of the nearest triangles, again and again, as in a point-to-plane ICP,
// and their degree rises step by step.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <Eigen/Dense>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "kyl/algo/deformation/refine/RefineRounds_internal.h"
#include "kyl/algo/deformation/remesh/RemeshOperators.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/TriangleFeet_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/RestoreMesh_internal.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/ScatterBits_internal.h"

namespace kyl::Algo::Deformation::Refinement {
namespace {

constexpr int HighestDegree = 5;
constexpr int FitsForEachDegree = 3;
constexpr std::size_t EnoughPlaces = 2000;

struct Foot {  // of a point, on its nearest triangle
    GPointDouble Place;
    GVector3 Normal;
    GVector3 Way;  // to the point
};

// Such a share of the points is nearer.
double DistanceOf(double share, const std::vector<Foot>& feet) {
    std::vector<double> distances;
    for (const Foot& foot : feet) distances.push_back(foot.Way.Length());
    if (distances.empty()) return 0.0;
    const auto last = distances.begin() + std::ptrdiff_t(share * double(distances.size() - 1));
    std::ranges::nth_element(distances, last);
    return *last;
}
double TypicalDistance(const std::vector<Foot>& feet) { return DistanceOf(0.5, feet); }

// Products of Chebyshev polynomials in a cube around the mesh.
class Bend {
public:
    Bend(const GBBox& box, int degree)
        : m_Center(box.GetCenter()), m_HalfSide(0.5 * box.GetMaxDimension()), m_Degree(degree) {}

    void Fit(const std::vector<Foot>& feet) {
        constexpr double Stiffness = 1e-3;  // against motions of which the points tell nothing
        constexpr double Most = 3.0;        // typical distances: a stray point asks for no more
        const double most = Most * TypicalDistance(feet);
        const Eigen::Index terms = TermsAt(m_Center).size(), count = Eigen::Index(feet.size());
        Eigen::MatrixXd rows(count, 3 * terms);
        Eigen::VectorXd heights(count);
        for (Eigen::Index i = 0; i < count; ++i) {
            const Foot& foot = feet[std::size_t(i)];
            const Eigen::VectorXd at = TermsAt(foot.Place);
            rows.row(i) << foot.Normal.x * at.transpose(), foot.Normal.y * at.transpose(),
                foot.Normal.z * at.transpose();
            heights[i] = std::clamp(Dot(foot.Way, foot.Normal), -most, most);
        }
        Eigen::MatrixXd squares = rows.transpose() * rows;
        squares.diagonal().array() += Stiffness * double(count);
        m_Factors = squares.ldlt().solve(rows.transpose() * heights).reshaped(terms, 3);
    }

    GVector3 MotionAt(const GPointDouble& p) const {
        const Eigen::Vector3d motion = m_Factors.transpose() * TermsAt(p);
        return {motion.x(), motion.y(), motion.z()};
    }
    double GetMeanMotion(const std::vector<Foot>& feet) const {
        double sum = 0.0;
        for (const Foot& foot : feet) sum += MotionAt(foot.Place).Length();
        return feet.empty() ? 0.0 : sum / double(feet.size());
    }

private:
    Eigen::VectorXd TermsAt(const GPointDouble& p) const {
        const GVector3 place = (p - m_Center) / m_HalfSide;
        std::array<std::array<double, HighestDegree + 1>, 3> along;
        for (const std::size_t axis : {0, 1, 2}) {
            const double x = std::clamp(place[axis], -1.0, 1.0);
            along[axis] = {1.0, x};
            for (std::size_t i = 2; i <= HighestDegree; ++i)
                along[axis][i] = 2.0 * x * along[axis][i - 1] - along[axis][i - 2];
        }
        Eigen::VectorXd terms((m_Degree + 1) * (m_Degree + 2) * (m_Degree + 3) / 6);
        Eigen::Index count = 0;
        for (int i = 0; i <= m_Degree; ++i)
            for (int j = 0; i + j <= m_Degree; ++j)
                for (int k = 0; i + j + k <= m_Degree; ++k) terms[count++] = along[0][i] * along[1][j] * along[2][k];
        return terms;
    }

    GPointDouble m_Center;
    double m_HalfSide;
    int m_Degree;
    Eigen::MatrixXd m_Factors;
};

// Three short edges at some vertices. They move along, and tell how the space around the mesh is distorted.
class Frames {
public:
    explicit Frames(GPolyhedron& mesh) {
        constexpr std::size_t Enough = 500;
        GPointDouble lower, upper;
        mesh.GetBoundingBox(lower, upper, /*force=*/1);
        const GBBox box(lower, upper);
        m_Length = 1e-3 * box.GetMaxDimension();
        for (std::size_t i = 0; i < mesh.Vertices.size(); i += 1 + mesh.Vertices.size() / Enough) {
            const GPointDouble corner = mesh.Vertices[i]->Position;
            m_Places.push_back(corner);
            for (const int axis : {0, 1, 2}) {  // inwards: a bend ends at the box
                m_Places.push_back(corner);
                m_Places.back()[axis] += corner[axis] < box.GetCenter()[axis] ? m_Length : -m_Length;
            }
        }
    }

    void Move(const Bend& bend) {
        for (GPointDouble& p : m_Places) p += bend.MotionAt(p);
    }

    // Points of one side alone would squash a thin wall, and those of another part pull the mesh out of shape.
    bool AreMostlyInShape() const {
        constexpr double MostStretched = 2.0, Most = 0.75;  // at corners, few points tell how a thin wall turns
        std::size_t count = 0;
        for (std::size_t i = 0; i < m_Places.size(); i += 4) {
            Eigen::Matrix3d edges;
            for (const int axis : {0, 1, 2}) {
                const GVector3 edge = (m_Places[i + 1 + std::size_t(axis)] - m_Places[i]) / m_Length;
                edges.col(axis) << edge.x, edge.y, edge.z;
            }
            const Eigen::Vector3d stretches = edges.jacobiSvd().singularValues();  // the largest first
            count += stretches[0] <= MostStretched && stretches[2] >= 1.0 / MostStretched;
        }
        return 4.0 * double(count) >= Most * double(m_Places.size());
    }

private:
    double m_Length;
    std::vector<GPointDouble> m_Places;  // of each vertex, and of the three other ends
};

std::vector<Foot> FindFeet(const std::vector<GPointDouble>& points, const GPolyhedron& mesh, double distance) {
    Data::Primitive::TriangleSearchOctree octree(mesh, nullptr);
    std::vector<Foot> feet;
    for (const GPointDouble& p : points) {
        const Triangle* const t = Data::Primitive::NearestTriangleTo(octree, p, distance).Found;
        if (!t) continue;
        GPointDouble foot;
        t->ProjPtTri(p, nullptr, foot, nullptr);
        feet.push_back({foot, t->GetNormal(1), p - foot});
    }
    return feet;
}

// Of what the scan doesn't show, it can't tell how it is bent.
bool IsCovered(const GPolyhedron& mesh, const GCloud& cloud, const std::vector<Foot>& feet, double spacing) {
    constexpr double NearlyAll = 0.95, Sidewards = 2.0;  // a point may lie so much farther off than the surface does
    const double reach = spacing + Sidewards * DistanceOf(NearlyAll, feet);
    double area = 0.0, areaCovered = 0.0;
    for (std::size_t i = 0; i < mesh.Triangles.size(); i += 1 + mesh.Triangles.size() / EnoughPlaces) {
        const Triangle& t = *mesh.Triangles[i];
        area += t.GetArea();
        if (cloud.IsPointCloseTo(reach, (t.Corner(0) + t.Corner(1) + t.Corner(2)) / 3.0)) areaCovered += t.GetArea();
    }
    return areaCovered >= NearlyAll * area;
}

// Gives the feet of the points afterwards; none if the mesh has lost its shape. Fits that would move it by a negligible
// distance are left out.
std::vector<Foot> BendStepByStep(GPolyhedron& mesh, const std::vector<GPointDouble>& points, double distance,
                                 double negligible, Thermometer* progress) {
    const Data::Surface::MeshEdit edit(mesh);
    General::ThermProgress steps(progress, HighestDegree * FitsForEachDegree);
    Frames frames(mesh);
    const auto bend = [&] {
        std::vector<Foot> feet;  // as long as nothing moves
        for (int degree = 1; degree <= HighestDegree; ++degree) {
            for (int i = 0; i < FitsForEachDegree; ++i) {
                if (feet.empty()) feet = FindFeet(points, mesh, distance);
                GPointDouble lower, upper;
                mesh.GetBoundingBox(lower, upper, /*force=*/1);
                Bend field(GBBox(lower, upper), degree);
                field.Fit(feet);
                if (field.GetMeanMotion(feet) < negligible) break;
                ForEach(mesh.Vertices, [&](MeshVertex& v) { v.Position += field.MotionAt(v.Position); });
                frames.Move(field);
                feet.clear();
                steps.Progress(1.0, ProgressMode::Increment);
            }
            steps.Progress(degree * FitsForEachDegree, ProgressMode::Position);
        }
    };
    MoveWithoutCrossings(mesh, bend, progress);
    return frames.AreMostlyInShape() ? FindFeet(points, mesh, distance) : std::vector<Foot>();
}

void SplitLongEdges(Mesh& mesh, double longest) {
    constexpr int MostHalvings = 10;
    for (int i = 0; i < MostHalvings; ++i) {
        const std::uint32_t before = mesh.GetTriangleCount();
        RemeshInternal::RemeshSplitEdge::InOut inOut{mesh};
        RemeshInternal::RemeshSplitEdge::Compute({.SquaredEdgeLength = longest * longest}, inOut);
        if (mesh.GetTriangleCount() == before) break;
    }
    mesh.SelectAllVertices();
}

}  // namespace

// One out of each stretch of the cloud, at any place in it: scanners measure row by row, and equal steps would meet a
// single line across the rows.
std::vector<GPointDouble> SomePointsOf(const GCloud& cloud) {
    std::vector<GPointDouble> points;
    const std::size_t total = cloud.GetNumber(), count = std::min(total, EnoughPlaces);
    for (std::size_t i = 0; i < count; ++i) {
        const std::size_t begin = i * total / count, end = (i + 1) * total / count;
        const GPointDouble p = cloud.GetPoint(begin + ScatterBits(i) % (end - begin));
        if (p.IsValid()) points.push_back(p);
    }
    return points;
}

bool BendTowards(GPolyhedron& mesh, const GCloud& cloud, const Settings& settings, const BendRules& rules,
                 Thermometer* progress) {
    constexpr double NearlyAll = 0.95, Most = 0.8, MostLeft = 0.5;
    const std::vector<GPointDouble> points = SomePointsOf(cloud);
    const std::vector<Foot> feet = FindFeet(points, mesh, rules.Distance);
    const double enough = std::max(1.0, NearlyAll * double(points.size()));
    if (double(feet.size()) < enough) return false;
    if (TypicalDistance(feet) <= settings.DeviationError || !IsCovered(mesh, cloud, feet, rules.Spacing)) return false;

    constexpr double Unsplit[] = {2.0}, Split[] = {0.2, 0.1, 0.05};  // the longest edges, over the size
    double least = DistanceOf(Most, feet);
    std::optional<Mesh> best;
    std::uint32_t count = 0;
    for (const double longest : rules.SplitsEdges ? std::span<const double>(Split) : Unsplit) {
        const double length = longest * mesh.GetMaxDimension();
        if (length < 2.0 * settings.MinimalTriangleSize) break;
        Mesh bent{GPolyhedron(mesh, /*withOptimStruct=*/false)};
        SplitLongEdges(bent, length);
        if (rules.SplitsEdges && double(bent.GetTriangleCount()) > settings.MaxTriangles) break;
        if (std::exchange(count, bent.GetTriangleCount()) == bent.GetTriangleCount()) continue;
        const std::vector<Foot> bentFeet =
            BendStepByStep(bent.Convert(), points, rules.Distance, 0.1 * settings.DeviationError, progress);
        if (double(bentFeet.size()) < enough) continue;
        const double after = DistanceOf(Most, bentFeet);
        if (after <= MostLeft * least) {
            least = after;
            best = std::move(bent);
        }
        if (after <= settings.DeviationError) break;
    }
    if (best) Data::Surface::Details::RestoreMesh(mesh, std::move(best->Convert()));
    return best.has_value();
}

}  // namespace kyl::Algo::Deformation::Refinement
