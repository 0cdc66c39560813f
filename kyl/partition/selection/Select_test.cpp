/*
 * Checks the walk of Select over a small hand-made octree: what it returns, how it fills the lists
 * and the best record, in which order it opens cells, and how it reports progress. A Recorder
 * serves as the selection procedure; a test gives it rules and may read back which elements it was
 * asked about. For a cell, 0 means look inside, while 3 and 4 take or drop it whole; for an
 * element, 3 is in and 4 is out. With 1 or 2 the walk ends, with or without success.
 */
#include "kyl/partition/selection/Select.h"

#include <gtest/gtest.h>

#include <functional>
#include <stdexcept>
#include <vector>

#include "kyl/math/GPointSimple.h"
#include "kyl/partition/selection/SelectWalk.h"

namespace kyl::Partition::Selection {
namespace {

using Octree3D::VoxelType;
using Octree3D::VoxOctree3D;

// Answers by rules, and remembers what it was asked.
struct Recorder : SelectProc3D {
    std::function<int(VoxOcExplo3D&)> cell = [](VoxOcExplo3D&) { return 0; };
    std::function<int(int, SelectedComp&)> element = [](int, SelectedComp&) { return 3; };
    // Must be set before an element is asked about, since positions in this vector become the
    // elements' numbers.
    const std::vector<GPointSimple>* elements = nullptr;
    std::vector<int> asked;

    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* c) const { return SelProc_VoxSelectedOutput(cell(*c)); }
    SelProc_CompSelectedOutput CompSelected(void* comp, const GCloudSubset*, SelectedComp* current) {
        asked.push_back(int(static_cast<GPointSimple*>(comp) - elements->data()));
        return SelProc_CompSelectedOutput(element(asked.back(), *current));
    }
};

// Three leaves, one of each kind, in the cube around the origin: elements 0 and 1 in child 0, 2 in child 5, 3 and 4 in
// child 7.
struct SmallTree {
    std::vector<GPointSimple> elements = std::vector<GPointSimple>(5);
    VoxOctree3D root;

