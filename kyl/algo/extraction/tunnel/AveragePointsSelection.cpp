// Which group of a section is the wall? Best the one that touches the wall of the section before. Failing that, the one
// that earlier selections point to, by a vote; then one at the radius of the last selection; and at last the farthest,
// since nothing is seen behind a wall. All distances are taken in the plane of radius and angle.
#include <algorithm>
#include <cassert>
#include <cmath>
#include <limits>
#include <map>

#include "kyl/algo/extraction/tunnel/AveragePoints.h"

namespace kyl::Algo::Extraction::TunnelExtractorInternal {
namespace {

// With a spacing of 0.05 the next wall is looked for within 0.15.
constexpr double Reach = 3.0;  // from one section's wall to the next one's, in spacings of average points

// A vote weighs 1 / (1 + VoteDecay * (age / depth)^2): the latest 0.9, the oldest 0.09.
constexpr double VoteDecay = 10.0;
// Two groups with nearly equal scores thus give no winner, and the next way to a selection is
// tried.
constexpr double LeastLead = 0.5;            // of the winner over the second
// So a group that has rivals needs at least two votes.
constexpr double LeastContestedScore = 1.0;  // more than any single vote

using Votes = std::map<const AveragePointGroup*, double>;  // null: for points in no group

// Scores of 0.3, 1.6 and 0.7 give a best of 1.6 and a second of 0.7: the lead is 0.9 and the best
// is above 1, so the winner is clear. The map is ordered by address, but that cannot decide a tie,
// since a tie has no lead.
const AveragePointGroup* ClearWinner(const Votes& votes) {
    const AveragePointGroup* winner = nullptr;
    double best = -std::numeric_limits<double>::infinity(), second = best;
    for (const auto& [group, score] : votes) {
        // Votes for no group cannot win, but they still count in votes.size(), so a single group
        // beside them has to pass LeastContestedScore.
        if (!group) continue;
        // Must run before "best" changes. For a new best the smaller value is the old best, which
        // becomes the second; otherwise it is the score itself.
        second = std::max(second, std::min(score, best));
        if (score > best) winner = group, best = score;
    }
    // A single candidate leaves "second" at minus infinity, so its lead is always large enough.
    const bool isClear = winner && best - second >= LeastLead && (votes.size() == 1 || best > LeastContestedScore);
    return isClear ? winner : nullptr;
}

double RadiusOf(const AveragePoint* point) { return point->GetPoint().x; }

}  // namespace

void AveragePoints::SelectMostRepresentativePoint(PreviousSections previous) {
    AveragePoint* const point = GetMostRepresentativeAveragePoint(previous);
    AveragePointGroup* const group = GetGroupContainingPoint(point);
    // Reached with null when no way gave a point, or when the point belongs to no group. The
    // earlier selection and the groups are then left alone.
    if (!group) return;
    EmptyGroupOtherThan(group);
    // With UsePointInGroup the point found above has only served to name the group, and the
    // configured method picks the final one.
    m_SelectedPoint = m_Parameters->UsePointInGroup ? GetPointInGroup(group) : point;
}

AveragePoint* AveragePoints::GetMostRepresentativeAveragePoint(PreviousSections previous) {
    // Each way is tried only if the one before gave null, so their order is their rank. In another
    // mode than Chained the farthest point follows directly after the first way.
    AveragePoint* point = GetClosestAveragePointToPrevious(previous);
    if (m_Parameters->SelectionMode == AveragePointParameters::Selection::Chained) {
        if (!point) point = GetMostPossiblePointUsingExtrapolation(previous);
        if (!point) point = GetClosestAveragePoint(previous);
    }
    return point ? point : GetFarthestAveragePoint();
}

// Null also where the wall would go on into two groups.
AveragePoint* AveragePoints::GetClosestAveragePointToPrevious(PreviousSections previous) {
    // Only the latest section counts here. If it is missing or has no selection, older ones are
    // not asked.
    const AveragePoints* const last = previous.size() > 0 ? previous[previous.size() - 1] : nullptr;
    if (!last || !last->HasSelectedPoint()) return nullptr;
    const double reach = Reach * m_Parameters->DistanceBetweenAveragePoints, squareReach = reach * reach;

    AveragePoint* found = nullptr;
    const AveragePointGroup* groupFound = nullptr;
    for (const AveragePointGroup& wall : last->m_AverageGroups) {
        for (const AveragePoint* const onWall : wall.Points) {
            const GPointDouble& q = onWall->GetPoint();
            const auto isNear = [&](const AveragePoint* p) { return (p->GetPoint() - q).SquareLength() < squareReach; };
            for (const AveragePointGroup& group : m_AverageGroups) {
                // Further contacts with the group already found change nothing. Only a second
                // group makes the case ambiguous.
                if (&group == groupFound) continue;
                if ((q - group.Center).SquareLength() >= (squareReach + 1.0) * group.Radius + squareReach) continue;
                // Takes the first member within reach, not the nearest, as the aim is to find the
                // group.
                const auto near = std::ranges::find_if(group.Points, isNear);
                if (near == group.Points.end()) continue;
                // Two groups touch the wall, and which of them is nearer is not weighed. Null
                // hands the decision to the next way.
                if (found) return nullptr;
                found = *near;
                groupFound = &group;
            }
        }
    }
    return found;
}

const AveragePoint* AveragePoints::GetPreviousSelectedPoint(PreviousSections previous, std::uint32_t maxCount,
                                                            std::uint32_t& count) {
    // A count equal to maxCount still allows one more step, so a selection that lies exactly
    // maxCount sections back can get an older partner.
    if (count > maxCount) return nullptr;
    while (count < previous.size()) {
        // The count is raised first: with 4 sections and a count of 0 this reads index 3 and
        // leaves 1. As the count was below the size, the index cannot wrap.
        const AveragePoints* const section = previous[previous.size() - ++count];
        if (!section) return nullptr;
        // At maxCount the walk ends with what this section has, which may be null.
        if (section->m_SelectedPoint || count >= maxCount) return section->m_SelectedPoint;
    }
    return nullptr;
}

AveragePoint* AveragePoints::GetMostPossiblePointUsingExtrapolation(PreviousSections previous) {
    const bool isLinear = m_Parameters->ExtrapolationMethod == AveragePointParameters::Extrapolation::Linear;
    return isLinear ? GetMostPossiblePointUsingLinearExtrapolation(previous) : nullptr;
}

// Each two selections that follow one another vote for the group that their line meets.
AveragePoint* AveragePoints::GetMostPossiblePointUsingLinearExtrapolation(PreviousSections previous) {
    const std::uint32_t depth = m_Parameters->ExtrapolationDepth;
    Votes votes;
    std::uint32_t count = 0;
    for (const AveragePoint* newer = GetPreviousSelectedPoint(previous, depth, count); newer;) {
        // Taken before the next call moves "count" on, so the age is that of the newer selection
        // of the pair. With a depth of 0 that call gives null, and the division by it is never
        // reached.
        const double age = count;
        const AveragePoint* const older = GetPreviousSelectedPoint(previous, depth, count);
        if (!older) break;
        // The whole list is searched, also points of removed groups. These vote for null and so
        // make it harder for a single group to win.
        if (const AveragePoint* const met = GetClosestAveragePoint(older->GetPoint(), newer->GetPoint())) {
            // Votes for one group add up. At a depth of 10 an age of 5 weighs 1 / (1 + 10 * 0.25),
            // about 0.29.
            votes[GetGroupContainingPoint(met)] += 1.0 / (1.0 + VoteDecay * (age / depth) * (age / depth));
        }
        newer = older;
    }
    const AveragePointGroup* const winner = ClearWinner(votes);
    // The vote was for a group, so its first member stands for it.
    return winner ? winner->Points.front() : nullptr;
}

AveragePoint* AveragePoints::GetClosestAveragePoint(const GPointDouble& from, const GPointDouble& through) {
    const GVector3 direction = (through - from).Normalized();
    AveragePoint* closest = nullptr;
    double least = std::numeric_limits<double>::max();
    for (AveragePoint& point : m_AveragePointList) {
        const GVector3 offset = point.GetPoint() - from;
        // Splits the offset into the part along the line and the rest, whose length is the
        // distance to the line.
        const double along = Dot(offset, direction), across = (offset - direction * along).Length();
        // The corridor is GroupingDistance wide up to ExtrapolationScale and then grows in
        // proportion: at twice the scale it is twice as wide, since an error in direction grows
        // with the distance.
        const double corridor =
            m_Parameters->GroupingDistance * std::max(1.0, std::abs(along) / m_Parameters->ExtrapolationScale);
        if (across < corridor && across < least) closest = &point, least = across;
    }
    return closest;
}

AveragePoint* AveragePoints::GetClosestAveragePoint(PreviousSections previous) const {
    // Unlike GetPreviousSelectedPoint, this passes over null sections and has no limit of depth.
    // The test comes before the decrement, so the unsigned index ends at 0 without wrapping.
    for (std::size_t i = previous.size(); i-- > 0;)
        if (previous[i] && previous[i]->HasSelectedPoint())
            return GetClosestAveragePoint(previous[i]->GetSelectedPoint());
    return nullptr;
}

AveragePoint* AveragePoints::GetClosestAveragePoint(const GPointDouble& point) const {
    AveragePoint* closest = nullptr;
    // Starts at the largest difference allowed, so a radius a full spacing away is already too far
    // and null is returned.
    double least = m_Parameters->DistanceBetweenAveragePoints;
    for (const AveragePointGroup& group : m_AverageGroups) {
        for (AveragePoint* const member : group.Points) {
            const double distance = std::abs(RadiusOf(member) - point.x);
            if (distance < least) closest = member, least = distance;
        }
    }
    return closest;
}

AveragePoint* AveragePoints::GetFarthestAveragePoint() const {
    AveragePoint* farthest = nullptr;
    // Goes through the groups and not the list, so a point whose group was dropped as too small
    // cannot be taken for the wall.
    for (const AveragePointGroup& group : m_AverageGroups)
        for (AveragePoint* const member : group.Points)
            if (!farthest || RadiusOf(member) > RadiusOf(farthest)) farthest = member;
    return farthest;
}

AveragePoint* AveragePoints::GetPointInGroup(AveragePointGroup* group) {
    using Method = AveragePointParameters::PointInGroup;
    // The extremes are dereferenced and front() is called without a check, so the group needs a
    // member.
    assert(!group->Points.empty());
    switch (m_Parameters->PointInGroupMethod) {
        case Method::Farthest:
            return *std::ranges::max_element(group->Points, {}, RadiusOf);
        case Method::Nearest:
            return *std::ranges::min_element(group->Points, {}, RadiusOf);
        case Method::WeightedMean: {
            GPointDouble sum;
            double distanceSum = 0.0, weight = 0.0;
            for (const AveragePoint* const member : group->Points) {
                // Each average counts as often as it has raw points, so the result is the mean of
                // the group's raw points when its members are plain means.
                sum += member->GetPoint() * member->GetCounter();
                distanceSum += member->GetProjectedDistance() * member->GetCounter();
                weight += member->GetCounter();
            }
            // Appending to a std::list moves no other point, so the pointers in the groups stay
            // valid. The new size also makes GetPointsByAngle rebuild its index.
            AveragePoint& mean = m_AveragePointList.emplace_back(AveragePoint_ComputationMethod::Mean);
            mean.AddPoint(sum / weight, distanceSum / weight);
            mean.Finalize();
            // The mean joins the current group only. The saved groups are a separate copy, so
            // after RestoreAllGroups it belongs to none.
            group->Points.push_back(&mean);
            ++group->NbPointsInGroup;
            return &mean;
        }
        default:
            return group->Points.front();
    }
}

}  // namespace kyl::Algo::Extraction::TunnelExtractorInternal
