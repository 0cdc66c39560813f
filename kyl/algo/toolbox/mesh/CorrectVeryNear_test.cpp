/*
 * Runs the correction of meshes with vertices close to given lines and judges the exit code and
 * the mesh that is left. The helper works on the caller's mesh, so each test builds a mesh,
 * corrects it and inspects the same object. A table follows single vertices of a small sheet, a
 * larger sheet has a lane cleared, and hard meshes and lines must pass without an exception.
 */
#include "kyl/algo/toolbox/mesh/CorrectVeryNear.h"

#include <gtest/gtest.h>

#include <cmath>

#include "kyl/algo/toolbox/mesh/CorrectVeryNear_internal.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::MeshToolbox {
namespace {

using namespace Testing;
using ExitCode = CorrectVeryNear::ExitCode;

ExitCode Correct(Mesh& mesh, const std::vector<Multiline>& lines, double distance) {
    CorrectVeryNear::InOut inOut{mesh};
    return CorrectVeryNear::Compute({lines, distance}, inOut);
}

TEST(CorrectVeryNear, WhatBecomesOfOneVertex) {
    constexpr auto NoInterior = ExitCode::NoInteriorVertexNear;
    const struct {
        const char* what;
        GPointDouble vertex, from, to;
        double distance;
        ExitCode code;
        std::optional<GPointDouble> place;  // none: it is gone
    } cases[] = {
        {"at an end", {1, 1, 0}, {1, 1 + 1e-6, 0}, {1.5, 1.2, 0}, 0, NoInterior, {{1, 1 + 1e-6, 0}}},
        {"inside", {1, 1, 0}, {0.5, 1.0005, 0}, {1.5, 1.0005, 0}, 0, ExitCode::Success, {}},
        {"not near enough", {1, 1, 0}, {0.5, 1.002, 0}, {1.5, 1.002, 0}, 0, NoInterior, {{1, 1, 0}}},
        {"beside a short segment", {1, 1, 0}, {0.999, 1.0005, 0}, {1.001, 1.0005, 0}, 0, NoInterior, {{1, 1, 0}}},
        {"an end on its free edge", {1, 0, 0}, {1.05, 0, 0}, {0.8, 0.5, 0}, 0.1, NoInterior, {{1.05, 0, 0}}},
        {"on the border", {1, 0, 0}, {1.05, -1, 0}, {1.05, 0.5, 0}, 0.1, NoInterior, {{1.05, 0, 0}}},
        {"a peak is pushed", {4, 4, 1}, {3.5, 4, 1.00002}, {4.5, 4, 1.00002}, 0, ExitCode::Success, {{4, 4, 0.9999}}},
        {"a peak stays", {4, 4, 1}, {3.5, 4, 1.01}, {4.5, 4, 1.01}, 0.1, ExitCode::Success, {{4, 4, 1}}},
        {"far away", {1, 1, 0}, {50, 0, 0}, {51, 0, 0}, 0, ExitCode::NothingNear, {{1, 1, 0}}},
    };
    for (const auto& [what, vertex, from, to, distance, code, place] : cases) {
        SCOPED_TRACE(what);
        Mesh mesh(Shapes::Sheet(6, 6, [](double x, double y) { return x == 4 && y == 4 ? 1.0 : 0.0; }));
        // HasVertexToCorrect takes no distance, so only rows with 0 can be compared with it. It
        // must be asked before the correction changes the mesh. An empty place differs from any
        // vertex, so a vanished vertex counts as one to correct.
        if (distance == 0.0) {
            EXPECT_EQ(Details::HasVertexToCorrect(mesh, {{from, to}}), place != vertex);
        }
        EXPECT_EQ(Correct(mesh, {{from, to}}, distance), code);
        ExpectSound(mesh);
        // The search starts where the vertex stood. The largest move in the table is 0.05, so a
        // moved vertex is still found.
        const MeshVertex* const v = mesh.Convert().GetVertexNear(-0.3, vertex);
        ASSERT_EQ(v != nullptr, place.has_value());
        if (v) ExpectNear(v->Position, *place);
    }
}

TEST(CorrectVeryNear, ClearsALaneWithoutFlatteningTriangles) {
    Mesh mesh(Shapes::Sheet(30, 30));
    EXPECT_EQ(Correct(mesh, {{{-1, 3.3, 0}, {14.2, 17.1, 0}, {31, 9.4, 0}}, {{25.5, 28, 0}, {25.5, 40, 0}}}, 1.2),
              ExitCode::Success);
    ExpectSound(mesh);
    // A single piece without holes has the number 1; a hole torn by the correction would lower it.
    EXPECT_EQ(EulerNumber(mesh), 1);
    EXPECT_EQ(CountFlatTriangles(mesh), 0u);
    EXPECT_EQ(mesh.Convert().GetVertexNear(-1.2, {14.2, 17.1, 0}), nullptr);
    for (const Triangle* const t : mesh.GetTriangles()) EXPECT_GT(t->GetNormal(0).z, 0.0);
}

TEST(CorrectVeryNear, HardInput) {
    for (auto& [name, mesh] : HardInput::Meshes()) {
        SCOPED_TRACE(name);
        EXPECT_EQ(Correct(mesh, {}, 0.0), ExitCode::NoLines);
        const std::size_t doubled = CountDoubledEdges(mesh);
        std::vector<GPointDouble> beside;
        // Each point is about 0.022 from its vertex, well below the distance of 0.1, so the line
        // passes close to every vertex.
        for (const MeshVertex* const v : mesh.GetVertices()) beside.push_back(v->Position + GVector3(0.01, 0.02, 0));
        const ExitCode code = Correct(mesh, {Multiline(beside)}, 0.1);
        // IsEmpty is asked after the correction, so this also fails if a mesh with triangles loses
        // all of them.
        EXPECT_EQ(code == ExitCode::EmptyMesh, mesh.IsEmpty());
        EXPECT_NE(code, ExitCode::ExceptionCaught);
        ExpectSound(mesh, doubled);
    }
    for (const auto& [name, line] : HardInput::Lines()) {
        SCOPED_TRACE(name);
        Mesh sheet(Shapes::Sheet(4, 4));
        EXPECT_NE(Correct(sheet, {line}, 0.1), ExitCode::ExceptionCaught);
        ExpectSound(sheet);
    }
}

}  // namespace
}  // namespace kyl::Algo::MeshToolbox
