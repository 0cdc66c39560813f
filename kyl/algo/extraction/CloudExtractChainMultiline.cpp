// Nearest-neighbour chaining. Points wait in a pool; the current chain, the last of the list, takes the one nearest to
// either of its ends. Greedy growth leaves points behind and takes wrong turns, which the other strategies repair: a
// point goes next to its nearest neighbour in any chain, chains are cut at gaps and joined at near ends, and the way
// through each is shortened by local search.
//
// Those repairs look at all chains, again and again. So they get one cluster at a time: no link leads from a point to
// one that can't be reached in steps of the chaining distance.
//
// All distances are squared. Chains hold pointers into one copy of the points.
#include "kyl/algo/extraction/CloudExtractChainMultiline.h"

#include <cassert>
#include <limits>
#include <memory>
#include <ranges>
#include <set>
#include <unordered_map>
#include <unordered_set>

#include "kyl/algo/extraction/FreePoints_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Invariants_internal.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/math/solver/ShortestLength.h"
#include "kyl/partition/RemainingPoints.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Extraction {

namespace {

using ExitCode = CloudExtractChainMultiline::ExitCode;
using Closing = CloudExtractChainMultiline::Closing;
using Insertion = CloudExtractChainMultiline::Insertion;
using Chain = Collection::TableSimpleOf<GPointDouble>;
using General::ThermProgress;

constexpr int MostPasses = 10;                  // over all chains; mostly the second changes nothing
constexpr std::size_t MostSweepsPerChain = 10;  // ends sweeps that undo each other
constexpr unsigned MostPointsLeftOpen = 10;     // by LimitedClosing: the ends of so short a chain are near in any case
constexpr double NotReached = 0.0;              // the distance of a point that no chain's end has found

enum class End { Front, Back };
enum class Placing {
    Placed,
    TooFar,      // from every chain
    BetterLeft,  // at the end from which it was reached
    Split,       // a chain was split for it, and it ends the new current one
};
enum class Stage { AfterSplit, BeforeNewChain, Final };

struct Nearest {
    unsigned index = 0;
    double square = std::numeric_limits<double>::infinity();
};

using ChainEnds = std::pair<const GPointDouble*, const GPointDouble*>;
using Neighbors = std::pair<const GPointDouble*, const GPointDouble*>;  // in a chain, by address

GPointDouble* At(const Chain& chain, End end) { return chain[end == End::Front ? 0 : chain.size() - 1]; }
ChainEnds EndsOf(const Chain& chain) { return {At(chain, End::Front), At(chain, End::Back)}; }
GPointDouble* NextTo(const Chain& chain, End end) { return chain[end == End::Front ? 1 : chain.size() - 2]; }
GPointDouble* TakeFrom(Chain& chain, End end) { return end == End::Front ? chain.RemoveFirst() : chain.RemoveLast(); }
void Attach(Chain& chain, End end, GPointDouble* p) { end == End::Front ? chain.AddFront(p) : chain.Add(p); }
void InsertAt(Chain& chain, unsigned index, GPointDouble* p) {
    chain.InsertNulls(index, 1);
    chain[index] = p;
}

// The squared difference of two distances, from their squares.
double SquareDifference(double u, double v) { return u - 2.0 * std::sqrt(u * v) + v; }

// A link of a chain that a point might go into, seen from the link's end that is nearest to the point.
struct Link {
    double toPoint, length;  // from the other end

