// Groups are the connected components of the occupied cells of a second, coarser polar grid, found by a flood fill over
// the numbers of the cells. A wall, a pipe and a cable each give a group of their own.
#include "kyl/algo/extraction/tunnel/AveragePoints.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>
#include <vector>

#include "kyl/data/cloud/GCloud.h"

namespace kyl::Algo::Extraction::TunnelExtractorInternal {
namespace {

using std::numbers::pi;

// Radius is x and angle is y, so adding this changes the angle alone.
constexpr GVector3 FullTurn(0.0, 2.0 * pi, 0.0);

using GroupOfCell = std::map<std::uint32_t, AveragePointGroup*>;  // the occupied cells; null until they are reached

// Labels the whole component around "start", with a stack of its own instead of recursion, so that
// a long wall does not deepen the call stack. "start" must already be an occupied cell, because
// operator[] would add a missing one.
void FloodCells(GroupOfCell& cells, std::uint32_t start, std::uint32_t stride, AveragePointGroup* group) {
    std::vector<std::uint32_t> open{start};
    cells[start] = group;
    while (!open.empty()) {
        const std::uint32_t key = open.back();
        open.pop_back();
        for (const std::uint32_t band : {key - stride, key, key + stride}) {
            for (const std::uint32_t neighbour : {band - 1, band, band + 1}) {
                const auto cell = cells.find(neighbour);
                // An empty cell ends the fill in that direction. A labelled one, such as the cell
                // of "key" itself, has already been on the stack.
                if (cell == cells.end() || cell->second) continue;
                // The label is set before the push and not at the pop, so a cell with several
                // labelled neighbours still enters the stack only once.
                cell->second = group;
                open.push_back(neighbour);
            }
        }
    }
}

// The list must not be empty, as the iterator is dereferenced unchecked. The reference points into
// the list. Among equal radii the first point wins.
const GPointDouble& FarthestOf(const std::list<AveragePoint>& points) {
    return std::ranges::max_element(points, {}, [](const AveragePoint& p) { return p.GetPoint().x; })->GetPoint();
}

}  // namespace

AveragePoints::AveragePoints(const AveragePointParameters* parameters, const Matrix3x4& matrixWorld2Local,
                             bool needToConvertToPolarCoordinates, AveragePoint_ComputationMethod method)
    : m_Parameters(parameters),
      m_MatrixWorld2Local(matrixWorld2Local),
      m_NeedToConvertToPolarCoordinates(needToConvertToPolarCoordinates),
      m_ComputationMethod(method) {}

void AveragePoints::AddPointInGrid(const GPointDouble& point) {
    // The grid is made for the first point, so an object that never gets one has no grid, which
    // ComputeAveragePointsFromGrid checks for.
    if (!m_PointGridComputation) {
        m_PointGridComputation = std::make_unique<AveragePointGridComputation>(
            m_NeedToConvertToPolarCoordinates, m_Parameters->DistanceBetweenAveragePoints, m_MatrixWorld2Local,
            m_ComputationMethod);
    }
    m_PointGridComputation->AddPointInGrid(point);
}

void AveragePoints::ComputeAveragePointsFromGrid() {
    if (!m_PointGridComputation) return;
    m_PointGridComputation->ComputeAveragePoints();
    // The averages are copied out of the grid, in the order of its keys, because the grid is
    // dropped right after.
    for (const auto& [key, point] : m_PointGridComputation->GetPointGrid()) m_AveragePointList.push_back(point);
    // Without the reset a second call would append the same averages again.
    m_PointGridComputation.reset();
}

// ---- Groups and sections

void AveragePoints::GatherAveragePointsInGroup(const std::list<AveragePoint>* previous,
                                               const std::list<AveragePoint>* next) {
    // With a GroupingDistance of 0.1 this is 10, so a cell spans 0.1 of radius.
    const double cellsPerUnit = 1.0 / m_Parameters->GroupingDistance;
    const std::uint32_t stride = PolarStride(3.0 * m_Parameters->ExtrapolationScale, cellsPerUnit);  // also for on top
    const auto keyOf = [&](const AveragePoint& p) { return PolarCellKey(p.GetPoint(), cellsPerUnit, stride); };

    // All cells are entered before the first fill, those of the neighbouring lists too, since a
    // fill can only cross cells that are in the map. Points that share a cell share its entry.
    GroupOfCell cells;
    for (const std::list<AveragePoint>* const points : {&std::as_const(m_AveragePointList), previous, next}) {
        if (!points) continue;
        for (const AveragePoint& point : *points) cells.emplace(keyOf(point), nullptr);
    }
    // Only the object's own points start a group, so a component made up of bridging cells alone
    // gives none, and no group is left empty. Groups come out in the order of their first points
    // in the list.
    for (AveragePoint& point : m_AveragePointList) {
        const std::uint32_t key = keyOf(point);
        // The groups are in a std::list, so the pointers kept in the cells stay valid while more
        // groups are appended.
        if (!cells[key]) FloodCells(cells, key, stride, &m_AverageGroups.emplace_back());
        cells[key]->Points.push_back(&point);
    }
    // Counts and circles are filled in before the save, so that restored groups have them too.
    ComputeNbPointsInGroupAndBoundingCircle();
    SaveAllGroups();
}

void AveragePoints::ComputeNbPointsInGroupAndBoundingCircle() {
    for (AveragePointGroup& group : m_AverageGroups) {
        group.NbPointsInGroup = 0;
        // The counter of an average point says how many raw points went into it, so a group is
        // weighed by raw points and not by its number of members.
        for (const AveragePoint* const point : group.Points) group.NbPointsInGroup += point->GetCounter();
        group.ComputeBoundingCircle(m_Parameters->DistanceBetweenAveragePoints);
    }
}

std::unique_ptr<AveragePoints> AveragePoints::GetAngularSection(double width, std::uint32_t index, bool onTop) const {
    // The section gets a default matrix and no conversion, because it is filled with finished
    // polar averages and not through a grid.
    auto section =
        std::make_unique<AveragePoints>(m_Parameters, Matrix3x4(), false, AveragePoint_ComputationMethod::Median);
    section->TakeAngularSection(*this, width, index, onTop);
    return section;
}

// Points are only ever added, and turned all together.
std::span<const AveragePoints::PointInList> AveragePoints::GetPointsByAngle() const {
    // Comparing sizes is enough to see that the index is out of date: an added point changes the
    // size, and a common turn leaves the order as it was. The angles are read through the
    // pointers, so they are current even then.
    if (m_PointsByAngle.size() != m_AveragePointList.size()) {
        m_PointsByAngle.clear();
        // Place is the size before the push, which is the point's position in m_AveragePointList.
        for (const AveragePoint& point : m_AveragePointList)
            m_PointsByAngle.push_back({&point, m_PointsByAngle.size()});
        std::ranges::sort(m_PointsByAngle, {}, AngleOf);
    }
    return m_PointsByAngle;
}

void AveragePoints::TakeAngularSection(const AveragePoints& whole, double width, std::uint32_t index, bool onTop) {
    // With a width of pi / 2, index 1 covers -pi / 2 up to 0. The bounds know nothing of a full
    // turn, so "whole" must not be on top.
    const double low = index * width - pi, high = low + width;
    const std::span<const PointInList> byAngle = whole.GetPointsByAngle();
    // Both ends use lower_bound: a point exactly at "low" is taken, one exactly at "high" is not.
    std::vector<PointInList> inside(std::ranges::lower_bound(byAngle, low, {}, AngleOf),
                                    std::ranges::lower_bound(byAngle, high, {}, AngleOf));
    // Back to the order of the list, since the order of groups and members, and with it each
    // choice of a first one, follows from it.
    std::ranges::sort(inside, {}, &PointInList::Place);
    for (const PointInList& each : inside) m_AveragePointList.push_back(*each.Point);
    // Grouping comes before the turn, so the cells are those of the plain angles. The groups hold
    // pointers and follow their points when these are turned.
    GatherAveragePointsInGroup(nullptr, nullptr);
    SetOnTop(onTop);
}

void AveragePoints::RemoveNotEnoughRepresentedGroup() {
    std::uint32_t fullest = 0;
    for (const AveragePointGroup& group : m_AverageGroups) fullest = std::max(fullest, group.NbPointsInGroup);
    // The stricter threshold decides, and a group with exactly this count stays. With 400 points
    // in the fullest group and a relative threshold of 0.05, the relative part asks for 20.
    const double least = std::max(m_Parameters->AbsoluteGroupThreshold, fullest * m_Parameters->RelativeGroupThreshold);
    // Without a selection this is null, which equals no group's address, so no group is spared.
    const AveragePointGroup* const selected = GetGroupContainingPoint(m_SelectedPoint);
    m_AverageGroups.remove_if(
        [&](const AveragePointGroup& group) { return &group != selected && group.NbPointsInGroup < least; });
    // The thinned set replaces the saved one, so RestoreAllGroups does not bring small groups
    // back. Groups that a selection has put aside would be lost as well, hence thinning comes
    // first.
    SaveAllGroups();
}

void AveragePoints::EmptyGroupOtherThan(const AveragePointGroup* kept) {
    // Groups are told apart by address, so "kept" must be an element of m_AverageGroups and not of
    // the saved copy.
    if (kept) m_AverageGroups.remove_if([&](const AveragePointGroup& group) { return &group != kept; });
}

// Compares addresses, not coordinates. Null comes back for a null point and for one whose group
// has been removed.
AveragePointGroup* AveragePoints::GetGroupContainingPoint(const AveragePoint* point) {
    for (AveragePointGroup& group : m_AverageGroups)
        if (std::ranges::find(group.Points, point) != group.Points.end()) return &group;
    return nullptr;
}

void AveragePoints::SetOnTop(bool onTop) {
    // Without this check a repeated call would turn the points by a second full turn.
    if (onTop == m_OnTop) return;
    for (AveragePoint& point : m_AveragePointList) point.TranslateComputedPoint(onTop ? FullTurn : -FullTurn);
    m_OnTop = onTop;
}

// ---- Selection

bool AveragePoints::SetSelectedPoint(const GPointDouble& polar) {
    m_SelectedPoint = nullptr;
    // Callers give the angle as if not on top, so it is lifted to where the stored points are.
    const GPointDouble target = m_OnTop ? polar + FullTurn : polar;
    const auto squareDistance = [&](const AveragePoint& p) { return (p.GetPoint() - target).SquareLength(); };
    const auto nearest = std::ranges::min_element(m_AveragePointList, {}, squareDistance);
    // The comparison is negated so that a distance that is not a number is refused as well.
    if (nearest == m_AveragePointList.end() || !(squareDistance(*nearest) < Math::Utility::s_AbsoluteAccuracy)) {
        return false;
    }
    m_SelectedPoint = &*nearest;
    EmptyGroupOtherThan(GetGroupContainingPoint(m_SelectedPoint));
    return true;
}

GPointDouble AveragePoints::GetSelectedPoint() const {
    if (!m_SelectedPoint) return {};
    return m_OnTop ? m_SelectedPoint->GetPoint() - FullTurn : m_SelectedPoint->GetPoint();
}

// The turn of SetOnTop need not be taken back, since sine and cosine repeat after it. Radius 2,
// angle pi / 2 and projected distance 7 give (0, 7, 2).
GPointDouble AveragePoints::GetSelectedPointInEuclideanCoordinates() const {
    if (!m_SelectedPoint) return {};
    const GPointDouble& polar = m_SelectedPoint->GetPoint();
    return {polar.x * std::cos(polar.y), m_SelectedPoint->GetProjectedDistance(), polar.x * std::sin(polar.y)};
}

const GPointDouble* AveragePoints::GetBestSeed() const {
    // Counts every average point, also those whose group was removed, so dropping small groups
    // does not make a majority easier.
    std::uint64_t total = 0;
    for (const AveragePoint& point : m_AveragePointList) total += point.GetCounter();
    for (const AveragePointGroup& group : m_AverageGroups) {
        // Two thirds are tested in whole numbers of 64 bits, without rounding or overflow: 7 of 10
        // gives 21 > 20 and passes, 6 of 9 gives 18 > 18 and fails. At most one group can pass.
        const bool hasMajority = 3 * std::uint64_t(group.NbPointsInGroup) > 2 * total;
        if (hasMajority || m_AverageGroups.size() == 1) return &group.Points.front()->GetPoint();
    }
    return nullptr;
}

bool AveragePoints::IsCloseTo(const std::unique_ptr<AveragePoints>& other, double factor) const {
    return other && HasRadiusNear(*other, factor * m_Parameters->CloseTolerance);
}

bool AveragePoints::HasRadiusNear(const AveragePoints& other, double tolerance) const {
    const auto areClose = [&](const AveragePoint* a, const AveragePoint* b) {
        return std::abs(a->GetPoint().x - b->GetPoint().x) < tolerance;
    };
    // The selections are tried first, as they may spare the search through all pairs. Only radii
    // count, whatever the angles.
    if (m_SelectedPoint && other.m_SelectedPoint && areClose(m_SelectedPoint, other.m_SelectedPoint)) return true;
    // A selection has usually left one group on either side, and then only members of these two
    // are compared.
    for (const AveragePointGroup& theirs : other.m_AverageGroups)
        for (const AveragePoint* const q : theirs.Points)
            for (const AveragePointGroup& ours : m_AverageGroups)
                if (std::ranges::any_of(ours.Points, [&](const AveragePoint* p) { return areClose(p, q); }))
                    return true;
    return false;
}

// ---- For inspection

GCloud AveragePoints::GetAvgPts(double ratio) const {
    GCloud cloud;
    if (m_AveragePointList.empty()) return cloud;
    // Written as a negation so that a ratio that is not a number also asks for all points.
    const bool wantsAll = !(ratio >= 0.0);
    const GPointDouble& farthest = FarthestOf(m_AveragePointList);
    // With radii 2, 5 and 10 and a ratio of 0.6 the bar is 6, and only 10 passes. With a ratio of
    // 1 nothing passes, and the farthest comes from the line below alone.
    for (const AveragePoint& point : m_AveragePointList)
        if (wantsAll || point.GetPoint().x > farthest.x * ratio) cloud.AddPointInMemory(point.GetPoint());
    if (!wantsAll) cloud.AddPointInMemory(farthest);
    return cloud;
}

GCloud AveragePoints::GetFarthestAvgPts() const {
    GCloud cloud;
    if (!m_AveragePointList.empty()) cloud.AddPointInMemory(FarthestOf(m_AveragePointList));
    return cloud;
}

}  // namespace kyl::Algo::Extraction::TunnelExtractorInternal
