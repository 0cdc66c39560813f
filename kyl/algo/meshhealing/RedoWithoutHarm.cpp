// After the work, folds, crossings, and lost surface or volume are looked for. Where there are some, all is done again
// on the former mesh, and the vertices around them stay as they are: each round in a wider place, if harm comes back.
// So most of the work gets done, and a few stubborn places are left out.
#include "kyl/algo/meshhealing/RedoWithoutHarm_internal.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdint>
#include <iterator>
#include <limits>
#include <numeric>
#include <optional>
#include <stdexcept>
#include <unordered_map>
#include <utility>
#include <vector>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/GetSubMesh.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/repair/ClearSurface_internal.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::MeshHealing::Details {

using Data::Surface::Details::BoxTree;
using Data::Surface::Details::HarmJudge;
using Data::Surface::Details::Widened;

namespace {

constexpr std::size_t MostRounds = 6;  // further ones: each leaves out more of the surroundings

GBBox BoxAround(const Triangle& t) {
    GBBox box;
    for (const MeshVertex* const v : t.Vertex) box.Update(v->Position);
    return box;
}

struct Solid {
    std::vector<unsigned> Triangles;
    GBBox Box;
    double Volume = 0.0, Area = 0.0;
};

// The closed pieces.
std::vector<Solid> FindSolids(const MeshCore& mesh) {
    Collection::DisjointSets pieces(mesh.Triangles.size());
    std::vector<bool> isOpen(mesh.Triangles.size());
    for (const Triangle* const t : mesh.Triangles)
        for (const Triangle* const n : t->Neighbor)
            if (n) pieces.unite_lock_free(t->TableIndex, n->TableIndex);
    for (const Triangle* const t : mesh.Triangles)
        if (std::ranges::count(t->Neighbor, nullptr) > 0) isOpen[pieces.find(t->TableIndex)] = true;

    std::vector<Solid> solids;
    std::unordered_map<std::uint32_t, std::size_t> solidOf;
    for (const Triangle* const t : mesh.Triangles) {
        const std::uint32_t root = pieces.find(t->TableIndex);
        if (isOpen[root]) continue;
        const auto [known, isNew] = solidOf.emplace(root, solids.size());
        if (isNew) solids.emplace_back();
        Solid& solid = solids[known->second];
        solid.Triangles.push_back(t->TableIndex);
        solid.Box += BoxAround(*t);
        const GPointDouble& origin = mesh.Triangles[root]->Corner(0);
        const GVector3 doubleArea = t->GetNormal(0);
        solid.Volume += Dot(doubleArea, t->Corner(0) - origin) / 6.0;
        solid.Area += 0.5 * doubleArea.Length();
    }
    return solids;
}

// Each of the present solids counts for the former one whose box is most like its own, unless it faces the other way;
// of several in one place, for the one that has least so far. One that has grown counts as if it had shrunk as much.
std::vector<double> FindVolumesLeft(const std::vector<Solid>& former, const std::vector<Solid>& present) {
    std::vector<std::uint32_t> indices(former.size());
    std::iota(indices.begin(), indices.end(), 0u);
    const BoxTree tree(indices, [&](std::uint32_t i) { return former[i].Box; });
    std::vector<double> left(former.size());
    for (const Solid& solid : present) {
        std::uint32_t best = 0;
        double least = std::numeric_limits<double>::max();
        tree.ForEachMeeting(solid.Box, [&](std::uint32_t i) {
            if (std::signbit(former[i].Volume) != std::signbit(solid.Volume)) return;
            const GBBox& box = former[i].Box;
            const double difference = (box.GetLowerPt() - solid.Box.GetLowerPt()).SquareLength() +
                                      (box.GetUpperPt() - solid.Box.GetUpperPt()).SquareLength();
            const bool isAlike = difference == least && std::pair(left[i], i) < std::pair(left[best], best);
            if (difference < least || isAlike) best = i, least = difference;
        });
        if (least < std::numeric_limits<double>::max()) left[best] += std::abs(solid.Volume);
    }
    for (std::size_t i = 0; i < former.size(); ++i)
        if (const double whole = std::abs(former[i].Volume); left[i] > whole) left[i] = whole * whole / left[i];
    return left;
}

struct LostVolume {
    std::vector<GBBox> Places = {};     // where solids that have lost much went too far
    std::vector<unsigned> ToStay = {};  // triangles of the former mesh
};

// The two sides of a thin plate may come to lie on each other, though neither goes far. So a solid that has lost much
// of its volume is held to a part of its thickness. Where that doesn't help, it stays whole; and before the last round,
// so do those that have lost nearly as much: of a thousand plates, others would be flattened each time.
LostVolume FindLostVolume(const GPolyhedron& former, const GPolyhedron& mesh, std::size_t round,
                          Thermometer* progress) {
    StopGauge onlyForStop(progress);
    constexpr double LeastLeft = 2.0 / 3.0, HardlyMore = 0.8, OfThickness = 0.25;
    constexpr std::size_t Patient = 3;  // rounds
    const std::vector<Solid> solids = FindSolids(former);
    const std::vector<double> left = FindVolumesLeft(solids, FindSolids(mesh));
    std::vector<std::pair<double, std::size_t>> lost;  // solids, after their reaches
    for (std::size_t i = 0; i < solids.size(); ++i)
        if (const double volume = std::abs(solids[i].Volume); left[i] < LeastLeft * volume)
            lost.emplace_back(OfThickness * 2.0 * volume / solids[i].Area, i);
    std::ranges::sort(lost);

    LostVolume found;
    if (round >= Patient && !lost.empty()) {
        const double least = round + 1 < MostRounds ? LeastLeft : HardlyMore;
        for (std::size_t i = 0; i < solids.size(); ++i)
            if (const auto& own = solids[i].Triangles; left[i] < least * std::abs(solids[i].Volume))
                found.ToStay.insert(found.ToStay.end(), own.begin(), own.end());
        return found;
    }
    // Each search goes through the whole mesh, which may have thousands of rivets: so like ones are held to one reach.
    constexpr double Alike = 1.25;
    const Mesh whole(const_cast<GPolyhedron*>(&former), Data::Conversion::DontTakeOwnership());  // only read
    for (auto first = lost.begin(), last = first; first != lost.end(); first = last) {
        const double reach = first->first;
        std::vector<unsigned> triangles;
        for (; last != lost.end() && last->first <= Alike * reach; ++last) {
            const std::vector<unsigned>& own = solids[last->second].Triangles;
            triangles.insert(triangles.end(), own.begin(), own.end());
        }
        const auto [part, code] = MeshToolbox::GetSubMesh::Compute({whole, triangles, /*KeepTextures=*/false});
        if (code != MeshToolbox::GetSubMesh::ExitCode::Success) throw std::runtime_error("A solid can't be copied");
        for (const GPointDouble& p : HarmJudge(part.ExtractedMesh.Convert(), reach).FindLostPlaces(mesh, &onlyForStop))
            found.Places.push_back(Widened({p, p}, reach));
        ThrowIfStopped(progress);
    }
    return found;
}

// The vertices of the former mesh that mustn't be touched. Where harm comes back beside some of them, more are added in
// a wider place: so most harm costs little of the work, and what is stubborn ends soon.
class StayingVertices {
public:
    StayingVertices(const MeshCore& former, const RedoRules& rules)
        : m_Former(former), m_Rules(rules), m_Marks(former.Vertices.size()) {}