    double Excess() const { return toPoint - length; }  // below 0 when the point lies along the link
    double Difference() const { return SquareDifference(toPoint, length); }
};

bool IsNextBetter(const Link& previous, const Link& next) {
    if (next.Excess() <= 0.0 && previous.Excess() > 0.0) return true;
    if (next.Excess() >= 0.0 && previous.Excess() < 0.0) return false;
    if (next.Excess() < 0.0) return next.Difference() > previous.Difference();
    return next.Excess() > 0.0 && previous.Difference() > next.Difference();
}

// Whether a point fits better at the end that reached it than in a link of the same chain.
bool IsEndBetter(const Link& link, double reached, double nearest) {
    if (link.Excess() <= 0.0 && reached > nearest) return false;
    if (link.Excess() >= 0.0 && reached < nearest) return true;
    const double detour = SquareDifference(nearest, reached);
    return (link.Excess() <= 0.0 && detour > link.Difference()) || (link.Excess() >= 0.0 && link.Difference() > detour);
}

double SquareDistance(const GPointDouble& a, const GPointDouble& b, bool in3D) {
    return GVector3(a.x - b.x, a.y - b.y, in3D ? a.z - b.z : 0.0).SquareLength();
}

// The points that hang together by steps within the limit. Clusters and their points keep the order given.
std::vector<std::vector<GPointDouble>> Clusters(const std::vector<GPointDouble>& points, double limit, bool in3D) {
    std::vector<GPointDouble> places;
    for (const GPointDouble& p : points) places.emplace_back(p.x, p.y, in3D ? p.z : 0.0);
    std::vector<std::vector<GPointDouble>> clusters;
    for (const std::vector<std::uint32_t>& cluster : Partition::FindClusters(places, limit))
        for (clusters.emplace_back(); const std::uint32_t i : cluster) clusters.back().push_back(points[i]);
    return clusters;
}

class Chainer {
public:
    Chainer(std::vector<GPointDouble>& points, bool isLastCluster, const CloudExtractChainMultiline::Input& iParam)
        : m_Limit(iParam.MaxChainingDistance * iParam.MaxChainingDistance),
          m_In3D(iParam.IsCalculIn3D),
          m_Strategy(iParam.InsertionStrategy),
          m_IsLastCluster(isLastCluster),
          m_Pool(points, iParam.IsCalculIn3D),
          m_FirstPoint(points.data()),
          m_TriedBetween(points.size(), {m_FirstPoint, m_FirstPoint}) {}

    void ChainAll(Thermometer* gauge) {
        StartChain();
        ThermProgress progress(gauge, m_Pool.size());
        while (!m_Pool.empty()) {
            if (m_Chains.empty())
                StartChain();
            else
                GrowCurrentChain();
            progress.Progress(1, ProgressMode::Increment);
        }
    }

    void RefineChains(Stage stage, Thermometer* gauge) {
        if (m_Chains.empty()) return;
        if (stage == Stage::BeforeNewChain) Reorder(*m_Chains.back());
        if (stage == Stage::Final)
            for (const auto& chain : m_Chains) General::Util1::ShortestLength(*chain, m_In3D);

        Refinement state{.looksAtAllChains = stage == Stage::Final};
        for (int pass = 0; pass < MostPasses && state.hasChanged && !m_Chains.empty(); ++pass) {
            Thermometer passGauge(0.8, ThermoShare::OfRest, gauge);
            state.hasChanged = false;
            const std::size_t count = m_Chains.size();
            if (m_Limit != 0.0)
                for (std::size_t i = count; i-- > (state.looksAtAllChains ? 0 : count - 1);) SplitAtGaps(i, state);
            Sweep(state, &passGauge);
        }
        if (state.hasRefused) m_KnownEnds.clear();  // the next refinement may make these joins
    }

    const std::vector<std::unique_ptr<Chain>>& Chains() const { return m_Chains; }
    bool HoldsNoPointTwice() const {  // for assertions
        std::vector<const GPointDouble*> points;
        for (const auto& chain : m_Chains) points.insert(points.end(), chain->begin(), chain->end());
        return AreDistinct(points);
    }
    bool AreEndsNear(const Chain& chain) const { return Square(At(chain, End::Front), At(chain, End::Back)) < m_Limit; }

private:
    struct Refinement {
        bool looksAtAllChains;  // for gaps; else at the current one
        bool hasChanged = true;
        std::set<double> usedDistances = {};  // of joins; none is made twice, so that cuts and joins can't take turns
        bool hasRefused = false;              // a join, because its distance was used
    };

    double Square(const GPointDouble* a, const GPointDouble* b) const { return SquareDistance(*a, *b, m_In3D); }
    bool IsTooFar(double square) const { return m_Limit != 0.0 && square > m_Limit; }
    Nearest NearestIn(const Chain& chain, const GPointDouble* p) const {
        Nearest found;
        if (!chain.empty())
            found.index = General::Util1::NearestPoint(*p, chain.begin(), chain.size(), found.square, m_In3D);
        return found;
    }

