#include "kyl/data/extradata/TriangleUVCoords.h"

#include <gtest/gtest.h>

#include "kyl/data/extradata/ExtraDataRegistry.h"
#include "kyl/testing/MemoryStream.h"

namespace kyl::Data::ExtraData {
namespace {

TEST(TriangleUVCoords, AreStoredAsSixFloats) {
    Testing::MemoryStream stream;
    TriangleUVCoords coords;
    EXPECT_EQ(coords.GetCoords(2), (Math::Algebra::Point2D{0, 0}));
    coords.SetCoords(1, {0.1, 0.2});
    coords.SetCoords(2, {1, -1});
    const auto policy = Details::GetMeshExtraDataPolicy(coords.GetPID());
    ASSERT_TRUE(policy && policy->IsSerializable());
    EXPECT_EQ(policy->BinaryWrite(coords, stream), ISerializeBase::ExitCodeWrite::Success);
    const float stored[6] = {0, 0, 0.1f, 0.2f, 1, -1};
    EXPECT_EQ(stream.Bytes, std::string(reinterpret_cast<const char*>(stored), sizeof stored));

    stream.Position = 0;
    TriangleUVCoords again;
    EXPECT_EQ(policy->BinaryRead(again, stream), ISerializeBase::ExitCodeRead::Success);
    EXPECT_EQ(again.GetCoords(1).x, double(0.1f));
    EXPECT_EQ(again.GetCoords(2).y, -1.0);
    EXPECT_EQ(policy->BinaryRead(again, stream), ISerializeBase::ExitCodeRead::PrematureEOF);
}

}  // namespace
}  // namespace kyl::Data::ExtraData
