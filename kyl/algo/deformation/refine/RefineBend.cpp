// Where a scan lies farther off than a wall is thick, the points of one side are nearest to the other, and each vertex
// by itself would go to the wrong one. So the mesh first moves as it is, by an ICP, and is then bent by polynomials of
// the place, which take both sides along. These are fitted to the distances from the planes of the nearest triangles,
// again and again, and their degree rises step by step. Strains cost something: else the points of one side would
// squash a thin wall, for they don't tell where the other one is.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <Eigen/Dense>
#include <limits>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "kyl/algo/deformation/refine/RefineRounds_internal.h"
#include "kyl/algo/deformation/remesh/RemeshOperators.h"
#include "kyl/algo/registration/MotionOntoPlanes_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/TriangleFeet_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/RestoreMesh_internal.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/math/solver/LeastSpread_internal.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/ScatterBits_internal.h"

namespace kyl::Algo::Deformation::Refinement {

using Data::Primitive::TriangleSearchOctree;
using Feet = std::vector<PointFoot>;
using Side = std::optional<GVector3>;

namespace {

constexpr int HighestDegree = 5;
constexpr int FitsForEachDegree = 3;
constexpr std::size_t EnoughPlaces = 2000;
constexpr double NearlyAll = 0.95;
constexpr double MostLeft = 0.5;  // of what is wrong, or the mesh stays

GBBox BoxOf(const GPolyhedron& mesh) {
    GPointDouble lower, upper;
    mesh.GetBoundingBox(lower, upper, /*force=*/1);
    return {lower, upper};
}

// Such a share of the points is nearer.
double DistanceOf(double share, const Feet& feet) {
    std::vector<double> distances;
    for (const PointFoot& foot : feet) distances.push_back(foot.Way.Length());
    if (distances.empty()) return 0.0;
    const auto last = distances.begin() + std::ptrdiff_t(share * double(distances.size() - 1));
    std::ranges::nth_element(distances, last);
    return *last;
}
// Not that of half of them: one flap that is still bent wrongly would then count for strays.
double DistanceOfMost(const Feet& feet) { return DistanceOf(0.8, feet); }

double MeanDistance(const Feet& feet) {
    double sum = 0.0;
    for (const PointFoot& foot : feet) sum += foot.Way.Length();
    return feet.empty() ? 0.0 : sum / double(feet.size());
}

// Over the triangles that face a side, if one is given.
TriangleSearchOctree SearchOn(const GPolyhedron& mesh, const Side& side) {
    if (!side) return {mesh, nullptr};
    constexpr double LeastCosine = 0.1;
    std::vector<Triangle*> facing;
    for (Triangle* const t : mesh.Triangles)
        if (Dot(t->GetNormal(1), *side) > LeastCosine) facing.push_back(t);
    return {facing, BoxOf(mesh), nullptr};
}

bool IsAtFreeEdge(const Triangle& t, int where) {
    using Location = Triangle::Location;
    if (where == Location::Inside) return false;
    if (where < Location::FirstCorner) return !t.Neighbor[where];
    const int corner = where - Location::FirstCorner;
    return !t.Neighbor[corner] || !t.Neighbor[Data::Primitive::PreviousCorner(corner)];
}

// What lies over a hole of the mesh tells nothing of what is there. But what lies beside a sheet pulls it there.
Feet FindFeet(const std::vector<GPointDouble>& points, TriangleSearchOctree& octree, double distance,
              Openings openings) {
    Feet feet;
    for (const GPointDouble& p : points) {
        const auto [t, where, square] = Data::Primitive::NearestTriangleTo(octree, p, distance);
        if (!t) continue;
        const bool isBeside = openings != Openings::None && IsAtFreeEdge(*t, where);
        if (isBeside && openings != Openings::Sheet) continue;
        GPointDouble foot;
        t->ProjPtTri(p, nullptr, foot, nullptr);
        const GVector3 way = p - foot;
        feet.push_back({foot, isBeside && way.SquareLength() > 0.0 ? way.Normalized() : t->GetNormal(1), way});
    }
    return feet;
}

// Spread evenly over the surface, however large its triangles are.
std::vector<GPointDouble> SomePlacesOn(const GPolyhedron& mesh, std::size_t count) {
    double total = 0.0, sum = 0.0;
    for (const Triangle* const t : mesh.Triangles) total += t->GetArea();
    std::vector<GPointDouble> places;
    for (const Triangle* const t : mesh.Triangles) {
        sum += t->GetArea();
        while ((double(places.size()) + 0.5) * total < sum * double(count)) {
            const std::uint64_t bits = ScatterBits(places.size());
            double first = double(bits >> 32) / 0x1p32, second = double(std::uint32_t(bits)) / 0x1p32;
            if (first + second > 1.0) first = 1.0 - first, second = 1.0 - second;
            places.push_back(t->Corner(0) + first * (t->Corner(1) - t->Corner(0)) +
                             second * (t->Corner(2) - t->Corner(0)));
        }
    }
    return places;
}

// Three short edges at some places of the mesh. They move along, and tell how the space around it is distorted.
class Frames {
public:
    explicit Frames(const GPolyhedron& mesh) : m_Starts(SomePlacesOn(mesh, Enough)), m_Places(m_Starts) {
        const GBBox box = BoxOf(mesh);
        m_Length = 1e-3 * box.GetMaxDimension();
        for (const int axis : {0, 1, 2}) {
            m_Ends[axis] = m_Places;
            for (GPointDouble& end : m_Ends[axis])  // inwards: a bend ends at the box
                end[axis] += end[axis] < box.GetCenter()[axis] ? m_Length : -m_Length;
        }
    }