    // Only tries the points that have other neighbours in their chain than when they were last tried.
    void Reorder(Chain& chain) {
        const auto neighborsAt = [&](std::uint32_t i) {
            const GPointDouble *before = i > 0 ? chain[i - 1] : nullptr,
                               *after = i + 1 < chain.size() ? chain[i + 1] : nullptr;
            return Neighbors(std::minmax(before, after));
        };
        std::vector<std::uint32_t> changed;
        for (std::uint32_t i = 0; i < chain.size(); ++i)
            if (m_TriedBetween[IndexOf(chain[i])] != neighborsAt(i)) changed.push_back(i);
        General::Util1::ShortestLength(chain, m_In3D, changed);
        for (std::uint32_t i = 0; i < chain.size(); ++i) m_TriedBetween[IndexOf(chain[i])] = neighborsAt(i);
    }
    std::size_t IndexOf(const GPointDouble* p) const { return std::size_t(p - m_FirstPoint); }
    Chain& NewChain() { return *m_Chains.emplace_back(std::make_unique<Chain>()); }

    // ---- Growing

    // With the first point of the pool that has a neighbour there. Those before it are offered to the other chains.
    // Only the very last point of all may stay alone.
    void StartChain() {
        Chain& chain = NewChain();
        FreePoints::Found second;
        do {
            if (!chain.empty()) InsertPointInChains(chain.RemoveLast(), NotReached, false);
            chain.Add(m_Pool.TakeFirst());
            second = m_Pool.NearestTo(*chain[0]);
        } while (IsTooFar(second.square) && !m_Pool.empty());
        if (!m_Pool.empty()) {
            m_Pool.Take(second.point);
            chain.Add(second.point);
        } else if (!m_IsLastCluster) {
            InsertPointInChains(chain.RemoveLast(), NotReached, false);
            std::erase_if(m_Chains, [](const auto& other) { return other->empty(); });
        }
    }

    void GrowCurrentChain() {
        Chain& chain = *m_Chains.back();
        const FreePoints::Found toFront = m_Pool.NearestTo(*At(chain, End::Front)),
                                toBack = m_Pool.NearestTo(*At(chain, End::Back));
        const End end = toFront.square <= toBack.square ? End::Front : End::Back;
        const FreePoints::Found& next = end == End::Front ? toFront : toBack;

        Placing placing = IsTooFar(next.square) ? Placing::TooFar : Placing::BetterLeft;
        if (m_Strategy != Insertion::AtEnds) {
            const double reached = IsTooFar(next.square) ? NotReached : next.square;
            placing = InsertPointInChains(next.point, reached, m_Strategy == Insertion::Reorder);
        }
        if (placing == Placing::TooFar) {
            if (m_Strategy == Insertion::Reorder) RefineChains(Stage::BeforeNewChain, nullptr);
            StartChain();
            return;
        }
        m_Pool.Take(next.point);
        if (placing == Placing::BetterLeft) Attach(chain, end, next.point);
        if (placing == Placing::Split) RefineChains(Stage::AfterSplit, nullptr);
    }

    // Of equally near points, the first one in the last chain that has any.
    std::pair<Chain*, Nearest> NearestInChains(const GPointDouble& p) const {
        const auto [point, square, isTied] = m_Pool.NearestTaken(p, m_Limit != 0.0 ? m_Limit : NoLimit);
        if (!point) return {};
        if (!isTied) {
            for (const auto& chain : m_Chains | std::views::reverse) {
                if (chain->empty()) continue;
                const unsigned last = chain->size() - 1;
                if ((*chain)[last] == point) return {chain.get(), {last, square}};
                const auto place = std::find(chain->begin(), chain->end(), point);
                if (place != chain->end()) return {chain.get(), {unsigned(place - chain->begin()), square}};
            }
        }
        // Some of those that were taken are in no chain.
        std::pair<Chain*, Nearest> best;
        for (const auto& chain : m_Chains | std::views::reverse) {
            const Nearest candidate = NearestIn(*chain, &p);
            if (candidate.square < best.second.square) best = {chain.get(), candidate};
        }
        return best;
    }

