/*
 * Switches dumps on in a folder made for the test, dumps geometry through the overloads, and reads
 * the files back with the loaders of their formats. The names of the files carry a running number,
 * which shows the order of writing and whether a call wrote anything. Polylines are checked by
 * name and count, meshes by their triangles and features by their centre.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/foundation/Configuration.h"
#include "kyl/foundation/DebugToolsManager.h"
#include "kyl/foundation/Dump.h"
#include "kyl/io/feature/FSD.h"
#include "kyl/io/line/SetOfMLI.h"
#include "kyl/io/surface/MSD.h"
#include "kyl/platform/File.h"
#include "kyl/testing/DebugTools.h"
#include "kyl/testing/Shapes.h"

namespace kyl::DebugTool {
namespace {

// The files of polylines in a folder, in the order of writing: their names with the number of polylines.
std::vector<std::string> PolylineFiles(const std::string& folder) {
    std::vector<std::string> files;
    // The folder is searched in depth and in no particular order, hence the sorting below.
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
        if (entry.path().extension() != ".mli") continue;
        const auto [lines, code] = IO::Line::SetOfMLI::Load({IO::FilePath(entry.path())});
        EXPECT_EQ(code, IO::Line::SetOfMLI::ExitCodeLoad::Success);
        files.push_back(entry.path().stem().string() + " " + std::to_string(lines.size()));
    }
    // The names start with a number of four digits, so sorting them as text restores the order of
    // writing.
    std::sort(files.begin(), files.end());
    return files;
}

TEST(DumpGeometry, Polylines) {
    const Testing::DebugToolsOn tools;
    // Must come before the first dump, since an inactive dump writes nothing.
    DebugToolsManager::GetInstance().Config().Set(ConfigOptionsBase::Dump_Activate, true);
    const GPointDouble p(0, 0, 0), q(1, 0, 0);
    const GMultiLine lines[] = {{p, q}, {q, p}};
    Collection::TableSimpleOf<const GMultiLine> table;
    const Collection::Span<const GMultiLine> list(lines);

    Dump().Multiline("a", p, q);
    Dump().Multiline("b", lines[0]);
    Dump().ListOfMultilines("c", list);
    // Neither this empty list nor the empty table leaves a file, and the numbers go on from 0002
    // to 0003 without a gap.
    Dump().ListOfMultilines("nothing", list.first(0));
    Dump().ListOfMultilines("nothing", table);
    table.Add(&lines[1]);
    Dump().ListOfMultilines("d", table);
    // Handles are treated differently: an empty list of them gives a file with 0 polylines.
    Dump().ListOfMultilines("e", Collection::Span<const Multiline>());

    Data::Cloud::GCloud cloud(0, 0, 3);
    cloud.AddExtraData(General::GetFactoryTypeId<Data::ExtraData::CloudNormalExtraData>());
    // Each point needs a normal other than null, because null vectors give no segment. The three
    // points thus give the three polylines expected of "f__normals".
    for (auto&& normal : Data::Cloud::CloudRange(cloud, Data::Cloud::Component::WriteNormal)) normal = GVector3::ZDir;
    // Scan directions are asked for although the cloud was given none, which must still give a
    // file, with 0 polylines.
    DumpEmpty::_DumpCloudWithDirections(Dump(), "f", cloud, true, true);
    Dump().SurfacePoint("g", Data::Feature::FPlane(p, GVector3::ZDir));

    // The missing numbers belong to files of another kind: 0005 is the cloud of "f" and 0008 the
    // point of "g".
    EXPECT_EQ(PolylineFiles(tools.Folder().Path()),
              (std::vector<std::string>{"0000_a 1", "0001_b 1", "0002_c 2", "0003_d 1", "0004_e 0", "0006_f__normals 3",
                                        "0007_f__scandirs 0", "0009_g_normal 1"}));
}

TEST(DumpGeometry, Meshes) {
    const Testing::DebugToolsOn tools;
    DebugToolsManager::GetInstance().Config().Set(ConfigOptionsBase::Dump_Activate, true);
    const Data::Surface::GPolyhedron cube = Testing::Shapes::Cube();
    Dump().Mesh("cube", cube);
    // Stays 0 if no file is found, so a dump that wasn't written fails the test too.
    std::uint32_t triangleCount = 0;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(tools.Folder().Path()))
        if (entry.path().filename().string().ends_with("_cube.msd"))
            triangleCount = IO::Surface::MSD::Load({IO::FilePath(entry.path())}).Output.GetTriangleCount();
    // Six faces of two triangles each.
    EXPECT_EQ(triangleCount, 12u);
}

TEST(DumpGeometry, Features) {
    const Testing::DebugToolsOn tools;
    DebugToolsManager::GetInstance().Config().Set(ConfigOptionsBase::Dump_Activate, true);
    Dump().Feature("plane", Data::Feature::FPlane({1, 2, 3}, GVector3::ZDir));
    IO::Feature::FSD::Features features;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(tools.Folder().Path()))
        if (entry.path().filename().string().ends_with("_plane.fsd"))
            features = IO::Feature::FSD::Load({IO::FilePath(entry.path())}).Output;
    // Stops the test when the file is missing or empty, before the first feature is accessed.
    ASSERT_EQ(features.size(), 1u);
    EXPECT_EQ(features[0]->Center, GPointDouble(1, 2, 3));
}

}  // namespace
}  // namespace kyl::DebugTool