    const std::vector<GPointDouble>& GetPlaces() const { return m_Places; }
    GVector3 GetWay(std::size_t i) const { return m_Places[i] - m_Starts[i]; }
    Eigen::Matrix3d GetStrain(std::size_t i) const {
        const Eigen::Matrix3d edges = GetEdges(i);
        return 0.5 * (edges * edges.transpose() - Eigen::Matrix3d::Identity());
    }

    template <class Motion>
    void Move(const Motion& motionAt) {
        for (auto* const points : {&m_Places, &m_Ends[0], &m_Ends[1], &m_Ends[2]})
            for (GPointDouble& p : *points) p += motionAt(p);
    }

    // The points of another part pull the mesh out of shape.
    bool AreMostlyInShape() const {
        constexpr double MostStretched = 2.0, Most = 0.75;  // at corners, few points tell how a thin wall turns
        std::size_t count = 0;
        for (std::size_t i = 0; i < m_Places.size(); ++i) {
            const Eigen::Vector3d stretches = GetEdges(i).jacobiSvd().singularValues();  // the largest first
            count += stretches[0] <= MostStretched && stretches[2] >= 1.0 / MostStretched;
        }
        return double(count) >= Most * double(m_Places.size());
    }

private:
    Eigen::Matrix3d GetEdges(std::size_t i) const {  // of length 1 at first
        Eigen::Matrix3d edges;
        for (const int axis : {0, 1, 2}) {
            const GVector3 edge = (m_Ends[axis][i] - m_Places[i]) / m_Length;
            edges.col(axis) << edge.x, edge.y, edge.z;
        }
        return edges;
    }

    static constexpr std::size_t Enough = 500;
    double m_Length;
    std::vector<GPointDouble> m_Starts, m_Places;
    std::array<std::vector<GPointDouble>, 3> m_Ends;
};

// Products of Chebyshev polynomials in a cube around the mesh.
class BendField {
public:
    // A strain costs as much as the elasticity's part of what it moves the rim of the mesh by, and a way from the start
    // as much as that part of it.
    BendField(const GBBox& box, int degree, double elasticity)
        : m_Center(box.GetCenter()),
          m_HalfSide(0.5 * box.GetMaxDimension()),
          m_Elasticity(elasticity),
          m_Degree(degree) {}