    // ---- Placing a point in any chain. "reached" is its distance from the end that found it.

    Placing InsertPointInChains(GPointDouble* p, double reached, bool mayReorder) {
        auto [found, nearest] = NearestInChains(*p);
        if (!found || IsTooFar(nearest.square)) return Placing::TooFar;

        Chain& chain = *found;
        const unsigned j = nearest.index, last = chain.size() - 1;
        if (last == 0) {
            chain.Add(p);
            return Placing::Placed;
        }
        const auto linkTo = [&](unsigned k) { return Link{Square(p, chain[k]), Square(chain[j], chain[k])}; };
        const auto placeAt = [&](End end, unsigned k) {
            return PlaceAtEnd(p, chain, end, linkTo(k), reached, nearest.square);
        };
        if (j == 0) return placeAt(End::Front, 1);
        if (j == last) return placeAt(End::Back, last - 1);

        const unsigned k = IsNextBetter(linkTo(j - 1), linkTo(j + 1)) ? j + 1 : j - 1;
        if (k == 0) return placeAt(End::Front, k);
        if (k == last) return placeAt(End::Back, k);
        if (found == m_Chains.back().get() && reached != NotReached && IsEndBetter(linkTo(k), reached, nearest.square))
            return Placing::BetterLeft;
        if (!IsTooFar(linkTo(k).toPoint)) {
            InsertAt(chain, std::max(j, k), p);
            return Placing::Placed;
        }
        if (!mayReorder) return SplitFor(p, chain, j);

        Reorder(chain);
        const unsigned moved = NearestIn(chain, p).index;
        if (moved != 0 && moved != last) return SplitFor(p, chain, moved);
        Attach(chain, moved == 0 ? End::Front : End::Back, p);
        return Placing::Placed;
    }

    // Beyond the outermost link of a chain, or in it.
    static Placing PlaceAtEnd(GPointDouble* p, Chain& chain, End end, const Link& link, double reached,
                              double nearest) {
        if (link.Excess() > 0.0) {
            if (reached != NotReached && nearest > reached) return Placing::BetterLeft;
            Attach(chain, end, p);
        } else {
            if (reached != NotReached && reached <= nearest && SquareDifference(reached, nearest) > link.Difference())
                return Placing::BetterLeft;
            InsertAt(chain, end == End::Front ? 1 : chain.size() - 1, p);
        }
        return Placing::Placed;
    }

    // Cuts the longer of the two links at point j. The part that ends there goes on to p, and is the current chain.
    Placing SplitFor(GPointDouble* p, Chain& chain, unsigned j) {
        const bool cutsBefore = Square(chain[j], chain[j - 1]) > Square(chain[j], chain[j + 1]);
        Chain& current = NewChain();
        while (chain.size() > (cutsBefore ? j : j + 1)) current.Add(chain.RemoveLast());
        if (!cutsBefore) current.Swap(chain);
        current.Add(p);
        return Placing::Split;
    }

    // ---- Refining

    // A lone point gets one more chance, and no second one.
    void ReturnToPool(GPointDouble* p) {
        if (m_Returned.insert(p).second) m_Pool.PutBack(p);
    }

    void SplitAtGaps(std::size_t index, Refinement& state) {
        Chain& rest = *m_Chains[index];
        Chain run;
        run.Add(rest.RemoveFirst());
        while (!rest.empty()) {
            if (IsTooFar(Square(At(run, End::Back), At(rest, End::Front)))) {
                if (run.size() == 1) {
                    ReturnToPool(run.RemoveLast());
                } else {
                    Reorder(run);
                    NewChain().Swap(run);
                    Reorder(rest);
                    state.hasChanged = true;
                }
            }
            run.Add(rest.RemoveFirst());
        }
        if (run.size() > 1) return rest.Swap(run);
        ReturnToPool(run[0]);
        m_Chains.erase(m_Chains.begin() + std::ptrdiff_t(index));
    }

