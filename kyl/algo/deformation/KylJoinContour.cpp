// The band is a bundle of curves, each from a point of one contour to its partner on the other. This source finds the
// pairs of points, and the directions in which the curves leave them; KylJoinContourJunction.cpp makes the mesh.
#include "kyl/algo/deformation/KylJoinContour.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <cmath>
#include <limits>
#include <numeric>
#include <utility>

#include "kyl/algo/approximation/MultilineTangentMeanOnPoint.h"
#include "kyl/algo/deformation/FacingPoints_internal.h"
#include "kyl/algo/fusion/UJoinLine.h"
#include "kyl/algo/polish/SmoothMultilineByLaplacian.h"
#include "kyl/algo/selection/SelectTrianglesWithMultiline.h"
#include "kyl/algo/toolbox/multiline/IsInside.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/ResampleMultiline.h"
#include "kyl/data/primitive/TriangleParts_internal.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Invariants_internal.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/Angles.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/triangle/SelPrcTriFreePnt.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Deformation {

using Data::Primitive::NextCorner;

namespace {

// In segments of a contour: around it, the edges of its mesh are measured, and not only the small ones beside a cut.
constexpr double EdgeSampleRadius = 6.0;
constexpr int FewestSampledEdges = 31;          // for their mean length to count
constexpr int FewestPointsOnCurve = 4;          // two inner ones make the narrowest strip
constexpr double MostPoints = 1e7;              // along or across the band: only keeps absurd input within an int
constexpr unsigned SmoothingsOfRaggedRim = 10;  // they halve waves of twelve steps, and end shorter ones
constexpr double AtVertex = 0.001;              // of an edge's length
constexpr double SmoothCosine = 0.9848;         // 10 degrees, see NormalAt
constexpr double ProbeAccuracies = 10000.0;     // how far beside a contour its inside is looked for
constexpr std::size_t MostProbes = 256;         // each walks the whole contour

int Truncated(double count, int least) { return count > least ? int(std::min(count, MostPoints)) : least; }

bool HasLength(const Multiline& line) {
    return line.GetPointCount() >= 2 && std::isfinite(line.GetLength()) && line.GetLength() > 0.0;
}

GVector3 TangentAt(const Multiline& line, unsigned point) {
    return Approximation::MultilineTangentMeanOnPoint::Compute({line, point}).Output;
}

// Whether an evenly sampled contour goes in zigzag, as the rims of scans do: from point to point it bends to the other
// side, by more than a tenth of a step on average.
bool IsRagged(const Multiline& line) {
    constexpr double LeastBend = 0.1;  // of a step: on average
    const double step = line.GetLength() / (line.GetPointCount() - 1);
    const auto bendAt = [&](unsigned i) { return line[i] - (line[i - 1] + line[i + 1]) / 2.0; };
    double zigzag = 0.0;
    for (unsigned i = 2; i + 1 < line.GetPointCount(); ++i) zigzag += std::max(0.0, -Dot(bendAt(i - 1), bendAt(i)));
    return zigzag > line.GetPointCount() * (LeastBend * step) * (LeastBend * step);
}

struct BorderPoint {
    const Triangle* Face = nullptr;  // null: there is none
    int Edge = 0;
    double Along = 0.0;  // from 0 to 1
};

BorderPoint NearestOnBorder(const Mesh& mesh, const GPointDouble& p) {
    using namespace Partition::Selection;
    if (mesh.IsEmpty()) return {};
    SelPrcTriFreePnt search(p, NoLimit, nullptr, false);
    SelectedComp best;
    Select(Partition::Octree3D::ConstructVoxOcExplo3D(mesh), search, {.Best = &best});
    const auto* const t = static_cast<const Triangle*>(best.m_Comp);

    BorderPoint nearest;
    double least = std::numeric_limits<double>::max();
    for (int edge = 0; t && edge < 3; ++edge) {
        if (t->Neighbor[edge]) continue;
        GPointDouble foot;
        const double along =
            std::clamp(Math::Projection::ProjPtLine(foot, p, t->Corner(edge), t->Corner(NextCorner(edge)),
                                                    Math::Projection::WriteFoot::Never),
                       0.0, 1.0);
        const double distance = (t->Corner(edge) + along * EdgeOf(*t, edge) - p).SquareLength();
        if (distance < least) least = distance, nearest = {t, edge, along};
    }
    return nearest;
}

// The mean of the triangle's vertex normals; where the surface bends much, the normal at the point itself.
GVector3 NormalAt(const BorderPoint& at) {
    const auto normal = [&](int corner) { return at.Face->Vertex[corner]->GetCompressedNormal(); };
    const GVector3 local = ((1.0 - at.Along) * normal(at.Edge) + at.Along * normal(NextCorner(at.Edge))).Normalized();
    const GVector3 mean = (normal(0) + normal(1) + normal(2)).Normalized();
    if (!local.IsValid()) return at.Face->GetNormal(1);
    return Dot(mean, local) <= SmoothCosine ? local : mean;
}

// The direction in the mesh's tangent plane that leaves its border at p: towards the target as far as that lies in the
// plane, and for the rest square to the contour.
GVector3 LeaveMesh(const Mesh& mesh, const GPointDouble& p, const GVector3& alongContour, const GPointDouble& target,
                   bool isRagged) {
    namespace Borders = Data::Surface::GPolyhedron2;
    using Math::Trigo::AnglePseudo3D;
    const BorderPoint at = NearestOnBorder(mesh, p);
    if (!at.Face) return {};

    const GVector3 normal = NormalAt(at), chord = (target - p).Normalized();
    GVector3 outwards = OutwardsAcross(*at.Face, at.Edge), towards = chord - Dot(chord, normal) * normal;
    bool pointsIntoMesh = Dot(towards, outwards) < 0.0;

    const bool isAtStart = at.Along<AtVertex, isAtEnd = at.Along> 1.0 - AtVertex;
    Triangle* next = nullptr;
    signed char nextEdge = 0, nextVertex = 0;
    if ((isAtStart || isAtEnd) &&
        Borders::NextFacetOnContour(at.Face, short(at.Edge), short(isAtStart ? at.Edge : NextCorner(at.Edge)), next,
                                    nextEdge, nextVertex, nullptr,
                                    Borders::BorderWalkMode::AcceptNoDamage) == Borders::BorderWalkResult::Found) {
        // At a vertex the mesh fills the angle from the edge that leaves it to the one that arrives.
        GVector3 leaving = EdgeOf(*at.Face, at.Edge), arriving = EdgeOf(*next, nextEdge);
        if (isAtEnd) std::swap(leaving, arriving);
        outwards += OutwardsAcross(*next, nextEdge);
        pointsIntoMesh = AnglePseudo3D(normal, leaving, towards, nullptr) <=
                         AnglePseudo3D(at.Face->GetNormal(0), leaving, -arriving, nullptr);
    }

    GVector3 square = Cross(alongContour, normal).Normalized();
    if (Dot(square, outwards) < 0.0) square = -square;
    if (isRagged) pointsIntoMesh = Dot(towards, square) < 0.0;  // a single edge may face anywhere
    if (pointsIntoMesh) towards = -towards;
    return (towards + (1.0 - std::min(towards.Length(), 1.0)) * square).Normalized();
}

}  // namespace

