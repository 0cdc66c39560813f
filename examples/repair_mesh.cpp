// From a broken mesh to a sound one: lists the defects, heals, fills the holes, reduces, and tells what remains. A step
// that would leave the mesh worse is undone.
//
//     repair_mesh broken.stl sound.stl
//     repair_mesh broken.stl light.stl 5000     with so many triangles
//     repair_mesh                               a generated ring
#include <algorithm>
#include <array>
#include <charconv>
#include <functional>
#include <iomanip>
#include <map>
#include <numbers>
#include <optional>
#include <set>
#include <span>
#include <tuple>
#include <unordered_map>
#include <unordered_set>

#include "Files.h"
#include "kyl/algo/deformation/reduction/ReduceMesh.h"
#include "kyl/algo/meshhealing/ComputeSelfIntersections.h"
#include "kyl/algo/meshhealing/HealMesh.h"
#include "kyl/algo/meshhealing/SuppressDoubleTriangles.h"
#include "kyl/algo/meshhealing/TrianglesSplit.h"
#include "kyl/algo/meshrepair/MergeDoubleVertices.h"
#include "kyl/algo/meshrepair/RepairNonManifoldMesh.h"
#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/algo/reconstruction/hole/FillHole.h"
#include "kyl/algo/reconstruction/hole/MeshHole.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/edit/TriangleToolbox.h"
#include "kyl/data/surface/GetSubMesh.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/MeshExt.h"
#include "MeshDefects.h"
#include "Samples.h"

using namespace kyl;
using namespace kyl::Examples;

namespace {

const std::string Usage = "usage: repair_mesh [INPUT OUTPUT [TRIANGLES]]\n  INPUT      a mesh: " + MeshesRead +
                          "\n  OUTPUT     the repaired one, without colours and textures: " + MeshesWritten + R"(
  TRIANGLES  how many it may have; without a number it isn't reduced
Without files, a sample is written into the current folder, and repaired.)";

// To the last digit.
bool AreSame(const Mesh& a, const Mesh& b) {
    const auto isSamePlace = [](const MeshVertex* v, const MeshVertex* w) { return PlaceOf(*v) == PlaceOf(*w); };
    return a.Convert() == b.Convert() && std::ranges::equal(a.GetVertices(), b.GetVertices(), isSamePlace);
}

// Whether a step that leaves a mesh worse is undone, or may be made up for by the next ones.
enum class Keep { Better, All };

// What a step has made of a mesh, or the same mesh where that was no better.
struct Attempt {
    std::string Title;
    double Tolerance;
    Keep Kept;
    Mesh Before, After;
    Defects Left;
};

// Takes a step, and keeps the better mesh of the two. Several ways to a sound mesh may pass through the same ones: what
// was tried there isn't done again.
void Try(const char* title, double tolerance, const std::function<void(Mesh&, ProgressLine&)>& step, Mesh& mesh,
         Defects& defects, Keep keep = Keep::Better) {
    static std::vector<Attempt> attempts;
    const auto former = std::ranges::find_if(attempts, [&](const Attempt& attempt) {
        return attempt.Title == title && attempt.Tolerance == tolerance && attempt.Kept == keep &&
               attempt.Before.IsShallowCopy(mesh);
    });
    if (former != attempts.end()) {
        mesh = former->After;
        defects = former->Left;
        return;
    }
    const Mesh before = mesh;
    ProgressLine line(title);
    Mesh changed = mesh.Clone();
    step(changed, line);
    if (!AreSame(changed, mesh)) {
        const auto findLeft = [&] {
            return FindDefects(changed, FindFaultyTriangles(changed, AccuracyOf(changed), mesh, *defects.Faulty));
        };
        const Defects left = changed.IsEmpty() ? defects : findLeft();
        if (changed.IsEmpty() || (keep == Keep::Better && left.IsWorseThan(defects))) {
            line.Remark("undone, since the mesh would be worse");
        } else {
            mesh = changed;
            defects = left;
        }
    }
    attempts.push_back({title, tolerance, keep, before, mesh, defects});
    constexpr std::size_t MostKept = 2'000'000;  // triangles, which take a gigabyte
    std::size_t kept = 0;
    const auto isTooMuch = [&](const Attempt& attempt) {
        if (!attempt.After.IsShallowCopy(attempt.Before)) kept += attempt.After.GetTriangleCount();
        return kept > MostKept;
    };
    const auto last = std::ranges::find_if(attempts.rbegin(), attempts.rend(), isTooMuch);
    attempts.erase(attempts.begin(), last.base());
}

// Sheets that meet in an edge or a point get vertices of their own there.
void MakeManifold(Mesh& mesh) {
    using Algo::MeshRepair::RepairNonManifoldMesh;
    RepairNonManifoldMesh::InOut inOut{&mesh};
    RepairNonManifoldMesh::Compute({.RepairOnlyTopologicalError = true}, inOut);
}

// Welds, removes what is there twice, cuts along crossings and drops what lies inside. The tolerance is a share of the
// size.
void Heal(Mesh& mesh, ProgressLine& line, double tolerance) {
    using Algo::MeshHealing::Experimental::HealMesh;
    const auto [healed, exitCode] = HealMesh::Compute({&mesh, tolerance * mesh.ComputeMaxDimension(), line.Gauge()});
    if (exitCode == HealMesh::ExitCode::Success) mesh = healed.Mesh;
    if (exitCode != HealMesh::ExitCode::Success || healed.FailedPartCount > 0) line.Remark("not all of it");
    MakeManifold(mesh);
}

// Borders that lie on each other become one edge.
void JoinBorders(Mesh& mesh) {
    using Algo::MeshRepair::Details::MergeDoubleVertices;
    const double tolerance = AccuracyOf(mesh);
    const auto [joined, exitCode] = MergeDoubleVertices::Compute({&mesh, tolerance * tolerance});
    if (exitCode == MergeDoubleVertices::ExitCode::Success) mesh = joined.Mesh;
    MakeManifold(mesh);
}

using Step = std::function<void(Mesh&, const std::vector<bool>&)>;  // gets a mesh, and which triangles are at fault

// By the number of the triangle. In a part of a mesh, sheets that touch at its rim may seem to run opposite ways, and
// have been turned: so has what was made between such triangles.
std::vector<bool> FindTurned(const Mesh& part, const Mesh& worked, const std::vector<std::uint32_t>& same) {
    std::vector<bool> isTurned(worked.GetTriangleCount()), isKnown(worked.GetTriangleCount());
    std::vector<const Triangle*> known;
    for (std::uint32_t i = 0; i < same.size(); ++i) {
        if (same[i] == None) continue;
        const Triangle &former = part.GetTriangle(i), &t = worked.GetTriangle(same[i]);
        isTurned[same[i]] = Dot(former.GetNormal(0), t.GetNormal(0)) < 0.0;
        isKnown[same[i]] = true;
        known.push_back(&t);
    }
    for (std::size_t i = 0; i < known.size(); ++i)
        for (const Triangle* const n : known[i]->Neighbor) {
            if (!n || isKnown[n->TableIndex]) continue;
            isKnown[n->TableIndex] = true;
            isTurned[n->TableIndex] = isTurned[known[i]->TableIndex];
            known.push_back(n);
        }
    return isTurned;
}