    // Moves b's points to a, if two of their ends are near.
    bool Join(Chain& a, Chain& b, Refinement& state) {
        using enum End;
        for (const auto& [endA, endB] : {std::pair(Front, Front), {Front, Back}, {Back, Back}, {Back, Front}}) {
            const double gap = Square(At(a, endA), At(b, endB));
            if (m_Limit != 0.0 && gap >= m_Limit) continue;
            if (!state.usedDistances.insert(gap).second) {
                state.hasRefused = true;
                continue;
            }
            while (!b.empty()) Attach(a, endA, TakeFrom(b, endB));
            Reorder(a);
            return true;
        }
        return false;
    }

    // Two chains with the ends that they had in the last search, which joined none, aren't compared again.
    bool JoinNearEnds(Refinement& state) {
        const std::size_t count = m_Chains.size();
        std::vector<bool> isKnown(count);
        for (std::size_t i = 0; i < count; ++i) {
            const auto known = m_KnownEnds.find(m_Chains[i].get());
            isKnown[i] = known != m_KnownEnds.end() && known->second == EndsOf(*m_Chains[i]);
        }
        m_KnownEnds.clear();
        // So a known chain leaps from one unknown chain to the next. For each place, one past the last of them before
        // it.
        std::vector<std::size_t> unknownBefore(count + 1);
        const auto findUnknown = [&] {
            for (std::size_t i = 0; i < isKnown.size(); ++i)
                unknownBefore[i + 1] = isKnown[i] ? unknownBefore[i] : i + 1;
        };
        findUnknown();
        for (std::size_t i = 0; i < m_Chains.size(); ++i) {
            const auto lastBefore = [&](std::size_t end) { return isKnown[i] ? unknownBefore[end] : end; };
            for (std::size_t end = lastBefore(m_Chains.size()); end > i + 1; end = lastBefore(end - 1)) {
                if (!Join(*m_Chains[i], *m_Chains[end - 1], state)) continue;
                m_Chains.erase(m_Chains.begin() + std::ptrdiff_t(end - 1));
                isKnown.erase(isKnown.begin() + std::ptrdiff_t(end - 1));
                isKnown[i] = false;
                findUnknown();
                state.hasChanged = true;
                if (i + 1 < m_Chains.size()) state.looksAtAllChains = true;
            }
        }
        if (m_Chains.size() < count) return true;
        for (const auto& chain : m_Chains) m_KnownEnds.emplace(chain.get(), EndsOf(*chain));
        return false;
    }

    // Offers the ends of one chain after another to the others, until one is taken.
    bool MoveAnEndPoint() {
        const auto move = [&](Chain& chain, End end) {
            const Placing placing =
                InsertPointInChains(At(chain, end), Square(At(chain, end), NextTo(chain, end)), false);
            if (placing != Placing::Placed && placing != Placing::Split) return false;
            TakeFrom(chain, end);
            return true;
        };
        for (std::size_t i = m_Chains.size(); i-- > 0;) {
            std::unique_ptr<Chain> chain = std::move(m_Chains[i]);
            m_Chains.erase(m_Chains.begin() + std::ptrdiff_t(i));
            if (chain->size() == 1) continue;
            const bool hasMoved = move(*chain, End::Front) || move(*chain, End::Back);
            if (chain->size() == 1)
                InsertPointInChains((*chain)[0], NotReached, false);
            else
                m_Chains.push_back(std::move(chain));
            if (hasMoved) return true;
        }
        return false;
    }

    // Moves end points until two chains can be joined. Where chains lie close, they hand the same points to and fro
    // until the sweeps are used up: Brent's cycle detection skips the whole rounds of that.
    void Sweep(Refinement& state, Thermometer* gauge) {
        const std::size_t mostSweeps = MostSweepsPerChain * m_Chains.size();
        ThermProgress progress(gauge, double(mostSweeps));
        std::vector<const GPointDouble*> kept, keptEnds;
        std::size_t keptAt = 0;
        for (std::size_t sweep = 1; sweep <= mostSweeps; ++sweep) {
            progress.Progress(double(sweep), ProgressMode::Position);
            if (JoinNearEnds(state) || m_Chains.size() < 2 || !MoveAnEndPoint()) return;
            state.hasChanged = true;

            std::vector<const GPointDouble*> ends;
            for (const auto& chain : m_Chains) ends.insert(ends.end(), {At(*chain, End::Front), At(*chain, End::Back)});
            if (ends == keptEnds && Snapshot() == kept) {
                sweep = mostSweeps - (mostSweeps - sweep) % (sweep - keptAt);
            } else if (sweep >= 2 * keptAt) {
                kept = Snapshot();
                keptEnds = std::move(ends);
                keptAt = sweep;
            }
        }
    }