    void Fit(const Feet& feet, const Frames& frames) {
        constexpr double Stiffness = 1e-3;  // against motions of which the points tell nothing
        constexpr double Farthest = 3.0;    // times the distance of most points: a stray one asks for no more
        const double farthest = Farthest * DistanceOfMost(feet);
        const Eigen::Index terms = TermsAt(m_Center).size(), count = Eigen::Index(feet.size());
        Eigen::MatrixXd rows(count, 3 * terms);
        Eigen::VectorXd heights(count);
        for (Eigen::Index i = 0; i < count; ++i) {
            const PointFoot& foot = feet[std::size_t(i)];
            const Eigen::VectorXd at = TermsAt(foot.Place);
            rows.row(i) << foot.Normal.x * at.transpose(), foot.Normal.y * at.transpose(),
                foot.Normal.z * at.transpose();
            heights[i] = std::clamp(Dot(foot.Way, foot.Normal), -farthest, farthest);
        }
        Eigen::MatrixXd squares = Eigen::MatrixXd::Zero(3 * terms, 3 * terms);
        squares.selfadjointView<Eigen::Lower>().rankUpdate(rows.transpose());  // nobody reads the other half
        squares.diagonal().array() += Stiffness * double(count);
        Eigen::VectorXd right = rows.transpose() * heights;
        AddStrains(frames, double(count), squares, right);
        AddAnchor(frames, double(count), squares, right);
        m_Factors = squares.ldlt().solve(right).reshaped(terms, 3);
    }

    GVector3 MotionAt(const GPointDouble& p) const {
        const Eigen::Vector3d motion = m_Factors.transpose() * TermsAt(p);
        return {motion.x(), motion.y(), motion.z()};
    }
    double GetMeanMotion(const Feet& feet) const {
        double sum = 0.0;
        for (const PointFoot& foot : feet) sum += MotionAt(foot.Place).Length();
        return feet.empty() ? 0.0 : sum / double(feet.size());
    }

private:
    // The squares of the symmetric gradient, which a turn hasn't.
    void AddStrains(const Frames& frames, double weight, Eigen::MatrixXd& squares, Eigen::VectorXd& right) const {
        const std::vector<GPointDouble>& places = frames.GetPlaces();
        const Eigen::Index terms = squares.rows() / 3;
        std::array<Eigen::MatrixXd, 3> slopes;
        for (Eigen::MatrixXd& along : slopes) along.resize(Eigen::Index(places.size()), terms);
        for (Eigen::Index i = 0; i < Eigen::Index(places.size()); ++i)
            for (const int axis : {0, 1, 2}) slopes[axis].row(i) = TermsAt(places[std::size_t(i)], axis).transpose();
        const double factor = 0.5 * m_Elasticity * m_Elasticity * weight / double(places.size());
        for (const int a : {0, 1, 2})
            for (int b = 0; b <= a; ++b) {
                const Eigen::MatrixXd product = factor * slopes[b].transpose() * slopes[a];
                squares.block(a * terms, b * terms, terms, terms) += product;
                if (a == b)
                    for (const int c : {0, 1, 2}) squares.block(c * terms, c * terms, terms, terms) += product;
            }
        for (std::size_t i = 0; i < places.size(); ++i) {
            const Eigen::Matrix3d strain = frames.GetStrain(i);
            for (const int a : {0, 1, 2})
                for (const int b : {0, 1, 2})
                    right.segment(a * terms, terms) -=
                        2.0 * factor * m_HalfSide * strain(a, b) * slopes[b].row(Eigen::Index(i)).transpose();
        }
    }

