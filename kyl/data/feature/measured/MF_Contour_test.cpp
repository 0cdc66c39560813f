/*
 * Checks which parts of a contour survive copying, conversion and storing, and that a measured
 * contour is copied whole. Fill gives a contour recognizable values in its frame, settings,
 * section, result and output points, and the tests then look for these or for the defaults. Whole
 * features are compared by their stored form.
 */
#include "kyl/data/feature/measured/MF_Contour.h"

#include <gtest/gtest.h>

#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/StoredComponents.h"

namespace kyl::Data::Feature {
namespace {

void Fill(FContour& contour) {
    contour.Center = {1, 2, 3};
    contour.SetNormalDir(GVector3::ZDir);
    contour.getContour().SmoothingDeviation = 0.02;
    contour.getContour().Sections[0].Section = {{0, 0, 0}, {1, 0, 0}};
    contour.getContour().Sections[0].Curvatures.New(0.5);
    contour.setGap_Or_Flushness_Or_Radius(0.75);
    // GAUGE_GAP_PT is set twice around another type: the later point must replace the earlier one,
    // and the type be listed once.
    contour.SetOutputData(QZMM::GAUGE_GAP_PT, {{7, 7, 7}, {}});
    contour.SetOutputData(QZMM::MASTER_GAP_PT, {});
    contour.SetOutputData(QZMM::GAUGE_GAP_PT, {{8, 8, 8}, {}});
}

TEST(FContour, WhatOutlasts) {
    const struct {
        const char* Name;
        GComp* (*Make)(FContour&);
        // One flag for each group of values that may get lost: sections with their curvatures, the
        // smoothing setting, the single result, and the output points.
        bool HasSections, HasSettings, HasValue, HasOutput;
    } cases[] = {
        {"a copy", [](FContour& c) { return c.GetCopy(); }, false, false, true, false},
        {"made from a feature", [](FContour& c) -> GComp* { return new FContour(static_cast<const GFeature&>(c)); },
         true, true, false, false},
        {"stored", [](FContour& c) { return Testing::ReadBack(Testing::Stored(c)).Component.release(); }, true, true,
         true, true},
        {"made null",
         [](FContour& c) { return c.InitNull(), Testing::ReadBack(Testing::Stored(c)).Component.release(); }, false,
         true, false, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Name);
        FContour source;
        Fill(source);
        const std::unique_ptr<FContour> made(dynamic_cast<FContour*>(c.Make(source)));
        const FContour::Contour& contour = made->getContour();
        // The frame has no flag, since it must survive in every case, even when the contour was
        // made null.
        EXPECT_EQ(made->Center, source.Center);
        EXPECT_EQ(contour.Sections[0].Section.GetPointCount(), c.HasSections ? 2u : 0u);
        EXPECT_EQ(contour.Sections[0].Curvatures.size(), c.HasSections ? 1u : 0u);
        // 0.02 comes from Fill; 0.007 is what a contour holds that didn't receive the setting.
        EXPECT_EQ(contour.SmoothingDeviation, c.HasSettings ? 0.02 : 0.007);
        EXPECT_EQ(made->getGap_Or_Flushness_Or_Radius(), c.HasValue ? 0.75 : 0.0);
        std::vector<QZMM::ContourOutputTypeId> types;
        made->GetListOfOutputDataType(types);
        // MASTER_GAP_PT comes first, although GAUGE_GAP_PT was set before it.
        EXPECT_EQ(types, c.HasOutput ? std::vector({QZMM::MASTER_GAP_PT, QZMM::GAUGE_GAP_PT}) : decltype(types)());
    }
}

TEST(FContour, OnlyItsFrameHasAPlace) {
    FContour contour;
    Fill(contour);
    EXPECT_TRUE(contour *= Math::Algebra::Matrix3x4({}, GVector3(1, 0, 0)));
    EXPECT_EQ(contour.GetOutputData(QZMM::GAUGE_GAP_PT)->Point, GPointDouble(8, 8, 8));
    EXPECT_EQ(contour.GetOutputData(QZMM::MASTER_REP_PT1), nullptr);
    GPointDouble projection;
    // The centre has moved from (1, 2, 3) to (2, 2, 3). From there to (5, 6, 100) it is 3 in x and
    // 4 in y, hence 5; the 97 along the normal don't count.
    EXPECT_DOUBLE_EQ(contour.PointDistance({5, 6, 100}, true, &projection, nullptr), 5.0);
    EXPECT_EQ(projection, GPointDouble(2, 2, 3));
}

TEST(MF_Contour, CopiesAreWhole) {
    MF_Contour feature;
    feature.SetNominal(FContour());
    // The cast and the dereference need the element that SetNominal has just made.
    Fill(static_cast<FContour&>(*feature.NominalFeature));
    feature.SetInputData(QZMM::ACTUAL_MASTER_PT, {{1, 2, 3}, {}, {}});
    EXPECT_EQ(feature.UpdateNominalFeature(), 1);

    MF_Contour copy(feature);
    // This covers what is written to a file, master points included. A member that WriteFields
    // leaves out would go unnoticed here.
    EXPECT_EQ(Testing::Stored(copy), Testing::Stored(feature));
    copy.Reset(true);
    EXPECT_EQ(copy.GetInputData(QZMM::ACTUAL_MASTER_PT)->Point, GPointDouble(1, 2, 3));
    EXPECT_EQ(copy.GetInputData(QZMM::NOMINAL_MASTER_PT), nullptr);
}

}  // namespace
}  // namespace kyl::Data::Feature