    void AddAround(const std::vector<GBBox>& places) {
        // Of the size of a place.
        constexpr double Shares[] = {0.0, 0.5, 2.0, 8.0, 32.0};
        std::vector<std::uint8_t> levels(places.size()), isMet(places.size());
        ForEachMeeting(places, [&](const Triangle& t, std::uint32_t i) {
            isMet[i] = true;
            for (const MeshVertex* const v : t.Vertex) levels[i] = std::max(levels[i], m_Marks[v->TableIndex]);
        });
        // Harm far from where the mesh was comes from those vertices that had the shortest way there.
        std::size_t farPlaces = 0;
        for (std::size_t i = 0; i < places.size() && farPlaces < MostFarPlaces; ++i)
            if (!isMet[i]) ++farPlaces, MarkNearest(places[i].GetCenter());
        const auto markWithin = [&](std::size_t furtherLevels) {
            std::vector<std::uint8_t> marks = m_Marks;
            std::vector<GBBox> wider = places;
            for (std::size_t i = 0; i < places.size(); ++i) {
                const std::size_t level = std::min(levels[i] + furtherLevels, std::size(Shares) - 1);
                wider[i] = Widened(places[i], Shares[level] * places[i].GetMaxDimension());
            }
            ForEachMeeting(wider, [&](const Triangle& t, std::uint32_t i) {
                for (const MeshVertex* const v : t.Vertex)
                    marks[v->TableIndex] = std::max(marks[v->TableIndex], std::uint8_t(levels[i] + furtherLevels + 1));
            });
            return marks;
        };
        // Each round does all the work again: so the last few places get more room at once, where that leaves most of
        // the work to do.
        constexpr std::size_t TrianglesForEach = 1000;
        const bool areLast =
            std::ranges::max(m_Marks) > 0 && places.size() * TrianglesForEach < std::size_t(m_Former.Triangles.size());
        std::vector<std::uint8_t> marks = markWithin(areLast ? 2 : 0);
        if (areLast && 2 * std::ranges::count(marks, 0) < std::ssize(marks)) marks = markWithin(0);
        m_Marks = std::move(marks);
    }
    // For what has gone wrong in all rounds so far.
    void Add(const std::vector<unsigned>& triangles) {
        constexpr std::uint8_t Often = 3;
        for (const unsigned t : triangles)
            for (const MeshVertex* const v : m_Former.Triangles[t]->Vertex)
                m_Marks[v->TableIndex] = std::max(m_Marks[v->TableIndex], Often);
    }
    std::vector<bool> Get() const { return {m_Marks.begin(), m_Marks.end()}; }

private:
    static constexpr std::size_t MostFarPlaces = 64;  // in each round, for every one looks at all vertices

