/*
 * Reports points, vectors and quaternions that differ too much as non-fatal test failures that
 * name the caller's line. Points go through the vector version, which measures one distance, while
 * quaternions are compared component by component.
 */
#include "kyl/testing/Near.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "kyl/math/Quaternion.h"

namespace kyl::Testing {

void ExpectNear(const GPointDouble& actual, const GPointDouble& expected, double tolerance,
                std::source_location caller) {
    ExpectNear(GVector3(actual), GVector3(expected), tolerance, caller);
}

void ExpectNear(const GVector3& actual, const GVector3& expected, double tolerance, std::source_location caller) {
    const double distance = (actual - expected).Length();
    // A distance that is NaN fails this test too and so goes on to the report.
    if (distance <= tolerance) return;
    ADD_FAILURE_AT(caller.file_name(), int(caller.line()))
        << fmt::format("({}, {}, {}) lies {} from ({}, {}, {}), more than {}", actual.x, actual.y, actual.z, distance,
                       expected.x, expected.y, expected.z, tolerance);
}

// Signs count: q and -q differ here, though they stand for the same rotation.
void ExpectNear(const Math::Algebra::Quaternion& actual, const Math::Algebra::Quaternion& expected, double tolerance,
                std::source_location caller) {
    using Math::Algebra::QuatIndex;
    const testing::ScopedTrace trace(caller.file_name(), int(caller.line()), "quaternions");
    for (const QuatIndex i : {QuatIndex::X, QuatIndex::Y, QuatIndex::Z, QuatIndex::W})
        EXPECT_NEAR(actual[i], expected[i], tolerance) << "component " << int(i);
}

}  // namespace kyl::Testing