    SmallTree() {
        root.children[0] = new VoxOctree3D;
        root.children[0]->TablesCreate();
        root.children[0]->tables[0].Add(&elements[4]);  // not of those that are selected
        for (int i : {0, 1}) root.children[0]->tables[1].Add(&elements[std::size_t(i)]);
        root.children[5] = new VoxOctree3D(&elements[2], VoxelType::OneElement);
        root.children[7] = new VoxOctree3D(&elements[3], VoxelType::PointTable);
        root.children[7]->leaf.points.Add({&elements[4], nullptr, 1});
    }
    // Side and place come from this start: side 8, score 0, centre at the origin. So a test can
    // move a whole tree by changing the centre.
    VoxOcExplo3D Start() { return {8.0, 0.0, {}, &root}; }
};

std::vector<int> Numbers(const SmallTree& tree, const SelectedList& list) {
    std::vector<int> numbers;
    for (const SelectedComp& c : list) numbers.push_back(int(static_cast<GPointSimple*>(c.m_Comp) - &tree.elements[0]));
    return numbers;
}

TEST(Select, SortsElementsIntoLists) {
    const auto open = [](VoxOcExplo3D&) { return 0; };
    const auto always = [](int answer) { return [answer](auto&&...) { return answer; }; };
    const auto odd = [](int i, SelectedComp&) { return i % 2 ? 3 : 4; };
    // Opens the root, known by its size of 8, and decides its children whole: 5 and 7 lie at
    // positive x and go in, 0 goes out.
    const auto upperIn = [](VoxOcExplo3D& c) { return c.size == 8.0 ? 0 : c.centre.x > 0 ? 3 : 4; };
    using Numbers = std::vector<int>;
    struct Case {
        const char* name;
        std::function<int(VoxOcExplo3D&)> cell;
        std::function<int(int, SelectedComp&)> element;
        // What Select returns with two lists, with neither lists nor a best record, and with a
        // best record alone. If all elements are in, that is 5, 1 and 1; if all are out, 6, 2 and
        // 2.
        int withLists, withoutLists, withBest;
        Numbers selected, rejected;
    };
    // The expected lists also fix the order. No rule here sets a score, and opened cells then come
    // from child 7 down to 0, the later element of a leaf first: 4, 3, 2, 1, 0. Cells taken whole
    // are listed the other way round: 2, 3, 4.
    const Case cases[] = {
        {"all in at once", always(3), always(3), 3, 3, 3, {}, {}},
        {"all out at once", always(4), always(3), 4, 4, 4, {}, {}},
        {"stopped at once", always(1), always(3), 1, 1, 1, {}, {}},
        {"each in", open, always(3), 5, 1, 1, {4, 3, 2, 1, 0}, {}},
        {"each out", open, always(4), 6, 2, 2, {}, {4, 3, 2, 1, 0}},
        {"both", open, odd, 0, 0, 1, {3, 1}, {4, 2, 0}},
        {"neither", open, always(0), 0, 0, 0, {}, {}},
        {"stop with success", open, always(1), 1, 1, 1, {4}, {}},
        {"stop without", open, always(2), 2, 2, 2, {}, {}},
        {"cells as a whole", upperIn, always(0), 0, 0, 1, {2, 3, 4}, {0, 1}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        SmallTree tree;
        Recorder procedure;
        procedure.elements = &tree.elements;
        procedure.cell = c.cell;
        procedure.element = c.element;
        SelectedList selected, rejected;
        SelectedComp best;
        EXPECT_EQ(Select(tree.Start(), procedure, &selected, &rejected, nullptr, nullptr), c.withLists);
        EXPECT_EQ(Selection::Numbers(tree, selected), c.selected);
        EXPECT_EQ(Selection::Numbers(tree, rejected), c.rejected);
        EXPECT_EQ(Select(tree.Start(), procedure, nullptr, nullptr, nullptr, nullptr), c.withoutLists);
        EXPECT_EQ(Select(tree.Start(), procedure, nullptr, nullptr, &best, nullptr), c.withBest);
    }
    Recorder procedure;
    // A start without a tree gives 7; no element is reached, so the recorder can do without its
    // vector.
    EXPECT_EQ(Select(VoxOcExplo3D(), procedure, nullptr, nullptr, nullptr, nullptr), 7);
}

TEST(Select, ListsWhatTheTestMeasured) {
    SmallTree tree;
    Recorder procedure;
    procedure.elements = &tree.elements;
    procedure.element = [&tree](int i, SelectedComp& current) {
        if (i % 2 == 0) return 4;
        current = {&tree.elements[std::size_t(i)], i * 1.5, nullptr};
        return 3;
    };
    SelectedList selected, rejected;
    Select(tree.Start(), procedure, &selected, &rejected, nullptr, nullptr);
    for (const SelectedComp& c : selected) EXPECT_LT(c.m_Score, 5.0);
    // Element 2 is asked right after 3, and 0 right after 1, so this fails if the score of an
    // accepted element leaks into the next record.
    for (const SelectedComp& c : rejected) EXPECT_EQ(c.m_Score, SelectedComp().m_Score);
}

TEST(Select, LooksIntoTheBestCellsFirst) {
    SmallTree tree;
    Recorder procedure;
    procedure.elements = &tree.elements;
    procedure.cell = [](VoxOcExplo3D& c) {  // child 5, then 7, then 0
        c.score = c.size == 8.0 ? 0.0 : c.centre.x < 0 ? 9.0 : c.centre.y < 0 ? 1.0 : 2.0;
        return 0;
    };
    procedure.element = [&tree](int i, SelectedComp& current) {
        // Elements 2, 4 and 3 score 5, 6 and 5, but 1 and 0 would score 3 and 2 and win if asked.
        // That element 2 stays the best shows that child 0, with its cell score of 9, was left
        // closed.
        const double score = i == 2 ? 5.0 : 2.0 + i;
        if (score < current.m_Score) current = {&tree.elements[std::size_t(i)], score, nullptr};
        return 3;
    };
    SelectedComp best;
    Select(tree.Start(), procedure, nullptr, nullptr, &best, nullptr);
    EXPECT_EQ(procedure.asked, (std::vector<int>{2, 4, 3}));  // the last cell can't beat what was found
    EXPECT_EQ(best.m_Comp, &tree.elements[2]);
    procedure.asked.clear();
    Select(tree.Start(), procedure, nullptr, nullptr, nullptr, nullptr);
    EXPECT_EQ(procedure.asked, (std::vector<int>{2, 4, 3, 1, 0}));
}

TEST(Select, WalksSeveralTreesAsOne) {
    SmallTree near, far;
    VoxOcExplo3D starts[] = {near.Start(), far.Start()};
    starts[1].centre.x = 100.0;
    Recorder procedure;
    procedure.elements = &near.elements;
    // The comma sets the score and then returns 0. The near root scores 0, its children 2 and the
    // far root 100, so the elements' score of 50 falls between the two trees.
    procedure.cell = [](VoxOcExplo3D& c) { return c.score = std::abs(c.centre.x), 0; };
    procedure.element = [&near](int i, SelectedComp& current) {
        current = {&near.elements.at(std::size_t(i)), 50.0, nullptr};
        return 3;
    };
    SelectedComp best;
    EXPECT_EQ(Select(Span<VoxOcExplo3D>(starts, 2), procedure, nullptr, nullptr, &best, nullptr), 1);
    EXPECT_EQ(procedure.asked.size(), 5u);  // the far tree is never opened
}

TEST(Select, WritesTheBestRecordWhenTheWalkEnds) {
    SmallTree tree;
    Recorder procedure;
    procedure.elements = &tree.elements;
    // Runs a walk that accepts element 4 first and then lets element 3 do what is passed in. The
    // rule holds that function by reference, so it must not run after this call.
    const auto bestAfter = [&](const std::function<int()>& atSecondElement) {
        procedure.element = [&](int i, SelectedComp& current) {
            current = {&tree.elements[std::size_t(i)], 1.0, nullptr};
            return i == 3 ? atSecondElement() : 3;
        };
        // The address of the tree is a mark: if it is still there afterwards, the record was not
        // written.
        SelectedComp best{&tree, 7.0, nullptr};
        try {
            Select(tree.Start(), procedure, nullptr, nullptr, &best, nullptr);
        } catch (const std::runtime_error&) {
        }
        return best.m_Comp;
    };
    EXPECT_EQ(bestAfter([] { return 1; }), &tree.elements[3]);
    EXPECT_EQ(bestAfter([] { return 2; }), nullptr);
    EXPECT_EQ(bestAfter([]() -> int { throw std::runtime_error("stop"); }), &tree);
    procedure.cell = [](VoxOcExplo3D&) { return 3; };
    EXPECT_EQ(bestAfter([] { return 1; }), &tree);  // decided without a walk
}

TEST(Select, ReportsProgress) {
    SmallTree tree;
    Thermometer gauge;
    Recorder procedure;
    procedure.elements = &tree.elements;
    double position = 0.0;
    // Later calls overwrite earlier ones, so the reading at the last element remains.
    procedure.element = [&](int, SelectedComp&) { return position = gauge.GetPosition(), 3; };
    Select(tree.Start(), procedure, nullptr, nullptr, nullptr, &gauge);
    EXPECT_GT(position, 0.0);
    EXPECT_LT(position, 0.1);  // for the first thousand cells
}

}  // namespace
}  // namespace kyl::Partition::Selection
