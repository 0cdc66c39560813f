/*
 * Checks the searches of KDTree against a plain comparison with all points, on clouds that are
 * awkward to cut: a single point, equal points, lines, a grid, points crowding towards a corner.
 * Shapes supplies the clouds and Queries the places to search from, while AllDistances repeats the
 * float arithmetic of the tree, so that distances can be compared for equality. Order takes the
 * sequence in which a search finds the points as the fingerprint of a tree, to compare builds from
 * different sources or on different numbers of threads. The other tests cover early stops, empty
 * trees, coordinates that are no numbers, and normals.
 */
#include "kyl/partition/KDTree.h"

#include <gtest/gtest.h>
#include <tbb/global_control.h>

#include <algorithm>
#include <cmath>
#include <ranges>
#include <set>
#include <string>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Partition::Octree3D {
namespace {

using Testing::Random;

using Points = std::vector<GPointDouble>;

// Calls make with 0, 1, 2 and so on, strictly in that order: makers that draw random numbers
// ignore the index and depend on the sequence of calls.
template <class Make>
Points Repeat(std::size_t count, const Make& make) {
    Points points;
    for (std::size_t i = 0; i < count; ++i) points.push_back(make(i));
    return points;
}

struct Shape {
    const char* name;
    Points points;
};
// The braces are evaluated from first to last and share one random source, so a new random shape
// changes the points of those after it.
std::vector<Shape> Shapes() {
    Random random(1);
    return {
        {"one point", {{1, 2, 3}}},
        {"a single leaf", Repeat(50, [&](auto) { return random.Point(-1, 1); })},
        {"random", Repeat(9000, [&](auto) { return random.Point(-1, 1); })},
        {"random, far from the origin", Repeat(2000, [&](auto) { return random.Point(1e6, 1e6 + 10); })},
        {"grid", Repeat(17 * 17 * 17, [](std::size_t i) { return GPointDouble(i % 17, i / 17 % 17, i / 289) * 0.25; })},
        {"one place", Repeat(300, [](auto) { return GPointDouble(1, 2, 3); })},
        {"few places", Repeat(3000, [](std::size_t i) { return GPointDouble(i % 3, i % 2, i % 5); })},
        {"line along an axis", Repeat(1000, [&](auto) { return GPointDouble(0.5, random.Number(-1, 1), 2); })},
        {"slanted line", Repeat(1000, [](std::size_t i) { return GPointDouble(1, 2, 3) * (0.01 * double(i)); })},
        // Each cut takes off few points, so that the tree gets deep.
        {"towards a corner", Repeat(12000,
                                    [](std::size_t i) {
                                        // The division is one of integers: s is 1 for the first
                                        // 100 points, 0.5 for the next 100, and 2^-119 for the
                                        // last. The remainder by 3 then chooses the axis on which
                                        // the point lies.
                                        const double s = std::exp2(-double(i / 100));
                                        return GPointDouble(i % 3 == 0 ? s : 0, i % 3 == 1 ? s : 0, i % 3 == 2 ? s : 0);
                                    })},
    };
}

// Outside, inside, on the points, and half way between them: for a grid that is exactly on the borders of cells.
Points Queries(const Points& points) {
    Random random(2);
    // The first point serves as the centre, so there must be at least one.
    const GPointDouble centre = points.front();
    Points queries{centre + GPointDouble(100, 0, 0), centre + GPointDouble(-3, 50, 8), centre};
    for (int i = 0; i < 40; ++i) {
        const auto any = [&] { return points[random.Index(points.size())]; };
        const GPointDouble a = any(), b = any();
        // Three queries for each pair, 123 with the fixed ones. Both points may be the same one,
        // as they must be in a cloud of one point.
        queries.insert(queries.end(), {a, (a + b) * 0.5, a + random.Point(-0.5, 0.5)});
    }
    return queries;
}

// Distances from all points, computed as the tree does.
std::vector<float> AllDistances(const KDTree& tree, const Points& points, const GPointDouble& query) {
    const GPointDouble& centre = tree.GetCentre();
    const auto square = [](double a, double b, double c) {
        // The centre is taken off in double, and only then is each side rounded. Near 1e6 floats
        // are 0.0625 apart, so rounding first would lose the detail; rounding only the final
        // difference would give other last bits than the tree, and the comparisons for equality
        // would fail.
        const float d = float(a - c) - float(b - c);
        return d * d;
    };
    std::vector<float> distances;
    for (const GPointDouble& p : points) {
        // Float sums depend on their order: x, y, z has to stay.
        distances.push_back(square(query.x, p.x, centre.x) + square(query.y, p.y, centre.y) +
                            square(query.z, p.z, centre.z));
    }
    return distances;
}

// Keeps the order of the results. Callers who compare sets sort afterwards; those who compare the
// order of a search must not.
std::vector<std::uint64_t> IndicesOf(const std::vector<KNNResult>& results) {
    std::vector<std::uint64_t> indices;
    for (const KNNResult& result : results) indices.push_back(result.Index);
    return indices;
}

bool IsOdd(const KNNResult& point) { return point.Index % 2 == 1; }

TEST(KDTree, FindsTheNearestPointsAsComparingAllDoes) {
    for (const auto& [name, points] : Shapes()) {
        SCOPED_TRACE(name);
        const KDTree tree(points);
        // One set serves all searches on this tree, so anything left over from the search before
        // would show as a wrong count or distance.
        KNNResultSet found;
        for (const GPointDouble& query : Queries(points)) {
            const std::vector<float> distances = AllDistances(tree, points, query);
            for (const bool filtered : {false, true}) {
                // Only distances are sorted, not indices: among equally near points, as in the
                // shape with 300 equal ones, any choice is right.
                std::vector<float> sorted;
                for (std::size_t i = 0; i < points.size(); ++i)
                    if (!filtered || i % 2 == 1) sorted.push_back(distances[i]);
                std::sort(sorted.begin(), sorted.end());

                // 400 is more than some shapes hold: of the 50 points in a single leaf all 50 must
                // come, or 25 with the filter.
                for (const unsigned k : {1u, 2u, 7u, 16u, 400u}) {
                    found.Init(k);
                    // The null pointer becomes an empty filter, the same as passing none.
                    tree.KnnSearch(query, found, true, filtered ? KDTree::Filter(IsOdd) : nullptr);
                    const std::vector<KNNResult>& results = found.GetResults();
                    ASSERT_EQ(results.size(), std::min<std::size_t>(sorted.size(), k));
                    std::set<std::uint64_t> indices;
                    for (std::size_t i = 0; i < results.size(); ++i) {
                        const std::uint64_t index = results[i].Index;
                        ASSERT_EQ(results[i].SquareDistance, sorted[i]) << i << " of " << k;
                        // Must come before the next check, which uses the index to read from
                        // distances.
                        ASSERT_TRUE(index < points.size() && (!filtered || index % 2 == 1));
                        ASSERT_EQ(results[i].SquareDistance, distances[index]);
                        // Points come back through floats relative to the centre, so they match
                        // only nearly. At 10 from the centre floats are about 1e-6 apart, well
                        // below the tolerance.
                        ASSERT_LT((results[i].Point - points[index]).Length(), 1e-5);
                        indices.insert(index);
                    }
                    // A point reported twice would pass the checks above where distances are
                    // equal, but makes the set of indices smaller.
                    ASSERT_EQ(indices.size(), results.size());
                }
            }
        }
    }
}

TEST(KDTree, FindsThePointsWithinARadiusAsComparingAllDoes) {
    struct Counter : KDTree::Visitor {
        void Visit(const KNNResult&) override { ++count; }
        unsigned count = 0;
    };
    for (const auto& [name, points] : Shapes()) {
        SCOPED_TRACE(name);
        const KDTree tree(points);
        // A point at exactly the radius is outside: at 0.25 a grid neighbour has the square
        // 0.0625, which is not less than 0.0625. For the same reason radius 0 finds nothing, even
        // from a query on a point. 1e3 takes in all points.
        for (const double radius : {0.0, 0.25, 0.5, 1.3, 1e3}) {  // on the grid, some points lie exactly at the radius
            RadiusResultSet found(radius), odd(radius);
            LightRadiusResultSet counted(radius);
            for (const GPointDouble& query : Queries(points)) {
                const std::vector<float> distances = AllDistances(tree, points, query);
                std::vector<std::uint64_t> expected, expectedOdd;
                for (std::size_t i = 0; i < points.size(); ++i) {
                    if (!(distances[i] < radius * radius)) continue;
                    expected.push_back(i);
                    if (i % 2 == 1) expectedOdd.push_back(i);
                }
                tree.RadiusSearch(query, found, true);
                for (const KNNResult& result : found.Results) {
                    ASSERT_EQ(result.SquareDistance, distances[result.Index]);
                    ASSERT_LT((result.Point - points[result.Index]).Length(), 1e-5);
                }
                std::vector<std::uint64_t> indices = IndicesOf(found.Results);
                // The search gives points in the order found, while expected was filled by rising
                // index.
                std::sort(indices.begin(), indices.end());
                ASSERT_EQ(indices, expected) << radius;

                tree.RadiusSearch(query, odd, false, IsOdd);
                indices = IndicesOf(odd.Results);
                std::sort(indices.begin(), indices.end());
                ASSERT_EQ(indices, expectedOdd);

                tree.RadiusSearch(query, counted);
                ASSERT_EQ(counted.Count, expected.size());
                // A new visitor for each query, since the count is its own and no search sets it
                // back.
                Counter visitor;
                // This overload takes the square of the radius, unlike the constructors of the
                // result sets.
                tree.RadiusSearch(query, radius * radius, visitor);
                ASSERT_EQ(visitor.count, expected.size());
            }
        }
    }
}

TEST(KDTree, StopsAtTheGreatestNumber) {
    Random random(3);
    const KDTree tree(Repeat(1000, [&](auto) { return random.Point(-1, 1); }));
    // Radius 10 holds the whole cube, whose corners are 1.73 from its middle. 70 is more than one
    // group of some 50 points, so the limit is reached beyond the first; 0 must stop before
    // anything is taken.
    RadiusResultSet all(10), some(10, 70), none(10, 0);
    tree.RadiusSearch({}, all, false);
    tree.RadiusSearch({}, some, false);
    tree.RadiusSearch({}, none, false);
    ASSERT_EQ(all.Results.size(), 1000);
    all.Results.resize(70);
    // The limit cuts the usual sequence short and does not pick the nearest 70.
    EXPECT_EQ(IndicesOf(some.Results), IndicesOf(all.Results));
    EXPECT_TRUE(none.Results.empty());

    struct Impatient : KDTree::Visitor {
        bool WantsMore() override {
            // Counts how often the answer was no. A search that went on asking after the first
            // refusal would raise it above 1.
            refusals += count >= 60;
            return count < 60;
        }
        void Visit(const KNNResult&) override { ++count; }
        unsigned count = 0, refusals = 0;
    } visitor;
    tree.RadiusSearch({}, 100, visitor);
    EXPECT_GE(visitor.count, 60);
    // At most 59 points were visited when the last group was granted, and 110 leaves room for some
    // 50 more.
    EXPECT_LE(visitor.count, 110);   // the leaf in which the wish is granted is finished
    EXPECT_EQ(visitor.refusals, 1);  // or a dense spot would be searched to its end
}

TEST(KDTree, FindsNothingWhereThereIsNothing) {
    const double nan = std::nan("");
    KDTree moved(Points{{1, 2, 3}});
    // Leaves moved without blocks, so that it counts as one of the empty trees below.
    const KDTree target = std::move(moved);
    const KDTree empty, noPoints{Points()}, cleared = [] {
        KDTree tree(Points{{1, 2, 3}});
        tree.Clear();
        return tree;
    }();
    // The list needs pointers of one type, and moved is the only tree here that is not const.
    for (const KDTree* tree : {&empty, &noPoints, &cleared, &std::as_const(moved)}) {
        KNNResultSet nearest(3);
        RadiusResultSet within(10);
        LightRadiusResultSet counted(10);
        target.KnnSearch({}, nearest, true);
        target.RadiusSearch({}, within, true);
        target.RadiusSearch({}, counted);
        // One point in each of the three sets. They are filled first so that the searches below
        // have something to clear: an empty tree that merely returned would leave 3 instead of 0.
        ASSERT_EQ(nearest.GetResults().size() + within.Results.size() + counted.Count, 3);
        tree->KnnSearch({}, nearest, true);
        tree->RadiusSearch({}, within, true);
        tree->RadiusSearch({}, counted);
        EXPECT_TRUE(tree->IsEmpty());
        EXPECT_EQ(nearest.GetResults().size() + within.Results.size() + counted.Count, 0);
    }
    KNNResultSet none(0), nearest(3);
    target.KnnSearch({}, none, true);
    EXPECT_TRUE(none.GetResults().empty());
    // Comparisons with a coordinate that is no number are false, so no point counts as near.
    target.KnnSearch({nan, 0, 0}, nearest, true);
    EXPECT_TRUE(nearest.GetResults().empty());
}

TEST(KDTree, PassesOverPointsThatAreNoNumbers) {
    Random random(4);
    const double nan = std::nan("");
    Points points = Repeat(3000, [&](std::size_t i) {
        GPointDouble p = random.Point(-1, 1);
        // Indices divisible by 3 stay whole, 1000 of 3000. For the others i % 4 % 3 runs through
        // 0, 1, 2, 0, so that each axis is hit.
        if (i % 3 != 0) p[i % 4 % 3] = nan;
        return p;
    });
    const KDTree tree(points);
    KNNResultSet found(2000);
    tree.KnnSearch({}, found, true);
    EXPECT_EQ(found.GetResults().size(), 1000);
    LightRadiusResultSet counted(10.0);
    tree.RadiusSearch({}, counted);
    EXPECT_EQ(counted.Count, 1000);
    const KDTree nothing(Points(300'000, {nan, nan, nan}));  // scans may have many
    nothing.KnnSearch({}, found, true);
    EXPECT_TRUE(found.GetResults().empty());
}

// All points, in the order of the tree.
std::vector<std::uint64_t> Order(const KDTree& tree) {
    // Large enough for the clouds used here. Points whose coordinates are no numbers would be
    // missing, as no search finds them.
    RadiusResultSet all(1e6);
    tree.RadiusSearch({}, all, false);
    return IndicesOf(all.Results);
}

TEST(KDTree, IsTheSameOnAnyNumberOfThreads) {
    Random random(5);
    const Points points = Repeat(100'000, [&](auto) { return random.Point(-1, 1); });
    const std::vector<std::uint64_t> order = Order(KDTree(points));
    // Holds until the end of the test, so the tree to compare with has to be built before it.
    const tbb::global_control single(tbb::global_control::max_allowed_parallelism, 1);
    EXPECT_EQ(Order(KDTree(points)), order);
}

TEST(KDTree, TakesThePointsOfCloudsAndSubsets) {
    using namespace Data::Cloud;
    Random random(6);
    GCloud cloud;
    for (int i = 0; i < 5000; ++i) cloud.AddPointInMemory(random.Point(-1, 1));
    GCloudSubset* const subset = cloud.GetSubsets().front();
    subset->SetMatrix(Math::Algebra::Matrix3x4({}, {10, 20, 30}), true);
    // Deselects positions 0, 3, 6 and so on; of each three the second and third remain.
    for (std::size_t i = 0; i < subset->GetTotalNumber(); i += 3) subset->SetBit(i, false);

    Points points;
    for (const GPointDouble& p : CloudRange(cloud, Component::Coordinate())) points.push_back(p);
    ASSERT_GT(points.size(), 3000);
    const std::vector<std::uint64_t> order = Order(KDTree(points));
    EXPECT_EQ(Order(KDTree(cloud)), order);
    // The cloud is a local variable, so the wrapper must not delete it.
    EXPECT_EQ(Order(KDTree(PointCloud(&cloud, Data::Conversion::DontTakeOwnership()))), order);

    const KDTree ofSubset(*subset);
    KNNResultSet found(1);
    for (std::size_t i = 1; i < subset->GetTotalNumber(); i += 3) {  // the first of two that are selected
        // Indices of the subset tree count deselected points too, while points holds only selected
        // ones. Position 4, for example, comes after 1 and 2, so it is points[4 / 3 * 2], that is
        // points[2].
        ofSubset.KnnSearch(points[i / 3 * 2], found, true);
        ASSERT_EQ(found.GetResults().at(0).Index, i);
        ASSERT_LT(found.GetResults()[0].SquareDistance, 1e-10);
    }
}

TEST(KDTree, TakesTheVerticesOfAMesh) {
    const Data::Surface::GPolyhedron sphere = Testing::Shapes::Sphere(3);
    Points points;
    for (const auto* vertex : sphere.GetVertices()) points.push_back(vertex->Position);
    // Enough for many leaves: in a single one, equal orders would prove little.
    ASSERT_GT(points.size(), 600);
    EXPECT_EQ(Order(KDTree(sphere)), Order(KDTree(points)));
    EXPECT_TRUE(KDTree(Data::Surface::GPolyhedron()).IsEmpty());
}

TEST(KDTree, ListsAllPointsByPlace) {
    for (auto& [name, points] : Shapes()) {
        SCOPED_TRACE(name);
        // Even a point that no search can find has to be in the list.
        points.back().InitInvalid();
        std::vector<std::uint64_t> order = KDTree(points).IndicesByPlace();
        double way = 0.0, asGiven = 0.0;
        // Measures the way only for the random shape; elsewhere both sums stay 0 and the check
        // below holds. With 9000 points the last pair is 8997 and 8998, so the final place is left
        // out: the invalid point is there as given, and has to be there in the tree's order too,
        // or the sum is no number.
        for (std::size_t i = 0; i + 2 < points.size() && name == std::string("random"); ++i) {
            way += (points[order[i]] - points[order[i + 1]]).Length();
            asGiven += (points[i] - points[i + 1]).Length();
        }
        EXPECT_LE(way, 0.2 * asGiven);
        std::ranges::sort(order);
        // Sorted, the list must be 0, 1, 2 up to the last index: none missing, none twice.
        EXPECT_TRUE(std::ranges::equal(order, std::views::iota(std::uint64_t(0), points.size())));
    }
    EXPECT_TRUE(KDTree().IndicesByPlace().empty());
}

TEST(KDTree, NormalFiltersDifferOnNormalsThatAreNoUnitVectors) {
    const std::vector<GPointDouble> points{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}, {4, 0, 0}};
    // In turn: along the filter's normal, against it, null, along it but short, and along it
    // again.
    const std::vector<GVector3> normals{{0, 0, 1}, {0, 0, -1}, {}, {0, 0, 0.1}, {0, 0, 1}};
    const KDTree tree(points);
    using Indices = std::vector<std::uint64_t>;
    const auto indicesOf = [](const std::vector<KNNResult>& results) {
        Indices indices;
        for (const KNNResult& result : results) indices.push_back(result.Index);
        return indices;
    };
    KNNResultSet nearest(3);
    // Lengths do not matter here: 0 and 3 have cosine 1, 1 has -1 and is refused, and 2 is taken
    // for its null normal. Point 4 would pass but is farther than these three.
    tree.FilteredKnnSearch(points[0], nearest, true, {normals, {0, 0, 0.2}, 0.5});
    EXPECT_EQ(indicesOf(nearest.GetResults()), Indices({0, 2, 3}));
    // With a null normal in the filter nothing is refused, which leaves the three nearest.
    tree.FilteredKnnSearch(points[0], nearest, true, {normals, {}, 0.5});
    EXPECT_EQ(indicesOf(nearest.GetResults()), Indices({0, 1, 2}));
    RadiusResultSet within(4.0);
    // Here the bare dot products are compared with 0.5: 1, -1, 0 and 0.1 for the first four, so
    // only point 0 passes. Point 4 has the right normal but lies at exactly the radius, hence
    // outside.
    tree.FilteredRadiusSearch(points[0], within, true, {normals, normals[0], 0.5});
    EXPECT_EQ(indicesOf(within.Results), Indices({0}));
}

}  // namespace
}  // namespace kyl::Partition::Octree3D
