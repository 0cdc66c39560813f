// Triangles are the same when their corners lie exactly where they were. Along the rim of what has changed, both meshes
// have the same edges, so that each place can have either its new triangles or its former ones. What came back may be
// in the way of new triangles elsewhere, so it is judged again, until there is no harm left.
#include "kyl/algo/meshhealing/TakeBackHarm_internal.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <iterator>
#include <stdexcept>
#include <tuple>
#include <unordered_map>
#include <utility>
#include <vector>

#include "kyl/algo/meshhealing/CrossingPairs_internal.h"
#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/meshhealing/InnerWalls_internal.h"
#include "kyl/algo/meshrepair/MergeDoubleVertices.h"
#include "kyl/data/surface/GetSubMesh.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
#include "kyl/data/surface/repair/SeparateFans_internal.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::MeshHealing::Details {

using Data::Surface::Details::HarmJudge;
using Data::Surface::Details::MeshShape;
using Indices = std::vector<unsigned>;

namespace {

// Gives all vertices in one place one number.
class PlaceNumbers {
public:
    // A number is the rank among the sorted, distinct places of both meshes, so the same number
    // means the same place in either. With x at 0 and 1 in one mesh and at 1 and 2 in the other,
    // the vertices at 1 both get number 1.
    PlaceNumbers(const MeshShape& a, const MeshShape& b) : m_Places(a.Places) {
        m_Places.insert(m_Places.end(), b.Places.begin(), b.Places.end());
        std::ranges::sort(m_Places, {}, KeyOf);
        const auto repeated = std::ranges::unique(m_Places, {}, KeyOf);  // exactly: points compare with a tolerance
        m_Places.erase(repeated.begin(), repeated.end());
    }
    std::uint32_t Count() const { return std::uint32_t(m_Places.size()); }

    // By vertex.
    std::vector<std::uint32_t> Of(const MeshShape& shape) const {
        // The shape must be one of the two given to the constructor; then the search hits the very
        // place, and not just the next higher one.
        std::vector<std::uint32_t> numbers;
        numbers.reserve(shape.Places.size());
        for (const GPointDouble& p : shape.Places)
            numbers.push_back(
                std::uint32_t(std::ranges::lower_bound(m_Places, KeyOf(p), {}, KeyOf) - m_Places.begin()));
        return numbers;
    }

private:
    static std::tuple<double, double, double> KeyOf(const GPointDouble& p) { return {p.x, p.y, p.z}; }
    std::vector<GPointDouble> m_Places;
};

// The corners of a triangle by their places, the lowest first, and its index.
using Key = std::pair<std::array<std::uint32_t, 3>, unsigned>;

// Corners are only rotated, never swapped, so a triangle that was turned over counts as another
// one: (7,2,5) becomes (2,5,7), but (5,2,7) becomes (2,7,5).
std::vector<Key> SortTriangles(const MeshShape& shape, const std::vector<std::uint32_t>& places) {
    std::vector<Key> keys;
    for (unsigned t = 0; t < shape.Corners.size(); ++t) {
        const auto& [a, b, c] = shape.Corners[t];
        std::array corners{places[a], places[b], places[c]};
        std::ranges::rotate(corners, std::ranges::min_element(corners));
        keys.emplace_back(corners, t);
    }
    std::ranges::sort(keys);
    return keys;
}

// Compares by corners alone, as indices differ between meshes. Doubles are counted: if own has a
// triangle as 3 and 8, and others has it once, 8 is left. The result is sorted by index, which the
// binary searches in MarkCrossingAndFolded need.
Indices FindOthers(const std::vector<Key>& own, const std::vector<Key>& others) {
    std::vector<Key> left;
    std::ranges::set_difference(own, others, std::back_inserter(left), {}, &Key::first, &Key::first);
    Indices triangles;
    for (const Key& key : left) triangles.push_back(key.second);
    std::ranges::sort(triangles);
    return triangles;
}

// Works on a clone, so the mesh itself stays untouched. The depth that is put down to rounding
// grows with the mesh: 0.0002 for one of size 200.
std::vector<HarmJudge::Pair> FindCrossings(const Mesh& mesh) {
    constexpr double Rounding = 1e-6;  // of the size
    return FindDeepCrossingPairs(mesh.Clone().Convert(), Rounding * mesh.ComputeMaxDimension(), nullptr);
}

// Mostly nobody asks for them.
class FormerCrossings {
public:
    explicit FormerCrossings(const Mesh& former) : m_Former(former) {}
    const std::vector<HarmJudge::Pair>& Get() {
        // Searches at the first call only. The former mesh stays the same through all rounds, so
        // the pairs can be used again.
        if (!std::exchange(m_AreKnown, true)) m_Pairs = FindCrossings(m_Former);
        return m_Pairs;
    }

private:
    const Mesh& m_Former;
    std::vector<HarmJudge::Pair> m_Pairs;
    bool m_AreKnown = false;
};

// Compares two meshes and splits their differences into regions: places linked through triangles
// that are gone or added. Former and new triangles that share a place thus fall into one region,
// which is judged as a whole and either stays or is taken back as a whole.
class Changes {
public:
    Changes(const Mesh& former, const Mesh& present)
        : m_Former(former),
          m_Present(present),
          m_FormerShape(former.Convert()),
          m_PresentShape(present.Convert()),
          m_Numbers(m_FormerShape, m_PresentShape),
          m_FormerPlaces(m_Numbers.Of(m_FormerShape)),
          m_PresentPlaces(m_Numbers.Of(m_PresentShape)),
          m_Regions(m_Numbers.Count()),
          m_IsChanged(m_Numbers.Count()) {
        const std::vector<Key> before = SortTriangles(m_FormerShape, m_FormerPlaces),
                               after = SortTriangles(m_PresentShape, m_PresentPlaces);
        m_Gone = FindOthers(before, after);
        m_Added = FindOthers(after, before);
        for (const unsigned t : m_Gone) Mark(m_FormerShape.Corners[t], m_FormerPlaces);
        for (const unsigned t : m_Added) Mark(m_PresentShape.Corners[t], m_PresentPlaces);
    }
    bool AreThere() const { return !m_Gone.empty() || !m_Added.empty(); }

