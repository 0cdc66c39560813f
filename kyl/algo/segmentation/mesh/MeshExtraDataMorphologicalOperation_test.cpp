/*
 * Puts one triangle of class 2 among triangles of class 1, applies an operation and counts the
 * labels in the result lists. The speck is a spot to remove and also a hole in class 1, so one
 * mesh shows both effects. AddSpeck must give the classes before Apply, and CountOnesAndTwos needs
 * the lists that a successful call has made.
 */
#include "kyl/algo/segmentation/mesh/MeshExtraDataMorphologicalOperation.h"

#include <gtest/gtest.h>

#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Segmentation {
namespace {

using namespace Testing;
using Morphology = MeshExtraDataMorphologicalOperation;
using Operation = Morphology::Operation;
using ExitCode = Morphology::ExitCode;
using Class = Data::ExtraData::MeshClassificationExtraData;
using Lists = Data::ExtraData::MeshMorphoOpResultExtraData;

int ClassType() { return General::GetFactoryTypeId<Class>(); }
unsigned ClassOf(const Data::ExtraData::MeshExtraDataBase& datum) { return static_cast<const Class&>(datum).Content; }

// All triangles are of class 1, but for one of class 2.
void AddSpeck(Mesh& mesh, unsigned speck) {
    mesh.AddTriangleExtraData(ClassType(), nullptr);
    for (Triangle* const t : mesh.GetTriangles())
        static_cast<Class*>(t->ExtraData.GetExtraData(ClassType()))->Content = t->TableIndex == speck ? 2 : 1;
}

Mesh SheetWithSpeck() {
    Mesh mesh(Shapes::Sheet(9, 9));
    AddSpeck(mesh, 80);  // in the middle cell
    return mesh;
}

// ClassOf casts without a check, so another type may be given only where the call is refused
// before it reads a label.
ExitCode Apply(Mesh& mesh, Operation operation, std::uint32_t rings, int type = ClassType()) {
    Morphology::InOut inOut{mesh};
    return Morphology::Compute({type, ClassOf, rings, operation}, inOut);
}

std::pair<int, int> CountOnesAndTwos(const Mesh& mesh) {
    std::pair<int, int> counts;
    for (const Triangle* const t : mesh.GetTriangles()) {
        const auto* const lists = t->ExtraData.GetExtraData(General::GetFactoryTypeId<Lists>());
        // A triangle that holds both labels counts in both, so the sum may exceed the number of
        // triangles.
        for (const unsigned label : static_cast<const Lists*>(lists)->Labels)
            ++(label == 1 ? counts.first : counts.second);
    }
    return counts;
}

TEST(MeshExtraDataMorphologicalOperation, ASpeckIsAlsoAGapInItsSurroundings) {
    // Of the 162 triangles, 4 lie within one ring of the speck, itself included, and 10 within
    // two. Erosion by one ring thus leaves 162 - 4 = 158 ones. Opening then gives the three
    // neighbours their label back, but not the speck, as all triangles next to it are empty: 161.
    const struct {
        Operation operation;
        std::uint32_t rings;
        std::pair<int, int> counts;
    } cases[] = {
        {Operation::Erosion, 0, {161, 1}},        {Operation::Dilatation, 0, {161, 1}},
        {Operation::Erosion, 1, {158, 0}},        {Operation::Dilatation, 1, {162, 4}},
        {Operation::Erosion, 2, {152, 0}},        {Operation::Dilatation, 2, {162, 10}},
        {Operation::Opening, 1, {161, 0}},        {Operation::Closing, 1, {162, 1}},
        {Operation::Dilatation, ~0u, {162, 162}},
    };
    for (const auto& [operation, rings, counts] : cases) {
        Mesh mesh = SheetWithSpeck();
        ASSERT_EQ(Apply(mesh, operation, rings), ExitCode::Success);
        EXPECT_EQ(CountOnesAndTwos(mesh), counts) << int(operation) << ' ' << rings;
    }
}

TEST(MeshExtraDataMorphologicalOperation, GoesOnFromEarlierCallsButNotFromRefusedOnes) {
    Mesh mesh = SheetWithSpeck();
    const int absent = General::GetFactoryTypeId<Lists>();
    EXPECT_EQ(Apply(mesh, Operation::Erosion, 1, -1), ExitCode::InvalidExtraDataID);
    EXPECT_EQ(Apply(mesh, Operation::Erosion, 1, absent), ExitCode::MissingExtraData);
    EXPECT_EQ(Apply(mesh, Operation(4), 1), ExitCode::UnknownOperation);
    Morphology::InOut inOut{mesh};
    EXPECT_EQ(Morphology::Compute({ClassType(), {}}, inOut), ExitCode::NoLabelFunction);

    // Two steps of one ring reach as far as two rings, so 10 twos. Starting from the classes again
    // would give 4.
    for (int i = 0; i < 2; ++i) ASSERT_EQ(Apply(mesh, Operation::Dilatation, 1), ExitCode::Success);
    EXPECT_EQ(CountOnesAndTwos(mesh), std::pair(162, 10));
}

TEST(HardMeshes, MeshExtraDataMorphologicalOperation) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        AddSpeck(mesh, 0);
        if (!c.Succeeds(Apply(mesh, Operation::Closing, 2) == ExitCode::Success, {"empty"})) return;
        const auto [ones, twos] = CountOnesAndTwos(mesh);  // closing takes nothing away
        // These are lower bounds: dilatation carries a label over the whole neighbourhood, so
        // erosion keeps it where it was, and may also leave it in gaps.
        EXPECT_GE(ones, int(mesh.GetTriangleCount()) - 1);
        EXPECT_GE(twos, 1);
    });
}

}  // namespace
}  // namespace kyl::Algo::Segmentation
