/*
 * Runs the spike pass and its relaxing step on small height-field sheets and checks the resulting
 * surface. In each test a Scope gives the vertices the records that the calls read, so it is made
 * after the sheet is complete and ends before the sheet does.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "kyl/algo/deformation/reduction/GPCritere_internal.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

using namespace Testing;
using Type = GPCritere::SpikeType;

TEST(SpikePass, FlatTypesAndThePlaneThresholdChooseTheirVertices) {
    const struct {
        GPCritere::SpikeOptions options;
        bool keepsPeak, thinsPlain;
    } cases[] = {{{.Type = Type::None}, true, false},
                 {{.Type = Type::Flat}, true, true},
                 {{.Propagation = 1000, .Type = Type::All}, false, true},
                 {{.PlaneThreshold = 0.7}, false, false},
                 {{.PlaneThreshold = -0.01}, true, true}};
    for (const auto& [options, keepsPeak, thinsPlain] : cases) {
        GPolyhedron sheet = Shapes::Sheet(12, 12, [](double x, double y) { return x == 6.0 && y == 6.0 ? 1.0 : 0.0; });
        {
            const GPCritere::Scope records(sheet, -1.0);
            // The lone peak stands 1 from the plane of its neighbours, so a limit of 0.7 takes it
            // and leaves the plain; more than 10 removals mean the plain was thinned.
            EXPECT_EQ(GPCritere::RemoveSpikes(sheet, options, nullptr).Removed > 10, thinsPlain);
        }
        EXPECT_EQ(sheet.GetVertexNear(0.1, {6, 6, 1}) != nullptr, keepsPeak);
        // Border vertices are fixed, so the 4 sides keep their 12 edges each.
        EXPECT_EQ(CountFreeEdges(sheet), 48u);
        ExpectSound(sheet);
    }
}

TEST(SpikePass, FlipsKeepTheRecordsAndTheOctreeInStep) {
    GPolyhedron sheet = Shapes::Sheet(12, 12, [](double x, double y) { return std::sin(7.0 * x * y); });
    sheet.OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);
    const auto before = CornersOf(sheet);
    {
        const GPCritere::Scope records(sheet, -1.0);
        // Flips aren't counted, but with Flip set the second pass runs even if the counts stand
        // still.
        GPCritere::RemoveSpikes(sheet, {.Passes = 2, .Flip = true}, nullptr);
        for (const MeshVertex* const v : sheet.Vertices) {
            std::vector<Triangle*> fan{v->TriUsing};
            std::vector<MeshVertex*> ring;
            v->TriUsing->TriangleAroundVertex(v, fan);
            v->TriUsing->VerticesAroundVertex(v, ring);
            // Order is ignored, since a flip erases entries and appends others at the end.
            ASSERT_TRUE(std::ranges::is_permutation(GPCritere::RecordOf(*v)->Fan, fan));
            ASSERT_TRUE(std::ranges::is_permutation(GPCritere::RecordOf(*v)->Neighbours, ring));
        }
    }
    // Without a single flip, the checks above would prove nothing.
    EXPECT_FALSE(CornersOf(sheet) == before);
    ExpectSound(sheet);
}

TEST(SpikePass, RelaxingEndsAtTheMaximumDisplacement) {
    GPolyhedron sheet = Shapes::Sheet(2, 2, [](double x, double y) { return x == 1.0 && y == 1.0 ? 5.0 : 0.0; });
    MeshVertex& peak = *sheet.GetVertexNear(0.1, {1, 1, 5});
    // Starts Displacement at 1, as RelaxPoint refuses 0.
    const GPCritere::Scope records(sheet, 1.0);
    EXPECT_TRUE(GPCritere::RelaxPoint(peak, 2.0, 0.0, nullptr));
    EXPECT_FALSE(GPCritere::RelaxPoint(peak, 2.0, 0.0, nullptr));
    // The plane is 5 away, but Displacement is clamped from 1 to 0 or 2, depending on the normal's
    // direction: either way the peak sinks by 1, and a second call is refused.
    EXPECT_NEAR(peak.Position.z, 4.0, 1e-12);
}

}  // namespace
}  // namespace kyl::Data::Surface
