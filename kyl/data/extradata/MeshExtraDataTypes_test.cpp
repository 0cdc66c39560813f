#include "kyl/data/extradata/MeshExtraDataTypes.h"

#include <gtest/gtest.h>

#include "kyl/data/extradata/ExtraDataRegistry.h"
#include "kyl/data/extradata/TriangleLayeredIndices.h"
#include "kyl/testing/MemoryStream.h"

namespace kyl::Data::ExtraData {
namespace {

using Testing::MemoryStream;
using ExitCodeRead = ISerializeBase::ExitCodeRead;
using ExitCodeWrite = ISerializeBase::ExitCodeWrite;
using namespace std::string_literals;

TEST(MeshExtraDataTypes, StoreTheirFieldsWithoutPadding) {
    MeshHealingInfoExtraData healing;
    healing.MergedChunkId = 7;
    MemoryStream stream;
    EXPECT_EQ(healing.BinaryWrite(stream), ExitCodeWrite::Success);
    EXPECT_EQ(stream.Bytes, "\x01\xFF\xFF\xFF\xFF\x07\0\0\0\xFF\xFF\xFF\xFF"s);

    MeshHealingInfoExtraData again;
    again.PartId = 9;
    MemoryStream damaged("\0\x05\0\0\0\x06\0\0\0\x08\0"s);  // ends within the part
    EXPECT_EQ(again.BinaryRead(damaged), ExitCodeRead::PrematureEOF);
    EXPECT_EQ(again.IsManifold, 0);
    EXPECT_EQ(again.ChunkId, 5u);
    EXPECT_EQ(again.MergedChunkId, 6u);
    EXPECT_EQ(again.PartId, 9u);

    std::size_t room = 3;  // for the first field only
    const auto write = [](IO::ReadWrite& s, const void*, std::size_t size) {
        std::size_t& left = *static_cast<std::size_t*>(s.GetContext());
        size = std::min(size, left);
        left -= size;
        return size;
    };
    IO::ReadWrite full(&room, nullptr, write);
    EXPECT_EQ(healing.BinaryWrite(full), ExitCodeWrite::Failure);
}

TEST(MeshExtraDataTypes, ProbabilitiesComeBackAndDamageIsSeen) {
    MeshClassificationProbabilityExtraData source;
    source.Entries = {{3, 0.5f}, {7, 0.25f}};
    MemoryStream stream;
    EXPECT_EQ(source.BinaryWrite(stream), ExitCodeWrite::Success);
    EXPECT_EQ(stream.Bytes, "\x02\0\0\0\x03\0\0\0\x3F\x07\0\0\x80\x3E"s);

    const auto read = [&](const std::string& bytes, ExitCodeRead expected) {
        MeshClassificationProbabilityExtraData datum;
        datum.Entries.resize(5);
        MemoryStream from(bytes);
        EXPECT_EQ(datum.BinaryRead(from), expected);
        return datum.Entries;
    };
    const auto entries = read(stream.Bytes, ExitCodeRead::Success);
    ASSERT_EQ(entries.size(), 2u);
    EXPECT_EQ(entries[1].Class, 7);
    EXPECT_EQ(entries[1].Probability, 0.25f);
    EXPECT_TRUE(read("\0\0\0\0"s, ExitCodeRead::Success).empty());
    EXPECT_EQ(read(stream.Bytes.substr(0, 12), ExitCodeRead::PrematureEOF).size(), 1u);
    EXPECT_EQ(read("\xFF\xFF\xFF\xFF\x01\0\0\0\0"s, ExitCodeRead::PrematureEOF).size(), 1u);
}

TEST(MeshExtraDataTypes, LayersAreReadBehindThoseThatAreThere) {
    TriangleLayeredIndices source, target;
    source.Indices = {7, 9};
    target.Indices = {5};
    MemoryStream stream;
    EXPECT_EQ(source.BinaryWrite(stream), ExitCodeWrite::Success);
    EXPECT_EQ(stream.Bytes, "\x02\0\0\0\x07\0\0\0\x09\0\0\0"s);
    stream.Position = 0;
    EXPECT_EQ(target.BinaryRead(stream), ExitCodeRead::Success);
    EXPECT_EQ(target.Indices, (std::vector<std::uint32_t>{5, 7, 9}));

    MemoryStream damaged("\xFF\xFF\xFF\xFF\x01\0\0\0"s);
    EXPECT_EQ(source.BinaryRead(damaged), ExitCodeRead::PrematureEOF);
    EXPECT_EQ(source.Indices[2], 1u);
}

TEST(MeshExtraDataTypes, CopiesShareNothing) {
    MeshMorphoOpResultExtraData source;
    source.Labels = {1, 2};
    const auto policy = Details::GetMeshExtraDataPolicy(source.GetPID());
    const std::unique_ptr<MeshExtraDataBase> copy(policy->Copy(source));
    static_cast<MeshMorphoOpResultExtraData&>(*copy).Labels[0] = 5;
    EXPECT_EQ(source.Labels[0], 1u);
}

}  // namespace
}  // namespace kyl::Data::ExtraData
