// From the lines of the borders to the lines along which the mesh is cut. Each border finds its contour by itself, in
// parallel; the mesh is only edited between the loops. Where the contour of a closed border crosses another one, both
// are narrowed until they are apart, and if that doesn't help the shorter border gives up. Contours of open borders may
// cross: their end planes part them.
#include <algorithm>
#include <map>
#include <optional>

#include "kyl/algo/deformation/borders/KylSetBorders_internal.h"
#include "kyl/algo/selection/SelectTrianglesWithMultiline.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/insertion/SplitAtPoints_internal.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/MeshOperations_internal.h"
#include "kyl/data/surface/OptimStruct_internal.h"
#include "kyl/math/geometry/Intersection.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Deformation {

using Math::Utility::s_AbsoluteAccuracy;
using Partition::Segment::PolylineTree;

namespace {

// Runs work(border, mesh) for all borders, and then removes the triangles that it returned.
template <class Work>
void RemoveReturnedTriangles(KylSetBordersInternal& owner, const Work& work, Thermometer* progress) {
    std::vector<std::vector<Triangle*>> returned(owner.m_Borders.size());
    ForEachInParallel(
        returned, [&](std::size_t i) { returned[i] = work(*owner.m_Borders[i], owner.m_Mesh); }, progress);

    std::vector<Triangle*> triangles;
    for (const auto& some : returned) triangles.insert(triangles.end(), some.begin(), some.end());
    if (triangles.empty()) return;
    std::ranges::sort(triangles, {}, &Triangle::TableIndex);
    triangles.erase(std::unique(triangles.begin(), triangles.end()), triangles.end());

    GPolyhedron& mesh = owner.m_Mesh.Convert();
    const Data::Surface::MeshEdit edit(mesh);
    for (Triangle* const t : triangles) mesh.RemoveTriAndDel(t);
    mesh.UpdateTriUsing(GPolyhedron::DeleteUnused);
}

// ---- Crossings

bool DoSegmentsCross(const GPointDouble* a, const GPointDouble* b, GPointDouble& crossing) {
    using namespace Math::Intersection;
    const unsigned flags = IntLine3D(crossing, a[0], a[1], b[0], b[1], 0.0);
    return flags & Line3DMeet && flags & (Line3DAtA1 | Line3DInsideA | Line3DAtA2) &&
           flags & (Line3DAtB1 | Line3DInsideB | Line3DAtB2);
}

bool DoLinesCross(const PolylineTree& a, const PolylineTree& b, GPointDouble& crossing) {
    const auto isNear = [](const PolylineTree::Box& box) {
        return [box](const PolylineTree::Box& other) {
            return box.SquareDistanceTo(other) <= Math::Utility::s_AbsoluteAccuracySquare;
        };
    };
    const auto reachesB = [&](const PolylineTree::Box& box) {
        return b.FindFirst(isNear(box), [](std::uint32_t) { return true; }).has_value();
    };
    const auto crossesB = [&](std::uint32_t i) {
        const GPointDouble* const segment = &a.GetPoints()[i];
        const auto crosses = [&](std::uint32_t j) { return DoSegmentsCross(segment, &b.GetPoints()[j], crossing); };
        return b.FindFirst(isNear(PolylineTree::Box::Around(segment[0], segment[1])), crosses).has_value();
    };
    return a.FindFirst(reachesB, crossesB).has_value();
}

// One crossing for each pair of contour lines that have any, unless they belong to two open borders.
std::vector<BorderCrossing> FindContourCrossings(const std::vector<Border*>& borders) {
    struct Entry {
        Border* Owner;
        const GMultiLine* Line;
        PolylineTree Tree;
    };
    std::vector<Entry> lines;
    for (Border* const border : borders)
        for (const Multiline& line : border->m_ContourLines)
            lines.push_back({border, &line.Convert(), PolylineTree(line.Convert().GetPoints())});

    std::vector<BorderCrossing> crossings;
    for (auto a = lines.begin(); a != lines.end(); ++a)
        for (auto b = a + 1; b != lines.end(); ++b) {
            const bool isOwn = a->Owner == b->Owner;
            const bool counts = isOwn || a->Owner->m_SmoothLine.IsClosed() || b->Owner->m_SmoothLine.IsClosed();
            GPointDouble point;
            if (counts && DoLinesCross(a->Tree, b->Tree, point))
                crossings.push_back({point, {a->Line, b->Line}, {a->Owner, isOwn ? nullptr : b->Owner}});
        }
    return crossings;
}

void AttachCrossings(const std::vector<BorderCrossing>& crossings) {
    for (const BorderCrossing& crossing : crossings)
        for (Border* const border : crossing.Borders)
            if (border) border->m_Crossings.push_back(&crossing);
}

bool CanBeNarrowed(const Border* border) {
    return border && border->m_Band > border->NarrowestBand() + s_AbsoluteAccuracy;
}

bool CanPartFromOthers(const Border& border) {
    return std::ranges::any_of(border.m_Crossings, [](const BorderCrossing* crossing) {
        return std::ranges::any_of(crossing->Borders, CanBeNarrowed);
    });
}

void GiveUpContour(Border& border) {
    border.m_ContourLines.clear();
    for (const BorderCrossing* const crossing : std::exchange(border.m_Crossings, {}))
        for (Border* const other : crossing->Borders)
            if (other) std::erase(other->m_Crossings, crossing);
}

// Every pass narrows a band or drops a contour, so there are few.
void ResolveCrossings(KylSetBordersInternal& owner) {
    std::vector<Border*> working;
    for (const auto& border : owner.m_Borders) working.push_back(border.get());
    std::ranges::stable_sort(working, {}, [](const Border* border) { return border->m_SmoothLine.GetLength(); });

    while (!working.empty()) {
        const std::vector<BorderCrossing> crossings = FindContourCrossings(working);
        AttachCrossings(crossings);
        std::vector<Border*> crossed;
        for (Border* const border : working) {
            if (border->m_ContourLines.empty()) continue;
            border->m_CleaningLines.clear();
            if (border->m_Crossings.empty()) continue;
            for (const Multiline& line : border->m_ContourLines) border->m_CleaningLines.push_back(line.Clone());
            if (CanPartFromOthers(*border))
                crossed.push_back(border);
            else
                GiveUpContour(*border);
        }
        for (Border* const border : working) border->m_Crossings.clear();
        for (Border* const border : crossed)
            if (CanBeNarrowed(border)) border->ComputeRoughCleaningContour(owner.m_Mesh);
        working = std::move(crossed);
    }
}

// Where an edge passes a line within reach, although both its ends are farther away.
std::optional<GPointDouble> CrossingOf(const GPointDouble& a, const GPointDouble& b, const LineLocator& line,
                                       double reach) {
    if (line.DistanceTo(a) <= reach || line.DistanceTo(b) <= reach) return std::nullopt;
    constexpr double StepsPerReach = 4.0;  // so that no place within reach lies between two steps
    const double length = (b - a).Length();
    const int steps = int(std::min(1e4, std::ceil(StepsPerReach * length / reach)));
    GPointDouble nearest;
    double least = reach;
    for (int i = 1; i < steps;) {
        const GPointDouble p = a + (b - a) * (double(i) / steps);
        const double distance = line.DistanceTo(p), excess = 0.999 * (distance - least);
        if (distance < least) least = distance, nearest = p;
        i += 1 + int(std::clamp(excess * steps / length - 1.0, 0.0, double(steps)));  // the next ones can't be nearer
    }
    return least < reach ? std::optional(nearest) : std::nullopt;
}

}  // namespace