    // By their roots. What takes longer to find is only looked for where all else is well.
    std::vector<bool> FindHarmful(double reach, double mayLose, FormerCrossings& crossings,
                                  Thermometer* progress) const {
        // One entry for each place, but only those at the root of a region are ever set.
        std::vector<bool> isHarmful(m_Regions.size());
        const auto isAny = [&] { return std::ranges::find(isHarmful, true) != isHarmful.end(); };
        MarkOpenedAndTangled(isHarmful);
        // Leaving out the later tests loses nothing: a harmful region leads to another round, in
        // which the result is judged from the start.
        if (isAny()) return isHarmful;
        const HarmJudge judge(m_Former.Convert(), reach);
        MarkCrossingAndFolded(judge.FindTwistedPairs(m_Present.Convert(), progress), crossings, isHarmful);
        if (!isAny()) MarkLost(judge.FindVisibleLosses(m_Present.Convert(), progress), mayLose, isHarmful);
        return isHarmful;
    }

    // Swaps the harmful regions for their former triangles, in a clone. The new triangles go
    // first, then the former ones are added and sewn on along the rim.
    Mesh TakenBack(const std::vector<bool>& isHarmful) const {
        Indices returning, going;
        for (const unsigned t : m_Gone)
            if (isHarmful[RegionOfFormer(t)]) returning.push_back(t);
        for (const unsigned t : m_Added)
            if (isHarmful[RegionOfPresent(t)]) going.push_back(t);
        Mesh mesh = m_Present.Clone();
        DeleteWithVertices(mesh, going);
        // Where triangles were only added, nothing has to be sewn on.
        if (returning.empty()) return mesh;
        const auto [part, code] = MeshToolbox::GetSubMesh::Compute({m_Former, returning});
        if (code != MeshToolbox::GetSubMesh::ExitCode::Success) throw std::runtime_error("Triangles can't be copied");
        mesh.AddMesh(part.ExtractedMesh, false, nullptr);
        constexpr double Rounding = 1e-12;
        // Added triangles bring their own vertices, so those on the rim are there twice until they
        // are merged. The limit is passed squared: for size 100 it is 1e-10, given as 1e-20.
        const double samePlace = Rounding * m_Former.ComputeMaxDimension();
        auto welded = MeshRepair::Details::MergeDoubleVertices::Compute({&mesh, samePlace * samePlace});
        if (welded.ExitCode != MeshRepair::Details::MergeDoubleVertices::ExitCode::Success)
            throw std::runtime_error("Triangles can't be joined");
        mesh = welded.Output.Mesh;
        TidyUp(mesh);
        // Merging goes by place alone, so it also joins parts that merely touch. Hence the
        // separating comes after it.
        SeparateTouchingSolids(mesh.Convert());
        Data::Surface::Details::SeparateFans(mesh.Convert(), Data::Surface::Details::FanOf::CommonEdges);
        return mesh;
    }

private:
    // Ties all three corners into one region, so that later any one of them leads to it.
    void Mark(const std::array<std::uint32_t, 3>& corners, const std::vector<std::uint32_t>& places) {
        for (const std::uint32_t v : corners) {
            m_IsChanged[places[v]] = true;
            m_Regions.unite_lock_free(places[corners[0]], places[v]);
        }
    }
    // Tells a region only for triangles in m_Gone, and RegionOfPresent only for those in m_Added,
    // as only these were passed to Mark.
    std::uint32_t RegionOfFormer(unsigned t) const {
        return m_Regions.find(m_FormerPlaces[m_FormerShape.Corners[t][0]]);
    }
    std::uint32_t RegionOfPresent(unsigned t) const {
        return m_Regions.find(m_PresentPlaces[m_PresentShape.Corners[t][0]]);
    }

