/*
 * Checks the NPY format from outside, by comparing exact bytes and by loading arrays put together
 * by hand. A rotated cloud makes the round trip first, then come headers that differ in one
 * respect each, then saves that must fail without touching the older file. The helpers build the
 * preamble independently of the writer, so a mistake made alike in writing and reading would still
 * be noticed.
 */
#include "kyl/io/cloud/NPY.h"

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ScanningInfo.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/testing/CloudFiles.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/FullDisk.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/QuietLog.h"

namespace kyl::IO::Cloud {
namespace {

using namespace Testing;
using namespace Data::Cloud;
using Loaded = NPY::ExitCodeLoad;
using Saved = NPY::ExitCodeSave;
using Records = std::vector<NPY::PointRecord>;
using NpyFile = CloudFileTest;

// The length field gets its low byte from the dictionary and zeros for the rest, one for version 1
// and three for version 2. The dictionary must therefore stay below 256 characters.
std::string ArrayWith(const std::string& dictionary, std::size_t valueCount, char version = 1) {
    // Any number but 0 would do: it makes the flag of each loaded record true.
    const std::vector<float> values(valueCount, -0.5f);
    return std::string("\223NUMPY") + version + '\0' + char(dictionary.size()) +
           std::string(version == 1 ? 1 : 3, '\0') + dictionary +
           std::string(reinterpret_cast<const char*>(values.data()), 4 * valueCount);
}

std::string Dictionary(const std::string& shape, const std::string& type = "<f4", const std::string& order = "False") {
    return "{'descr': '" + type + "', 'fortran_order': " + order + ", 'shape': " + shape + ", }\n";
}

TEST_F(NpyFile, ReturnsWhatItWasGivenInWorldCoordinates) {
    PointCloud cloud;
    const GPointDouble scanner(1, 0, 9);
    cloud.NewPatch(0, nullptr, nullptr, nullptr);
    cloud.AddPoint({0, 2, 3});
    // Only the second patch has a scanner, so the first point has no scanning direction.
    cloud.NewPatch(1, &scanner, nullptr, nullptr);
    cloud.AddPoint({4, 0, 5});
    for (auto&& normal : CloudRange(cloud, Component::WriteExtraData<Data::ExtraData::CloudNormalExtraData>())) {
        normal.VectorSet({0.6, 0, 0.8});
    }
    // A quarter turn about z takes (x, y, z) to (-y, x, z), so (0, 2, 3) must be saved as (-2, 0,
    // 3). Normals and scanning directions have to turn as well.
    cloud.Transform(Matrix3x4(Matrix3x3(0, -1, 0, 1, 0, 0, 0, 0, 1)));
    const Records records = {{false, {1, 2, 3}}, {true, {-4, 0.5, 6}}};
    ASSERT_EQ(NPY::Save({cloud, m_Path, records}), Saved::Success);
    // The dictionary has 60 characters; nine blanks and the line feed make it 70, and with the 10
    // bytes before it the preamble is 80, a multiple of 16.
    const std::string header = "{'descr': '<f4', 'fortran_order': False, 'shape': (2, 13), }         \n";
    EXPECT_EQ(ReadText(m_Path).substr(0, 80), ArrayWith(header, 0));
    // Two rows of 13 floats with 4 bytes each are 104 bytes.
    EXPECT_EQ(ReadText(m_Path).size(), 80u + 104u);

    const auto [output, exitCode] = NPY::Load({m_Path});
    ExpectPoints(output.Cloud.Convert(), {{-2, 0, 3}, {0, 4, 5}});
    std::size_t i = 0;
    for (auto&& [info, normal] :
         CloudRange(output.Cloud, Component::CloudScanningInfo(), Component::EstimatedNormal())) {
        // From (4, 0, 5) to the scanner at (1, 0, 9) it is (-3, 0, 4), with length 5. That gives
        // (-0.6, 0, 0.8), and (0, -0.6, 0.8) after the turn.
        ExpectNear(info.GetScanningDirection(), i == 0 ? GVector3() : GVector3(0, -0.6, 0.8), 1e-6);
        // The tolerance is wider than for the direction because normals are stored in 32 bits.
        ExpectNear(normal.Value(false), {0, 0.6, 0.8}, 3e-4);
        EXPECT_EQ(output.Records.at(i).Flag, records[i].Flag);
        ExpectNear(output.Records[i].Vector, records[i].Vector);
        ++i;
    }
    ForEachDamage(m_Path, [](const std::string& path) {
        const auto [damaged, code] = NPY::Load({path});
        // Whatever was loaded from a damaged file must still be usable, so it is measured and
        // saved again.
        damaged.Cloud.ComputeMaxDimension();
        EXPECT_EQ(NPY::Save({damaged.Cloud, "/dev/null", damaged.Records}),
                  damaged.Records.empty() ? Saved::EmptyCloud : Saved::Success);
    });
}

TEST_F(NpyFile, TakesOnlyWholeRowsOf13Floats) {
    // Faults in the header or too few values throw while reading and give Failure; the shape is
    // judged after that. So (2, 13, 0), which reads well as an array without values, is a
    // WrongShape, as is (), which holds one value.
    const std::pair<std::string, Loaded> cases[] = {
        {ArrayWith(Dictionary("(2, 13)"), 26, 2), Loaded::Success},
        {ArrayWith("\t{'shape':(2L,13L,1,),'fortran_order':False , 'descr' : '<f4'}  \n", 27), Loaded::Success},
        {ArrayWith(Dictionary("(2, 12)"), 24), Loaded::WrongShape},
        {ArrayWith(Dictionary("(26,)"), 26), Loaded::WrongShape},
        {ArrayWith(Dictionary("()"), 1), Loaded::WrongShape},
        {ArrayWith(Dictionary("(2, 13, 0)"), 0), Loaded::WrongShape},
        {ArrayWith(Dictionary("(2, 13)"), 25), Loaded::Failure},
        {ArrayWith(Dictionary("(2, 13)"), 26, 3), Loaded::Failure},
        {ArrayWith(Dictionary("(2, 13)") + " ", 26), Loaded::Failure},
        {ArrayWith(Dictionary("(2, 13)", "<f8"), 52), Loaded::Failure},
        {ArrayWith(Dictionary("(2, 13)", ">f4"), 26), Loaded::Failure},
        {ArrayWith(Dictionary("(2, 13)", "<f4", "True"), 26), Loaded::Failure},
        {ArrayWith(Dictionary("(-2, 13)"), 26), Loaded::Failure},
        {ArrayWith(Dictionary("(330382100, 13)"), 26), Loaded::Failure},  // 4 values, counted in 32 bits
    };
    for (const auto& [bytes, expected] : cases) {
        const auto [output, exitCode] = NPY::Load({FileWith(bytes)});
        // Skips the 10 bytes before the dictionary in a version 1 file, to show readable text.
        EXPECT_EQ(exitCode, expected) << bytes.substr(10, 70);
        EXPECT_EQ(output.Cloud.GetPointCount(), expected == Loaded::Success ? 2u : 0u);
        for (const NPY::PointRecord& record : output.Records) EXPECT_TRUE(record.Flag);
    }
    EXPECT_EQ(NPY::Load({m_Missing}).ExitCode, Loaded::ImpossibleToOpenFile);
}

TEST_F(NpyFile, AFailedSaveLeavesTheOlderFile) {
    const QuietLog quiet;
    const PointCloud cloud = Clouds::InCube(9, 1.0);
    const Records enough(9), tooFew(8);
    FileWith("older");
    EXPECT_EQ(NPY::Save({PointCloud(), m_Path, enough}), Saved::EmptyCloud);
    EXPECT_EQ(NPY::Save({cloud, m_Path, tooFew}), Saved::Failure);
    EXPECT_EQ(NPY::Save({cloud, m_Missing, enough}), Saved::Failure);
    // The temporary before the comma lives until the end of the whole expression, so it is still
    // in force during the save.
    EXPECT_EQ((FullDisk(100), NPY::Save({cloud, m_Path, enough})), Saved::Failure);
    EXPECT_EQ(ReadText(m_Path), "older");
}

TEST_F(NpyFile, KeepsAllPointsOfHardInput) {
    for (const auto& [name, cloud] : HardInput::Clouds()) {
        // Save answers EmptyCloud for these and writes nothing.
        if (cloud.IsEmpty()) continue;
        const Records records(cloud.GetPointCount());
        ASSERT_EQ(NPY::Save({cloud, m_Path, records}), Saved::Success) << name;
        EXPECT_EQ(NPY::Load({m_Path}).Output.Cloud.GetPointCount(), cloud.GetPointCount()) << name;
    }
}

}  // namespace
}  // namespace kyl::IO::Cloud