// Puts back what was made of a part of a mesh: of the triangles with these numbers, in this order. Nothing where those
// at its rim have changed.
std::optional<Mesh> PutBack(const Mesh& mesh, const std::vector<unsigned>& taken, const Mesh& part,
                            const Mesh& worked) {
    std::vector<bool> isTaken(mesh.GetTriangleCount()), isOutside(mesh.GetVertexCount());
    for (const unsigned t : taken) isTaken[t] = true;
    std::vector<unsigned> corners;
    for (const Triangle* const t : mesh.GetTriangles()) {
        if (isTaken[t->TableIndex]) continue;
        for (const MeshVertex* const v : t->Vertex) {
            isOutside[v->TableIndex] = true;
            corners.push_back(v->TableIndex);
        }
    }
    std::set<Place> rim;
    for (const unsigned i : taken)
        for (const MeshVertex* const v : mesh.GetTriangle(i).Vertex)
            if (isOutside[v->TableIndex]) rim.insert(PlaceOf(*v));
    const auto isOnRim = [&](const MeshVertex* v) { return rim.contains(PlaceOf(*v)); };

    const std::vector<std::uint32_t> same = FindSame(part, worked);
    std::vector<const Triangle*> formers(worked.GetTriangleCount());
    for (std::size_t i = 0; i < taken.size(); ++i) {
        const Triangle& t = mesh.GetTriangle(taken[i]);
        if (same[i] != None)
            formers[same[i]] = &t;
        else if (std::ranges::any_of(t.Vertex, isOnRim))
            return {};
    }
    const std::vector<bool> isTurned = FindTurned(part, worked, same);
    for (const Triangle* const t : worked.GetTriangles()) {
        const Triangle* const former = formers[t->TableIndex];
        for (const MeshVertex* const w : t->Vertex) {
            if (!isOnRim(w)) {
                corners.push_back(mesh.GetVertexCount() + w->TableIndex);
                continue;
            }
            if (!former) return {};
            const auto isThere = [&](const MeshVertex* v) { return PlaceOf(*v) == PlaceOf(*w); };
            corners.push_back((*std::ranges::find_if(former->Vertex, isThere))->TableIndex);
        }
        if (isTurned[t->TableIndex]) std::swap(corners.back(), corners[corners.size() - 2]);
    }
    std::vector<GPointDouble> points;
    for (const MeshVertex* const v : mesh.GetVertices()) points.push_back(v->Position);
    for (const MeshVertex* const v : worked.GetVertices()) points.push_back(v->Position);
    auto [joined, exitCode] = Algo::Reconstruction::CreateMesh::Compute({points, corners});
    if (exitCode != Algo::Reconstruction::CreateMesh::ExitCode::Success) return {};
    joined.Convert().UpdateTriUsing(GPolyhedron::DeleteUnused);
    return joined;
}

constexpr std::uint32_t Large = 10'000;  // triangles: work on all of them takes seconds

// Of a large mesh, works on what lies within the reach of the triangles at fault. If that is most of it, or can't be
// put back, the step gets the whole mesh.
void WorkAround(Mesh& mesh, const std::vector<bool>& isFaulty, double reach, const Step& step) {
    using Algo::MeshToolbox::GetSubMesh;
    if (mesh.GetTriangleCount() < Large) return step(mesh, std::vector<bool>(isFaulty.size(), true));
    std::vector<bool> isNear(mesh.GetVertexCount());
    for (const unsigned t : FindNear(mesh, isFaulty, reach))
        for (const MeshVertex* const v : mesh.GetTriangle(t).Vertex) isNear[v->TableIndex] = true;
    std::vector<unsigned> taken;
    for (const Triangle* const t : mesh.GetTriangles())
        if (std::ranges::any_of(t->Vertex, [&](const MeshVertex* v) { return isNear[v->TableIndex]; }))
            taken.push_back(t->TableIndex);
    if (taken.empty()) return;
    if (2 * taken.size() < mesh.GetTriangleCount()) {
        const auto [part, exitCode] = GetSubMesh::Compute({mesh, taken, false});
        if (exitCode != GetSubMesh::ExitCode::Success) throw std::runtime_error("a part can't be copied");
        std::vector<bool> isFaultyPart;
        for (const unsigned t : taken) isFaultyPart.push_back(isFaulty[t]);
        Mesh worked = part.ExtractedMesh.Clone();
        step(worked, isFaultyPart);
        if (const std::optional<Mesh> joined = PutBack(mesh, taken, part.ExtractedMesh, worked)) {
            mesh = *joined;
            JoinBorders(mesh);
            return;
        }
    }
    step(mesh, isFaulty);
}

// Open sheets have no inside that could tell which side of a crossing may go. So all stays, and the line becomes a row
// of edges, along which the sheets touch. Vertices within the tolerance become one. Only cuts triangles that cross
// others, and what touches these.
void CutCrossings(Mesh& mesh, ProgressLine& line, double tolerance, const std::vector<bool>& isCrossing) {
    using namespace Algo::MeshHealing::Details;
    auto [found, foundCode] =
        ComputeSelfIntersections::Compute({.Mesh = &mesh, .Tolerance = tolerance, .TheThermometer = line.Gauge()});
    std::erase_if(found.Intersections, [&](const TriangleIntersection& record) {
        return !isCrossing[record.Triangles.first->TableIndex] && !isCrossing[record.Triangles.second->TableIndex];
    });
    const auto [cut, exitCode] = TrianglesSplit::Compute(
        {.Mesh = &mesh, .Intersections = &found.Intersections, .Tolerance = tolerance, .KeepOverlappingChunks = true});
    if (exitCode != TrianglesSplit::ExitCode::Success) return line.Remark("not possible");
    mesh = SuppressDoubleTriangles::Compute({&cut.Mesh}).Output.Mesh;  // where sheets lie on each other
    MakeManifold(mesh);
}

// Needles and caps, as cuts and patches leave them too. Vertices within the tolerance become one.
void RemoveFlatTriangles(Mesh& mesh, ProgressLine& line, double tolerance) {
    using namespace Algo::MeshHealing::Details;
    const auto [output, exitCode] = HealMesh::Compute({.Mesh = &mesh,
                                                       .Tolerance = tolerance,
                                                       .InitialSteps = {HealingStep::MeshAnalysis},
                                                       .ParallelSteps = {HealingStep::SuppressDegeneratedTriangles},
                                                       .ProgressBar = line.Gauge()});
    if (exitCode == HealMesh::ExitCode::Success) mesh = output.Mesh;  // else they are told of at the end
    MakeManifold(mesh);
}

