/*
 * Checks that an object with a load step is built before an ordinary one that stands above it in
 * the source.
 */
#include "kyl/foundation/AtLoad_internal.h"

#include <gtest/gtest.h>

namespace kyl {
namespace {

int Count = 0;
struct Numbered {
    const int Number = ++Count;
};

const Numbered Ordinary;
KYL_AT_LOAD(StoredTypes) const Numbered Early;

TEST(AtLoad, StepsComeBeforeOtherStaticObjects) {
    EXPECT_EQ(Early.Number, 1);
    EXPECT_EQ(Ordinary.Number, 2);
}

}  // namespace
}  // namespace kyl
