// Registers many components at once, where each overlaps only some of the others.
//
// A hundred samples of each tell which overlap which: a graph. Its leaves have one neighbour only, so a fit of the two
// settles them for good: they are attached to it, and leave the graph. What is left lies on rings. There the groups
// that overlap most are fitted and merged, one pair after the other. That piles up the error where a ring closes, so at
// last it is spread. Surfaces slide onto each other, all at once, and arrive in a few passes. Else it is done by
// relaxation: in each pass, every component goes half the way towards all its neighbours.
#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <limits>
#include <optional>

#include "kyl/algo/registration/BestFitRecords_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Algo::Registration {

using Approximation::MatrixFit;
using Groups = std::vector<std::unique_ptr<BestFitGroup>>;
using OverlapRows = std::vector<std::vector<double>>;

namespace {

constexpr std::size_t OverlapDivisor = 100;  // so many samples tell an overlap to a percent
constexpr double FaintOverlap = 1e-4f;       // known to exist, though no sample shows it

// ---- The graph

// Gives the component's row of overlaps, and its group the samples that have partners.
std::vector<double> SampleOverlaps(const BestFitContext& context, const BestFitComponent& component) {
    BestFitGroup& group = *component.m_pGroup;
    std::vector<double> row(context.m_Records.size());
    ForEachSamplePoint(component, context, OverlapDivisor, [&](const SamplePoint& at) {
        BestFitSample sample{component.InversePlacement() * at.Point, component.m_Index, {}};
        for (const BestFitComponent& other : context.m_Records) {
            if (&other == &component || !component.MaySeekPartnersOn(other)) continue;
            if (const auto partner = FindPartner(other, context, at.Point, component.m_Oriented, at.Normal)) {
                sample.m_Partners.push_back({other.InversePlacement() * partner->Point, other.m_Index});
                ++row[other.m_Index];
            }
        }
        if (!sample.m_Partners.empty()) group.m_Samples.push_back(std::move(sample));
    });
    group.m_SampleCount = std::ptrdiff_t(component.m_PointCount / SamplingStep(component, OverlapDivisor) + 1);
    for (double& share : row) share /= double(group.m_SampleCount);
    return row;
}

// One group for each component.
Groups EstimateOverlaps(BestFitContext& context) {
    Groups groups;
    OverlapRows& rows = context.m_OverlapRows;
    for (BestFitComponent& component : context.m_Records) {
        component.m_pGroup = groups.emplace_back(std::make_unique<BestFitGroup>(component)).get();
        rows.push_back(SampleOverlaps(context, component));
    }
    for (std::size_t i = 0; i < rows.size(); ++i) {
        for (std::size_t j = 0; j < rows.size(); ++j)
            if (rows[i][j] == 0.0 && rows[j][i] != 0.0) rows[i][j] = FaintOverlap;
        groups[i]->m_GroupIndex = i;
        groups[i]->m_Overlaps = rows[i];
    }
    return groups;
}

// The start, and all components that can be reached from it by the steps (from, to) allowed.
template <class MayStep>
std::vector<std::size_t> Reachable(std::size_t count, std::size_t start, const MayStep& mayStep) {
    std::vector<std::size_t> reached{start};
    std::vector<bool> isReached(count);
    isReached[start] = true;
    for (std::size_t next = 0; next < reached.size(); ++next) {
        for (std::size_t to = 0; to < count; ++to) {
            if (isReached[to] || !mayStep(reached[next], to)) continue;
            isReached[to] = true;
            reached.push_back(to);
        }
    }
    return reached;
}

// Moves the start with all that hangs on it, other than through the excluded one. If component 0 is among these, the
// other side moves the opposite way.
void PropagateCorrection(BestFitContext& context, std::size_t start, std::size_t excluded, Matrix3x4 correction) {
    const OverlapRows& rows = context.m_OverlapRows;
    const auto sideOf = [&](std::size_t own, std::size_t other) {
        return Reachable(rows.size(), own,
                         [&](std::size_t from, std::size_t to) { return to != other && rows[from][to] != 0.0; });
    };
    std::vector<std::size_t> side = sideOf(start, excluded);
    if (std::ranges::count(side, 0u) > 0) {
        side = sideOf(excluded, start);
        correction = correction.Inverse();
    }
    assert(std::ranges::count(side, 0u) == 0);
    for (const std::size_t i : side) context.m_Records[i].Move(correction);
}

// ---- Groups

// The pairs of the start that the samples of one group have on another.
BestFitPairs PairsOfStart(const BestFitContext& context, const BestFitGroup& from, const BestFitGroup& onto) {
    BestFitPairs pairs;
    std::vector<Partner> partners;
    for (const BestFitSample& sample : from.m_Samples) {
        partners.clear();
        for (const BestFitPartner& partner : sample.m_Partners) {
            const BestFitComponent& holder = context.m_Records[partner.m_ComponentIndex];
            if (holder.m_pGroup == &onto) partners.push_back({holder.Placement() * partner.m_Point});
        }
        pairs.Add(context.m_Records[sample.m_ComponentIndex].Placement() * sample.m_Point, partners, 0);
    }
    return pairs;
}

// Restores those pairs, which moves of other components have pulled apart.
void AlignGroupOnGroup(const BestFitContext& context, const BestFitGroup& reference, const BestFitGroup& moving) {
    if (const BestFitPairs pairs = PairsOfStart(context, moving, reference); pairs.Count() > 0) {
        ApplyGroupCorrection(moving, reference, pairs.BestMotion(context));
    } else if (const BestFitPairs lines = PairsOfStart(context, reference, moving); lines.Count() > 0) {
        ApplyGroupCorrection(reference, moving, lines.BestMotion(context));
    }
}

// The one with the lower index survives. Where the two overlap, it keeps its own samples only.
void MergeGroups(const BestFitContext& context, Groups& groups, BestFitGroup& a, BestFitGroup& b) {
    assert(&a != &b);
    BestFitGroup& survivor = a.m_GroupIndex < b.m_GroupIndex ? a : b;
    const std::size_t kept = survivor.m_GroupIndex, gone = std::max(a.m_GroupIndex, b.m_GroupIndex);
    const std::unique_ptr<BestFitGroup> absorbed = std::move(groups[gone]);
    const auto groupOf = [&](const BestFitPartner& partner) {
        return context.m_Records[partner.m_ComponentIndex].m_pGroup;
    };
    const auto touchesSurvivor = [&](const BestFitSample& sample) {
        return std::ranges::any_of(sample.m_Partners, [&](const BestFitPartner& p) { return groupOf(p) == &survivor; });
    };

    for (BestFitSample& sample : survivor.m_Samples)
        std::erase_if(sample.m_Partners, [&](const BestFitPartner& p) { return groupOf(p) == absorbed.get(); });
    const std::size_t dropped =
        std::erase_if(survivor.m_Samples, [](const BestFitSample& s) { return s.m_Partners.empty(); }) +
        std::erase_if(absorbed->m_Samples, touchesSurvivor);
    survivor.m_SampleCount += absorbed->m_SampleCount - std::ptrdiff_t(dropped);
    std::ranges::move(absorbed->m_Samples, std::back_inserter(survivor.m_Samples));
    for (BestFitComponent* const member : absorbed->m_Members) {
        member->m_pGroup = &survivor;
        survivor.m_Members.push_back(member);
    }

    groups.erase(groups.begin() + std::ptrdiff_t(gone));
    for (std::size_t i = 0; i < groups.size(); ++i) {
        BestFitGroup& group = *groups[i];
        group.m_GroupIndex = i;
        if (&group != &survivor && group.m_Overlaps[gone] != 0.0) {
            const auto count = std::ranges::count_if(group.m_Samples, touchesSurvivor);
            if (count > 0) group.m_Overlaps[kept] = double(count) / double(group.m_SampleCount);
            if (group.m_Overlaps[kept] == 0.0) group.m_Overlaps[kept] = FaintOverlap;
        }
        group.m_Overlaps.erase(group.m_Overlaps.begin() + std::ptrdiff_t(gone));
    }

    assert(std::ranges::all_of(groups, [&](const auto& group) { return group->m_Overlaps.size() == groups.size(); }));
    std::vector<double> counts(groups.size());
    for (const BestFitSample& sample : survivor.m_Samples)
        for (const BestFitPartner& partner : sample.m_Partners) ++counts[groupOf(partner)->m_GroupIndex];
    assert(counts[kept] == 0.0);
    for (std::size_t i = 0; i < groups.size(); ++i) {
        double& overlap = survivor.m_Overlaps[i];
        overlap = counts[i] > 0.0 ? counts[i] / double(survivor.m_SampleCount) : overlap != 0.0 ? FaintOverlap : 0.0;
    }
}

// The motion that a fit of just these two gives the second one. Both get its deviations.
Matrix3x4 FitPair(const BestFitContext& context, BestFitComponent& first, BestFitComponent& second,
                  Thermometer* progress) {
    ComponentTable components;
    components.Add(first.m_pComponent);
    components.Add(second.m_pComponent);
    std::vector<Matrix3x4> placements{first.Placement(), second.Placement()};
    BestFitSettings settings = context;
    settings.m_Mode = MatrixFit::BestFitMode::EachOnFirst;
    settings.m_Precision = MatrixFit::BestFitPrecision::Fine;
    settings.m_pThermometer = progress;
    first.m_Statistics = second.m_Statistics = FitComponents(components, placements, settings, true).Statistics[1];
    return placements[1] * second.InversePlacement();
}

void MergeLeaves(BestFitContext& context, Groups& groups, Thermometer* progress) {
    OverlapRows& rows = context.m_OverlapRows;
    const auto isPositive = [](double overlap) { return overlap > 0.0; };
    for (std::size_t i = 0; i < rows.size();) {
        if (std::ranges::count_if(rows[i], isPositive) != 1) {
            ++i;
            continue;
        }
        const std::size_t j = std::size_t(std::ranges::find_if(rows[i], isPositive) - rows[i].begin());
        rows[i][j] = -rows[i][j];
        rows[j][i] = -std::abs(rows[j][i]);
        BestFitGroup &leaf = *context.m_Records[i].m_pGroup, &neighbour = *context.m_Records[j].m_pGroup;
        AlignGroupOnGroup(context, leaf, neighbour);

        const std::size_t first = j == 0 ? j : i, second = j == 0 ? i : j;
        Thermometer share(1.0 / double(groups.size() - 1), ThermoShare::OfRest, progress);
        PropagateCorrection(context, second, first,
                            FitPair(context, context.m_Records[first], context.m_Records[second], &share));
        MergeGroups(context, groups, leaf, neighbour);
        i = std::min(i, j);  // the neighbour may be a leaf now
    }
}

void MergeOverlappingGroups(BestFitContext& context, Groups& groups, Thermometer* progress) {
    while (groups.size() > 1) {
        double largest = 0.0;
        BestFitGroup *moving = nullptr, *reference = nullptr;
        for (const auto& group : groups) {
            for (std::size_t b = 0; b < groups.size(); ++b) {
                const double overlap = group->m_Overlaps[b];
                if (overlap > 0.0 && overlap >= largest)
                    largest = overlap, moving = group.get(), reference = groups[b].get();
            }
        }
        if (!moving) return;
        AlignGroupOnGroup(context, *reference, *moving);
        Thermometer part(1.0 / double(groups.size() - 1), ThermoShare::OfRest, progress);
        IterateGroupOnGroup(context, *moving, *reference, &part);
        MergeGroups(context, groups, *reference, *moving);
    }
}

// ---- Relaxation

// The rigid motion that takes three corners of the box's largest face half as far.
Matrix3x4 HalfOf(const Matrix3x4& motion, const GPointDouble& low, const GPointDouble& high) {
    const GVector3 extent = high - low;
    std::array<std::size_t, 3> axes{0, 1, 2};
    std::ranges::stable_sort(axes, std::greater(), [&](std::size_t axis) { return std::abs(extent[axis]); });
    std::array<GPointDouble, 3> from{low, low, low}, to;
    from[1][axes[0]] = high[axes[0]];
    from[2][axes[1]] = high[axes[1]];
    for (std::size_t i = 0; i < 3; ++i) to[i] = from[i] + (motion * from[i] - from[i]) * 0.5;
    Matrix3x4 half;
    return half.InitAlign(to[0], to[1], to[2], from[0], from[1], from[2]) == 0 ? half : Matrix3x4();
}

std::vector<std::size_t> AttachedTo(const BestFitContext& context, std::size_t component) {
    const OverlapRows& rows = context.m_OverlapRows;
    return Reachable(rows.size(), component, [&](std::size_t from, std::size_t to) { return rows[from][to] < 0.0; });
}

struct PassSummary {
    double MeanMove = 0.0, MeanDistance = 0.0;  // over all components
    bool IsDense = true;                        // those with pairs gave all their samples
};

// The samples of a component in the world, with their partners on each of its neighbours.
struct Surroundings {
    std::vector<const BestFitComponent*> Neighbours;
    std::vector<GPointDouble> Points;
    std::vector<GVector3> Normals;
    std::vector<std::vector<std::optional<Partner>>> Partners;  // of each point, in the order of the neighbours
};

Surroundings PairWithNeighbors(const BestFitContext& context, const BestFitComponent& component,
                               const OwnSamples& samples, Thermometer* progress) {
    Surroundings found;
    const std::vector<double>& row = context.m_OverlapRows[component.m_Index];
    for (const BestFitComponent& other : context.m_Records)
        if (row[other.m_Index] > 0.0 && component.MaySeekPartnersOn(other)) found.Neighbours.push_back(&other);

    found.Points.resize(samples.Points.size());
    found.Normals.resize(samples.Points.size());
    found.Partners.resize(samples.Points.size());
    const auto findPartners = [&](std::size_t i) {
        const SamplePoint sample = InWorld(samples.Points[i], component);
        found.Points[i] = sample.Point;
        if (sample.Normal) found.Normals[i] = *sample.Normal;
        for (const BestFitComponent* const other : found.Neighbours)
            found.Partners[i].push_back(
                FindPartner(*other, context, sample.Point, component.m_Oriented, sample.Normal));
    };
    Thermometer part(1.0 / double(context.m_Records.size()), progress);
    ForEachSample(found.Points.size(), findPartners, &part);
    return found;
}

BestFitPairs MeanPairs(const Surroundings& found, const OwnSamples& samples) {
    BestFitPairs pairs;
    std::vector<Partner> partners;
    for (std::size_t i = 0; i < found.Points.size(); ++i) {
        partners.clear();
        for (const std::optional<Partner>& partner : found.Partners[i])
            if (partner) partners.push_back(*partner);
        pairs.Add(found.Points[i], partners, samples.Points[i].Index);
    }
    return pairs;
}

PassSummary RelaxOnce(BestFitContext& context, const std::vector<OwnSamples>& samples, Thermometer* progress) {
    const OverlapRows& rows = context.m_OverlapRows;
    const std::size_t n = rows.size();
    PassSummary summary;
    std::vector<Matrix3x4> increments(n);
    for (BestFitComponent& component : context.m_Records) {
        const std::size_t own = component.m_Index;
        if (std::ranges::max(rows[own]) <= 0.0) continue;
        const BestFitPairs pairs =
            MeanPairs(PairWithNeighbors(context, component, samples[own], progress), samples[own]);
        if (pairs.Count() == 0) continue;

        const Matrix3x4 motion = pairs.BestMotion(context);
        const GPointDouble low = component.Placement() * component.m_pCloud->GetLowerPoint();
        const GPointDouble high = component.Placement() * component.m_pCloud->GetUpperPoint();
        component.m_Statistics = pairs.Statistics();
        summary.MeanMove += LargestMove(motion, low, high) / double(n);
        summary.MeanDistance += component.m_Statistics.Mean / double(n);
        summary.IsDense &= samples[own].IsComplete;

        const Matrix3x4 half = HalfOf(motion, low, high);
        for (const std::size_t i : AttachedTo(context, own)) increments[i] = half * increments[i];
    }

    const Matrix3x4 back = increments[0].Inverse();
    for (std::size_t i = 1; i < n; ++i) context.m_Records[i].Move(back * increments[i]);
    return summary;
}

// While it converges the moves shrink faster than the distances. When they no longer do, the samples are used up.
void Relax(BestFitContext& context, Thermometer* gauge) {
    std::size_t divisor = FirstDivisor;
    std::vector<OwnSamples> samples;  // they stay the same until more are asked for
    double previousRatio = 0.0;
    for (int pass = 0; pass < PassLimit; ++pass) {
        if (samples.empty())
            for (const BestFitComponent& component : context.m_Records)
                samples.push_back(TakeSamples(component, context, divisor));
        Thermometer progress(ShareOfPass(samples, false), ThermoShare::OfRest, gauge);
        const auto [move, distance, isDense] = RelaxOnce(context, samples, &progress);

        const double ratio = move == 0.0 ? distance : distance / move;
        const bool isUsedUp = ratio < previousRatio || distance < context.GoodEnoughDistance();
        if (isDense && (isUsedUp || (PassLimit - pass) * move < context.m_Accuracy)) return;
        if (isUsedUp) {
            divisor *= 2;
            samples.clear();
        }
        previousRatio = isUsedUp ? 0.0 : ratio;
    }
}

// ---- Along surfaces

// What hangs together moves as one body. Body 0 holds component 0.
std::vector<std::size_t> BodyOfEach(const BestFitContext& context) {
    constexpr std::size_t None = std::numeric_limits<std::size_t>::max();
    std::vector<std::size_t> bodies(context.m_Records.size(), None);
    std::size_t count = 0;
    for (std::size_t i = 0; i < bodies.size(); ++i) {
        if (bodies[i] != None) continue;
        for (const std::size_t member : AttachedTo(context, i)) bodies[member] = count;
        ++count;
    }
    return bodies;
}

// The pairs of all components. Where two of them overlap, each gives the other points and planes.
class SlidingPairs {
public:
    void Add(const BestFitComponent& component, const Surroundings& found, const std::vector<std::size_t>& bodies) {
        for (std::size_t k = 0; k < found.Neighbours.size(); ++k) {
            Overlap& overlap = m_Overlaps.emplace_back();
            overlap.PointBody = bodies[component.m_Index], overlap.PlaneBody = bodies[found.Neighbours[k]->m_Index];
            for (std::size_t i = 0; i < found.Points.size(); ++i) {
                const std::optional<Partner>& partner = found.Partners[i][k];
                if (!partner) continue;
                overlap.Points.push_back(found.Points[i]);
                overlap.Places.push_back(partner->Point);
                overlap.Normals.push_back(partner->Normal.value());
                overlap.PointNormals.push_back(found.Normals[i]);
            }
        }
    }
    std::size_t Count() const {
        std::size_t count = 0;
        for (const Overlap& o : m_Overlaps) count += o.Points.size();
        return count;
    }
    std::vector<Matrix3x4> BestMotions(std::span<const Matrix3x4> sinceStart, Reach& reach) const {
        std::vector<PointsOnPlanes> contacts;
        for (const Overlap& o : m_Overlaps)
            if (!o.Points.empty())
                contacts.push_back({o.PointBody, o.PlaneBody, o.Points, o.Places, o.Normals, o.PointNormals});
        return MotionsOntoPlanes(contacts, sinceStart, reach);
    }

private:
    struct Overlap {
        std::size_t PointBody, PlaneBody;
        std::vector<GPointDouble> Points, Places;
        std::vector<GVector3> Normals, PointNormals;
    };
    std::vector<Overlap> m_Overlaps;
};

// The more neighbours a component has, the fewer samples make as many pairs.
OwnSamples SamplesForManyPairs(const BestFitComponent& component, const BestFitContext& context, std::size_t divisor) {
    constexpr std::size_t FewNeighbors = 4;  // with so many more, every other sample does
    OwnSamples samples = TakeSamples(component, context, divisor, true);
    const auto neighbours =
        std::ranges::count_if(context.m_OverlapRows[component.m_Index], [](double overlap) { return overlap > 0.0; });
    const std::size_t step = std::max<std::size_t>(std::size_t(neighbours) / FewNeighbors, 1);
    std::vector<SamplePoint>& points = samples.Points;
    for (std::size_t i = 0; i * step < points.size(); ++i) points[i] = points[i * step];
    points.resize((points.size() + step - 1) / step);
    samples.CompleteCount /= double(step);
    return samples;
}

// False when components slide off each other, as may happen where few points overlap. Then all are back in place. The
// starts are those of the whole fit.
bool SlideTogether(BestFitContext& context, const std::vector<Matrix3x4>& starts, Thermometer* gauge) {
    constexpr double LeastShare = 0.8;  // of the pairs at the start
    const std::vector<std::size_t> bodies = BodyOfEach(context);
    std::vector<Matrix3x4> sinceStart(std::ranges::max(bodies) + 1);
    for (std::size_t body = 1; body < sinceStart.size(); ++body) {
        const auto founder = std::size_t(std::ranges::find(bodies, body) - bodies.begin());
        assert(founder < bodies.size());
        sinceStart[body] = context.m_Records[founder].Placement() * starts[founder].Inverse();
    }
    std::size_t divisor = FirstSlidingDivisor;
    std::vector<OwnSamples> samples;  // they stay the same until more are asked for
    double countAtFirst = 0.0;        // of these samples
    Reach reach;
    Settling settling;
    for (BestFitComponent& component : context.m_Records) component.m_SavedMatrix = component.Placement();
    for (int pass = 0; pass < PassLimit; ++pass) {
        if (samples.empty())
            for (const BestFitComponent& component : context.m_Records)
                samples.push_back(SamplesForManyPairs(component, context, divisor));
        Thermometer progress(ShareOfPass(samples, true), ThermoShare::OfRest, gauge);
        SlidingPairs pairs;
        double distance = 0.0;
        bool isDense = true;
        for (BestFitComponent& component : context.m_Records) {
            const OwnSamples& own = samples[component.m_Index];
            const Surroundings found = PairWithNeighbors(context, component, own, &progress);
            const BestFitPairs means = MeanPairs(found, own);
            if (means.Count() == 0) continue;
            pairs.Add(component, found, bodies);
            component.m_Statistics = means.Statistics();
            distance = std::max(distance, component.m_Statistics.Mean);
            isDense &= own.IsComplete;
        }
        const double count = double(pairs.Count());
        if (countAtFirst == 0.0) countAtFirst = count;
        if (count < LeastShare * countAtFirst) {
            for (BestFitComponent& component : context.m_Records) component.Place(component.m_SavedMatrix);
            return false;
        }
        const std::vector<Matrix3x4> motions = pairs.BestMotions(sinceStart, reach);
        assert(motions.size() == sinceStart.size() && motions[0] == Matrix3x4());
        for (BestFitComponent& component : context.m_Records)
            if (const std::size_t body = bodies[component.m_Index]; body > 0) component.Move(motions[body]);
        for (std::size_t body = 1; body < motions.size(); ++body) sinceStart[body] = motions[body] * sinceStart[body];

        if (!settling.IsSettled(reach) && distance >= context.GoodEnoughDistance()) continue;
        if (isDense) return true;
        divisor *= SlidingGrowth;
        samples.clear();
        countAtFirst = 0.0;
        settling.Restart();
    }
    return true;
}

}  // namespace

bool IterateAllComponents(BestFitContext& ioContext) {
    std::vector<Matrix3x4> starts;
    for (const BestFitComponent& component : ioContext.m_Records) starts.push_back(component.Placement());
    Groups groups = EstimateOverlaps(ioContext);
    assert(groups.size() == ioContext.m_Records.size());
    if (std::ranges::all_of(groups, [](const auto& group) { return group->m_Samples.empty(); })) return false;

    ProgressStages progress(ioContext.m_pThermometer, {1, 1});
    Thermometer* const merging = progress.Next();
    MergeLeaves(ioContext, groups, merging);
    MergeOverlappingGroups(ioContext, groups, merging);
    Thermometer* const last = progress.Next();
    const bool maySlide =
        ioContext.MaySlide() && std::ranges::all_of(ioContext.m_Records, &BestFitComponent::HasNormals);
    if (!maySlide || !SlideTogether(ioContext, starts, last)) Relax(ioContext, last);
    return true;
}

}  // namespace kyl::Algo::Registration