// What the removal of flat triangles may change.
std::vector<bool> FindFlatAndFolded(const Mesh& mesh, double tolerance) {
    std::vector<bool> found(mesh.GetTriangleCount());
    for (const Triangle* const t : mesh.GetTriangles()) {
        double shortest = std::numeric_limits<double>::max(), longest = 0.0;
        for (const int k : {0, 1, 2}) {
            const double length = (t->Corner((k + 1) % 3) - t->Corner(k)).Length();
            shortest = std::min(shortest, length);
            longest = std::max(longest, length);
        }
        found[t->TableIndex] = shortest <= tolerance || t->GetArea() <= tolerance * longest;
    }
    for (const auto& [a, b] : FindFoldedPairs(mesh)) found[a] = found[b] = true;
    return found;
}

// One for all that lie in a place: a triangle that hangs in a hole by its corners would else be covered with the hole.
// Not where whole edges touch, for they would join more than two triangles.
void JoinVertices(Mesh& mesh) {
    if (FindTouchingEdges(mesh).Count > 0) return;
    using Algo::MeshRepair::Details::MergeDoubleVertices;
    const double tolerance = 1e-9 * mesh.ComputeMaxDimension();
    const auto [joined, exitCode] = MergeDoubleVertices::Compute({&mesh, tolerance * tolerance});
    if (exitCode == MergeDoubleVertices::ExitCode::Success) mesh = joined.Mesh;
}

// What spans a border. It can't be less than half the sum of p x q over the edges from p to q: that is much for the
// outline of a flat sheet, and next to nothing for a slit, however long.
double LeastAreaWithin(const Algo::Reconstruction::MeshHole& hole) {
    const GPointDouble origin = hole.GetContour()->First->BorderVertex->Position;
    GVector3 sum;
    hole.ForEachCell([&](const auto& cell) {
        sum += Cross(cell.BorderVertex->Position - origin, cell.Next->BorderVertex->Position - origin);
    });
    return 0.5 * sum.Length();
}

// How many triangles the edges between vertices of any border have. Holes that touch in several vertices may be closed
// one over the other: then an edge gets a third triangle.
class BorderEdges {
public:
    BorderEdges(const Mesh& mesh, const std::vector<Algo::Reconstruction::MeshHole>& holes) {
        for (const auto& hole : holes)
            hole.ForEachCell([&](const auto& cell) { m_Vertices.insert(cell.BorderVertex); });
        for (const Triangle* const t : mesh.GetTriangles()) Add(*t);
    }
    // False if that gives an edge more than two.
    bool Add(const Triangle& t) {
        bool isFree = true;
        for (int i = 0; i < 3; ++i) isFree &= !IsKnown(t, i) || ++m_Counts[EndsOf(t, i)] <= 2;
        return isFree;
    }
    void Remove(const Triangle& t) {
        for (int i = 0; i < 3; ++i)
            if (IsKnown(t, i)) --m_Counts[EndsOf(t, i)];
    }

private:
    using Ends = std::pair<const MeshVertex*, const MeshVertex*>;
    static Ends EndsOf(const Triangle& t, int i) { return std::minmax(t.Vertex[i], t.Vertex[(i + 1) % 3]); }
    bool IsKnown(const Triangle& t, int i) const {
        return m_Vertices.contains(t.Vertex[i]) && m_Vertices.contains(t.Vertex[(i + 1) % 3]);
    }

    std::unordered_set<const MeshVertex*> m_Vertices;
    std::map<Ends, int> m_Counts;
};

// Where a triangle hangs into a hole, only a patch that partly lies on it can close that.
enum class Patches { StandFree, MayTouch };

// Whether a patch spans the inside of a part, from openings on one side to those on the other, as a border that runs
// around both makes it. Then it all but encloses a space, where the two sides of a slit in a thin wall lie close.
bool SpansInside(double area, double leastArea, double volume) {
    constexpr double MostOfSlit = 0.05, LeastEnclosed = 0.02;  // a cube encloses 0.07
    return leastArea < MostOfSlit * area && std::abs(volume) > LeastEnclosed * std::pow(area, 1.5);
}

// Unless it would take more than an area. What is made of a hole that can't be closed goes again.
bool Fill(Mesh& mesh, Algo::Reconstruction::MeshHole& hole, double mostArea, Patches patches, BorderEdges& edges,
          Thermometer* progress) {
    using Algo::Reconstruction::FillHole;
    const double leastArea = LeastAreaWithin(hole);
    if (leastArea > mostArea) return false;
    const std::uint32_t count = mesh.GetTriangleCount();
    const bool standsFree = patches == Patches::StandFree;
    const bool isFilled = FillHole::Compute({.StopIfIntersection = standsFree, .ProgressBar = progress},
                                            {&mesh, &hole}) == FillHole::ExitCode::Success;
    std::vector<unsigned> added;
    double area = 0.0, volume = 0.0;
    bool isClear = true;
    for (std::uint32_t i = count; i < mesh.GetTriangleCount(); ++i) {
        added.push_back(i);
        const Triangle &t = mesh.GetTriangle(i), &first = mesh.GetTriangle(count);
        area += t.GetArea();
        volume += Dot(t.Corner(0) - first.Corner(0), Cross(t.Corner(1) - t.Corner(0), t.Corner(2) - t.Corner(0))) / 6.0;
        isClear &= edges.Add(mesh.GetTriangle(i));
    }
    constexpr double Small = 0.125;  // of the most area: such a patch does little harm, whatever it spans
    const bool isFit = standsFree ? isClear : area <= Small * mostArea || !SpansInside(area, leastArea, volume);
    if (isFilled && isFit && area <= mostArea) return true;
    for (const unsigned i : added) edges.Remove(mesh.GetTriangle(i));
    mesh.DeleteTriangles(added);
    return false;
}

// Neighbours, and triangles of parts that touch in an edge.
Pairs FindAllFolded(const Mesh& mesh) {
    Pairs pairs = FindTouchingEdges(mesh).Folded;
    std::ranges::copy(FindFoldedPairs(mesh), std::back_inserter(pairs));
    return pairs;
}