    struct Faults {
        double Free = 0.0, NonManifold = 0.0, Odd = 0.0;  // lengths
    };
    // Adds those of a mesh, times the sign.
    void AddFaults(const MeshShape& shape, const std::vector<std::uint32_t>& places, double factor,
                   std::unordered_map<std::uint32_t, Faults>& faults) const {
        // An edge with one side is free, and one with three or more is non-manifold, with an odd
        // number of sides also odd. Three sides thus count twice, four once. Edges that don't lie
        // within a single region are left out, as no region can answer for them.
        EdgeTable(shape).ForEachEdge([&](std::uint32_t low, EdgeTable::Sides sides) {
            const std::uint32_t a = places[low], b = places[sides[0].High];
            if (sides.size() == 2 || !m_IsChanged[a] || !m_IsChanged[b] || m_Regions.find(a) != m_Regions.find(b))
                return;
            Faults& own = faults[m_Regions.find(a)];
            const double length = factor * (shape.Places[low] - shape.Places[sides[0].High]).Length();
            (sides.size() == 1 ? own.Free : own.NonManifold) += length;
            if (sides.size() > 1 && sides.size() % 2 == 1) own.Odd += length;
        });
    }
    // Adds the present lengths and subtracts the former ones times Slack, so a rest above zero
    // means that faults grew beyond the slack. Where 10 of free edges were, up to 10 times Slack
    // may be now; where none were, hardly any may. The three kinds are judged apart, so less of
    // one doesn't make up for more of another.
    void MarkOpenedAndTangled(std::vector<bool>& isHarmful) const {
        std::unordered_map<std::uint32_t, Faults> more;
        AddFaults(m_PresentShape, m_PresentPlaces, 1.0, more);
        AddFaults(m_FormerShape, m_FormerPlaces, -FaultyEdges::Slack, more);
        // Keeps sums that differ only by rounding from counting as harm.
        const double rounding = 1e-9 * m_Former.ComputeMaxDimension();
        for (const auto& [region, faults] : more)
            if (std::max({faults.Free, faults.NonManifold, faults.Odd}) > rounding) isHarmful[region] = true;
    }

