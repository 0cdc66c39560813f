// Joints lead from the cut to the lines. The chains of a border are ordered, and bridged by junction curves into
// regions; a gap wider than the reconstruction distance, or a plane, ends a region. KylJoinContour then spans a strip
// between each region and its stretch of the line. Two strips made apart have different points along their sides, and
// would leave a crack: so regions of neighbouring borders that end on a common cut get one strip together.
#include <algorithm>
#include <cassert>
#include <deque>
#include <unordered_set>

#include "kyl/algo/deformation/borders/KylSetBorders.h"
#include "kyl/algo/deformation/borders/KylSetBorders_internal.h"
#include "kyl/algo/deformation/FacingPoints_internal.h"
#include "kyl/algo/deformation/KylJoinContour.h"
#include "kyl/algo/inspection/GCompHelper.h"
#include "kyl/data/line/ResampleMultiline.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/OptimStruct_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Deformation {

using Math::Utility::s_AbsoluteAccuracy;

Multiline WithoutLongSegments(const Multiline& line, double band) {
    Multiline resampled = line.Clone();
    // The side of an equilateral triangle as high as the band is wide.
    ResampleMultilineBySegmentLength::InOut inOut{resampled};
    ResampleMultilineBySegmentLength::Compute({2.0 * band / std::sqrt(3.0)}, inOut);
    return resampled;
}

namespace {

// ---- Regions

void AddPiece(iS3_BorderRegion& region, const Multiline& line, bool isJunction) {
    region.m_Pieces.push_back({line, isJunction});
    for (const GPointDouble& p : line) region.m_Line.InsertBack(p, 0.0);
}

// After a junction from the chain before, if there is a gap. That takes the density of points of the lines around it,
// among which a chain on a plane counts the one beside it.
void AddChain(iS3_BorderRegion& region, const Multiline& chain, const Multiline* beside = nullptr) {
    if (!region.m_Pieces.empty() && (chain[0] - region.m_Line.GetLastPoint()).Length() > s_AbsoluteAccuracy) {
        const Multiline before = region.m_Pieces.back().m_Line;
        double segments = 0.0, length = 0.0;
        for (const Multiline* const line : {&before, &chain, beside})
            if (line) segments += line->GetPointCount() - 1, length += line->GetLength();
        const double gap = JunctionBetween(before, chain, 10).GetLength();
        AddPiece(region, JunctionBetween(before, chain, std::max(2, int(segments * gap / length + 1.0))), true);
    }
    AddPiece(region, chain, false);
}

class RegionBuilder {
public:
    explicit RegionBuilder(Border& border) : m_Border(border), m_Left(border.m_OuterChains) {
        ChainBorderLines(m_Left, nullptr, true);
        BeginAtStartOfLine();
        m_Planes = border.GetPlanes();
        std::rotate(m_Planes.begin() + 1, m_Planes.begin() + 2, m_Planes.end());  // in their order along the border
    }

    void Build() {
        while (!m_Left.empty()) BuildRegion(m_Border.m_Regions.emplace_back());
    }

private:
    // Where the line's two ends are near each other, the chains may have been joined across them.
    void BeginAtStartOfLine() {
        const auto place = [&](const Multiline& chain) {
            return m_Border.m_Locator.ParameterOnPolyline(chain[chain.GetPointCount() / 2]);
        };
        const auto end = std::ranges::find_if(m_Left, &Multiline::IsClosed);
        const auto last = std::ranges::adjacent_find(m_Left.begin(), end, std::greater(), place);
        if (last != end) std::rotate(m_Left.begin(), last + 1, end);
    }

    void BuildRegion(iS3_BorderRegion& region) {
        region.m_Border = &m_Border;
        const BorderEnd start = ComputeBorderEnd(m_Border, m_Border.m_JointLine, m_Left, BorderSide::Start);
        region.m_StartVertex = start.PolylineVertex;
        AddPlaneChains(region, start.Direction, m_Left.front(), BorderSide::Start);

        bool hasLeftCap = false;  // until then gaps end nothing
        while (!m_Left.empty()) {
            const Multiline chain = m_Used.emplace_back(m_Left.front());
            m_Left.erase(m_Left.begin());
            AddChain(region, chain);
            hasLeftCap |= &chain.Convert() == start.Line;
            if (!hasLeftCap) continue;

            const BorderEnd end = ComputeBorderEnd(m_Border, m_Border.m_JointLine, m_Used, BorderSide::End);
            region.m_EndVertex = end.PolylineVertex;
            if (AddPlaneChains(region, end.Direction, chain, BorderSide::End) || m_Left.empty()) return;
            if ((m_Left.front()[0] - chain.GetLastPoint()).Length() > m_Border.m_Owner->m_ReconstructionDist) return;
        }
    }