// Where two parts touch, the patch of one may lie on the other. It goes, and the others stay: else all would be undone.
// "starts" has the first triangle of each. Returns how many go.
int TakeBackFolded(Mesh& mesh, const std::vector<std::uint32_t>& starts) {
    std::set<std::size_t> folded;
    for (const auto& [a, b] : FindAllFolded(mesh))
        if (const auto next = std::ranges::upper_bound(starts, std::max(a, b)); next != starts.begin())
            folded.insert(std::size_t(next - starts.begin()) - 1);
    std::vector<unsigned> triangles;
    for (const std::size_t patch : folded) {
        const std::uint32_t end = patch + 1 < starts.size() ? starts[patch + 1] : mesh.GetTriangleCount();
        for (std::uint32_t i = starts[patch]; i < end; ++i) triangles.push_back(i);
    }
    mesh.DeleteTriangles(triangles);
    return int(folded.size());
}

// Open edges or crossings: where sheets have thousands of them, healing takes long and leaves most.
constexpr std::size_t MostToHeal = 2'000;

std::size_t CountCrossings(Mesh& mesh) { return FindFaultyTriangles(mesh, AccuracyOf(mesh)).IntersectingPairs.size(); }

// A border that takes as much to close as its piece of the mesh has is no hole, but the outline of a sheet. False where
// the patches cross so often that it would be in vain to heal them.
bool FillHoles(Mesh& mesh, ProgressLine& line, Patches patches, std::size_t formerCrossings, double tolerance) {
    constexpr double MostOfPiece = 0.4;  // a cube without a face lacks a fifth, and half a ball half
    JoinVertices(mesh);
    std::vector<Algo::Reconstruction::MeshHole> holes = Algo::Reconstruction::MeshHole::AllOf(mesh);
    mesh.CountPieces(true);  // and marks the triangles of each with its number
    std::unordered_map<std::uint32_t, double> areas;
    for (const Triangle* const t : mesh.GetTriangles()) areas[t->SearchNumber] += t->GetArea();
    std::vector<double> mostAreas;
    for (const auto& hole : holes)
        mostAreas.push_back(MostOfPiece * areas[hole.GetContour()->First->BorderTriangle->SearchNumber]);

    BorderEdges edges(mesh, holes);
    std::vector<std::uint32_t> starts;
    for (std::size_t i = 0; i < holes.size(); ++i) {
        Thermometer share(1.0 / double(holes.size()), line.Gauge());
        const std::uint32_t count = mesh.GetTriangleCount();
        if (Fill(mesh, holes[i], mostAreas[i], patches, edges, &share)) starts.push_back(count);
    }
    int filled = int(starts.size());
    if (patches == Patches::StandFree) filled -= TakeBackFolded(mesh, starts);
    line.Remark(std::to_string(filled) + " of " + std::to_string(holes.size()) + " borders closed");
    if (patches == Patches::MayTouch && filled > 0) {
        if (!mesh.IsClosed() && CountCrossings(mesh) > formerCrossings + MostToHeal) return false;
        Heal(mesh, line, tolerance);  // drops what lies there twice
    }
    MakeManifold(mesh);
    if (mesh.ComputeVolume() < 0.0) mesh.FlipTriangleRotation(true, false);  // it was inside out
    return true;
}

// An edge of a triangle, at a place where others may have theirs.
struct Side {
    const Triangle* Of;
    int Edge;
    const MeshVertex& End(int i) const { return *Of->Vertex[(Edge + i) % 3]; }
    const Triangle* Neighbor() const { return Of->Neighbor[Edge]; }
};

// Where each vertex goes, so that its sheet no longer touches another one.
using Ways = std::map<std::uint32_t, GVector3>;

void AddWays(const Side& side, std::span<const Side> others, const std::function<GVector3(int)>& wayOf, Ways& ways) {
    for (const int end : {0, 1}) {
        const MeshVertex* const v = &side.End(end);
        const auto isOfOther = [&](const Side& other) {
            return other.Of != side.Of && other.Of != side.Neighbor() && other.Of->FindVertexIndex(v) >= 0;
        };
        if (std::ranges::none_of(others, isOfOther)) ways[v->TableIndex] += wayOf(end);
    }
}

// From its border into a sheet, at one of the vertices there: away from both edges of the border.
GVector3 FindWayInwards(const Triangle& t, const MeshVertex& v) {
    GVector3 sum;
    double least = std::numeric_limits<double>::max();
    Data::Primitive::WalkFan(&t, &v, [&](const Triangle& other, int corner) {
        for (const int edge : {corner, (corner + 2) % 3}) {
            if (other.Neighbor[edge]) continue;
            const GPointDouble& start = other.Corner(edge);
            const GVector3 along = (other.Corner((edge + 1) % 3) - start).Normalized();
            const GVector3 height = Cross(along, Cross(other.Corner((edge + 2) % 3) - start, along));
            sum += height.Normalized();
            least = std::min(least, height.Length());
        }
    });
    return least * sum.Normalized();
}

void DrawBorderBack(const Side& side, std::span<const Side> there, double width, Ways& ways) {
    const auto inwards = [&](int end) {
        const GVector3 way = FindWayInwards(*side.Of, side.End(end));
        return std::min(0.1, width / way.Length()) * way;
    };
    AddWays(side, there, inwards, ways);
}

// Two neighbours go to that side of them where no others are.
void PartFromOthers(const Side& side, std::span<const Side> there, double width, Ways& ways) {
    const GPointDouble start = side.End(0).Position;
    const GVector3 along = (side.End(1).Position - start).Normalized();
    const auto heightOf = [&](const Triangle& t) {
        GVector3 height;
        for (const MeshVertex* const v : t.Vertex) height += Cross(along, Cross(v->Position - start, along));
        return height.Normalized();
    };
    const GVector3 first = heightOf(*side.Of), across = Cross(along, first);
    const auto angleOf = [&](const Triangle& t) {
        const double angle = std::atan2(Dot(heightOf(t), across), Dot(heightOf(t), first));
        return angle < 0.0 ? angle + 2.0 * std::numbers::pi : angle;
    };
    const double angle = angleOf(*side.Neighbor());
    std::size_t others = 0, between = 0;
    for (const Side& other : there) {
        if (other.Of == side.Of || other.Of == side.Neighbor()) continue;
        ++others;
        between += angleOf(*other.Of) < angle;
    }
    if (between > 0 && between < others) return;  // the sheets cross
    const double middle = between == 0 ? angle / 2.0 : angle / 2.0 + std::numbers::pi;
    const GVector3 way = width * (std::cos(middle) * first + std::sin(middle) * across);
    AddWays(
        side, there, [&](int) { return way; }, ways);
}

// Of vertices that go apart, and mustn't make the mesh cross itself.
class Parting {
public:
    Parting(Mesh& mesh, Ways ways, double width) : m_Mesh(mesh), m_Ways(std::move(ways)), m_Width(width) {
        for (auto& [v, way] : m_Ways) {
            way = std::min(1.0, width / way.Length()) * way;
            m_Starts[v] = mesh.GetVertex(v).Position;
        }
        const Pairs folds = FindFoldedPairs(mesh);
        m_FormerFolds = {folds.begin(), folds.end()};
    }
    // An edge of one sheet that lies on one of another: it will do when one end goes.
    void AddEdge(std::uint32_t a, std::uint32_t b) {
        m_OtherEnds[a].insert(b);
        m_OtherEnds[b].insert(a);
    }

