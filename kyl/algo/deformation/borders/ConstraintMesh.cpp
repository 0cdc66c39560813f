// Cuts a copy of the mesh along the lines of all borders, and sorts its parts. The rim of a part is split into chains,
// one for each stretch along a cut line, and each chain tells on which side of that line the part lies. A part whose
// rim is mostly on the inner side is a band, a "constraint mesh". Parts that no cut touches are decided by a vote of
// some of their vertices. The others are welded together again, and only then take the place of the caller's mesh.
#include <algorithm>
#include <cassert>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "kyl/algo/deformation/borders/InlaidLines_internal.h"
#include "kyl/algo/deformation/borders/KylSetBorders_internal.h"
#include "kyl/algo/reconstruction/constraint/MeshingOperations_internal.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/MergeMultilines_internal.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/insertion/ContourTrace_internal.h"
#include "kyl/partition/selection/segment/SelPrcSegPnt_3D.h"
#include "kyl/partition/selection/SelectInto_internal.h"

namespace kyl::Algo::Deformation {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Math::Utility::s_AbsoluteAccuracy;

namespace {

// Lines of borders, for finding the one nearest to a point. Threads may search together.
class LineSet {
public:
    struct Source {
        Multiline Line;
        Border* Owner = nullptr;
        BorderEndPlane* Plane = nullptr;
    };
    struct Hit {
        const Source* From = nullptr;  // null: nothing was found
        GPointDouble Start;            // of the segment
        GVector3 Direction;
        double Distance = 0.0;
    };

    explicit LineSet(std::vector<Source>& sources) : m_Search(LinesOf(sources)) {
        for (const Source& source : sources) m_Sources[&source.Line.Convert()] = &source;
    }

    Hit FindClosestSegment(const GPointDouble& p) const {
        Partition::Selection::SelPrcSegPnt_3D nearest(p);
        Partition::Selection::SelectedComp best;
        Select(m_Search.Grid->GetRootCell(), nearest, {.Best = &best});
        if (!best.m_Comp) return {};
        const auto* const segment =
            static_cast<const Partition::Segment::KylSeg3D*>(static_cast<Partition::Segment::Segment3D*>(best.m_Comp));
        // The grid's segments run against their lines.
        return {m_Sources.at(segment->Polyline), segment->P1, -segment->Dir, std::sqrt(best.m_Score)};
    }

private:
    static std::vector<GMultiLine*> LinesOf(std::vector<Source>& sources) {
        std::vector<GMultiLine*> lines;
        for (Source& source : sources) lines.push_back(&source.Line.Convert());
        return lines;
    }

    Fusion::Details::MergeMultilines_internal m_Search;
    std::unordered_map<const GMultiLine*, const Source*> m_Sources;
};

struct iS3_MeshPartChain {
    Multiline m_Chain;  // runs as its cut line does
    Border* m_Border = nullptr;
    BorderEndPlane* m_EndPlane = nullptr;
    double m_Inwardness = 0.0;  // above 0 when the part lies on the band's side of it, or on that which goes
    InlaidSide m_Side{};        // of an inlaid line

    bool IsOnSharedPlane() const { return m_EndPlane && !m_EndPlane->IsFreeEnd; }
};

struct iS3_MeshPartSel {
    Mesh m_Mesh;
    double m_InsideLength = 0.0, m_OutsideLength = 0.0;  // of its chains; or votes
    std::vector<Border*> m_Borders;                      // in whose bands it lies
    std::vector<iS3_MeshPartChain> m_Chains;             // in the end, those of which it lies outside

    bool IsInside() const { return m_InsideLength > m_OutsideLength; }
    void AddBorder(Border* border) {
        if (std::ranges::find(m_Borders, border) == m_Borders.end()) m_Borders.push_back(border);
    }
};

// ---- Chains

struct RimEdge {
    const Triangle* Face = nullptr;
    int Edge = 0;
    LineSet::Hit Cut;  // none for an edge that was free before

