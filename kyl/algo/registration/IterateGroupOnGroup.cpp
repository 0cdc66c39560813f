// Iterated closest points (Besl and McKay, 1992), for one group of components onto another. A pass pairs sample points
// with their partners, and applies the motion that fits the pairs best.
//
// Where all six freedoms are free and the reference has surfaces, the points may slide along them, and arrive in a few
// steps. Otherwise they go towards their partners, and creep.
//
// Few samples do while the steps are large. Whenever the steps have become small there are more, and the fit ends when
// that happens with all of them. A fit that slides off loses pairs: then it goes back to the pass that had the most.
#include <algorithm>
#include <cassert>

#include "kyl/algo/registration/BestFitAccelerator_internal.h"
#include "kyl/algo/registration/BestFitRecords_internal.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Registration {

namespace {

constexpr std::size_t FewestForNormals = 400;  // the normals of sparser clouds can't be trusted

// Towards partners: how many times the mean distance must exceed a step, for more samples, and for the end.
constexpr double StalledRatio = 5.0, SettledRatio = 50.0;

// Only a measure for the steps, so two corners of each member do.
GBBox ProbeBoxOf(const BestFitGroup& group) {
    GBBox box;
    for (const BestFitComponent* member : group.m_Members) {
        if (member->m_PointCount == 0) continue;
        for (const GPointDouble& corner : {member->m_pCloud->GetLowerPoint(), member->m_pCloud->GetUpperPoint()})
            box.Update(member->Placement() * corner);
    }
    return box;
}

// The samples of a group's members. They stay the same from pass to pass, until more are asked for.
class GroupSamples {
public:
    explicit GroupSamples(bool wantsMany) : m_WantsMany(wantsMany) {}
    const std::vector<OwnSamples>& Get(const BestFitContext& context, const BestFitGroup& group, std::size_t divisor) {
        if (std::exchange(m_Divisor, divisor) == divisor) return m_OfMembers;
        m_OfMembers.clear();
        for (const BestFitComponent* member : group.m_Members)
            m_OfMembers.push_back(TakeSamples(*member, context, divisor, m_WantsMany));
        return m_OfMembers;
    }

private:
    bool m_WantsMany;
    std::size_t m_Divisor = 0;
    std::vector<OwnSamples> m_OfMembers;
};

// The usual case, on all cores.
BestFitPairs PairWithOneSurface(const BestFitContext& context, const BestFitComponent& member,
                                const std::vector<SamplePoint>& samples, const BestFitComponent& target,
                                Thermometer* progress) {
    const bool hasNormals = member.m_Type != ComponentKind::Polyline && member.m_PointCount >= FewestForNormals;
    const auto findPair = [&](std::size_t i) -> std::optional<BestFitPair> {
        const auto& [point, normal, index] = samples[i];
        const SamplePoint sample = InWorld({point, hasNormals ? normal : std::nullopt, index}, member);
        const auto partner = FindPartner(target, context, sample.Point, member.m_Oriented, sample.Normal);
        if (!partner) return {};
        return BestFitPair(sample.Point, std::span(&*partner, 1), index, sample.Normal.value_or(GVector3()));
    };
    return BestFitPairs(samples.size(), findPair, progress);
}

// Returns whether the sampling was complete. Where members overlap each other, only the earlier one gives samples.
bool FormPairs(const BestFitContext& context, const BestFitGroup& moving, const BestFitGroup& reference,
               const std::vector<OwnSamples>& samples, BestFitPairs& pairs, Thermometer* progress = nullptr) {
    assert(samples.size() == moving.m_Members.size());
    const auto& overlaps = context.m_OverlapRows;
    const bool isComplete = std::ranges::all_of(samples, &OwnSamples::IsComplete);
    if (overlaps.empty() && samples.size() == 1 && reference.m_Members.size() == 1 &&
        reference.m_Members[0]->m_Type != ComponentKind::Polyline) {
        pairs = PairWithOneSurface(context, *moving.m_Members[0], samples[0].Points, *reference.m_Members[0], progress);
        return isComplete;
    }
    for (auto at = moving.m_Members.begin(); at != moving.m_Members.end(); ++at) {
        const BestFitComponent& member = **at;
        const std::vector<SamplePoint>& own = samples[std::size_t(at - moving.m_Members.begin())].Points;
        std::vector<GPointDouble> points(own.size());
        std::vector<GVector3> normals(own.size());
        std::vector<std::vector<Partner>> partners(own.size());
        const auto findPartners = [&](std::size_t i) {
            const SamplePoint sample = InWorld(own[i], member);
            points[i] = sample.Point;
            std::optional<GVector3> normal = sample.Normal;
            if (member.m_Type == ComponentKind::Polyline) normal.reset();
            if (normal) normals[i] = *normal;
            const auto covers = [&](const BestFitComponent* earlier) {
                return overlaps[member.m_Index][earlier->m_Index] != 0.0 && member.MaySeekPartnersOn(*earlier) &&
                       FindPartner(*earlier, context, sample.Point, member.m_Oriented, normal);
            };
            if (std::any_of(moving.m_Members.begin(), at, covers)) return;

            if (member.m_PointCount < FewestForNormals) normal.reset();
            for (const BestFitComponent* target : reference.m_Members) {
                if (!overlaps.empty() &&
                    !(overlaps[member.m_Index][target->m_Index] > 0.0 && member.MaySeekPartnersOn(*target)))
                    continue;
                if (const auto partner = FindPartner(*target, context, sample.Point, member.m_Oriented, normal))
                    partners[i].push_back(*partner);
            }
        };
        Thermometer part(1.0 / double(samples.size()), progress);
        ForEachSample(own.size(), findPartners, &part);
        for (std::size_t i = 0; i < own.size(); ++i) pairs.Add(points[i], partners[i], own[i].Index, normals[i]);
    }
    return isComplete;
}

// Watches the number of pairs since the last restart.
class PairCounts {
public:
    void Restart() { m_IsFresh = true; }
    int BestPass() const { return m_BestPass; }  // -1 before the first