    // Nearest of those that may still be touched, so that each round holds more.
    void MarkNearest(const GPointDouble& place) {
        const MeshVertex* nearest = nullptr;
        double least = std::numeric_limits<double>::max();
        for (const MeshVertex* const v : m_Former.Vertices) {
            const double square = (v->Position - place).SquareLength();
            if (v->TriUsing && m_Marks[v->TableIndex] == 0 && square < least) nearest = v, least = square;
        }
        if (nearest) m_Marks[nearest->TableIndex] = 1;
    }
    template <class Visit>
    void ForEachMeeting(const std::vector<GBBox>& places, const Visit& visit) const {
        std::vector<std::uint32_t> indices(places.size());
        std::iota(indices.begin(), indices.end(), 0u);
        const BoxTree tree(indices, [&](std::uint32_t i) { return places[i]; });
        for (const Triangle* const t : m_Former.Triangles) {
            ThrowIfStopped(m_Rules.ProgressBar);
            tree.ForEachMeeting(BoxAround(*t), [&](std::uint32_t i) { visit(*t, i); });
        }
    }

    const GPolyhedron& m_Former;
    const RedoRules& m_Rules;
    std::vector<std::uint8_t> m_Marks;  // how often harm has come to a place; 0 where none has
};

// Nobody knows beforehand whether a round will be the last. So each leaves some of the gauge to the next one, which
// shares that by the times that this one took. A mesh with folds mostly crosses itself, too: then judging takes longer,
// and harm is likely.
class RoundsGauge {
public:
    RoundsGauge(const RedoRules& rules, const MeshCore& former)
        : m_Whole(1.0, ThermoShare::OfRest, rules.ProgressBar), m_Step(0.0, &m_Whole), m_IsWatched(rules.ProgressBar) {
        if (!m_IsWatched || !MayHaveFolds(former)) return;
        m_IsHarmLikely = true;
        m_JudgingTime *= LongerWithFolds;
        m_FurtherRounds = std::max(m_FurtherRounds, AfterHarm);
    }

    Thermometer* StartWork() {
        const Clock::time_point now = Clock::now();
        if (m_HasBegun) {
            m_JudgingTime = (now - m_Changed) / m_WorkingTime;
            m_FurtherRounds = AfterHarm;
        }
        m_HasBegun = true;
        m_Changed = now;
        return Start(1.0, m_JudgingTime);
    }
    Thermometer* StartJudging() {
        const Clock::time_point now = Clock::now();
        m_WorkingTime = now - m_Changed;
        m_Changed = now;
        return Start(m_JudgingTime, 0.0);
    }