    std::vector<const GPointDouble*> Snapshot() const {  // all chains, with a null after each
        std::vector<const GPointDouble*> points;
        for (const auto& chain : m_Chains) {
            points.insert(points.end(), chain->begin(), chain->end());
            points.push_back(nullptr);
        }
        return points;
    }

    double m_Limit;  // 0: none
    bool m_In3D;
    int m_Strategy;
    bool m_IsLastCluster;
    FreePoints m_Pool;
    const GPointDouble* m_FirstPoint;
    std::vector<Neighbors> m_TriedBetween;         // by a point's place behind the first; twice the same one: never
    std::vector<std::unique_ptr<Chain>> m_Chains;  // none is empty, except one that is being started
    std::unordered_set<const GPointDouble*> m_Returned;
    std::unordered_map<const Chain*, ChainEnds> m_KnownEnds;  // of chains that can't be joined
};

Multiline ToPolyline(const Chain& chain, bool areEndsNear, const CloudExtractChainMultiline::Input& iParam) {
    Multiline line;
    for (const GPointDouble* const p : chain) line.Convert().InsertLast(*p, iParam.PointAccuracy);
    const bool looksClosed = line.GetPointCount() > MostPointsLeftOpen && areEndsNear;
    if (iParam.ClosingStrategy == Closing::FullClosing ||
        (iParam.ClosingStrategy == Closing::LimitedClosing && looksClosed))
        line.Close();
    return line;
}

Result<CloudExtractChainMultiline::Output, ExitCode> Run(const CloudExtractChainMultiline::Input& iParam) {
    DebugTool::Dump().Cloud("CloudExtractChainMultiline", iParam.Cloud);
    std::vector<GPointDouble> points;
    points.reserve(iParam.Cloud.GetPointCount());
    for (const GPointDouble& p : iParam.Cloud)
        if (p.IsValid()) points.push_back(p);
    if (points.size() < 2) return {{}, ExitCode::NotEnoughPoints};

    const double limit = std::abs(iParam.MaxChainingDistance);
    std::vector<std::vector<GPointDouble>> clusters = limit > 0.0 && iParam.InsertionStrategy != Insertion::AtEnds
                                                          ? Clusters(points, limit, iParam.IsCalculIn3D)
                                                          : std::vector(1, points);
    CloudExtractChainMultiline::Output output;
    bool hasChain = false;
    for (std::vector<GPointDouble>& cluster : clusters) {
        Thermometer share(double(cluster.size()) / double(points.size()), iParam.ProgressBar);
        ProgressStages stages(&share, {0.8, 0.2});
        Chainer chainer(cluster, &cluster == &clusters.back(), iParam);
        chainer.ChainAll(stages.Next());
        assert(chainer.HoldsNoPointTwice());
        hasChain = hasChain || !chainer.Chains().empty();
        if (iParam.InsertionStrategy == Insertion::Reorder) chainer.RefineChains(Stage::Final, stages.Next());
        assert(chainer.HoldsNoPointTwice());
        for (const auto& chain : chainer.Chains())
            output.Multilines.push_back(ToPolyline(*chain, chainer.AreEndsNear(*chain), iParam));
    }
    if (!hasChain) return {{}, ExitCode::NoChain};
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<CloudExtractChainMultiline::Output, ExitCode> CloudExtractChainMultiline::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Cloud, iParam.MaxChainingDistance, iParam.ClosingStrategy, iParam.IsCalculIn3D,
              iParam.PointAccuracy, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Extraction