    void Move() {
        constexpr int MostRounds = 16, LastChoice = 10;
        for (int round = 0; round < MostRounds; ++round) {
            UpdateCrossings(MoveVertices());
            if (!HoldBack(FindTwistedPairs(), round < LastChoice)) return;
        }
    }

private:
    // Returns the triangles there. Elsewhere the search tree stays: to build it takes as long as all else here.
    std::vector<Triangle*> MoveVertices() {
        std::vector<bool> moves(m_Mesh.GetVertexCount());
        for (const auto& [v, way] : m_Ways) moves[v] = !(m_Mesh.GetVertex(v).Position == m_Starts[v] + way);
        std::vector<Triangle*> around;
        std::ranges::copy_if(m_Mesh.GetTriangles(), std::back_inserter(around), [&](const Triangle* t) {
            return std::ranges::any_of(t->Vertex, [&](const MeshVertex* v) { return moves[v->TableIndex]; });
        });
        const Data::Surface::MeshEdit edit(m_Mesh.Convert(), around);
        for (const auto& [v, way] : m_Ways) m_Mesh.GetVertex(v).Position = m_Starts[v] + way;
        return around;
    }

    // Only where something has moved. Mostly that is little after the first rounds.
    void UpdateCrossings(std::span<Triangle* const> moved) {
        std::vector<bool> hasMoved(m_Mesh.GetTriangleCount());
        for (const Triangle* const t : moved) hasMoved[t->TableIndex] = true;
        std::erase_if(m_Crossings, [&](const auto& pair) { return hasMoved[pair.first] || hasMoved[pair.second]; });
        m_Crossings.merge(FindFaultyAmong(m_Mesh, hasMoved, m_Accuracy).IntersectingPairs);
    }
    Pairs FindTwistedPairs() const {
        Pairs pairs(m_Crossings.begin(), m_Crossings.end());
        std::ranges::copy_if(FindFoldedPairs(m_Mesh), std::back_inserter(pairs),
                             [&](const auto& fold) { return !m_FormerFolds.contains(fold); });
        return pairs;
    }

    bool Moves(std::uint32_t v) const {
        const auto found = m_Ways.find(v);
        return found != m_Ways.end() && found->second.Length() > 0.0;
    }
    // Whether all edges at a vertex that goes part without it, too: by their other ends, also where these were held.
    bool IsSpare(std::uint32_t v) const {
        if (m_Released.contains(v)) return false;
        const auto found = m_OtherEnds.find(v);
        return found == m_OtherEnds.end() || std::ranges::all_of(found->second, [&](std::uint32_t other) {
                   return Moves(other) || m_Held.contains(other);
               });
    }
    // In place of those at the other ends of its edges, which aren't held again.
    void Hold(std::uint32_t v) {
        m_Held.emplace(v, std::exchange(m_Ways[v], GVector3()));
        for (const std::uint32_t other : m_OtherEnds[v])
            if (const auto found = m_Held.find(other); found != m_Held.end()) {
                m_Ways[other] = found->second;
                m_Released.insert(other);
                m_Held.erase(found);
            }
    }

    // Of the vertices around twisted triangles, those stay that can be spared. Where sheets lie close to each other,
    // the rest keep a tenth of the way, a hundredth or nothing. Whether any could be held back.
    bool HoldBack(const Pairs& twisted, bool mayChoose) {
        std::map<std::uint32_t, std::size_t> counts;
        std::vector<std::set<std::uint32_t>> around;
        for (const auto& [a, b] : twisted) {
            std::set<std::uint32_t>& own = around.emplace_back();
            for (const std::uint32_t t : {a, b})
                for (const MeshVertex* const v : m_Mesh.GetTriangle(t).Vertex)
                    if (Moves(v->TableIndex)) own.insert(v->TableIndex);
            for (const std::uint32_t v : own) ++counts[v];
        }
        std::set<std::uint32_t> held, shortened;
        for (const std::set<std::uint32_t>& own : around) {
            if (std::ranges::any_of(own, [&](std::uint32_t v) { return held.contains(v); })) continue;
            std::vector<std::uint32_t> spare;
            if (mayChoose) std::ranges::copy_if(own, std::back_inserter(spare), [&](auto v) { return IsSpare(v); });
            if (spare.empty()) {
                shortened.insert(own.begin(), own.end());
                continue;
            }
            const std::uint32_t chosen = *std::ranges::max_element(spare, {}, [&](auto v) { return counts[v]; });
            held.insert(chosen);
            Hold(chosen);
        }
        for (const std::uint32_t v : shortened) {
            GVector3& way = m_Ways[v];
            way = way.Length() > 0.02 * m_Width ? 0.1 * way : GVector3();
        }
        return !counts.empty();
    }

    Mesh& m_Mesh;
    Ways m_Ways;
    double m_Width, m_Accuracy = AccuracyOf(m_Mesh);
    std::set<std::pair<std::uint32_t, std::uint32_t>> m_Crossings;
    std::map<std::uint32_t, GPointDouble> m_Starts;
    std::map<std::uint32_t, std::set<std::uint32_t>> m_OtherEnds;
    std::map<std::uint32_t, GVector3> m_Held;  // with the ways that they had
    std::set<std::uint32_t> m_Released;
    std::set<std::pair<std::uint32_t, std::uint32_t>> m_FormerFolds;
};

// Calls a function with the sides in each place where several edges lie, or several triangles at one.
void ForEachSharedEdge(const Mesh& mesh, const std::function<void(std::span<const Side>)>& visit) {
    const std::vector<std::uint32_t> places = NumberPlaces(mesh);
    std::vector<std::pair<std::pair<std::uint32_t, std::uint32_t>, std::uint32_t>>
        edges;  // by the numbers of the places
    for (const Triangle* const t : mesh.GetTriangles())
        for (int i = 0; i < 3; ++i) {
            const Side side{t, i};
            edges.emplace_back(std::minmax(places[side.End(0).TableIndex], places[side.End(1).TableIndex]),
                               3 * t->TableIndex + std::uint32_t(i));
        }
    std::ranges::sort(edges);
    std::vector<Side> sides;
    for (auto first = edges.begin(), last = first; first != edges.end(); first = last) {
        sides.clear();
        for (; last != edges.end() && last->first == first->first; ++last)
            sides.push_back({&mesh.GetTriangle(last->second / 3), int(last->second % 3)});
        if (sides.size() > 1) visit(sides);
    }
}