KylJoinContour::KylJoinContour(const std::array<Multiline, 2>& contours, const std::array<Mesh, 2>& meshes,
                               unsigned tangency, double shapeFactor, int levelNeighbor, unsigned numberPointOnCurve,
                               int pairing, unsigned smoothing, unsigned options) {
    Init(contours, meshes, tangency, shapeFactor, levelNeighbor, numberPointOnCurve, pairing, smoothing, options,
         nullptr);
}

void KylJoinContour::Init(const std::array<Multiline, 2>& contours, const std::array<Mesh, 2>& meshes,
                          unsigned tangency, double shapeFactor, int levelNeighbor, unsigned numberPointOnCurve,
                          int pairing, unsigned smoothing, unsigned options, Thermometer* progress) {
    *this = KylJoinContour();
    for (const int s : {0, 1}) m_Sides[s].Contour = contours[s], m_Sides[s].Mesh = meshes[s];
    m_Accuracy = Math::Utility::s_AbsoluteAccuracy;
    m_ShapeFactor = shapeFactor;
    m_PairingMode = pairing > Pairing::OntoMorePoints ? Pairing::OwnPoints : pairing;
    m_SmoothControlCurves = smoothing == SmoothControlCurves;
    m_WalkPairing = tangency & Tangency::WalkPairing;
    SetTangencyCondition(tangency);
    SetLevelNeighbor(levelNeighbor);

    ProgressStages stages(progress, {1, 9});
    stages.Next();
    if (HasLength(contours[0]) && HasLength(contours[1])) {
        GMultiLine::Orient(m_Sides[0].Contour.Convert(), m_Sides[1].Contour.Convert(), nullptr, nullptr, nullptr);
        stages.Next();
        for (Side& side : m_Sides) {
            side.WorkContour = side.Contour.Clone();
            if (!side.Mesh.IsEmpty() && !(options & KeepNormals)) side.Mesh.UpdateNormals();
        }
        PrepareContours();
    }
    SetNumberPointOnCurve(int(numberPointOnCurve));
}