    // True when no pass since the restart had more.
    bool Record(double count, int pass) {
        // The first pass counts for half, so that a lucky start isn't taken for the rule.
        m_Mean = m_IsFresh ? count / 2.0 : Decay * m_Mean + (1.0 - Decay) * count;
        const bool isBest = std::exchange(m_IsFresh, false) || count >= m_BestCount;
        if (isBest) m_BestCount = count, m_BestPass = pass;
        return isBest;
    }
    bool IsCollapse(double count) const { return count < ToleratedShare * (m_Mean - 1.0); }

private:
    static constexpr double Decay = 0.7, ToleratedShare = 0.8;  // no reason known

    bool m_IsFresh = true;
    double m_Mean = 0.0;  // exponentially weighted
    double m_BestCount = 0.0;
    int m_BestPass = -1;
};

// Takes back what the steps since the start have moved the centre in directions that aren't free.
void HoldCenter(const BestFitContext& context, const BestFitGroup& side, const Matrix3x4& start) {
    const GPointDouble& centre = *context.m_pCenter;
    GVector3 back = centre - side.m_Members.front()->Placement() * start.Inverse() * centre;
    if (context.m_pAxis) {
        const GVector3 axis = context.m_pAxis->Normalized();
        back -= Dot(back, axis) * axis;
    } else {
        for (unsigned i = 0; i < 3; ++i)
            if (context.m_Freedoms & (Approximation::MatrixFit::MoveX << i)) back[i] = 0.0;
    }
    for (BestFitComponent* member : side.m_Members) member->Move(Matrix3x4(Matrix3x3(), back));
}

}  // namespace

bool IterateGroupOnGroup(const BestFitContext& iContext, const BestFitGroup& iMoving, const BestFitGroup& iReference,
                         Thermometer* iThermometer) {
    const GBBox box = ProbeBoxOf(iMoving);
    BestFitAccelerator accelerator(box.GetCenter(), box.GetDiagonalLength() * 0.5);
    PairCounts counts;
    const bool slides = iContext.MaySlide() && std::ranges::all_of(iReference.m_Members, &BestFitComponent::HasNormals);
    std::size_t divisor = slides ? FirstSlidingDivisor : FirstDivisor;  // grows only while the sampling is incomplete
    GroupSamples samples(slides);
    // The motion of the moving group, as if the reference had never moved.
    const BestFitComponent &moving = *iMoving.m_Members.front(), &reference = *iReference.m_Members.front();
    const Matrix3x4 start = reference.InversePlacement() * moving.Placement();
    const auto sinceStart = [&] { return moving.Placement() * (reference.Placement() * start).Inverse(); };
    const BestFitGroup& side = MovingSide(iMoving, iReference);
    const Matrix3x4 startOfSide = side.m_Members.front()->Placement();
    Reach reach;
    Settling settling;
    int steps = 0, lastUndoPass = -1;

    for (int pass = 0; pass < PassLimit; ++pass) {
        ThrowIfStopped(iThermometer);
        BestFitPairs pairs;
        const std::vector<OwnSamples>& own = samples.Get(iContext, iMoving, divisor);
        Thermometer progress(ShareOfPass(own, slides), ThermoShare::OfRest, iThermometer);
        const bool isComplete = FormPairs(iContext, iMoving, iReference, own, pairs, &progress);
        const double count = double(pairs.Count());
        if (count == 0.0 && counts.BestPass() < 0) {
            if (isComplete) return false;
            divisor *= 2;  // the overlap may be small
            continue;
        }
        if (count > 0.0 && counts.Record(count, pass)) SaveGroupMatrices(iMoving, iReference);

        if (count == 0.0 || counts.IsCollapse(count)) {
            RestoreGroupMatrices(iMoving, iReference);
            pass = counts.BestPass() - 1;
            counts.Restart();
            accelerator.Mistrust();
            const bool isSecondUndo = std::exchange(lastUndoPass, counts.BestPass()) == counts.BestPass();
            if (isSecondUndo && isComplete) break;
            if (isSecondUndo) divisor *= 2;
            continue;
        }

        Matrix3x4 step = slides ? pairs.MotionOntoSurfaces(sinceStart(), reach) : pairs.BestMotion(iContext);
        const bool isJump = !slides && accelerator.Update(step);
        const BestFitStatistics statistics = pairs.Statistics();
        if (iMoving.m_Members.size() == 1) iMoving.m_Members.front()->m_Statistics = statistics;
        ApplyGroupCorrection(iMoving, iReference, step);
        if (iContext.m_pCenter) HoldCenter(iContext, side, startOfSide);

        const double stepsLeft = std::max(PassLimit - steps++, 1);
        if (isJump) continue;

        const double move = LargestMove(step, box.GetLowerPt(), box.GetUpperPt());
        const bool isSettled =
            slides ? settling.IsSettled(reach) : statistics.Mean > (isComplete ? SettledRatio : StalledRatio) * move;
        const bool leadsNowhere = isComplete && stepsLeft * move < iContext.m_Accuracy;
        if (!isSettled && !leadsNowhere && statistics.Mean >= iContext.GoodEnoughDistance()) continue;
        if (isComplete) break;
        divisor *= slides ? SlidingGrowth : 2;
        counts.Restart();
        accelerator.Restart();
        settling.Restart();
    }
    return true;
}

}  // namespace kyl::Algo::Registration
