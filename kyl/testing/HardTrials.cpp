/*
 * Wraps a test's body in the checks that hold for every operation. Each OnHard function makes the
 * cases of one kind, derives a HardCase from the name, and runs the body and its checks inside
 * Try, which watches for thrown and swallowed exceptions. The data are made anew for each octree
 * pass, since the body may edit them. ExpectDivided stands apart, as a tool for the bodies.
 */
#include "kyl/testing/HardTrials.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Testing {
namespace {

// Origin and size must match those with which HardInput.cpp places the cases; a name that isn't
// listed here lies at the origin with size 1.
HardCase CaseOf(const std::string& name) {
    return {name, name == "map coordinates" ? HardInput::MapOrigin : GPointDouble(),
            name == "tiny"   ? 1e-3
            : name == "huge" ? 1e6
                             : 1.0};
}

// Triangles that are turned over are neighbours all the same.
Mesh AsFilesHaveIt() {
    Mesh ball = Shapes::Sphere(1);
    for (const unsigned i : {3u, 30u, 31u}) ball.GetTriangle(i).Invert(0);
    return ball;
}

// The observer lives only as long as this call, so the cases must run one after another. An
// exception from the trial fails the test but lets the next case run.
void Try(const std::string& name, bool withOctree, const std::function<void()>& trial) {
    SCOPED_TRACE(name + (withOctree ? ", with an octree" : ""));
    const HandledExceptions handled;
    EXPECT_NO_THROW(trial());
    EXPECT_EQ(handled.Count(), 0) << "exceptions were swallowed";
}

}  // namespace

bool HardCase::Is(Names names) const { return std::ranges::find(names, name) != names.end(); }

// Fails when the outcome and the list agree: with unless = {"empty"}, a success on "empty" is true
// == true, and a failure on "holes" is false == false.
bool HardCase::Succeeds(bool succeeded, Names unless, std::source_location caller) const {
    if (succeeded == Is(unless))
        ADD_FAILURE_AT(caller.file_name(), int(caller.line())) << (succeeded ? "succeeds, but can't" : "fails");
    return succeeded;
}

void HardCase::ExpectSound(AnyMesh result, std::source_location caller) const {
    if (!Is({"turned neighbours"})) return Testing::ExpectSound(result, doubledEdges, caller);
    const Mesh oriented = Data::Surface::GPolyhedron2::OrientedAlike(result.mesh);  // it may be left as it came
    Testing::ExpectSound(oriented, doubledEdges, caller);
}

void OnHardMeshes(const std::function<void(Mesh&, const HardCase&)>& body) {
    for (const bool withOctree : {false, true}) {
        std::vector<HardInput::NamedMesh> meshes = HardInput::Meshes();
        meshes.push_back({"turned neighbours", AsFilesHaveIt()});
        for (auto& [name, mesh] : meshes) {
            Try(name, withOctree, [&] {
                HardCase c = CaseOf(name);
                // Counted before the body runs, so an operation may keep the doubled edges it was
                // given but not add to them.
                c.doubledEdges = CountDoubledEdges(mesh);
                c.ExpectSound(mesh);  // and from now on it keeps a box, which an edit must renew
                if (withOctree) mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
                body(mesh, c);
                c.ExpectSound(mesh);
            });
        }
    }
}

void OnHardClouds(const std::function<void(PointCloud&, const HardCase&)>& body) {
    for (const bool withOctree : {false, true}) {
        for (auto& [name, cloud] : HardInput::Clouds()) {
            Try(name, withOctree, [&] {
                if (withOctree) cloud.CreateSpaceTree(PointCloud::SpaceTreeWaitMode::Wait);
                body(cloud, CaseOf(name));
                // Counts again from the subsets, so that a total that wasn't kept up to date
                // shows.
                std::size_t count = 0;
                for (const auto* const subset : cloud.Convert().GetSubsets()) count += subset->GetNumber();
                EXPECT_EQ(cloud.GetPointCount(), count);
            });
        }
    }
}

void OnHardLines(const std::function<void(Multiline&, const HardCase&)>& body) {
    for (auto& [name, line] : HardInput::Lines()) {
        Try(name, false, [&] {
            // Taken before the body, as "not finite" may stay so, while a finite line mustn't gain
            // such a point.
            const bool wasFinite = IsFinite(line.Convert());
            body(line, CaseOf(name));
            EXPECT_TRUE(IsFinite(line.Convert()) || !wasFinite);
            EXPECT_TRUE(!line.IsClosed() || (line.GetFirstPoint() - line.GetLastPoint()).Length() < 1e-4);
        });
    }
}

bool IsFinite(const GPointDouble& p) { return std::isfinite(p.x) && std::isfinite(p.y) && std::isfinite(p.z); }
bool IsFinite(const GVector3& v) { return IsFinite(GPointDouble(v)); }
bool IsFinite(const GMultiLine& line) {
    return std::ranges::all_of(line.GetPoints(), [](const GPointDouble& p) { return IsFinite(p); });
}

// Leaves out NaN and infinite points: a NaN equals nothing, itself included, so the comparison in
// ExpectDivided could never match, and the sorting needs a proper order.
std::vector<GPointDouble> FinitePointsOf(const GCloud& cloud) {
    std::vector<GPointDouble> points;
    for (std::size_t i = 0; i < cloud.GetNumber(); ++i)
        if (const GPointDouble p = cloud.GetPoint(i); IsFinite(p)) points.push_back(p);
    return points;
}

void ExpectDivided(const GCloud& whole, const GCloud& a, const GCloud& b, std::source_location caller) {
    const testing::ScopedTrace trace(caller.file_name(), int(caller.line()), "points are lost or doubled");
    // Includes the points that aren't finite, which the comparison below leaves out.
    EXPECT_EQ(a.GetNumber() + b.GetNumber(), whole.GetNumber());
    std::vector<GPointDouble> parts = FinitePointsOf(a);
    for (const GPointDouble& p : FinitePointsOf(b)) parts.push_back(p);
    std::vector<GPointDouble> all = FinitePointsOf(whole);
    for (auto* const points : {&parts, &all})  // unsorted, the comparison is quadratic
        std::ranges::sort(*points, {}, [](const GPointDouble& p) { return std::array{p.x, p.y, p.z}; });
    EXPECT_TRUE(std::ranges::is_permutation(parts, all));
}

}  // namespace kyl::Testing