void KylJoinContour::SetTangencyCondition(unsigned tangency) {
    for (const int s : {0, 1}) {
        // The flags of one side are every other bit, in the order of the conditions.
        const auto flags = tangency >> s & 0x55u;
        m_Sides[s ^ m_Swapped].TangencyCondition = flags ? Condition(1 + std::countr_zero(flags) / 2) : Condition::Free;
    }
    if (m_Sides[0].TangencyCondition == Condition::Free && m_Sides[1].TangencyCondition != Condition::Free) {
        std::swap(m_Sides[0], m_Sides[1]);
        m_Swapped = !m_Swapped;
    }
}

void KylJoinContour::SetNumberPointOnCurve(int count) {
    m_NumberPointOnCurve = std::max(count, 0);
    ComputeNumberPointOnCurve();
}

double KylJoinContour::GetRatioDist() const {
    double shortest = std::numeric_limits<double>::max(), longest = 0.0;
    if (PairCount() == 0) return shortest;
    for (std::size_t k = 0; k < PairCount(); ++k) {
        const double distance = (m_Sides[0].PointOf(k) - m_Sides[1].PointOf(k)).Length();
        shortest = std::min(shortest, distance);
        longest = std::max(longest, distance);
    }
    return longest / (shortest == 0.0 ? m_Accuracy : shortest);
}

// ---- Pairs

// The mean length of the inner edges near the contours; failing that, a length from the meshes' areas, or the spacing
// of the contours' points.
double KylJoinContour::ChooseStep() {
    double sum = 0.0;
    int count = 0;
    try {
        for (Side& side : m_Sides) {
            if (side.Mesh.IsEmpty()) continue;
            side.Mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
            const double segment = side.WorkContour.GetLength() / (side.WorkContour.GetPointCount() - 1);
            const auto near = Selection::SelectTrianglesWithMultiline::Compute(
                {side.Mesh, side.WorkContour, EdgeSampleRadius * segment});
            for (const unsigned index : near.Output.SelectedTriangles) {
                const Triangle& t = side.Mesh.GetTriangle(index);
                for (int edge = 0; edge < 3; ++edge)
                    if (t.Neighbor[edge]) sum += EdgeOf(t, edge).Length(), ++count;
            }
        }
    } catch (...) {
        HandleException();
        count = 0;
    }
    if (count >= FewestSampledEdges && sum > 0.0) return sum / count;

    const auto& [first, second] = m_Sides;
    if (!first.Mesh.IsEmpty()) {
        const auto meanArea = [](const Mesh& mesh) { return mesh.ComputeSurface() / mesh.GetTriangleCount(); };
        const double area =
            std::midpoint(meanArea(first.Mesh), meanArea(second.Mesh.IsEmpty() ? first.Mesh : second.Mesh));
        if (area > 0.0) return 2.0 * std::sqrt(area);
    }
    return (first.WorkContour.GetLength() + second.WorkContour.GetLength()) /
           (first.WorkContour.GetPointCount() + second.WorkContour.GetPointCount());
}

