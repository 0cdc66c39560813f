/*
 * Saves difficult clouds, meshes and lines, loads them again and compares the results. The helpers
 * OnHardClouds, OnHardMeshes and OnHardLines call each test body with an object and its HardCase,
 * which tells where a different result is expected. Within a body one path serves for all formats,
 * so each save has to come right before its own load. The native formats are held to stricter
 * comparisons than the exchange formats, which may round or split what they store.
 */
#include <gtest/gtest.h>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/io/cloud/NSD.h"
#include "kyl/io/line/SetOfMLI.h"
#include "kyl/io/surface/import/MeshLineParser.h"
#include "kyl/io/surface/MSD.h"
#include "kyl/io/surface/stl/STL.h"
#include "kyl/platform/File.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::IO {
namespace {

using namespace Testing;

// Compares by index, so the order has to survive as well. The tolerance grows with the height: at
// z = 1,000,000 it is doubled. A tolerance of 0 asks for equal coordinates. A failed ASSERT leaves
// only this function, and the caller goes on.
void ExpectSamePoints(const GCloud& loaded, const GCloud& saved, double tolerance) {
    const auto a = FinitePointsOf(loaded), b = FinitePointsOf(saved);
    ASSERT_EQ(a.size(), b.size());
    for (std::size_t i = 0; i < a.size(); ++i)
        ASSERT_LE((a[i] - b[i]).Length(), tolerance * (1.0 + 1e-6 * std::abs(b[i].z))) << i;
}

TEST(HardClouds, ComeBackFromFiles) {
    OnHardClouds([](PointCloud& handle, const HardCase& c) {
        GCloud& cloud = handle.Convert();
        const TempFolder folder;
        const std::string path = folder / "cloud";
        ASSERT_EQ(std::as_const(cloud).SaveNSD(path, nullptr), 0);
        const auto [loaded, code] = Cloud::NSD::Load({path});
        c.Succeeds(code == Cloud::NSD::ExitCodeLoad::Success);
        ExpectSamePoints(loaded.Convert(), cloud, 0.0);

        ASSERT_EQ(cloud.SavePts(path, 0, nullptr), c.Is({"not finite"}) ? int(GCloud::SaveResult::PointsLeftOut) : 0);
        Collection::TableSimpleOf<GCloud>* table = nullptr;
        if (c.Succeeds(GCloud::LoadCloudPts(path, 0, table, nullptr, 0) == 0)) {
            if (!table->empty()) ExpectSamePoints(*(*table)[0], cloud, 1e-6 + 1e-6 * c.size);
            table->DeleteAllAndClear();
        }
        // The table belongs to this test: its clouds are deleted above, the table itself here.
        // After a failed load it may still be null, which delete accepts.
        delete table;

        cloud.SetScanningPosition(c.At(0, 0, 9));
        ASSERT_EQ(cloud.SavePtx(path, 0, nullptr), 0);
        Collection::TableSimpleDOf<GCloud> scans;
        c.Succeeds(GCloud::LoadCloudPtx(path, scans, nullptr, 0, 0) == 0);
        // Ten times the tolerance of PTS: for a size of 1000 about 0.01 instead of 0.001.
        if (!scans.empty()) ExpectSamePoints(*scans[0], cloud, 1e-5 + 1e-5 * c.size);
    });
}

TEST(HardMeshes, ComeBackFromFiles) {
    OnHardMeshes([](Mesh& handle, const HardCase& c) {
        GPolyhedron& mesh = handle.Convert();
        const TempFolder folder;
        const std::string path = folder / "mesh.obj";
        ASSERT_EQ(Surface::MSD::Save({handle, path}), Surface::MSD::ExitCodeSave::Success);
        const Mesh native = Surface::MSD::Load({path}).Output;
        c.ExpectSound(native);
        EXPECT_TRUE(native.Convert() == mesh);

        using enum MeshImport::MeshImportFormat;
        // The path ends in .obj for all of these, so the reader is told the format by number.
        const std::tuple<const char*, MeshImport::MeshImportFormat, std::function<int()>> formats[] = {
            {"STL", Stl, [&] { return mesh.SaveStl(path, nullptr); }},
            {"binary STL", Stl, [&] { return mesh.SaveStlBin(path, nullptr); }},
            {"PLY", Ply, [&] { return mesh.SaveAsciiPly(path, nullptr); }},
            {"binary PLY", Ply, [&] { return mesh.SaveBinaryPly(path, nullptr); }},
            {"MSH", Msh, [&] { return mesh.SaveMsh(path, 0, nullptr); }},
            {"OBJ", Obj, [&] { return mesh.SaveObj(path, nullptr, true, "part", nullptr, true); }},
        };
        for (const auto& [name, format, save] : formats) {
            SCOPED_TRACE(name);
            ASSERT_EQ(save(), 0);
            // Between 4,194,304 and 8,388,608 neighbouring floats are 0.5 apart, far more than the
            // area below allows for. Saving has been checked by then.
            if (c.Is({"map coordinates"}) && name == std::string("binary STL")) continue;  // it holds floats
            int leftOut = 0;
            const auto pieces = GPolyhedron::ReadExplodedPoly(path, "", leftOut, nullptr, unsigned(format), 0.0, true);
            // Also keeps a null result from the loop below.
            if (!c.Succeeds(pieces != nullptr, {"empty", "no area"})) continue;
            double area = 0.0;
            for (const GPolyhedron* const piece : *pieces) {
                c.ExpectSound(*piece);
                area += piece->GetSurface();
            }
            // The reader may return several pieces, so only their total area can be compared with
            // the one mesh.
            EXPECT_NEAR(area, mesh.GetSurface(), c.Is({"turned and doubled"}) ? 0.4 : 1e-4);
        }
    });
}

TEST(HardLines, ComeBackFromFiles) {
    OnHardLines([](Multiline& line, const HardCase& c) {
        const TempFolder folder;
        const FilePath path = folder / "lines";
        const std::vector<Multiline> lines{line};
        ASSERT_EQ(Line::SetOfMLI::Save({lines, path}), Line::SetOfMLI::ExitCodeSave::Success);
        const auto loaded = Line::SetOfMLI::Load({path}).Output;
        ASSERT_EQ(loaded.size(), 1u);
        EXPECT_EQ(loaded[0].IsClosed(), line.IsClosed() && !c.Is({"all equal"}));
        // Equal points come back as a single one, which can't be closed; the case with duplicates
        // keeps 25 points. Otherwise the count stays.
        EXPECT_EQ(loaded[0].GetPointCount(), c.Is({"all equal"})    ? 1
                                             : c.Is({"duplicates"}) ? 25
                                                                    : line.GetPointCount());
    });
}

}  // namespace
}  // namespace kyl::IO
