/*
 * Tests the search for the first crossing, the search within a contour, and how the 2D walk treats
 * exceptions. The helper Segments owns the segments and enters them in a grid. Expected results
 * come from positions that can be read off the coordinates, or from clipping lines against a
 * square.
 */
#include "kyl/partition/selection/segment/SelPrcSegCnt_2D.h"

#include <gtest/gtest.h>

#include <random>
#include <set>
#include <stdexcept>

#include "kyl/data/line/Multiline.h"
#include "kyl/partition/segment/VoxBaseSegment2D.h"
#include "kyl/partition/selection/segment/SelectWalk2D_internal.h"
#include "kyl/partition/selection/segment/SelPrcSegLin_2D.h"
#include "kyl/testing/Random.h"

namespace kyl::Partition::Selection {
namespace {

using Segment::KylSeg2D;

// The grid gets plain pointers to the segments. They stay valid while the list grows, since it
// moves only the owners, and the grid is destroyed before the list because it is declared after
// it.
struct Segments {
    SelPrcSegCnt_2D::Segments list;
    Segment::VoxBaseSegment2D grid;

    KylSeg2D* Add(const GPointDouble& a, const GPointDouble& b) {
        grid.Insert(list.emplace_back(std::make_unique<KylSeg2D>(a, b)).get());
        return list.back().get();
    }
    // Expects an empty list, as the ring is taken to be its first n entries. The links need a
    // second loop, because the last segment closes the ring to the first and all must exist by
    // then.
    void AddRing(const std::vector<GPointDouble>& corners) {
        const std::size_t n = corners.size();
        for (std::size_t i = 0; i < n; ++i) Add(corners[i], corners[(i + 1) % n]);
        for (std::size_t i = 0; i < n; ++i) {
            list[i]->Next = list[(i + 1) % n].get();
            list[i]->Next->Prev = list[i].get();
            list[i]->LinkAdd(1, list[i]->Next, 0, 1);
        }
    }
};

// A multiset, so that a segment listed twice shows up as a difference.
std::multiset<void*> Elements(const SelectedList& list) {
    std::multiset<void*> elements;
    for (const SelectedComp& record : list) elements.insert(record.m_Comp);
    return elements;
}

TEST(SelPrcSegLin_2D, KeepsAllThatAreCrossedFirst) {
    Segments fence;
    // Upright segments at x = 40 down to 1, all crossed by the line y = 0. They are added in
    // falling order, so that the order of insertion doesn't give the answer for a forward search.
    for (int x = 40; x > 0; --x) fence.Add({double(x), -1, 0}, {double(x), 1, 0});
    fence.Add({20.5, -1, 0}, {21.5, 1, 0});  // through the same point as the one at 21
    fence.Add({30.25, 0, 0}, {30.75, 0, 0});

    // The distance counts from the start: from 20.25 to the two segments that meet at x = 21 it is
    // 0.75, and from 30.125 to the overlap beginning at 30.25 it is 0.125. In the last case
    // nothing lies between 3 and 4, so m_BestParam keeps its initial 1e38.
    const struct {
        const char* name;
        double from, to;
        int includeStart;
        std::size_t count;
        double distance;
    } cases[] = {
        {"forwards", 3.5, 100, 0, 1, 0.5},
        {"backwards, from afar", 100, 0, 0, 1, 60},
        {"from a crossing", 5, 100, 1, 1, 0},
        {"which is left out", 5, 100, 0, 1, 1},
        {"two in one place", 20.25, 100, 0, 2, 0.75},
        {"into an overlap", 30.125, 100, 0, 1, 0.125},
        {"from within it", 30.5, 100, 0, 1, 0},
        {"too short", 3.25, 3.75, 1, 0, 1e38},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        SelPrcSegLin_2D crossing({c.from, 0, 0}, {c.to, 0, 0}, c.includeStart);
        SelectedComp best;
        EXPECT_EQ(Select(fence.grid.GetRootCell(), crossing, nullptr, nullptr, &best, nullptr) == 1, c.count > 0);
        EXPECT_EQ(crossing.m_NearestSegs.size(), c.count);
        EXPECT_NEAR(crossing.m_BestParam, c.distance, 1e-9);
    }
}

// The square runs counterclockwise, which puts its inside on the left.
TEST(SelPrcSegCnt_2D, ListsEachSegmentOnceAndOnItsSide) {
    Segments contour, candidates;
    contour.AddRing({{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {0, 10, 0}});
    Testing::Random random(2);
    std::uniform_real_distribution<double> place(-10.0, 20.0), step(-2.0, 2.0);
    std::multiset<void*> within, beyond;
    for (int i = 0; i < 600; ++i) {
        const GPointDouble a{place(random), place(random), 0};
        KylSeg2D* const s = candidates.Add(a, a + GVector3{step(random), step(random), 0});
        double range[2];
        // Clips the whole line against the square and then asks whether the segment has a share in
        // that range. A line that enters at 3 doesn't count for a segment of length 2.
        const bool meets =
            LineMeetsCell<2>({5, 5, 0}, 10.0, s->P0, s->Dir, range) && range[0] < s->Length && range[1] > 0;
        (meets ? within : beyond).insert(s);
    }
    // Starts on the right edge of the square and leads away from it, so the contact at its end is
    // all it has.
    KylSeg2D* const touching = candidates.Add({10, 5, 0}, {12, 6, 0});

    for (const bool hasGrid : {true, false}) {
        // The flag hasGrid also serves as acceptEndContact. So the touching segment must be
        // selected in the first run and rejected in the second, and it is taken out before the
        // rest is compared.
        SelPrcSegCnt_2D procedure(hasGrid ? &contour.grid : nullptr, hasGrid ? nullptr : &contour.list, 4, hasGrid);
        SelectedList selected, rejected;
        Select(candidates.grid.GetRootCell(), procedure, &selected, &rejected, nullptr, nullptr);
        std::multiset<void*> found = Elements(selected), others = Elements(rejected);
        EXPECT_EQ((hasGrid ? found : others).erase(touching), 1u);
        EXPECT_EQ(found, within);
        EXPECT_EQ(others, beyond);
    }
}

TEST(Select2D, AnElementWhoseTestThrowsLeavesTheTree) {
    struct Picky : SelectProc2D {
        void* unfit = nullptr;
        bool isCritical = false;
        SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo2D*) { return SelProc_VoxExplore; }
        SelProc_CompSelectedOutput CompSelected(void* segment, SelectedComp*) {
            if (isCritical) throw Exception::E_NotEnoughMemory();
            if (segment == unfit) throw std::runtime_error("unfit");
            return SelProc_CompIn;
        }
    } picky;
    Segments segments;
    void* const fit = segments.Add({0, 0, 0}, {1, 1, 0});
    picky.unfit = segments.Add({0, 1, 0}, {1, 0, 0});
    // In the second run no segment is unfit any more. The one that threw in the first run must
    // still be absent, which shows that it was removed from the tree and not just skipped.
    for (int run = 0; run < 2; ++run, picky.unfit = nullptr) {
        SelectedList found;
        EXPECT_EQ(Select(segments.grid.GetRootCell(), picky, &found, nullptr, nullptr, nullptr), 5);
        // Picky doesn't mark segments, so one may be listed from several cells. The check is
        // therefore that nothing but "fit" was listed.
        EXPECT_EQ(Elements(found).count(fit), found.size());
    }
    // Running out of memory says nothing about the element, so this exception must reach the
    // caller.
    picky.isCritical = true;
    EXPECT_THROW(Select(segments.grid.GetRootCell(), picky, nullptr, nullptr, nullptr, nullptr),
                 Exception::E_NotEnoughMemory);
}

}  // namespace
}  // namespace kyl::Partition::Selection