    const GPointDouble& From() const { return Face->Corner(Edge); }
    const GPointDouble& To() const { return Face->Corner(NextCorner(Edge)); }
};

// The loop of free edges that begins with the given one; or as much of it as is linked soundly.
std::vector<RimEdge> WalkRim(const Triangle* t, int edge, const LineSet& cutLines, std::vector<bool>& isWalked) {
    namespace Walk = Data::Surface::GPolyhedron2;
    std::vector<RimEdge> rim;
    while (!isWalked[3 * std::size_t(t->TableIndex) + edge]) {
        isWalked[3 * std::size_t(t->TableIndex) + edge] = true;
        RimEdge& last = rim.emplace_back(RimEdge{t, edge, {}});
        if (t->GetAttribEdge(edge)) last.Cut = cutLines.FindClosestSegment((last.From() + last.To()) * 0.5);

        Triangle* next = nullptr;
        signed char nextEdge = 0, nextVertex = 0;
        if (Walk::NextFacetOnContour(t, short(edge), short(NextCorner(edge)), next, nextEdge, nextVertex, nullptr,
                                     Walk::BorderWalkMode::AcceptNoDamage) != Walk::BorderWalkResult::Found)
            break;
        t = next;
        edge = nextEdge;
    }
    return rim;
}

// Of consecutive edges along one cut line. All of them are asked for side and direction, each by its length: a single
// triangle may have its third corner on the cut too.
iS3_MeshPartChain MakeChain(std::span<const RimEdge> edges) {
    const LineSet::Source& source = *edges[0].Cut.From;
    iS3_MeshPartChain chain{Multiline{edges[0].From()}, source.Owner, source.Plane};
    chain.m_Side.Owner = source.Owner;
    double forwards = 0.0;
    for (const RimEdge& edge : edges) {
        chain.m_Chain.InsertBack(edge.To(), 0.0);
        const GVector3 along = edge.To() - edge.From();
        forwards += Dot(along, edge.Cut.Direction);
        if (source.Owner->IsInlaid()) {
            chain.m_Side.AddEdge(*edge.Face, edge.Edge);
            continue;
        }

        const GPointDouble& opposite = edge.Face->Corner(PreviousCorner(edge.Edge));
        const double depth = source.Plane ? source.Plane->HeightOf(opposite)
                                          : source.Owner->m_Band - source.Owner->m_Locator.DistanceTo(opposite);
        if (std::abs(depth) > s_AbsoluteAccuracy) chain.m_Inwardness += std::copysign(along.Length(), depth);
    }
    if (forwards < 0.0) chain.m_Chain.Reverse();
    chain.m_Side.SetDirection(forwards > 0.0);
    return chain;
}

std::vector<iS3_MeshPartChain> ExtractChains(const GPolyhedron& part, const LineSet& cutLines) {
    const auto changesLine = [](const RimEdge& a, const RimEdge& b) { return a.Cut.From != b.Cut.From; };
    const auto afterChange = [&](auto first, auto last) {
        const auto change = std::adjacent_find(first, last, changesLine);
        return change == last ? last : change + 1;
    };
    std::vector<iS3_MeshPartChain> chains;
    std::vector<bool> isWalked(3 * std::size_t(part.Triangles.size()));
    for (const Triangle* const t : part.Triangles)
        for (int edge = 0; edge < 3; ++edge) {
            if (t->Neighbor[edge] || !t->GetAttribEdge(edge)) continue;
            std::vector<RimEdge> rim = WalkRim(t, edge, cutLines, isWalked);
            if (!rim.empty() && &rim.back().To() == &rim.front().From())  // a loop: begin where a chain does
                std::rotate(rim.begin(), afterChange(rim.begin(), rim.end()), rim.end());
            for (auto first = rim.begin(), last = first; first != rim.end(); first = last) {
                last = afterChange(first, rim.end());
                if (first->Cut.From) chains.push_back(MakeChain({first, last}));
            }
        }
    std::erase_if(chains, [](const iS3_MeshPartChain& chain) { return chain.m_Chain.GetPointCount() < 2; });
    return chains;
}

// ---- Inside or outside

bool LiesWithinBands(const GPolyhedron& part, const LineSet& borderLines) {
    return std::ranges::all_of(part.Vertices, [&](const MeshVertex* v) {
        const LineSet::Hit hit = borderLines.FindClosestSegment(v->Position);
        return hit.From && !hit.From->Owner->IsInlaid() && hit.Distance <= hit.From->Owner->m_Band + s_AbsoluteAccuracy;
    });
}

// Decides for each inlaid line which of the parts beside it lies on the side that goes.
void PartInlaidLines(std::vector<iS3_MeshPartSel>& parts, double reconstructionDistance) {
    std::vector<InlaidSide> sides;
    for (const iS3_MeshPartSel& part : parts) {
        const auto isInlaid = [](const iS3_MeshPartChain& chain) { return chain.m_Border->IsInlaid(); };
        if (std::ranges::none_of(part.m_Chains, isInlaid)) continue;
        const double area = part.m_Mesh.ComputeSurface();
        for (const iS3_MeshPartChain& chain : part.m_Chains) {
            if (!isInlaid(chain)) continue;
            InlaidSide& side = sides.emplace_back(chain.m_Side);
            side.Area = area;
            side.IsStrip = std::ranges::all_of(part.m_Mesh.Convert().Vertices, [&](const MeshVertex* v) {
                return chain.m_Border->m_Locator.DistanceTo(v->Position) <= reconstructionDistance;
            });
        }
    }
    ChooseStayingSides(sides, 0.5 * reconstructionDistance);
    for (iS3_MeshPartSel& part : parts)
        for (iS3_MeshPartChain& chain : part.m_Chains)
            if (chain.m_Border->IsInlaid())
                chain.m_Inwardness = chain.m_Side.IsLeft == chain.m_Border->m_KeepsLeft ? -1.0 : 1.0;
}

void ClassifyMeshPart(iS3_MeshPartSel& part, const LineSet& borderLines) {
    for (const iS3_MeshPartChain& chain : std::exchange(part.m_Chains, {})) {
        if (chain.m_Inwardness > 0.0) {
            part.m_InsideLength += chain.m_Chain.GetLength();
            part.AddBorder(chain.m_Border);
        } else if (chain.m_Inwardness < 0.0 || chain.m_EndPlane) {
            if (!chain.IsOnSharedPlane()) part.m_OutsideLength += chain.m_Chain.GetLength();
            part.m_Chains.push_back(chain);
        }
    }
    if (part.m_InsideLength > 0.0 && part.m_OutsideLength > 0.0 &&
        LiesWithinBands(part.m_Mesh.Convert(), borderLines)) {
        part.m_Chains.clear();
        part.m_OutsideLength = 0.0;
    }
}

// A crumb that end planes have cut off.
bool IsSliver(const iS3_MeshPartSel& part, double distance) {
    return part.m_OutsideLength > part.m_InsideLength && part.m_OutsideLength < distance / 3.0 &&
           std::ranges::all_of(part.m_Chains, [](const iS3_MeshPartChain& chain) { return chain.m_EndPlane; }) &&
           part.m_Mesh.ComputeSurface() < distance * distance;
}

// Whether a closed line runs anticlockwise around the point, judged by its nearest segment.
bool IsEnclosed(const GPointDouble& p, const LineSet::Hit& hit) {
    return Dot(Cross(hit.Start - p, hit.Direction), hit.From->Owner->m_Normal) > 0.0;
}

// A closed border whose mesh stays outside of its line.
bool IsHole(const Border& border) {
    if (!border.m_SmoothLine.IsClosed() || border.m_OuterChains.empty()) return false;
    if (border.IsInlaid()) return border.m_IsHole;
    const auto area = [&](const Multiline& loop) {
        GVector3 sum;
        for (unsigned i = 0; i + 1 < loop.GetPointCount(); ++i)
            sum += Cross(loop[i] - border.m_Center, loop[i + 1] - border.m_Center);
        return std::abs(Dot(sum, border.m_Normal));
    };
    return area(border.m_Pieces[0]) > area(border.m_SmoothLine);
}

// Whether a point lies in a band. Candidates that are farther away than the part is large drop out.
bool VotesForBand(const GPointDouble& p, double partSize, std::vector<Border*>& candidates, iS3_MeshPartSel& part) {
    bool isInside = false;
    std::erase_if(candidates, [&](Border* border) {
        double distance = 0.0;
        if (!border->IsPointInCleaningZone(p, distance)) return distance > partSize;
        part.AddBorder(border);
        isInside = true;
        return false;
    });
    return isInside;
}

void VoteMeshPart(iS3_MeshPartSel& part, const LineSet& borderLines, const KylSetBordersInternal& owner,
                  const std::vector<Border*>& holes) {
    constexpr double MostVotes = 64.0;  // so many vertices tell the side as well as all of them
    const GPolyhedron& mesh = part.m_Mesh.Convert();
    GPointDouble low, high;
    mesh.GetBoundingBox(low, high);
    std::vector<Border*> candidates;
    for (const auto& border : owner.m_Borders) candidates.push_back(border.get());

    part.m_InsideLength = part.m_OutsideLength = 0.0;
    const double count = mesh.Vertices.size();
    for (double k = 0.0; k < count; k += std::max(1.0, count / MostVotes)) {
        const GPointDouble& p = mesh.Vertices[std::size_t(k)]->Position;
        const LineSet::Hit hit = borderLines.FindClosestSegment(p);
        bool isInside = hit.From && hit.Distance <= owner.m_ReconstructionDist + s_AbsoluteAccuracy &&
                        VotesForBand(p, (high - low).Length(), candidates, part);
        if (!isInside && hit.From && hit.Distance > hit.From->Owner->m_Band &&
            std::ranges::find(holes, hit.From->Owner) != holes.end())
            // The top of half a ball on the line is 1.41 radii away from it.
            isInside = hit.Distance <= 1.5 * hit.From->Owner->m_Radius && IsEnclosed(p, hit);
        ++(isInside ? part.m_InsideLength : part.m_OutsideLength);
    }
}

// ---- The results

void ForgetChains(Border& border) {
    border.m_OuterChains.clear();
    for (BorderEndPlane* const plane : border.GetPlanes()) plane->OuterChains.clear(), plane->SharedChains.clear();
}

void HandChainsToBorders(const iS3_MeshPartSel& part) {
    for (const iS3_MeshPartChain& chain : part.m_Chains) {
        BorderLines& lines = !chain.m_EndPlane         ? chain.m_Border->m_OuterChains
                             : chain.IsOnSharedPlane() ? chain.m_EndPlane->SharedChains
                                                       : chain.m_EndPlane->OuterChains;
        lines.push_back(chain.m_Chain);
    }
}

// The parts that are taken out. A band that nothing would replace stays in the mesh; but what lies within an inlaid
// line goes with the surface around it.
std::vector<bool> FindPartsTakenOut(const std::vector<iS3_MeshPartSel>& parts) {
    std::vector<bool> isTakenOut(parts.size());
    std::unordered_set<const Border*> surroundedByNothing;
    const auto goes = [&](const Border* border) {
        return !border->m_OuterChains.empty() || surroundedByNothing.contains(border);
    };
    for (bool hasChanged = true; std::exchange(hasChanged, false);) {  // each time but the last, a part more goes
        for (std::size_t i = 0; i < parts.size(); ++i) {
            const iS3_MeshPartSel& part = parts[i];
            if (isTakenOut[i] || !part.IsInside()) continue;
            if (!part.m_Borders.empty() && std::ranges::none_of(part.m_Borders, goes)) continue;
            isTakenOut[i] = hasChanged = true;
            for (const iS3_MeshPartChain& chain : part.m_Chains)
                if (chain.m_Border->IsInlaid()) surroundedByNothing.insert(chain.m_Border);
        }
    }
    return isTakenOut;
}

std::vector<iS3_MeshPartSel> CutCopyIntoParts(const Mesh& mesh, const std::vector<LineSet::Source>& cuts,
                                              Thermometer* progress) {
    BorderLines lines;
    Mesh copy = mesh.Clone();
    for (const LineSet::Source& cut : cuts) {
        lines.push_back(cut.Line);
        if (cut.Owner->IsInlaid()) Data::Surface::Details::InsertLaidLine(copy, cut.Line);
    }
    std::vector<iS3_MeshPartSel> parts;
    for (const Mesh& part :
         Reconstruction::CutAlongLines(copy, lines, {.AngleLimit = AlmostFlat, .Progress = progress}))
        parts.emplace_back().m_Mesh = part;
    return parts;
}

}  // namespace

void KylSetBordersInternal::ComputeConstraintMesh(Thermometer* progress) {
    std::vector<LineSet::Source> lines, cuts;
    for (const auto& border : m_Borders) {
        ForgetChains(*border);  // of an attempt that broke off
        border->m_ConstraintMeshes.clear();
        if (border->m_Pieces.empty()) continue;
        lines.push_back({border->m_SmoothLine, border.get()});
        for (const Multiline& piece : border->m_Pieces) cuts.push_back({piece, border.get()});
        for (BorderEndPlane* const plane : border->GetPlanes())
            for (const Multiline& line : plane->Lines) cuts.push_back({line, border.get(), plane});
    }
    if (cuts.empty()) return;

    std::vector<iS3_MeshPartSel> parts = CutCopyIntoParts(m_Mesh, cuts, progress);
    assert(std::ranges::none_of(parts, [](const iS3_MeshPartSel& part) { return part.m_Mesh.IsEmpty(); }));
    const LineSet borderLines(lines), cutLines(cuts);
    ForEachInParallel(parts,
                      [&](std::size_t i) { parts[i].m_Chains = ExtractChains(parts[i].m_Mesh.Convert(), cutLines); });
    PartInlaidLines(parts, m_ReconstructionDist);
    ForEachInParallel(parts, [&](std::size_t i) { ClassifyMeshPart(parts[i], borderLines); });
    std::erase_if(parts, [&](const iS3_MeshPartSel& part) { return IsSliver(part, m_ReconstructionDist); });
    for (const iS3_MeshPartSel& part : parts)
        if (!part.IsInside()) HandChainsToBorders(part);

    std::vector<Border*> holes;
    for (const auto& border : m_Borders)
        if (IsHole(*border)) holes.push_back(border.get());
    ForEachInParallel(parts, [&](std::size_t i) {
        if (parts[i].m_InsideLength == parts[i].m_OutsideLength) VoteMeshPart(parts[i], borderLines, *this, holes);
    });

    m_ConstraintMeshes.clear();
    GPolyhedron::MeshTable staying;
    const std::vector<bool> isTakenOut = FindPartsTakenOut(parts);
    for (std::size_t i = 0; i < parts.size(); ++i) {
        iS3_MeshPartSel& part = parts[i];
        if (isTakenOut[i]) {
            m_ConstraintMeshes.push_back(part.m_Mesh);
            for (Border* const border : part.m_Borders) border->m_ConstraintMeshes.push_back(&part.m_Mesh.Convert());
        } else {
            staying.Add(new GPolyhedron(std::move(part.m_Mesh.Convert())));
        }
    }
    for (const auto& border : m_Borders)
        if (border->m_ConstraintMeshes.empty()) ForgetChains(*border);  // its cut is welded shut again
    if (m_ConstraintMeshes.empty()) return;

    GPolyhedron rest;
    rest.AddCompound(staying, /*orient=*/0, nullptr);
    for (Triangle* const t : rest.Triangles) t->Flags &= std::uint8_t(~Triangle::EdgeFlags);
    GPolyhedron::Swap(m_Mesh.Convert(), rest);
}

}  // namespace kyl::Algo::Deformation