void KylJoinContour::PrepareContours() {
    m_Step = ChooseStep();
    const double meanLength = std::midpoint(m_Sides[0].WorkContour.GetLength(), m_Sides[1].WorkContour.GetLength());
    const bool hasRing = m_Sides[0].Contour.IsClosed() || m_Sides[1].Contour.IsClosed();
    const int count = Truncated(1.0 + meanLength / m_Step, hasRing ? 4 : 2);  // a ring needs three, and its first again
    for (Side& side : m_Sides) {
        ResampleMultilineByNumberOfPoints::InOut line{side.WorkContour};
        ResampleMultilineByNumberOfPoints::Compute({unsigned(count)}, line);
        side.IsRagged = IsRagged(side.WorkContour);
        if (!side.IsRagged) continue;
        Polish::SmoothMultilineByLaplacian::InOut zigzag{side.WorkContour};
        Polish::SmoothMultilineByLaplacian::Compute({.Intensity = SmoothingsOfRaggedRim}, zigzag);
        ResampleMultilineByNumberOfPoints::Compute({unsigned(count)}, line);
    }

    if (m_PairingMode >= 0) {
        const bool secondHasFewer = m_Sides[1].WorkContour.GetPointCount() < m_Sides[0].WorkContour.GetPointCount();
        const int replaced = m_PairingMode == Pairing::FirstOntoSecond   ? 1
                             : m_PairingMode == Pairing::SecondOntoFirst ? 0
                             : m_PairingMode == Pairing::OntoFewerPoints ? secondHasFewer
                                                                         : !secondHasFewer;
        Multiline& target = m_Sides[replaced].WorkContour;
        const Multiline projected =
            m_Sides[1 - replaced].WorkContour.Convert().GetProjectedMultiline_Private(target.Convert());
        if (HasLength(projected)) target = projected;
    }
    for (Side& side : m_Sides) {
        GPointDouble centre;
        if (side.WorkContour.GetAverageNormal(side.ContourNormal, centre) == Multiline::ExitCodeNormal::NoNormal)
            side.ContourNormal = {};
        side.ContourNormal.Normalize();
    }
    PairPoints();
}

void KylJoinContour::PairPoints() {
    const Multiline &a = m_Sides[0].WorkContour, &b = m_Sides[1].WorkContour;
    const unsigned lastOfA = a.GetPointCount() - 1, lastOfB = b.GetPointCount() - 1;
    std::vector<unsigned>&onA = m_Sides[0].PairPoints, &onB = m_Sides[1].PairPoints;
    // Where points have fallen together the counts differ, and only the walk brings both contours to their ends.
    if (lastOfA == lastOfB && !(m_WalkPairing && m_PairingMode < 0)) {
        onA.resize(lastOfA + 1);
        std::iota(onA.begin(), onA.end(), 0u);
        onB = onA;
        return;
    }
    for (const Rung& rung : PairFacingPoints(a, b)) onA.push_back(rung.OnFirst), onB.push_back(rung.OnSecond);
    assert(AllBelow(onA, lastOfA + 1) && AllBelow(onB, lastOfB + 1));
}

// ---- Points across the band

void KylJoinContour::ComputeNumberPointOnCurve() {
    constexpr std::size_t Samples = 20;  // about: of the pairs, for their mean distance
    double wanted = m_NumberPointOnCurve;
    if (wanted == 0.0 && PairCount() > 0) {
        double sum = 0.0, count = 0.0;
        for (std::size_t k = 0; k < PairCount(); k += PairCount() / Samples + 1) sum += EstimateLength(k), ++count;
        wanted = sum / count / m_Step + 2.0;
    }
    m_NumberPointOnCurve = Truncated(wanted, FewestPointsOnCurve);
}