// Whether as many triangles run one way as the other, as at an edge within a surface.
bool PairUp(std::span<const Side> sides) {
    const auto runsLikeFirst = [&](const Side& side) {
        const GVector3 first = sides[0].End(1).Position - sides[0].End(0).Position;
        return Dot(side.End(1).Position - side.End(0).Position, first) > 0.0;
    };
    return 2 * std::size_t(std::ranges::count_if(sides, runsLikeFirst)) == sides.size();
}

std::size_t CountTangledEdges(const Mesh& mesh) {
    std::size_t count = 0;
    ForEachSharedEdge(mesh, [&](std::span<const Side> sides) { count += !PairUp(sides); });
    return count;
}

enum class Folds { Stay, Part };  // of surfaces, where several touch

void PartEdges(Mesh& mesh, Folds folds) {
    const double width = 2e-5 * mesh.ComputeMaxDimension();
    Ways ways;
    std::vector<Side> borders;
    ForEachSharedEdge(mesh, [&](std::span<const Side> sides) {
        const bool areTangled = !PairUp(sides);
        const bool areFolds = sides.size() > 2 && std::ranges::all_of(sides, &Side::Neighbor);
        for (const Side& side : sides) {
            if (areFolds && folds == Folds::Part) PartFromOthers(side, sides, width, ways);
            if (side.Neighbor() || !areTangled) continue;
            DrawBorderBack(side, sides, width, ways);
            borders.push_back(side);
        }
    });
    if (ways.empty()) return;
    Parting parting(mesh, std::move(ways), width);
    for (const Side& side : borders) parting.AddEdge(side.End(0).TableIndex, side.End(1).TableIndex);
    parting.Move();
}

// Where no vertex can step back, as it belongs to the others there, too: a border bends back in its middle.
void BendBordersBack(Mesh& mesh) {
    const double width = 2e-5 * mesh.ComputeMaxDimension();
    std::map<std::uint32_t, int> bends;  // edges, by their triangles
    ForEachSharedEdge(mesh, [&](std::span<const Side> sides) {
        if (PairUp(sides)) return;
        const auto border = std::ranges::find_if(sides, [&](const Side& side) {
            std::vector<Side> others(sides.begin(), sides.end());
            std::erase_if(others, [&](const Side& other) { return other.Of == side.Of; });
            return !side.Neighbor() && (others.size() == 1 || PairUp(others));
        });
        if (border != sides.end()) bends.emplace(border->Of->TableIndex, border->Edge);
    });
    Data::Surface::MeshExt bent(mesh.Clone());
    for (const auto& [triangle, edge] : bends) {
        Triangle& t = bent.GetTriangle(triangle);
        const GPointDouble middle = t.Corner(edge) + (t.Corner((edge + 1) % 3) - t.Corner(edge)) / 2.0;
        const GVector3 inwards = t.Corner((edge + 2) % 3) - middle;
        Algo::TriangleToolbox::InsertOnEdge(bent, &t, middle + std::min(0.1, width / inwards.Length()) * inwards,
                                            unsigned(edge));
    }
    mesh = bent;
}

// Solids may touch in an edge, and a sheet may end on one of another. Files without common vertices would make one edge
// of it, with three triangles or more: so they part by a hair. A border that goes may leave three others.
void PartTouchingSheets(Mesh& mesh, ProgressLine&) {
    PartEdges(mesh, mesh.IsClosed() ? Folds::Part : Folds::Stay);
    std::size_t least = CountTangledEdges(mesh);
    for (const Folds folds : {Folds::Part, Folds::Stay, Folds::Part}) {
        if (least == 0) return;
        Mesh changed = mesh.Clone();
        PartEdges(changed, folds);
        const std::size_t count = CountTangledEdges(changed);
        if (count >= least) continue;
        mesh = changed;
        least = count;
    }
    if (least > 0) BendBordersBack(mesh);
}

void Tidy(Mesh& mesh, Defects& defects, double tolerance) {
    const auto remove = [&](Mesh& tidied, ProgressLine& line) {
        const double length = tolerance * tidied.ComputeMaxDimension();
        const auto step = [&](Mesh& part, const std::vector<bool>&) { RemoveFlatTriangles(part, line, length); };
        std::vector<bool> isFlat = FindFlatAndFolded(tidied, length);
        if (tolerance > 1e-6) {  // nearly all would be
            isFlat.assign(isFlat.size(), false);
            for (const std::uint32_t t : defects.Faulty->DegenerateTriangles) isFlat[t] = true;
        }
        WorkAround(tidied, isFlat, 2.0 * length, step);
    };
    const auto former = std::pair(mesh, defects);
    Try("Tidying", tolerance, remove, mesh, defects);
    if (defects.Flat > former.second.Flat) std::tie(mesh, defects) = former;  // welding may flatten others
}

// To cut or part so many triangles would take minutes, and they would stay a heap.
bool IsHeap(const Mesh& mesh, const Defects& defects) {
    constexpr std::size_t MostCrossings = 20'000, MostForEach = 3;  // triangle
    return defects.Crossing > std::max(MostCrossings, MostForEach * mesh.GetTriangleCount());
}

void Cut(Mesh& mesh, Defects& defects, double tolerance) {
    const auto cut = [&](Mesh& parted, ProgressLine& line) {
        const double length = tolerance * parted.ComputeMaxDimension();
        std::vector<bool> isCrossing(parted.GetTriangleCount());
        for (const auto& [a, b] : defects.Faulty->IntersectingPairs) isCrossing[a] = isCrossing[b] = true;
        WorkAround(parted, isCrossing, 2.0 * length, [&](Mesh& part, const std::vector<bool>& isCrossingPart) {
            CutCrossings(part, line, length, isCrossingPart);
        });
    };
    if (defects.Crossing > 0 && defects.Open > 0 && !IsHeap(mesh, defects))
        Try("Cutting", tolerance, cut, mesh, defects);
}

void TryToHeal(Mesh& mesh, Defects& defects, double tolerance, Keep keep = Keep::Better) {
    const auto heal = [=](Mesh& healed, ProgressLine& line) { Heal(healed, line, tolerance); };
    Try("Healing", tolerance, heal, mesh, defects, keep);
}

// Whether any patches stay.
bool TryToFill(Mesh& mesh, Defects& defects, Patches patches, double tolerance) {
    const Mesh former = mesh;
    const auto fill = [&, crossings = defects.Crossing](Mesh& filled, ProgressLine& line) {
        if (FillHoles(filled, line, patches, crossings, tolerance)) return;
        filled = former;
        line.Remark("undone, since the patches cross too often");
    };
    if (defects.Open > 0) Try("Filling", patches == Patches::StandFree ? 0.0 : tolerance, fill, mesh, defects);
    return !mesh.IsShallowCopy(former);
}