    bool IsHarmLikely() const { return m_IsHarmLikely; }

private:
    using Clock = std::chrono::steady_clock;
    static constexpr double AfterHarm = 0.33;  // further rounds: so the gauge is as far off without one as with one
    static constexpr double LongerWithFolds = 4.0;  // the search for crossings

    Thermometer* Start(double time, double leftOfRound) {
        if (!m_IsWatched) return nullptr;
        const double left = time + leftOfRound + m_FurtherRounds * (1.0 + m_JudgingTime);
        m_Step.ReInitChild(time / left, ThermoShare::OfRest);
        return &m_Step;
    }

    Thermometer m_Whole, m_Step;
    bool m_IsWatched, m_HasBegun = false, m_IsHarmLikely = false;
    double m_JudgingTime = 0.12, m_FurtherRounds = 0.1;  // the time over that of the work, without folds
    std::chrono::duration<double> m_WorkingTime{};
    Clock::time_point m_Changed;
};

}  // namespace

bool MayHaveFolds(const MeshCore& mesh) {
    constexpr double Opposite = -0.999;  // coarser than what counts as a fold, so that none is missed
    const auto found = Multithread::TBBHelper::BreakableParallelForRange(
        Multithread::Indices(mesh.Triangles), [&](const auto& chunk) -> std::optional<bool> {
            for (const std::size_t i : chunk) {
                const GVector3 normal = mesh.Triangles[i]->GetNormal(0);
                for (const Triangle* const n : mesh.Triangles[i]->Neighbor) {
                    if (!n || n->TableIndex < i) continue;
                    const GVector3 other = n->GetNormal(0);
                    if (Dot(normal, other) < Opposite * normal.Length() * other.Length()) return true;
                }
            }
            return {};
        });
    return found.has_value();
}

RedoResult RedoWithoutHarm(
    const MeshCore& former, const RedoRules& rules,
    const std::function<const GPolyhedron*(const std::vector<bool>& stays, Thermometer* progress)>& work) {
    std::optional<HarmJudge> judge;  // most work needs none
    RoundsGauge gauge(rules, former);
    const auto findHarm = [&](const GPolyhedron& mesh, Thermometer* progress) {
        std::vector<GBBox> places;
        ProgressStages stages(progress, {1.0, rules.KeepsSurface ? 2.0 : 0.0, gauge.IsHarmLikely() ? 5.0 : 0.1});
        Thermometer* const checking = stages.Next();
        const bool isClear = !MayHaveFolds(mesh) && Data::Surface::Details::IsSurelyClear(mesh, checking);
        if (isClear && !rules.KeepsSurface) return places;
        if (!judge) judge.emplace(former, rules.Reach);
        ThrowIfStopped(rules.ProgressBar);
        Thermometer* const findingLost = stages.Next();
        if (rules.KeepsSurface)
            for (const GPointDouble& p : judge->FindLostPlaces(mesh, findingLost))
                places.push_back(Widened({p, p}, rules.Reach));
        ThrowIfStopped(rules.ProgressBar);
        if (isClear) return places;
        for (const std::uint32_t t : judge->FindTwisted(mesh, stages.Next()))
            places.push_back(BoxAround(*mesh.Triangles[t]));
        return places;
    };
    std::optional<StayingVertices> staying;
    std::vector<bool> stays;
    for (std::size_t round = 0;; ++round) {
        const GPolyhedron* const mesh = work(stays, gauge.StartWork());
        if (!mesh) return RedoResult::Failed;
        ThrowIfStopped(rules.ProgressBar);
        std::vector<GBBox> places = findHarm(*mesh, gauge.StartJudging());
        LostVolume lost;
        if (rules.KeepsVolume && (places.empty() || round > 0)) {
            lost = FindLostVolume(former, *mesh, round, rules.ProgressBar);
            places.insert(places.end(), lost.Places.begin(), lost.Places.end());
        }
        if (places.empty() && lost.ToStay.empty()) return RedoResult::Harmless;
        if (round == MostRounds) return RedoResult::Harmful;
        if (!staying) staying.emplace(former, rules);
        if (!places.empty()) staying->AddAround(places);
        staying->Add(lost.ToStay);
        stays = staying->Get();
    }
}

}  // namespace kyl::Algo::MeshHealing::Details
