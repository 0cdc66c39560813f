// Tells whether new triangles would cross those of a mesh while that is being edited.
//
// Each triangle stands once in a hierarchy of groups. The box around a long sliver that lies aslant is mostly empty,
// and would meet thousands of others. So slivers that lie side by side have a box around either end, and what is beside
// both is beside all of them. A triangle that comes takes the place of one that went: an edit puts new triangles where
// old ones were.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <utility>
#include <vector>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/Fwd.h"
#include "kyl/partition/segment/SegmentRun.h"

namespace kyl::Data::Surface::Details {

// Triangles whose corners and links may be changed for a look at an edit, and a vertex that may move: at its end they
// get their own back.
class TrialEdit {
public:
    struct Part {
        Triangle* Of;
        std::array<MeshVertex*, 3> Vertex;
        std::array<Triangle*, 3> Neighbor;
    };

    explicit TrialEdit(const std::vector<Triangle*>& triangles, MeshVertex* moving = nullptr);
    ~TrialEdit() { Swap(); }
    TrialEdit(const TrialEdit&) = delete;
    TrialEdit& operator=(const TrialEdit&) = delete;

    void Swap();  // to how all was before, and back
    const std::vector<Part>& GetParts() const { return m_Parts; }

private:
    std::vector<Part> m_Parts;  // as they are not
    MeshVertex* m_Moving;
    GPointDouble m_Place;
};

class CrossingSearch {
public:
    struct Group {
        const MeshVertex* Hub = nullptr;  // a corner of all its triangles, alone in the first box; or null
        GBBox Ends[2];                    // each corner lies in one of them; the second is empty without slivers

        bool HasSlivers() const { return Ends[1].IsValid(); }
        bool operator==(const Group& other) const;
    };

    explicit CrossingSearch(const MeshCore& mesh);  // with all triangles that it has
    CrossingSearch(const MeshCore& mesh, const std::vector<std::uint32_t>& triangles);  // with these, by their indices

    double GetAccuracy() const { return m_Accuracy; }
    bool Has(const Triangle* t) const { return m_PlaceOf.PlaceOf(t) != NoPlace; }

    void RemoveTriangle(const Triangle* t);  // while its corners stand where they stood when it came
    void InsertTriangle(const Triangle* t);  // there may never be more than in the beginning
    void UpdateTriangle(const Triangle* t);  // one that is there has other corners now
    // For an edit that has given these triangles, which are there, new corners and links, or just tries that: false
    // when one of them crosses another triangle, or lies on one beside it. Else the search follows.
    bool Accept(const std::vector<Triangle*>& changed);

    // Whether one of these triangles crosses another one of them or one in the search. Touching along a segment counts.
    // Those of them that are in the search may have changed since. (GPolyhedronSelfIntersection.cpp)
    bool DoesAnyCross(const std::vector<Triangle*>& triangles) const;
    // All that these cross, and those once more, with true, that are crossed by more than the accuracy; also those that
    // they lie on. Sorted.
    using Crossed = std::pair<const Triangle*, bool>;
    std::vector<Crossed> FindCrossed(const std::vector<Triangle*>& triangles) const;
    // Whether one of these crosses a triangle, or lies on one, that none in the trial did before.
    bool DoesAnyCrossMore(const std::vector<Triangle*>& triangles, TrialEdit& trial) const;

private:
    using Run = Partition::Segment::SegmentRun;  // of m_Places
    struct Stretch {                             // of a sliver; both ends are the centroid of a wider triangle
        GPointDouble Tip, Base;

        Stretch() = default;
        explicit Stretch(const Triangle& t);
    };
    struct Item {
        Stretch Where;
        const Triangle* Of;
    };
    // Where each triangle stands. A hash table without lists, as millions are entered at once.
    class PlaceTable {
    public:
        void Init(std::size_t mostTriangles);
        void Add(const Triangle* t, std::uint32_t place) { m_Entries[Find(t)] = {t, place}; }
        std::uint32_t Take(const Triangle* t);           // out of the table; NoPlace when it isn't there
        std::uint32_t PlaceOf(const Triangle* t) const;  // the same without taking it out

    private:
        struct Entry {
            const Triangle* Of = nullptr;
            std::uint32_t Place = 0;
        };
        std::size_t Home(const Triangle* t) const;
        std::size_t Find(const Triangle* t) const;  // or where it would have to stand

        std::vector<Entry> m_Entries;  // a power of two
    };
    static constexpr std::uint32_t NoPlace = ~0u;
    struct FreePlace {
        Stretch Former;  // of the triangle that was there
        std::uint32_t Place;
    };

    static Group GroupOf(const Triangle& t);
    static Group Join(const Group& a, const Group& b);
    Run Root() const { return {0, 0, std::uint32_t(m_Places.size())}; }
    Group Measure(const Run& run) const;
    void Build(const Run& run, std::vector<Item>& items);
    bool Update(const Run& run, std::uint32_t place);

    // Whether isWanted(probe, triangle) is true for the probe of any of these and another one, or one near it in the
    // search.
    template <class IsWanted>
    bool HasCrossing(const std::vector<Triangle*>& triangles, const IsWanted& isWanted) const;
    // Whether isWanted(triangle) is true for any in the groups for which mayHoldOne(group) is.
    template <class MayHoldOne, class IsWanted>
    bool HasAny(const Run& run, const MayHoldOne& mayHoldOne, const IsWanted& isWanted) const {
        if (!mayHoldOne(m_Groups[run.Place])) return false;
        if (!run.IsLeaf())
            return HasAny(run.Half(0), mayHoldOne, isWanted) || HasAny(run.Half(1), mayHoldOne, isWanted);
        return std::any_of(m_Places.begin() + run.First, m_Places.begin() + run.End,
                           [&](const Triangle* t) { return t && isWanted(*t); });
    }

    double m_Accuracy;
    std::vector<const Triangle*> m_Places;  // null where one is free
    std::vector<FreePlace> m_Free;          // the last one at the end
    PlaceTable m_PlaceOf;
    std::vector<Group> m_Groups;  // by the places of the runs
};

// Whether one of these triangles nearly lies on a neighbour, which is no crossing.
bool HasFold(const std::vector<Triangle*>& triangles);

}  // namespace kyl::Data::Surface::Details