// As cuts leave them: sheets end at each other. Patches over hundreds of such borders would cross in thousands of
// places. Where parts touch within their surfaces, as patches of a scan may, that is no matter.
bool HasCutSheets(const Mesh& mesh, const Defects& defects) {
    constexpr std::size_t MostOpen = 400;
    if (defects.Open <= MostOpen || 3 * defects.Touching <= defects.Open) return false;
    std::size_t ends = 0;
    ForEachSharedEdge(mesh, [&](std::span<const Side> sides) { ends += !std::ranges::all_of(sides, &Side::Neighbor); });
    return 3 * ends > defects.Open;
}

void FillAndCut(Mesh& mesh, Defects& defects, bool isTidy, double tolerance) {
    const Mesh former = mesh;
    const std::size_t open = defects.Open;
    TryToFill(mesh, defects, Patches::StandFree, tolerance);
    const bool isHealed = !HasCutSheets(mesh, defects) && TryToFill(mesh, defects, Patches::MayTouch, tolerance);
    // Once more mostly changes nothing, unless all is closed now.
    const bool isWorthIt =
        defects.Open == 0 || mesh.GetTriangleCount() < Large || (!isHealed && defects.Crossing <= MostToHeal);
    if (defects.Crossing > 0 && defects.Open < open && isWorthIt) TryToHeal(mesh, defects, tolerance);
    Cut(mesh, defects, 1e-6);
    const Mesh cut = mesh;
    if (!isTidy || !mesh.IsShallowCopy(former)) Tidy(mesh, defects, 1e-6);
    if (defects.Crossing > 0 && defects.Open > 0) {  // as where sheets meet at small angles
        Cut(mesh, defects, 1e-7);
        if (!mesh.IsShallowCopy(cut)) Tidy(mesh, defects, 1e-6);  // else it has just been tried
    }
    if (defects.Flat > 0) Tidy(mesh, defects, 1e-5);  // long needles
}

// Solids can be united once their holes are closed. Sheets often can't: some get sound only when they are cut before.
void RepairTheRest(Mesh& mesh, Defects& defects, double tolerance) {
    const bool mayCutFirst = defects.Crossing > 0 && defects.Open > 0, wasFlat = defects.Flat > 0;
    if (wasFlat) Tidy(mesh, defects, 1e-6);  // before they are cut, and make more
    const Mesh tidied = mesh;
    auto [other, left] = std::pair(mesh, defects);
    FillAndCut(mesh, defects, wasFlat, tolerance);
    constexpr std::size_t Few = 10;  // in a closed surface, these can be healed where they are, or not at all
    const bool isNearlySound = defects.Open == 0 && defects.CountTwisted() <= Few;
    const bool staysOpen = defects.Open > MostToHeal;  // whatever is done first
    if (!mayCutFirst || defects.CountTwisted() == 0) return;
    if (mesh.GetTriangleCount() >= Large && (isNearlySound || staysOpen)) return;
    Cut(other, left, 1e-6);
    if (other.IsShallowCopy(tidied)) return;  // all would come out the same
    FillAndCut(other, left, wasFlat, tolerance);
    if (defects.IsWorseThan(left)) std::tie(mesh, defects) = std::pair(other, left);
}

void Part(Mesh& mesh, Defects& defects) {
    if (defects.Touching > 0 && !IsHeap(mesh, defects)) Try("Parting", 0.0, PartTouchingSheets, mesh, defects);
}

// Of two triangles that lie on each other, the larger one stays.
void Unfold(Mesh& mesh, ProgressLine&) {
    std::set<unsigned> gone;
    for (const auto& [a, b] : FindAllFolded(mesh))
        if (!gone.contains(a) && !gone.contains(b))
            gone.insert(mesh.GetTriangle(a).GetArea() < mesh.GetTriangle(b).GetArea() ? a : b);
    mesh.DeleteTriangles({gone.begin(), gone.end()});
    MakeManifold(mesh);
}

// Once all around them is sound, the last folds and crossings can often be healed, too.
void RepairOnceMore(Mesh& mesh, Defects& defects, double tolerance) {
    constexpr std::size_t MostTwisted = 100;  // more would take as long as before, and stay
    if (defects.CountTwisted() == 0 || defects.CountTwisted() > MostTwisted) return;
    Part(mesh, defects);
    if (defects.CountTwisted() == 0 || defects.Open > MostToHeal) return;
    const auto former = std::pair(mesh, defects);
    TryToHeal(mesh, defects, tolerance, Keep::All);
    if (mesh.IsShallowCopy(former.first)) return;
    if (defects.CountTwisted() <= MostTwisted) FillAndCut(mesh, defects, false, tolerance);
    if (defects.IsWorseThan(former.second)) std::tie(mesh, defects) = former;
}

// Cuts leave new holes, and so does what was undone elsewhere.
void CloseTheRest(Mesh& mesh, Defects& defects) {
    const std::size_t open = defects.Open;
    TryToFill(mesh, defects, Patches::StandFree, 0.0);
    if (defects.Open < open) Part(mesh, defects);
}

void RepairWithin(double tolerance, Mesh& mesh, Defects& defects) {
    TryToHeal(mesh, defects, tolerance);
    const Mesh healed = mesh;
    RepairTheRest(mesh, defects, tolerance);
    if (!mesh.IsShallowCopy(healed)) RepairOnceMore(mesh, defects, tolerance);
    Part(mesh, defects);
    if (defects.Folded > 0 && defects.Open > 0) Try("Unfolding", 0.0, Unfold, mesh, defects);
    CloseTheRest(mesh, defects);
}

// Where nothing else is twisted. Healing does this too, and would pass for better even if it folded other triangles.
void PartPinchedVertices(Mesh& mesh, Defects& defects) {
    const auto part = [](Mesh& parted, ProgressLine&) { MakeManifold(parted); };
    if (defects.Pinched > 0 && defects.CountTwisted() == defects.Pinched) Try("Separating", 0.0, part, mesh, defects);
}

// Files round to six or seven digits. To allow for six makes most faults vanish, but gives others to some meshes with
// more.
void Repair(Mesh& mesh, Defects& defects) {
    constexpr std::uint32_t MostTriangles = 12'000;  // else it takes too long
    constexpr std::size_t MostFaults = 20;           // more would mostly stay
    PartPinchedVertices(mesh, defects);
    auto [other, left] = std::pair(mesh, defects);
    RepairWithin(3e-6, mesh, defects);
    const std::size_t faults = defects.CountTwisted() + CountTangledEdges(mesh);
    if (faults == 0 || faults > MostFaults || mesh.GetTriangleCount() > MostTriangles) return;
    std::cout << "Again with a finer tolerance\n";
    RepairWithin(1e-6, other, left);
    if (left.CountTwisted() + CountTangledEdges(other) < faults) std::tie(mesh, defects) = std::pair(other, left);
}

