/*
 * Checks the cause that a FailureWatch names, first after failed loads by two readers, then for
 * exceptions thrown on the spot. The first test saves a cloud and a mesh, has a gauge stop both
 * loads, then cuts the files short and loads them again. Both rounds end in the same exit code, so
 * the difference must come from the watch.
 */
#include "kyl/platform/FailureCause.h"

#include <gtest/gtest.h>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/io/cloud/NSD.h"
#include "kyl/io/surface/MSD.h"
#include "kyl/testing/CapturedLog.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/DamagedFiles.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/TempFolder.h"

namespace kyl {
namespace {

using IO::Cloud::NSD;
using IO::Surface::MSD;

// A user who cancels mustn't read that the file is damaged.
TEST(FailureWatch, TellsStopsFromDamage) {
    const Testing::TempFolder folder;
    const std::string cloud = folder / "cloud.nsd", mesh = folder / "mesh.msd";
    ASSERT_EQ(NSD::Save({Testing::Clouds::InCube(100'000, 1.0), cloud}), NSD::ExitCodeSave::Success);
    ASSERT_EQ(MSD::Save({Mesh(Testing::Shapes::Sheet(100, 100)), mesh}), MSD::ExitCodeSave::Success);
    const auto load = [&](Thermometer* gauge) {
        const FailureWatch ofCloud;
        EXPECT_EQ(NSD::Load({cloud, gauge}).ExitCode, NSD::ExitCodeLoad::Failure);
        const FailureCause first = ofCloud.GetCause();
        // The cloud's failure was caught before this watch began, so it must not count here.
        const FailureWatch ofMesh;
        EXPECT_EQ(ofMesh.GetCause(), FailureCause::None);
        EXPECT_EQ(MSD::Load({mesh, gauge}).ExitCode, MSD::ExitCodeLoad::Failure);
        return std::pair(first, ofMesh.GetCause());
    };
    const Testing::CapturedLog log;
    Testing::StoppingGauge gauge;
    EXPECT_EQ(load(&gauge), std::pair(FailureCause::Stopped, FailureCause::Stopped));
    // Without its first letter the word is found with a capital or a small one.
    EXPECT_FALSE(log.Contains("yntax"));

    // Cut only now: in the round before, the files had to be whole, so that the stop alone could
    // end the loads.
    for (const std::string& path : {cloud, mesh}) Testing::WriteText(path, Testing::ReadText(path).substr(0, 5000));
    EXPECT_EQ(load(nullptr), std::pair(FailureCause::File, FailureCause::File));
}

TEST(FailureWatch, KnowsWhatComesOut) {
    const FailureWatch watch;
    const auto causeOf = [&](const auto& exception) {
        try {
            throw exception;
        } catch (...) {
            return watch.GetCause();
        }
    };
    EXPECT_EQ(causeOf(Exception::E_Escape()), FailureCause::Stopped);
    EXPECT_EQ(causeOf(std::bad_alloc()), FailureCause::NotEnoughMemory);
    EXPECT_EQ(causeOf(Exception::E_NotEnoughMemory()), FailureCause::NotEnoughMemory);
    EXPECT_EQ(causeOf(Exception::EFileError::E_ImpossibleToOpenFile("x")), FailureCause::File);
    EXPECT_EQ(causeOf(Exception::TopologyError()), FailureCause::Other);
    // The exceptions above were caught here and not by the library, so nothing of them is left
    // outside the catch block.
    EXPECT_EQ(watch.GetCause(), FailureCause::None);
}

}  // namespace
}  // namespace kyl
