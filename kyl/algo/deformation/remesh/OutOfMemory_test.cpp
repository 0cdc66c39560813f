// Edits of meshes while one allocation fails. For that, this replaces the operator new of the whole program.
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <functional>
#include <new>

#include "kyl/algo/deformation/remesh/RemeshOperators.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/edit/TriangleToolbox.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/QuietLog.h"
#include "kyl/testing/Shapes.h"

namespace {
constexpr long Never = 1L << 40;
std::atomic<long> allocationsUntilFailure = Never;
}  // namespace

// Not inlined, or the compiler takes the pairs of new and free for mistakes.
[[gnu::noinline]] void* operator new(std::size_t size,
                                     const std::nothrow_t&) noexcept {  // as std::stable_sort calls it
    return --allocationsUntilFailure == 0 ? nullptr : std::malloc(size > 0 ? size : 1);
}
[[gnu::noinline]] void* operator new(std::size_t size) {
    if (void* const block = operator new(size, std::nothrow)) return block;
    throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* block) noexcept { std::free(block); }
[[gnu::noinline]] void operator delete(void* block, std::size_t) noexcept { std::free(block); }

namespace kyl::Algo::Deformation::RemeshInternal {
namespace {

using namespace Testing;

// The work gets the number of the allocation that fails, and gives how many it made.
void FailEachAllocation(const std::function<long(long failing)>& work) {
    const long count = work(Never);
    for (long failing = 1; failing <= count; ++failing) {
        SCOPED_TRACE(failing);
        work(failing);
    }
}

TEST(OutOfMemory, SplitEdgesLeaveTheMeshSound) {
    const QuietLog quiet;
    const GPolyhedron sheet = Shapes::Sheet(20, 20);
    const auto split = [&](long failing) {
        Mesh mesh{GPolyhedron(sheet)};
        RemeshSplitEdge::InOut inOut{mesh};
        allocationsUntilFailure = failing;
        RemeshSplitEdge::Compute({.SquaredEdgeLength = 0.2}, inOut);
        const long left = allocationsUntilFailure.exchange(Never);
        EXPECT_EQ(mesh.Convert().GetBrokenInvariant(), "");
        return Never - left;
    };
    FailEachAllocation(split);
}

TEST(OutOfMemory, TrianglesAreCutWhollyOrNotAtAll) {
    const QuietLog quiet;
    for (long failing = 1; failing <= 5; ++failing) {
        SCOPED_TRACE(failing);
        GPolyhedron sheet = Shapes::Sheet(2, 2);  // 8 triangles fill the table
        Triangle& t = *sheet.Triangles[0];
        const int edge = int(std::ranges::find(t.Neighbor, nullptr) - t.Neighbor), next = (edge + 1) % 3;
        auto* const middle = new MeshVertex(t.Corner(edge) + (t.Corner(next) - t.Corner(edge)) * 0.5);
        sheet.Vertices.RecordNewElm(middle);
        Data::Surface::TrackedMesh tracked(sheet, nullptr);
        allocationsUntilFailure = failing;
        try {
            Data::Surface::CutTriangle(tracked, &t, (edge + 2) % 3, next, *middle);
        } catch (const std::exception&) {
        }
        allocationsUntilFailure = Never;
        EXPECT_DOUBLE_EQ(sheet.GetSurface(), 4.0);
    }
}

TEST(OutOfMemory, RegionsAreMeshedAnewWhollyOrNotAtAll) {
    const QuietLog quiet;
    const auto remesh = [](long failing) {
        // 8 triangles fill the table, and their diagonals are too long.
        GPolyhedron sheet = Shapes::Sheet(2, 2);
        for (MeshVertex* const v : sheet.Vertices) v->Position.x += 0.5 * v->Position.y;
        Triangle* const t = sheet.Triangles[0];
        const int diagonal = TriangleToolbox::LongestEdgeAndIndex(*t).second;
        int result = 0;
        allocationsUntilFailure = failing;
        try {
            result =
                Data::Surface::GPolyhedron2::RemeshOnEdge(t, diagonal, nullptr, 0, 0.0, nullptr, nullptr, nullptr, 0);
        } catch (const std::exception&) {
        }
        const long left = allocationsUntilFailure.exchange(Never);
        EXPECT_EQ(sheet.GetBrokenInvariant(), "");
        EXPECT_DOUBLE_EQ(sheet.GetSurface(), 4.0);
        EXPECT_EQ(result, failing == Never);
        return Never - left;
    };
    FailEachAllocation(remesh);
}

// Algorithms end with it, also where memory is short.
TEST(OutOfMemory, VerticesFindTheirTriangles) {
    const QuietLog quiet;
    GPolyhedron sheet = Shapes::Sheet(20, 20);
    sheet.UpdateTriUsing(GPolyhedron::RebuildAll);  // TBB hangs for ever if its first loop lacks memory
    for (long failing = 1; failing <= 5; ++failing) {
        SCOPED_TRACE(failing);
        allocationsUntilFailure = failing;
        sheet.UpdateTriUsing(GPolyhedron::RebuildAll);
        allocationsUntilFailure = Never;
        EXPECT_EQ(sheet.GetBrokenInvariant(), "");
    }
}

}  // namespace
}  // namespace kyl::Algo::Deformation::RemeshInternal