    // Where the points leave the mesh free to slide, it stays.
    void AddAnchor(const Frames& frames, double weight, Eigen::MatrixXd& squares, Eigen::VectorXd& right) const {
        const std::vector<GPointDouble>& places = frames.GetPlaces();
        const Eigen::Index terms = squares.rows() / 3;
        Eigen::MatrixXd values(Eigen::Index(places.size()), terms), ways(Eigen::Index(places.size()), 3);
        for (std::size_t i = 0; i < places.size(); ++i) {
            const GVector3 way = frames.GetWay(i);
            values.row(Eigen::Index(i)) = TermsAt(places[i]).transpose();
            ways.row(Eigen::Index(i)) << way.x, way.y, way.z;
        }
        const double each = m_Elasticity * m_Elasticity * weight / double(places.size());
        const Eigen::MatrixXd product = each * values.transpose() * values, back = each * values.transpose() * ways;
        for (const int a : {0, 1, 2}) {
            squares.block(a * terms, a * terms, terms, terms) += product;
            right.segment(a * terms, terms) -= back.col(a);
        }
    }

    // Or their slopes along an axis.
    Eigen::VectorXd TermsAt(const GPointDouble& p, int slopeAxis = -1) const {
        const GVector3 place = (p - m_Center) / m_HalfSide;
        std::array<std::array<double, HighestDegree + 1>, 3> along;
        for (const int axis : {0, 1, 2}) {
            const double x = std::clamp(place[axis], -1.0, 1.0);
            std::array<double, HighestDegree + 1> values{1.0, x}, slopes{0.0, 1.0};
            for (std::size_t i = 2; i <= HighestDegree; ++i) {
                values[i] = 2.0 * x * values[i - 1] - values[i - 2];
                slopes[i] = 2.0 * values[i - 1] + 2.0 * x * slopes[i - 1] - slopes[i - 2];
            }
            along[axis] = axis == slopeAxis ? slopes : values;
        }
        Eigen::VectorXd terms((m_Degree + 1) * (m_Degree + 2) * (m_Degree + 3) / 6);
        Eigen::Index count = 0;
        for (int i = 0; i <= m_Degree; ++i)
            for (int j = 0; i + j <= m_Degree; ++j)
                for (int k = 0; i + j + k <= m_Degree; ++k) terms[count++] = along[0][i] * along[1][j] * along[2][k];
        return terms;
    }