    struct Twists {
        std::size_t Made = 0, Former = 0, Present = 0;  // pairs of triangles; the latter two only cross
    };
    void MarkCrossingAndFolded(const std::vector<HarmJudge::Pair>& twisted, FormerCrossings& crossings,
                               std::vector<bool>& isHarmful) const {
        if (twisted.empty()) return;
        std::unordered_map<std::uint32_t, Twists> twists;  // by region
        // Counts a pair once for each region it touches. If both triangles are in region 3, that
        // gets one; if they are in 3 and 6, each gets one; and an unchanged triangle adds nothing.
        const auto count = [&](const auto& pairs, const Indices& changed, const auto& regionOf, auto number) {
            for (const auto& [a, b] : pairs) {
                const bool isFirst = std::ranges::binary_search(changed, a),
                           isSecond = std::ranges::binary_search(changed, b);
                if (isFirst) ++(twists[regionOf(a)].*number);
                if (isSecond && !(isFirst && regionOf(a) == regionOf(b))) ++(twists[regionOf(b)].*number);
            }
        };
        const auto ofPresent = [this](unsigned t) { return RegionOfPresent(t); };
        count(twisted, m_Added, ofPresent, &Twists::Made);
        // Only here are the former crossings asked for, so they are never searched while no pair
        // is twisted.
        count(
            crossings.Get(), m_Gone, [this](unsigned t) { return RegionOfFormer(t); }, &Twists::Former);
        // Tries the best case, in which no crossing is left at present. A region that isn't worth
        // it even then is harmful whatever the count.
        const auto isHopeless = [](const auto& entry) {
            return entry.second.Made > 0 && !AreWorthIt(entry.second.Made, entry.second.Former, 0);
        };
        // The costly search is spared when some region is hopeless. The others are then judged
        // with zero present crossings, which is mild, but the next round looks at them again.
        if (std::ranges::none_of(twists, isHopeless))
            count(FindCrossings(m_Present), m_Added, ofPresent, &Twists::Present);
        for (const auto& [region, own] : twists)
            if (own.Made > 0 && !AreWorthIt(own.Made, own.Former, own.Present)) isHarmful[region] = true;
    }

    // The places that have lost least may keep that.
    void MarkLost(const std::vector<HarmJudge::Loss>& losses, double mayLose, std::vector<bool>& isHarmful) const {
        // Sums up the losses by region and lets the smallest use up the allowance first. With
        // mayLose 5 and areas 1, 3, 4 and 6, it falls to 4, 1, -3 and -9, so the last two regions
        // are harmful.
        std::unordered_map<std::uint32_t, double> areas;
        for (const auto& [triangle, area] : losses)
            if (const std::uint32_t region = RegionOfFormer(triangle); !isHarmful[region]) areas[region] += area;
        std::vector<std::pair<double, std::uint32_t>> sorted;
        for (const auto& [region, area] : areas) sorted.emplace_back(area, region);
        // Equal areas are ordered by region, so the outcome doesn't hang on the order of the hash
        // map.
        std::ranges::sort(sorted);
        for (const auto& [area, region] : sorted)
            if ((mayLose -= area) < 0.0) isHarmful[region] = true;
    }

    // Only referred to, so both meshes must outlive this object.
    const Mesh &m_Former, &m_Present;
    // Members are initialised in this order, and each needs those before it: the numbers need the
    // shapes, the places need the numbers, and the regions need their count. Keep it when adding
    // members.
    MeshShape m_FormerShape, m_PresentShape;
    PlaceNumbers m_Numbers;
    std::vector<std::uint32_t> m_FormerPlaces, m_PresentPlaces;  // by vertex
    Collection::DisjointSets m_Regions;                          // of places
    std::vector<bool> m_IsChanged;                               // by place
    Indices m_Gone, m_Added;
};

}  // namespace

// Returns true only when harmless changes remain, and only then writes to the mesh. On false it is
// untouched: either it doesn't differ from the former one, all was taken back, or the rounds ran
// out. The caller must then decide what to keep.
bool TakeBackHarm(Mesh& mesh, const Mesh& former, double reach, double mayLose, Thermometer* progress) {
    constexpr int MostRounds = 12;
    FormerCrossings crossings(former);
    Mesh present = mesh;
    for (int round = 0; round < MostRounds; ++round) {
        ThrowIfStopped(progress);
        // Compared with the former mesh each time, not with the last round. So the losses are
        // totals, and mayLose applies to them in full.
        const Changes changes(former, present);
        if (!changes.AreThere()) return false;
        const std::vector<bool> isHarmful = changes.FindHarmful(reach, mayLose, crossings, progress);
        if (std::ranges::find(isHarmful, true) == isHarmful.end()) {
            mesh = present;
            return true;
        }
        // The new mesh is finished before it replaces the one that changes refers to, and changes
        // isn't used after that.
        present = changes.TakenBack(isHarmful);
    }
    return false;
}

}  // namespace kyl::Algo::MeshHealing::Details
