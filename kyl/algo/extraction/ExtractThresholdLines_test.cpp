/*
 * Vertices get their values from a formula of their position, often x itself, so the place of each
 * line is known beforehand. Valued writes the values in either encoding, and the tests check where
 * the traced lines lie, how long they are and where they break.
 */
#include "kyl/algo/extraction/ExtractThresholdLines.h"

#include <gtest/gtest.h>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Testing;
using ExitCode = ExtractThresholdLines::ExitCode;

template <class ValueAt>
Mesh Valued(Mesh mesh, float min, float max, bool isCompressed, const ValueAt& valueAt) {
    // Type and range come before the values, and compressed values are encoded with this same
    // range; with another they would be read back as different numbers.
    mesh.Convert().SetType(isCompressed ? GPolyhedron::CompressedValue : GPolyhedron::FloatValue);
    mesh.Convert().SetGradientRange(min, max);
    for (MeshVertex* v : mesh.Convert().Vertices) {
        if (isCompressed)
            v->Colour.SetCompressedValue(float(valueAt(v->Position)), min, max);
        else
            v->Colour.SetValueFloat(float(valueAt(v->Position)));
    }
    return mesh;
}

// A vertex has its x as value, so each line runs straight across the sheet, 3 long. Without a
// threshold the ranges 0 to 10 and 2 to 10 give 5 and 4; 10.000005 snaps to the rim at 10.
TEST(ExtractThresholdLines, FollowsTheThresholdAsItIsRounded) {
    const struct {
        float min;
        bool isCompressed;
        std::optional<double> threshold;
        double x, tolerance;
    } cases[] = {{0, false, 3.3, 3.3, 1e-6},
                 {0, false, {}, 5, 0},
                 {2, false, {}, 4, 0},
                 {0, false, 10.000005, 10, 0},
                 {2, true, 6.3, 6.3, 0.07}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        const Mesh mesh = Valued(Shapes::Sheet(10, 3), c.min, 10, c.isCompressed, [](auto& p) { return p.x; });
        const auto [output, code] = ExtractThresholdLines::Compute({mesh, c.threshold, true});
        ASSERT_EQ(output.Multilines.size(), 1u);
        EXPECT_NEAR(output.Multilines[0].GetLength(), 3.0, 1e-5);
        for (const GPointDouble& p : output.Multilines[0]) EXPECT_NEAR(p.x, c.x, c.tolerance);
        // At 4, 5 and 10 the line runs through vertices, but these belong to it and are not lone.
        EXPECT_TRUE(output.ThresholdVertices.empty());
    }
}

// A hundredth of a millimetre is little on a part, but not among its deviations.
TEST(ExtractThresholdLines, IsAsExactWhereDeviationsAreInMetres) {
    // Values grow by 1e-5 per unit of x, so an error of 1e-5 in the value would move the line by a
    // whole unit.
    const Mesh mesh = Valued(Shapes::Sheet(10, 3), 0, 1e-4f, false, [](auto& p) { return 1e-5 * p.x; });
    const auto [output, code] = ExtractThresholdLines::Compute({mesh, 3.3e-5});
    ASSERT_EQ(output.Multilines.size(), 1u);
    for (const GPointDouble& p : output.Multilines[0]) EXPECT_NEAR(p.x, 3.3, 1e-5);
}

TEST(ExtractThresholdLines, TellsLoneVerticesAndStopsAtMissingValues) {
    // The vertex at (6, 2) has only higher neighbours, so it touches the threshold alone. The one
    // at (2, 3) has no value and breaks the line from y = 2 to 4, which leaves two pieces of
    // length 2.
    const Mesh mesh = Valued(Shapes::Sheet(8, 6), 0, 8, false, [](const GPointDouble& p) {
        return p == GPointDouble(6, 2, 0)   ? 2.0
               : p == GPointDouble(2, 3, 0) ? Data::Primitive::ColorValue::NoValue
                                            : p.x;
    });
    const auto [output, code] = ExtractThresholdLines::Compute({mesh, 2.0, true});
    EXPECT_EQ(output.ThresholdVertices, (std::vector<GPointDouble>{{6, 2, 0}}));
    ASSERT_EQ(output.Multilines.size(), 2u);
    for (const Multiline& line : output.Multilines) EXPECT_NEAR(line.GetLength(), 2.0, 1e-9);

    // 9 is beyond the highest value, 8: nothing is found, but that is no failure.
    const auto beyond = ExtractThresholdLines::Compute({mesh, 9.0});
    EXPECT_EQ(beyond.ExitCode, ExitCode::Success);
    EXPECT_TRUE(beyond.Output.Multilines.empty());

    const HandledExceptions handled;
    StoppingGauge gauge;
    EXPECT_EQ(ExtractThresholdLines::Compute({mesh, 2.0, false, &gauge}).ExitCode, ExitCode::UnexpectedError);
}

TEST(ExtractThresholdLines, HardInput) {
    for (auto& [name, shape] : HardInput::Meshes()) {
        SCOPED_TRACE(name);
        // The wave stays within the given range of -1 to 1. Only at map coordinates is a line
        // demanded; elsewhere the code is enough.
        const auto wave = [](const GPointDouble& p) { return std::sin(3 * p.x + 2 * p.y + p.z); };
        const auto [output, code] = ExtractThresholdLines::Compute({Valued(shape, -1, 1, false, wave), 0.1, true});
        EXPECT_EQ(code, name == "empty" ? ExitCode::EmptyMesh : ExitCode::Success);
        if (name == "map coordinates") {
            EXPECT_FALSE(output.Multilines.empty());
        }
    }
}

}  // namespace
}  // namespace kyl::Algo::Extraction