    GPointDouble m_Center;
    double m_HalfSide, m_Elasticity;
    int m_Degree;
    Eigen::MatrixXd m_Factors;
};

// The direction that a plate was scanned from, if that may have been a single one. Of both, it's that which lies
// nearer.
Side FindScannedSide(const std::vector<GPointDouble>& points, const Feet& feet, const GPolyhedron& mesh,
                     double distance, Openings openings) {
    constexpr double HardlyFarther = 2.0;
    CovarianceAccumulator sums;
    sums.Reference = feet.front().Place;
    for (const PointFoot& foot : feet) sums.Add(foot.Place, 1.0);
    const GVector3 across = Math::Utility::FindLeastSpread(sums.GetScatterMatrix()).Direction;
    double least = HardlyFarther * MeanDistance(feet);
    Side best;
    for (const GVector3& side : {across, -across}) {
        TriangleSearchOctree octree = SearchOn(mesh, side);
        const Feet onSide = FindFeet(points, octree, distance, openings);
        if (onSide.size() < feet.size()) continue;
        if (const double mean = MeanDistance(onSide); mean <= least) best = side, least = mean;
    }
    return best;
}

struct Placement {
    Matrix3x4 Motion;  // of the points
    double Reach;      // most are nearer then
    Feet After;
};

// An ICP that leaves aside what stays wrong.
Placement FindPlacement(const std::vector<GPointDouble>& points, TriangleSearchOctree& octree, const Matrix3x4& start,
                        double distance, Openings openings) {
    std::array<Matrix3x4, 2> sinceStart{Matrix3x4(), start};  // of the mesh, and of the points
    std::vector<GPointDouble> moved;
    const auto findFeet = [&] {
        moved.clear();
        for (const GPointDouble& p : points) moved.push_back(sinceStart[1] * p);
        return FindFeet(moved, octree, distance, openings);
    };
    Registration::Reach reach;
    Registration::Settling settling;
    Feet feet = findFeet();
    do {
        std::vector<GPointDouble> ofFeet, places;
        std::vector<GVector3> normals;
        for (const PointFoot& foot : feet) {
            ofFeet.push_back(foot.Place + foot.Way);
            places.push_back(foot.Place);
            normals.push_back(foot.Normal);
        }
        const Registration::PointsOnPlanes contact{.Points = ofFeet, .Places = places, .Normals = normals};
        sinceStart[1] = Registration::MotionsOntoPlanes({&contact, 1}, sinceStart, reach)[1] * sinceStart[1];
        feet = findFeet();
    } while (!settling.IsSettled(reach));
    return {sinceStart[1], reach.Now, std::move(feet)};
}

// Turned a little about each of the main axes: a gear may lie half a tooth off, where all pulls cancel out.
std::vector<Matrix3x4> OtherStarts(const Feet& feet) {
    CovarianceAccumulator sums;
    sums.Reference = feet.front().Place;
    for (const PointFoot& foot : feet) sums.Add(foot.Place, 1.0);
    const auto [xx, xy, xz, yy, yz, zz] = sums.GetScatterMatrix();
    Eigen::Matrix3d scatter;
    scatter << xx, xy, xz, xy, yy, yz, xz, yz, zz;
    const Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> axes(scatter);
    const double radius = std::sqrt(scatter.trace() / sums.TotalWeight);
    if (!(radius > 0.0)) return {};  // all in one place
    std::vector<Matrix3x4> starts(3);
    for (const int i : {0, 1, 2}) {
        const Eigen::Vector3d axis = axes.eigenvectors().col(i);
        starts[std::size_t(i)].InitRot(sums.GetCentroid(), GVector3(axis.x(), axis.y(), axis.z()),
                                       DistanceOf(NearlyAll, feet) / radius, 0);
    }
    return starts;
}

void SplitLongEdges(Mesh& mesh, double longest) {
    constexpr int MostHalvings = 10;
    for (int i = 0; i < MostHalvings; ++i) {
        const std::uint32_t before = mesh.GetTriangleCount();
        RemeshInternal::RemeshSplitEdge::InOut inOut{mesh};
        RemeshInternal::RemeshSplitEdge::Compute({.SquaredEdgeLength = longest * longest, .ProcessBorderEdges = true},
                                                 inOut);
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

WholeFit::WholeFit(const GPolyhedron& mesh, const GCloud& cloud, const Settings& settings, double distance,
                   double spacing, Openings openings)
    : m_In(settings), m_Cloud(cloud), m_Distance(distance), m_Openings(openings), m_Points(SomePointsOf(cloud)) {
    TriangleSearchOctree octree(mesh, nullptr);
    m_Feet = FindFeet(m_Points, octree, distance, openings);
    if (!HasMost(m_Feet)) return;
    if (const Side side =
            openings == Openings::Sheet ? Side() : FindScannedSide(m_Points, m_Feet, mesh, distance, openings))
        m_Sides.push_back(side);
    // Of what the scan doesn't show, it can't tell how it is bent.
    constexpr double Sidewards = 2.0;  // a point may lie so much farther off than the surface does
    const double reach = spacing + Sidewards * DistanceOf(NearlyAll, m_Feet);
    const std::vector<GPointDouble> places = SomePlacesOn(mesh, EnoughPlaces);
    const auto covered =
        std::ranges::count_if(places, [&](const GPointDouble& p) { return cloud.IsPointCloseTo(reach, p); });
    m_IsCovered = !places.empty() && double(covered) >= NearlyAll * double(places.size());
}

bool WholeFit::HasMost(const Feet& feet) const {
    return !feet.empty() && double(feet.size()) >= NearlyAll * double(m_Points.size());
}

double WholeFit::ShareThatFits(GPolyhedron& mesh) const {
    Thermometer onlyForStop(0.0, m_In.ProgressBar);
    const std::vector<bool> fits = FindFittingVertices(mesh, m_Cloud, m_In, &onlyForStop);
    double all = 0.0, fitting = 0.0;
    for (const Triangle* const t : mesh.Triangles) {
        all += t->GetArea();
        if (std::ranges::all_of(t->Vertex, [&](const MeshVertex* v) { return fits[v->TableIndex]; }))
            fitting += t->GetArea();
    }
    return all > 0.0 ? fitting / all : 0.0;
}

bool WholeFit::Place(GPolyhedron& mesh) const {
    constexpr double Hardly = 0.01;
    constexpr double MostLeftOfSheet = 0.2;  // it might slide to other points, of which some would stay far off
    if (!HasMost(m_Feet) || DistanceOf(1.0 - Hardly, m_Feet) <= m_In.DeviationError) return false;
    const double formerFarthest = DistanceOf(NearlyAll, m_Feet);
    std::optional<Placement> best;
    double least = MeanDistance(m_Feet);
    const bool mayLeaveRest = m_In.DistanceWrongPoint && !m_In.MoveNonCoveredVertices;
    bool isStuck = false;
    const auto tryFrom = [&](const Matrix3x4& start, TriangleSearchOctree& octree) {
        ThrowIfStopped(m_In.ProgressBar);
        Placement placement = FindPlacement(m_Points, octree, start, m_Distance, m_Openings);
        const double farthest = DistanceOf(NearlyAll, placement.After), mean = MeanDistance(placement.After);
        isStuck |= farthest > std::max(placement.Reach, m_In.DeviationError);
        if (!HasMost(placement.After) || mean > MostLeft * least) return;
        if (!m_IsCovered && (mayLeaveRest || farthest > m_In.DeviationError)) return;  // else it is sure all the same
        if (m_Openings == Openings::Sheet && farthest > std::max(m_In.DeviationError, MostLeftOfSheet * formerFarthest))
            return;
        least = mean;
        best = std::move(placement);
    };
    for (const Side& side : m_Sides) {
        TriangleSearchOctree octree = SearchOn(mesh, side);
        tryFrom(Matrix3x4(), octree);
        if (side || !isStuck) continue;
        for (const Matrix3x4& start : OtherStarts(m_Feet)) tryFrom(start, octree);
    }
    if (!best) return false;
    const Data::Surface::MeshEdit edit(mesh);
    const Matrix3x4 motion = best->Motion.Inverse();
    for (MeshVertex* const v : mesh.Vertices) v->Position = motion * v->Position;
    return true;
}

// Gives the feet of the points afterwards; none if the mesh has lost its shape. Fits that would move it by a negligible
// distance are left out.
Feet WholeFit::BendStepByStep(GPolyhedron& mesh, const Side& side, Stage stage, Thermometer* progress) const {
    // See BendField. What was scanned from one side keeps its thickness only if it is firm.
    struct Elasticity {
        double Firm, Loose;
    };
    constexpr Elasticity OfPlates{0.03, 0.005}, OfOthers{0.01, 0.001};
    const Elasticity& elasticity = m_Sides.size() > 1 ? OfPlates : OfOthers;
    constexpr double Negligible = 0.1;  // of the deviation
    constexpr double Worse = 1.5;       // what goes so wrong may grow without end
    const Data::Surface::MeshEdit edit(mesh);
    General::ThermProgress steps(progress, HighestDegree * FitsForEachDegree);
    const auto findFeet = [&](const Side& facing) {
        TriangleSearchOctree octree = SearchOn(mesh, facing);
        return FindFeet(m_Points, octree, m_Distance, m_Openings);
    };
    Frames frames(mesh);
    const int lowestDegree = stage == Stage::Loose ? 2 : 1;
    double atFirst = 0.0;
    bool isLost = false;
    const auto bend = [&] {
        Feet feet;  // as long as nothing moves
        for (int degree = lowestDegree; degree <= HighestDegree; ++degree) {
            for (int i = 0; i < FitsForEachDegree; ++i) {
                if (feet.empty()) feet = findFeet(side);
                if (degree == lowestDegree && i == 0) atFirst = DistanceOfMost(feet);
                if (feet.empty() || DistanceOfMost(feet) > Worse * atFirst) return void(isLost = true);
                BendField field(BoxOf(mesh), degree, stage == Stage::Loose ? elasticity.Loose : elasticity.Firm);
                field.Fit(feet, frames);
                if (field.GetMeanMotion(feet) < Negligible * m_In.DeviationError) break;
                ForEach(mesh.Vertices, [&](MeshVertex& v) { v.Position += field.MotionAt(v.Position); });
                frames.Move([&](const GPointDouble& p) { return field.MotionAt(p); });
                feet.clear();
                steps.Progress(1.0, ProgressMode::Increment);
            }
            steps.Progress(degree * FitsForEachDegree, ProgressMode::Position);
        }
    };
    MoveWithoutCrossings(mesh, bend, progress);
    return !isLost && frames.AreMostlyInShape() ? findFeet({}) : Feet();
}

bool WholeFit::Bend(GPolyhedron& mesh, bool splitsEdges, Thermometer* progress) const {
    if (m_Openings == Openings::Sheet || !m_IsCovered) return false;
    TriangleSearchOctree octree(mesh, nullptr);
    const Feet feet = FindFeet(m_Points, octree, m_Distance, m_Openings);
    if (!HasMost(feet)) return false;

    constexpr double Unsplit[] = {2.0}, Split[] = {0.2, 0.1, 0.05};  // the longest edges, over the size
    double least = DistanceOfMost(feet);
    std::optional<Mesh> best;
    bool liesOnScan = false;
    const auto bend = [&](Mesh bent, const Side& side, Stage stage) {
        const Feet after = BendStepByStep(bent.Convert(), side, stage, progress);
        const double most = stage == Stage::Loose ? least : MostLeft * least;
        if (!HasMost(after) || DistanceOfMost(after) > most) return;
        least = DistanceOfMost(after);
        liesOnScan = DistanceOf(NearlyAll, after) <= m_In.DeviationError;
        best = std::move(bent);
    };
    const auto copyOf = [](const GPolyhedron& some) { return Mesh(GPolyhedron(some, /*withOptimStruct=*/false)); };
    for (const Side& side : m_Sides) {
        std::uint32_t count = 0;
        for (const double longest : splitsEdges ? std::span<const double>(Split) : Unsplit) {
            const double length = longest * mesh.GetMaxDimension();
            if (least <= m_In.DeviationError || length < 2.0 * m_In.MinimalTriangleSize) break;
            Mesh split = copyOf(mesh);
            SplitLongEdges(split, length);
            if (splitsEdges && double(split.GetTriangleCount()) > m_In.MaxTriangles) break;
            if (std::exchange(count, split.GetTriangleCount()) != split.GetTriangleCount())
                bend(std::move(split), side, Stage::Firm);
        }
    }
    if (best) bend(copyOf(best->Convert()), {}, Stage::Loose);
    if (!splitsEdges && least > m_In.DeviationError) return false;  // splits do better from the shape as it came
    if (!best) return false;
    // Around a large dent, what lies on the points already would go along.
    if (!liesOnScan && ShareThatFits(best->Convert()) < ShareThatFits(mesh)) return false;
    Data::Surface::Details::RestoreMesh(mesh, std::move(best->Convert()));
    return true;
}

}  // namespace kyl::Algo::Deformation::Refinement