// An iso-line is only found on edges whose ends lie on its two sides. A long edge that passes over a line would hide
// both iso-lines beside it, so it gets a vertex there. Between two close borders it would hide their contours, and is
// halved.
void KylSetBordersInternal::PrepareMesh(Thermometer* progress) {
    if (m_Borders.empty() || m_Mesh.IsEmpty()) return;
    StopGauge onlyForStop(progress);
    Data::Surface::Details::OptimStructWithProgress(m_Mesh.Convert(), &onlyForStop);
    General::ThermProgress steps(progress, double(m_Borders.size()));
    const auto isLong = [&](const Triangle& t, int edge) {
        return (t.Corner((edge + 1) % 3) - t.Corner(edge)).SquareLength() >=
               m_ReconstructionDist * m_ReconstructionDist;
    };

    std::vector<GPointDouble> crossings;
    std::map<unsigned, int> borderCounts;  // by the indices of triangles with a long edge
    for (const auto& border : m_Borders) {
        if (border->IsInlaid()) continue;
        const LineLocator locator(border->m_SmoothLine);
        const auto [near, code] =
            Selection::SelectTrianglesWithMultiline::Compute({m_Mesh, border->m_SmoothLine, m_ReconstructionDist});
        for (const unsigned i : near.SelectedTriangles) {
            const Triangle& t = m_Mesh.GetTriangle(i);
            if (isLong(t, 0) || isLong(t, 1) || isLong(t, 2)) ++borderCounts[i];
            for (int edge = 0; edge < 3; ++edge)
                if (isLong(t, edge) && t.Neighbor[edge] && t.Neighbor[edge]->TableIndex > t.TableIndex)
                    if (const auto p =
                            CrossingOf(t.Corner(edge), t.Corner((edge + 1) % 3), locator, m_HalfReconstructionDist))
                        crossings.push_back(*p);
        }
        steps.Progress(1.0, ProgressMode::Increment);
    }

    std::vector<GPointDouble> middles;
    for (const auto& [i, count] : borderCounts) {
        const Triangle& t = m_Mesh.GetTriangle(i);
        for (int edge = 0; edge < 3 && count >= 2; ++edge)
            if (isLong(t, edge)) middles.push_back((t.Corner(edge) + t.Corner((edge + 1) % 3)) * 0.5);
    }
    if (!crossings.empty()) {
        std::vector<Multiline> points{Multiline(crossings)};
        Data::Surface::SplitAtPoints(m_Mesh, points);
    }
    for (const GPointDouble& middle : middles) {
        MeshVertex vertex(middle);
        InsertNearby(m_Mesh.Convert(), vertex, {.MaximumSquare = 1.0, .AngleLimit = AlmostFlat});
    }
}

void KylSetBordersInternal::_ComputePipeLine2(Thermometer* progress) {
    if (m_Borders.empty() || m_Mesh.IsEmpty()) return;
    StopGauge onlyForStop(progress);
    Data::Surface::Details::OptimStructWithProgress(m_Mesh.Convert(), &onlyForStop);
    for (const auto& border : m_Borders) {
        border->MeasureWorkingLine();
        if (border->IsInlaid())
            border->m_ContourLines = {border->m_Inlaid.Line};
        else
            border->BuildLocalMesh(m_Mesh);
    }

    Thermometer half(0.5, ThermoShare::OfWhole, progress);
    RemoveReturnedTriangles(*this, std::mem_fn(&Border::ComputeRoughCleaningContour), &half);
    RemoveReturnedTriangles(*this, TrimContourLines, nullptr);
    ResolveCrossings(*this);
    for (const auto& border : m_Borders) ComputeBorderEnds(*border);

    half.ReInitChild(0.5, ThermoShare::OfWhole);
    ForEachInParallel(
        m_Borders, [&](std::size_t i) { ComputeBorderPieces(*m_Borders[i]); }, &half);
    for (const auto& border : m_Borders) ShareJunctionWithNext(*border);
}

}  // namespace kyl::Algo::Deformation