struct Piece {
    std::vector<Triangle*> Triangles;
    GBBox Box;
    double Volume = 0.0;  // below 0: it faces inwards
    bool IsClosed = true;

    // Whether a line upwards from a point meets it an odd number of times.
    bool IsAround(const GPointDouble& p) const {
        // Of the two ways along an edge, just one: else a line through it would meet both its triangles, or neither.
        const auto isLeftOf = [&](const GPointDouble& a, const GPointDouble& b) {
            const bool isTurned = std::pair(b.x, b.y) < std::pair(a.x, a.y);
            const GPointDouble &start = isTurned ? b : a, &end = isTurned ? a : b;
            return isTurned != ((end.x - start.x) * (p.y - start.y) > (end.y - start.y) * (p.x - start.x));
        };
        bool isInside = false;
        for (const Triangle* const t : Triangles) {
            const GPointDouble &a = t->Corner(0), &b = t->Corner(1), &c = t->Corner(2);
            const bool isLeft = isLeftOf(a, b);
            if (isLeftOf(b, c) != isLeft || isLeftOf(c, a) != isLeft) continue;
            const GVector3 normal = Cross(b - a, c - a);
            isInside ^= (Dot(a - p, normal) > 0.0) == (normal.z > 0.0);
        }
        return isInside;
    }
};

// A piece that was open had no inside. What lies in another one may be a cavity, and only turns with that.
void FaceOutwards(Mesh& mesh) {
    const Data::Surface::MeshEdit edit(mesh.Convert());
    mesh.CountPieces(true);  // and marks the triangles of each with its number
    std::map<std::uint32_t, Piece> all;
    const GPointDouble origin = mesh.GetVertex(0).Position;
    for (Triangle* const t : mesh.Convert().Triangles) {
        Piece& piece = all[t->SearchNumber];
        piece.Triangles.push_back(t);
        for (int i = 0; i < 3; ++i) {
            piece.Box.Update(t->Corner(i));
            piece.IsClosed &= t->Neighbor[i] != nullptr;
        }
        piece.Volume += Dot(t->Corner(0) - origin, Cross(t->Corner(1) - t->Corner(0), t->Corner(2) - t->Corner(0)));
    }
    std::vector<const Piece*> closed;
    std::vector<GBBox> boxes;
    for (const auto& [number, piece] : all)
        if (piece.IsClosed) {
            closed.push_back(&piece);
            boxes.push_back(piece.Box);
        }
    const BoxTree tree(boxes);
    for (const Piece* const piece : closed) {
        const Piece* outermost = piece;
        tree.FindAny(piece->Box, [&](std::uint32_t i) {
            const Piece& other = *closed[i];
            if (other.Box.Contains(outermost->Box) && other.IsAround(piece->Triangles[0]->Corner(0)))
                outermost = &other;
            return false;
        });
        if (outermost->Volume < 0.0)
            for (Triangle* const t : piece->Triangles) t->Invert(Triangle::InvertPart::Normal);
    }
    mesh.UpdateNormals();
}

void Reduce(Mesh& mesh, std::uint64_t count, ProgressLine& line) {
    using Algo::Deformation::ReduceMesh;
    const auto [light, exitCode] =
        ReduceMesh::Compute({.Mesh = mesh, .TargetTriangleCount = count, .ProgressBar = line.Gauge()});
    if (exitCode == ReduceMesh::ExitCode::Failed) throw std::runtime_error("the reduction failed");
    if (exitCode == ReduceMesh::ExitCode::Success) mesh = light;
    if (mesh.GetTriangleCount() > count) line.Remark("its shape needs more triangles");
}

void Tell(const Defects& before, const Defects& after) {
    std::string remains;
    std::cout << std::setw(34) << "before" << std::setw(8) << "after"
              << "\n";
    for (const auto& [name, count] : {std::pair{"open edges", &Defects::Open},
                                      {"non-manifold edges", &Defects::Crowded},
                                      {"misoriented edges", &Defects::Turned},
                                      {"pinched vertices", &Defects::Pinched},
                                      {"flat triangles", &Defects::Flat},
                                      {"repeated triangles", &Defects::Repeated},
                                      {"crossing pairs", &Defects::Crossing},
                                      {"folded pairs", &Defects::Folded},
                                      {"touching edges", &Defects::Touching}}) {
        std::cout << "  " << std::left << std::setw(24) << name << std::right << std::setw(8) << before.*count
                  << std::setw(8) << after.*count << "\n";
        if (after.*count > 0) remains += (remains.empty() ? "" : ", ") + std::to_string(after.*count) + " " + name;
    }
    std::cout << "The mesh is "
              << (!after.IsManifold() ? "NOT manifold"
                  : after.Open > 0    ? "manifold"
                                      : "manifold and closed")
              << (remains.empty() ? "" : ". What remains: ") << remains << ".\n";
}

std::uint64_t ToCount(const std::string& text) {
    std::uint64_t count = 0;
    const char* const end = text.data() + text.size();
    if (std::from_chars(text.data(), end, count).ptr != end || count == 0)
        throw std::runtime_error("the number of triangles must be 1 or more, not \"" + text + "\"");
    return count;
}

}  // namespace

int main(int argc, char** argv) try {
    std::vector<std::string> arguments(argv + 1, argv + argc);
    if (arguments.empty()) {
        arguments = {"ring.stl", "ring_repaired.stl", "5000"};
        std::cout << "A sample: " << arguments[0] << "\n";
        WriteMesh(Samples::BrokenRing(), arguments[0]);
    } else if (arguments.size() != 2 && arguments.size() != 3) {
        std::cerr << Usage << "\n";
        return 2;
    }
    const std::uint64_t target = arguments.size() == 3 ? ToCount(arguments[2]) : 0;
    RequireOutput(arguments[1], MeshesWritten, "mesh");
    Mesh mesh = ReadMesh(arguments[0]);
    const std::uint32_t triangles = mesh.GetTriangleCount();
    const double area = mesh.ComputeSurface();

    const Defects before = FindDefects(mesh);
    Defects defects = before;
    Repair(mesh, defects);
    if (before.Open > 0) FaceOutwards(mesh);
    if (target > 0) {
        const auto reduce = [target](Mesh& reduced, ProgressLine& line) { Reduce(reduced, target, line); };
        Try("Reducing", 0.0, reduce, mesh, defects);
        Part(mesh, defects);
    }

    WriteMesh(mesh, arguments[1]);
    Tell(before, defects);
    std::cout << triangles << " triangles became " << mesh.GetTriangleCount() << ", with " << std::fixed
              << std::setprecision(1) << 100.0 * mesh.ComputeSurface() / area << " % of the area: " << arguments[1]
              << "\n";
    return 0;
} catch (const std::exception& error) {
    return TellFailure("repair_mesh", error);
}