    // Whether that side of the chain lies on a plane, which is then used up.
    bool AddPlaneChains(iS3_BorderRegion& region, const GVector3& inwards, const Multiline& chain, int side) {
        const auto found = std::ranges::find_if(m_Planes, [&](const BorderEndPlane* plane) {
            const double cosine = Dot(inwards, plane->Normal);
            return (side == BorderSide::Start ? cosine >= 0.0 : cosine > 0.0) &&
                   plane->HoldsContourEnd(EndPointOf(chain, side));
        });
        if (found == m_Planes.end()) return false;
        BorderLines& chains = (*found)->OuterChains;
        m_Planes.erase(found);
        ChainBorderLines(chains, &EndPointOf(chain, side), side == BorderSide::End);
        for (const Multiline& onPlane : chains) AddChain(region, onPlane, &chain);
        return true;
    }

    Border& m_Border;
    BorderLines m_Left, m_Used;
    std::vector<BorderEndPlane*> m_Planes;
};

void ComputeRegions(Border& border) {
    border.m_Regions.clear();
    border.m_JointLine = border.m_OuterChains.empty() ? border.m_SmoothLine.Clone()
                                                      : WithoutLongSegments(border.m_SmoothLine, border.m_Band);
    if (border.m_OuterChains.empty() || border.IsInlaid()) return;

    if (!border.m_JointLine.IsClosed()) {
        RegionBuilder(border).Build();
    } else if (border.m_OuterChains[0].IsClosed()) {
        iS3_BorderRegion& region = border.m_Regions.emplace_back();
        region.m_Border = &border;
        AddChain(region, border.m_OuterChains[0]);
    }
}

// ---- Regions that share a joint

// The region of the next border that goes on where this one ends, or null.
iS3_BorderRegion* SuccessorOf(const iS3_BorderRegion& region) {
    Border &border = *region.m_Border, *const next = border.m_Next;
    if (&region != &border.m_Regions.back() || !next || next->m_Prev != &border || next->m_Regions.empty())
        return nullptr;
    iS3_BorderRegion& successor = next->m_Regions.front();
    const BorderEndPlane &end = border.m_EndPlanes[BorderSide::End], &start = next->m_EndPlanes[BorderSide::Start];
    const bool meets = !end.IsFreeEnd && !start.IsFreeEnd && end.HoldsContourEnd(region.m_Line.GetLastPoint()) &&
                       start.HoldsContourEnd(successor.m_Line.GetFirstPoint());
    return meets ? &successor : nullptr;
}

struct RegionRun {
    std::vector<iS3_BorderRegion*> Regions;
    bool IsRing = false;
};

std::vector<RegionRun> GroupRegions(const std::vector<iS3_BorderRegion*>& regions) {
    std::unordered_set<const iS3_BorderRegion*> successors, grouped;
    for (const iS3_BorderRegion* const region : regions) successors.insert(SuccessorOf(*region));
    std::vector<RegionRun> runs;
    for (const bool isRing : {false, true})  // what no open run reaches lies on a ring
        for (iS3_BorderRegion* region : regions) {
            if (grouped.contains(region) || successors.contains(region) != isRing) continue;
            RegionRun& run = runs.emplace_back(RegionRun{{}, isRing});
            for (; region && grouped.insert(region).second; region = SuccessorOf(*region))
                run.Regions.push_back(region);
        }
    assert(grouped.size() == regions.size());
    return runs;
}

// The rim's vertices on the common plane between two regions whose bands differ in width.
std::vector<GPointDouble> StepBetween(const iS3_BorderRegion& a, const iS3_BorderRegion& b) {
    const GPointDouble from = a.m_Line.GetLastPoint();
    const GVector3 step = b.m_Line.GetFirstPoint() - from;
    const auto along = [&](const GPointDouble& p) { return Dot(p - from, step); };
    std::vector<GPointDouble> points;
    for (const BorderEndPlane* const plane :
         {&a.m_Border->m_EndPlanes[BorderSide::End], &b.m_Border->m_EndPlanes[BorderSide::Start]})
        for (const Multiline& chain : plane->SharedChains)
            for (const GPointDouble& p : chain)
                if (along(p) > 0.0 && along(p) < step.SquareLength()) points.push_back(p);
    std::ranges::stable_sort(points, {}, along);
    return points;
}

// The part of the border's line that a region is joined to. The outermost regions reach to the line's ends, or to the
// plane on which they meet another border's.
std::deque<GPointDouble> StretchOf(const iS3_BorderRegion& region, bool hasPredecessor, bool hasSuccessor) {
    const Border& border = *region.m_Border;
    const Multiline& line = border.m_JointLine;
    const int first = &region == &border.m_Regions.front() ? 0 : region.m_StartVertex;
    const int last = &region == &border.m_Regions.back() ? int(line.GetPointCount()) - 1 : region.m_EndVertex;
    std::deque<GPointDouble> points;
    for (int i = first; i <= last; ++i) points.push_back(line[unsigned(i)]);

    if (hasSuccessor) ClipEnd(points, border.m_EndPlanes[BorderSide::End]);
    std::ranges::reverse(points);
    if (hasPredecessor) ClipEnd(points, border.m_EndPlanes[BorderSide::Start]);
    std::ranges::reverse(points);
    return points;
}

// The contour of a run, and the line that it is to be joined to.
std::array<Multiline, 2> SidesOf(const RegionRun& run) {
    Multiline contour;
    std::deque<GPointDouble> stretches;
    const std::size_t count = run.Regions.size();
    for (std::size_t i = 0; i < count; ++i) {
        const iS3_BorderRegion& region = *run.Regions[i];
        const bool hasSuccessor = run.IsRing || i + 1 < count;
        for (const GPointDouble& p : region.m_Line) contour.InsertBack(p, 0.0);
        if (hasSuccessor)
            for (const GPointDouble& p : StepBetween(region, *run.Regions[(i + 1) % count])) contour.InsertBack(p, 0.0);
        std::ranges::copy(StretchOf(region, run.IsRing || i > 0, hasSuccessor), std::back_inserter(stretches));
    }
    // Lines that overlap aren't linked, but their contours cross, and may so close a ring.
    const bool closesByOverlap = !run.IsRing && count > 1 && contour.IsClosed() && stretches.size() > 2;
    if (closesByOverlap) TrimOvershoot(stretches);
    Multiline line(std::vector(stretches.begin(), stretches.end()));
    if (run.IsRing || closesByOverlap) contour.Close(), line.Close();
    return {contour, line};
}

// ---- Joints

// Null when there is none.
std::unique_ptr<GPolyhedron> ComputeRegionJoint(const Border& border, const Mesh& mesh,
                                                const std::array<Multiline, 2>& sides) {
    using Tangency = KylJoinContour::Tangency;
    // The middle control point of a joint's curve then lies between the two beside it. With 1, the curve would be
    // round, and bulge more.
    constexpr double ShapeFactor = double(0.732f);
    const Multiline &contour = sides[0], &line = sides[1];
    if (line.GetPointCount() < 2 || contour.IsClosed() != line.IsClosed()) return nullptr;

    KylJoinContour joiner(
        sides, {mesh, Mesh()}, Tangency::FirstToMesh | Tangency::WalkPairing, ShapeFactor, /*levelNeighbor=*/-1,
        /*pointsOnCurve=*/0, KylJoinContour::Pairing::OwnPoints, /*smoothing=*/1, KylJoinContour::KeepNormals);
    // A band of hardly more than one triangle has no room for a curve.
    const bool isStraight = !border.m_Prev && 1.5 * joiner.GetStep() > border.m_Band;
    Mesh joint = isStraight ? Mesh() : joiner.GetJunction(nullptr);
    if (isStraight || joint.Convert().HasSelfIntersection(nullptr, nullptr)) joint = StripBetween(contour, line);
    if (joint.IsEmpty()) return nullptr;
    KylJoinContour::OrientPolyOnLine(joint, mesh, contour, nullptr);
    return Data::GCompHelper::MakeUniquePolyhedron(joint);
}

}  // namespace