double KylJoinContour::EstimateLength(std::size_t pair) const {
    constexpr int Samples = 10;  // points of a junction, whose length is measured
    const GPointDouble &from = m_Sides[0].PointOf(pair), &to = m_Sides[1].PointOf(pair);
    const GVector3 chord = to - from;
    if (m_Sides[0].Mesh.IsEmpty()) return chord.Length();
    const GVector3 tangent = GetTangent(0, pair);
    if (!m_Sides[1].Mesh.IsEmpty())
        return Fusion::UJoinLine(from, to, tangent, GetTangent(1, pair), 1.0).GetJunctionLine(Samples).GetLength();

    // A quadratic Bézier curve, relative to its start.
    const GVector3 control = tangent * (chord.Length() / 2.0);
    double length = 0.0;
    GVector3 previous;
    for (int i = 1; i <= Samples; ++i) {
        const double t = double(i) / Samples;
        const GVector3 point = 2.0 * t * (1.0 - t) * control + t * t * chord;
        length += (point - std::exchange(previous, point)).Length();
    }
    return length;
}

// ---- Tangents

GVector3 KylJoinContour::GetTangent(int s, std::size_t pair) const {
    const Side& side = m_Sides[s];
    const auto alongContour = [&] { return TangentAt(side.WorkContour, side.PairPoints[pair]); };
    switch (side.TangencyCondition) {
        case Condition::ToMesh:
            return LeaveMesh(side.Mesh, side.PointOf(pair), alongContour(), m_Sides[1 - s].PointOf(pair),
                             side.IsRagged);
        case Condition::Inwards:
        case Condition::Outwards:
            return Cross(side.ContourNormal, alongContour()).Normalized();
        case Condition::AlongNormal:
            return side.ContourNormal;
        case Condition::Free:
            break;
    }
    return {};
}

bool KylJoinContour::IsProbed(std::size_t pair) const { return pair % (PairCount() / MostProbes + 1) == 0; }

// 1 when the tangent has the sense that the condition asks for, -1 when it has the other; 0 is an abstention.
int KylJoinContour::VoteOnTangent(int s, std::size_t pair, const GVector3& tangent) const {
    using namespace MultilineToolbox;
    const Side& side = m_Sides[s];
    const Condition condition = side.TangencyCondition;
    if (condition == Condition::AlongNormal)
        return Dot(m_Sides[1 - s].PointOf(pair) - side.PointOf(pair), tangent) >= 0.0 ? 1 : -1;
    if (condition != Condition::Inwards && condition != Condition::Outwards) return 0;
    if (!IsProbed(pair)) return 0;

    // Within a step, or the probe would pass right through a small contour.
    const GPointDouble probe = side.PointOf(pair) + tangent * std::min(m_Accuracy * ProbeAccuracies, m_Step);
    const auto wrongSide = condition == Condition::Inwards ? ExitCodeIsInside::Outside : ExitCodeIsInside::Inside;
    return IsInside(side.WorkContour, probe, side.ContourNormal, Orientation::CounterClockwise) == wrongSide ? -1 : 1;
}

std::vector<GVector3> KylJoinContour::GetTangents(int side, Thermometer* progress) const {
    std::vector<GVector3> tangents;
    for (std::size_t k = 0; k < PairCount(); ++k) {
        if (IsProbed(k)) ThrowIfStopped(progress);
        tangents.push_back(GetTangent(side, k));
    }
    std::vector<int> votes(tangents.size());
    const std::size_t oneProbe = PairCount() / MostProbes + 1;  // in each chunk
    StopGauge stopOnly(progress);
    Multithread::TBBHelper::ParallelForEach(
        Multithread::Indices<std::size_t>(0, votes.size(), oneProbe),
        [&](std::size_t k) { votes[k] = VoteOnTangent(side, k, tangents[k]); }, progress ? &stopOnly : nullptr);
    if (std::accumulate(votes.begin(), votes.end(), 0) < 0)
        for (GVector3& tangent : tangents) tangent = -tangent;
    return tangents;
}

}  // namespace kyl::Algo::Deformation
