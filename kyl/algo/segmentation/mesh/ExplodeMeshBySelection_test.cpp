/*
 * Tests the split into selected and unselected triangles. SelectFirst marks the triangles of the
 * lowest indices, so the size of each part is known beforehand. One test goes through the choices
 * of parts on a cube, the other cuts hard meshes and checks that the two parts together have all
 * the triangles.
 */
#include "kyl/algo/segmentation/mesh/ExplodeMeshBySelection.h"

#include <gtest/gtest.h>

#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Segmentation {
namespace {

using namespace Testing;
using Parts = ExplodeMeshBySelection::Parts;
using enum ExplodeMeshBySelection::ExitCode;

// This overwrites the whole of Flags, so the selection of an earlier case is gone, and other flags
// as well.
void SelectFirst(Mesh& mesh, unsigned count) {
    for (Triangle* const t : mesh.GetTriangles()) t->Flags = t->TableIndex < count ? Triangle::SelectedFlag : 0;
}

TEST(ExplodeMeshBySelection, GivesThePartsAskedFor) {
    const struct {
        unsigned selected, parts, first, second;
        ExplodeMeshBySelection::ExitCode code;
    } cases[] = {
        {5, Parts::Selected, 5, 0, Success},
        {5, Parts::Unselected, 0, 7, Success},
        {5, Parts::Both, 5, 7, Success},
        {5, 5, 0, 0, Success},
        {0, Parts::Both, 0, 12, Success},
        {0, Parts::Selected, 0, 0, NothingToExtract},
        {12, Parts::Unselected, 0, 0, NothingToExtract},
    };
    Mesh cube(Shapes::Cube());
    // The cube has 12 triangles, so with 5 selected 7 remain. The value 5 for the parts names
    // neither, which gives two empty meshes and Success.
    for (const auto& [selected, parts, first, second, expected] : cases) {
        SelectFirst(cube, selected);
        const auto [output, code] = ExplodeMeshBySelection::Compute({cube, parts});
        EXPECT_EQ(std::tuple(output.SelectedMesh.GetTriangleCount(), output.UnselectedMesh.GetTriangleCount(), code),
                  std::tuple(first, second, expected));
    }
}

TEST(HardMeshes, ExplodeMeshBySelection) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        // The division rounds down: below 4 triangles none is selected.
        SelectFirst(mesh, mesh.GetTriangleCount() / 4);
        const auto [output, code] = ExplodeMeshBySelection::Compute({mesh});
        c.Succeeds(code == Success, {"empty"});
        c.ExpectSound(output.SelectedMesh);
        c.ExpectSound(output.UnselectedMesh);
        EXPECT_EQ(output.SelectedMesh.GetTriangleCount() + output.UnselectedMesh.GetTriangleCount(),
                  mesh.GetTriangleCount());
    });
}

}  // namespace
}  // namespace kyl::Algo::Segmentation