void KylSetBordersInternal::ComputePolyhedronJoints(Thermometer* progress) {
    Thermometer phase(0.05, ThermoShare::OfRest, progress);
    ForEachInParallel(
        m_Borders, [&](std::size_t i) { ComputeRegions(*m_Borders[i]); }, &phase);
    std::vector<iS3_BorderRegion*> regions;
    for (const auto& border : m_Borders)
        for (iS3_BorderRegion& region : border->m_Regions) regions.push_back(&region);
    if (regions.empty()) return;

    StopGauge onlyForStop(progress);
    Data::Surface::Details::OptimStructWithProgress(m_Mesh.Convert(), &onlyForStop);
    m_Mesh.UpdateNormals();
    phase.ReInitChild(1.0, ThermoShare::OfRest);
    const std::vector<RegionRun> runs = GroupRegions(regions);
    General::ThermProgress steps(&phase, double(runs.size()));
    // One after the other: the joiner's searches stamp the triangles of the mesh.
    for (const RegionRun& run : runs) {
        const std::shared_ptr<GPolyhedron> joint = ComputeRegionJoint(*run.Regions[0]->m_Border, m_Mesh, SidesOf(run));
        for (iS3_BorderRegion* const region : run.Regions) {
            region->m_Joint = joint;
            if (!joint) region->m_Border->m_Status |= KylSetBorders::Status::JointFailed;
        }
        steps.Progress(1.0, ProgressMode::Increment);
    }
}

}  // namespace kyl::Algo::Deformation
