// The moves of the march: one step ahead, and the ways back and around where that has led astray.
//
// A step goes to the neighbour at which a void sector ends, an extremity, as gift wrapping does within the reach of the
// neighbourhood. Where there are several, the border forks.
#include <algorithm>
#include <cassert>
#include <limits>

#include "kyl/algo/extraction/border/BorderInCloudExtractor_internal.h"
#include "kyl/algo/toolbox/multiline/AutoIntersections.h"

namespace kyl::Algo::Extraction::Details {

namespace {

// Candidates for the next step: Position indexes the neighbours in order of angle, so the distance
// between two positions tells how many neighbours lie between them.
struct Extremity {
    std::size_t Position;  // among the neighbours
    double Ratio;          // the less, the emptier its sector
};

// Tests the gap between each neighbour and the one before it by angle, and records the neighbour
// that ends a void one. Positions therefore come out in ascending order, which the callers' run
// lengths and binary search need. When time runs out the list is partial, and without neighbours
// it is empty.
std::vector<Extremity> FindExtremities(const Extractor& extractor, const Neighborhood& around, bool permute,
                                       bool filter, double voidAngle, Extractor::Controller timeOut) {
    const CylindricCoordsSet& neighbors = around.Neighbors;
    // Where the neighbourhood is sparser than the cloud on average, its own spacing counts, so
    // that ordinary gaps there are measured on their own scale.
    const double spacing = std::max(extractor.GetMeanDistance(), around.MeanSpacing);
    std::vector<Extremity> extremities;
    Watch watch(timeOut, 20);
    for (std::size_t i = 0; i < neighbors.size() && !watch.IsLate(); ++i) {
        // The first gap spans the seam at pi, so its start is taken a full turn back to keep start
        // below end: from 3.0 to -3.0 it runs from -3.28 to -3.0, a sector of 0.28 radians.
        const CylindricCoords &start = i == 0 ? neighbors.back() : neighbors[i - 1], &end = neighbors[i];
        double ratio = 0.0;
        if (extractor.IsSectorVoid(permute, filter, around.LocalAxis, start.Angle - (i == 0 ? FullTurn : 0.0),
                                   end.Angle, start.Radius, end.Radius, start.Height, end.Height, neighbors.size(),
                                   voidAngle * Degree, spacing, &ratio, timeOut))
            extremities.push_back({i, ratio});
    }
    return extremities;
}

// Shortens the polyline to the branch point, and further until its end is on a border. False when nothing is left.
bool BackToBorder(const Extractor& extractor, Index branchPoint, bool permute, bool filter, bool checkVoxel,
                  Multiline& line, Extractor::Path& path, Neighborhood& around) {
    Index removed = 0;
    if (!extractor.RemoveSubBranchFrom(branchPoint, &line, path, removed)) return false;
    // Each test refills the neighbourhood, so on success it belongs to the new end of the line,
    // from which the callers go on.
    while (!line.IsEmpty() &&
           !TestBorder(extractor, line.GetLastPoint(),
                       {.Permute = permute, .Filter = filter, .Around = &around, .CheckVoxel = checkVoxel}))
        RemoveLast(line, path);
    return !line.IsEmpty();
}

}  // namespace

// ---- Ahead

Index Extractor::MarchSphere(const Neighborhood& around, bool permute, bool filter, int* extremities, double voidAngle,
                             Controller timeOut) const {
    // The extremity followed by the longest run of neighbours that aren't extremities wins. The
    // emptiest sector decides only if no such run exists, that is, if every neighbour is an
    // extremity.
    const std::vector<Extremity> found = FindExtremities(*this, around, permute, filter, voidAngle, timeOut);
    if (extremities) *extremities = int(found.size());
    if (found.empty()) return NoPoint();

    std::size_t best = std::ranges::min_element(found, {}, &Extremity::Ratio)->Position, longestRun = 0;
    for (std::size_t i = 0; i < found.size(); ++i) {
        // The last run wraps round to the first extremity. With 10 neighbours and extremities at
        // 2, 3 and 7, the runs are 0, 3 and 2 + 10 - 7 - 1 = 4, so 7 is taken. A single extremity
        // has a run of 9.
        const std::size_t next =
            i + 1 < found.size() ? found[i + 1].Position : found[0].Position + around.Neighbors.size();
        if (const std::size_t run = next - found[i].Position - 1; run > longestRun)
            longestRun = run, best = found[i].Position;
    }
    return around.Neighbors[best].Index;
}

// Here neither ratio nor run counts: of the extremities, the one whose way from the origin agrees
// best with the given direction is taken, height included.
Index Extractor::MarchSphere(const Neighborhood& around, const GVector3& direction, bool permute, bool filter,
                             int* extremities, double voidAngle, Controller timeOut) const {
    const std::vector<Extremity> found = FindExtremities(*this, around, permute, filter, voidAngle, timeOut);
    if (extremities) *extremities = int(found.size());
    if (found.empty()) return NoPoint();

    const auto straightness = [&](const Extremity& e) {
        const GVector3 way = around.LocalAxis.ComputeCoord(around.Neighbors[e.Position]) - around.LocalAxis.Origin;
        return Dot(way.Normalized(), direction);
    };
    return around.Neighbors[std::ranges::max_element(found, {}, straightness)->Position].Index;
}

// Gathers the neighbours in seen until it meets the seed. Those after the seed are left out, and
// distance is written only when the result is true.
bool Extractor::CollectAlreadySeenSeedsAndTestStopMarching(const Neighborhood& around, Index seed, IndexSet& seen,
                                                           const IndexSet& visited, double& distance) const {
    // A march that has just begun still has its seed close by, and would take that for having come
    // round. Nothing is gathered in seen until then either.
    if (visited.size() < 10) return false;
    for (const CylindricCoords& c : around.Neighbors) {
        seen.insert(c.Index);
        if (c.Index != seed) continue;
        // The distance in space, not in the plane: a height of 3 and a squared radius of 16 give
        // 5.
        distance = std::sqrt(c.Height * c.Height + c.SquaredRadius);
        return true;
    }
    return false;
}

// Jumps over a confused stretch: it takes the direction from an earlier border vertex to the end
// of the line, looks into a sphere ahead, and picks the unvisited border point that advances
// least. The line must not be empty; it isn't changed.
Index Extractor::SeekPathToNextPointOnBorderAfterNoisyMultiLayer(const Multiline* line, const IndexSet& visited,
                                                                 Controller timeOut) {
    ++(timeOut ? timeOut->NbJumps : m_MarchStatistics.NbJumps);
    const GPointDouble end = line->GetLastPoint();
    GVector3 way;  // from the last inner vertex that is on a border
    // Signed, so that a line of one point gives -1 and skips the loop instead of wrapping round.
    // The end itself and the first vertex aren't tried.
    for (int i = int(line->GetPointCount()) - 2; i >= 1; --i) {
        if (IsLate(timeOut)) return NoPoint();
        const GPointDouble& vertex = line->GetPoint(unsigned(i));
        if (TestBorder(*this, vertex, {.TimeOut = timeOut})) {
            way = end - vertex;
            break;
        }
    }
    const double stride = way.Normalize();
    // Also the way out when no vertex was on a border, as the direction is then still null.
    if (stride <= s_AbsoluteAccuracy) return NoPoint();

    const double radius = std::max(stride, 6.0 * m_MeanDistance);
    // The sphere touches the end of the line and lies wholly ahead of it. With a stride of 2
    // spacings the radius is 6, so points up to 12 spacings ahead are found, and none behind.
    const std::vector<KNNResult> ahead = Search(end + way * radius, radius).Results;
    const Index own = GetNearestPointIndex(end);
    const auto isCandidate = TestEach(ahead.size(), [&](std::size_t i) {
        const Index index = ahead[i].Index;
        return index != own && !visited.contains(index) && !IsLate(timeOut) && IsOnBorder(index, false, false);
    });
    // Candidates tested after the deadline read as false, so a choice among them could skip nearer
    // points.
    if (IsLate(timeOut)) return NoPoint();

    Index next = NoPoint();
    double least = std::numeric_limits<double>::max();
    for (std::size_t i = 0; i < ahead.size(); ++i) {
        // Progress along the direction counts, not distance: a point 3 ahead and 5 aside comes
        // before one 4 ahead and none aside.
        const double advance = Dot(ahead[i].Point - end, way);
        if (isCandidate[i] && advance < least) least = advance, next = ahead[i].Index;
    }
    return next;
}

// ---- Back

bool Extractor::RemoveSubBranchFrom(Index branchPoint, Multiline* line, Path& path, Index& removed) const {
    // Cuts line and path together and keeps the branch point as the end. The last index dropped is
    // the point that followed it: the path 4, 7, 9, 12 cut back to 7 gives 9. If the branch point
    // is never met, the line ends up empty and the result is false.
    for (removed = NoPoint(); !line->IsEmpty(); RemoveLast(*line, path)) {
        const Index last = path.empty() ? GetNearestPointIndex(line->GetLastPoint()) : path.back();
        if (last == branchPoint) return true;
        removed = last;
    }
    return false;
}

// Goes back to a border point at or before start, then marches among the reverse neighbours
// instead of the usual ones. Even when it returns no point, the line may already have been
// shortened.
Index Extractor::MarchInRevertBranchSince(bool permute, bool filter, Index start, Index seed, Multiline* line,
                                          Path& path, Controller timeOut) const {
    if (start == seed) return start;
    Neighborhood around;
    if (!BackToBorder(*this, start, permute, filter, timeOut != nullptr, *line, path, around)) return NoPoint();
    if (around.ReverseNeighbors.size() < 10) return NoPoint();

    Neighborhood otherLayer;
    // The reverse neighbours keep the axis of the point they surround, since their angles and
    // heights are only compared about one common axis.
    otherLayer.LocalAxis = around.LocalAxis;
    otherLayer.MeanOffset = around.MeanOffset;
    otherLayer.Neighbors = around.ReverseNeighbors;
    return MarchSphere(otherLayer, permute, filter, nullptr, VoidAngle, timeOut);
}

// Leaves a loop by another way: cuts back to the branch point, then tries the extremities after
// the loop point, and last any unvisited neighbour on a border. Reaching the seed is no loop to
// leave, so it is returned with the line untouched.
Index Extractor::MarchInOtherBranchFrom(bool permute, bool filter, Index loopPoint, Index seed, Index& alternative,
                                        Multiline* line, Path& path, const IndexSet& visited, double voidAngle,
                                        Controller timeOut) const {
    if (loopPoint == seed) return loopPoint;
    Neighborhood around;
    const Index branchPoint = alternative != NoPoint() ? alternative : loopPoint;
    if (!BackToBorder(*this, branchPoint, permute, filter, true, *line, path, around)) return NoPoint();
    // Hands back where the line really ends now, which may lie before the branch point asked for.
    alternative = path.empty() ? GetNearestPointIndex(line->GetLastPoint()) : path.back();

    const CylindricCoordsSet& neighbors = around.Neighbors;
    const std::vector<Extremity> found = FindExtremities(*this, around, permute, filter, voidAngle, timeOut);
    if (found.empty() || IsLate(timeOut)) return NoPoint();
    // If the loop point isn't among the neighbours, this is their number: no extremity comes
    // later, and the scan below starts at 0 through the modulo.
    const auto loopPosition =
        std::size_t(std::ranges::find(neighbors, loopPoint, &CylindricCoords::Index) - neighbors.begin());
    const auto isNew = [&](std::size_t position) { return !visited.contains(neighbors[position].Index); };

    // At a fork: a branch that comes after the loop point, that of the emptiest sector if it can be.
    assert(std::ranges::is_sorted(found, {}, &Extremity::Position));
    const std::span later(std::ranges::upper_bound(found, loopPosition, {}, &Extremity::Position), found.end());
    if (found.size() >= 2 && !later.empty()) {
        auto branch = std::ranges::min_element(later, {}, &Extremity::Ratio);
        // The emptiest branch was taken before, so the first unvisited one by angle has to do.
        if (!isNew(branch->Position)) branch = std::ranges::find_if(later, isNew, &Extremity::Position);
        if (branch != later.end()) return neighbors[branch->Position].Index;
    }
    // One full turn from the loop point on, which also reaches neighbours that lie before it.
    for (std::size_t i = 0; i < neighbors.size(); ++i) {
        const std::size_t position = (loopPosition + i) % neighbors.size();
        if (isNew(position) &&
            TestBorder(*this, neighbors[position].Index, {.Permute = permute, .Filter = filter, .CheckVoxel = true}))
            return neighbors[position].Index;
    }
    return NoPoint();
}

// Drops points from the end until one is on a border, then picks a new step from there. A return
// to borderStart goes before any other step, and layers lead to a jump ahead.
Index Extractor::RemoveBadPoints(Index current, Multiline* line, Path& path, const IndexSet& visited, Index borderStart,
                                 Controller timeOut) {
    Neighborhood around;
    // Reads the neighbourhood by reference, so it judges the point that was tested last.
    const auto hasLayers = [&](unsigned types) {
        std::uint8_t count = 0;
        return (IsInMultiLayers(around, count) & types) != 0 && count >= 2;
    };
    for (;; RemoveLast(*line, path)) {
        if (line->IsEmpty()) return NoPoint();
        if (TestBorder(
                *this, line->GetLastPoint(),
                {.Permute = m_EnablePermutations, .Filter = m_UseNormalFilter, .Around = &around, .TimeOut = timeOut}))
            break;
        if (hasLayers(eMultiLayersOpposite | eNoisyLayers))
            return SeekPathToNextPointOnBorderAfterNoisyMultiLayer(line, visited, timeOut);
    }

    // The surface lies towards the mean offset, and the march has it on its left.
    const CylindricCoordsSet& neighbors = around.Neighbors;
    // The axis may point to either side of the surface; the sum of the normals settles which one
    // is up, and with it what left means.
    GVector3 normals;
    for (const CylindricCoords& c : neighbors) normals += GetNormalAt(c.Index);
    const GVector3 up = around.LocalAxis.Direction * (Dot(normals, around.LocalAxis.Direction) > 0.0 ? 1.0 : -1.0);
    const auto isCandidate = TestEach(neighbors.size(), [&](std::size_t i) {
        // Visited points pass without a costly test. They are dropped below, except that
        // borderStart has to get through to close the border.
        if (visited.contains(neighbors[i].Index)) return true;
        const GPointDouble point = GetPoint(neighbors[i].Index);
        // Positive if the mean offset lies to the left of the step, seen from above. With up along
        // z and the offset along y, a step along x gives 1 and one against x gives -1, which is
        // refused.
        const double area = Dot(Cross(point - around.LocalAxis.Origin, around.MeanOffset), up);
        return area >= s_AbsoluteAccuracy * m_MeanDistance * m_MeanDistance &&
               IsOnBorder(point, m_EnablePermutations, m_UseNormalFilter);
    });

    const CylindricCoords* farthest = nullptr;
    for (std::size_t i = 0; i < neighbors.size(); ++i) {
        const CylindricCoords& c = neighbors[i];
        if (!isCandidate[i]) continue;
        // With six visited points or fewer, the start is just a near neighbour and is passed over.
        if (c.Index == borderStart && visited.size() > 6) return borderStart;
        if (c.Index == borderStart || c.Index == current || visited.contains(c.Index)) continue;
        if (!farthest || c.Radius > farthest->Radius) farthest = &c;
    }
    if (farthest) return farthest->Index;
    // The end is on a border here, so noisy layers alone no longer justify a jump.
    return hasLayers(eMultiLayersOpposite) ? SeekPathToNextPointOnBorderAfterNoisyMultiLayer(line, visited, timeOut)
                                           : NoPoint();
}

void Extractor::CorrectBorderLine(const Border& border, Controller) const {
    Multiline repaired;
    // The line is replaced through the handle, so whoever shares it sees the repaired one. On 0 it
    // stays as it was.
    if (MultilineToolbox::RepairAutoIntersectionsRelative(*border, repaired, /*tolerance=*/0.25) != 0)
        *border = repaired;
}

}  // namespace kyl::Algo::Extraction::Details
