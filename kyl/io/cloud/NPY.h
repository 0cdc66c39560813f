// A cloud as a NumPy array of single-precision numbers, with a row of 13 for each point:
//
//     x y z    scanning direction    normal    flag    vector
//
// Flag and vector are the caller's: a cloud doesn't hold them. Directions that aren't known are 0 0 0. Coordinates keep
// seven digits, so shift a cloud that lies far from the origin before saving it.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/Fwd.h"
#include "kyl/math/GVector3.h"
#include "kyl/platform/File.h"
#include "kyl/platform/Result.h"
#include "kyl/platform/Span.h"

namespace kyl::IO::Cloud {

class NPY {
public:
    struct PointRecord {
        bool Flag = false;  // in a file, any number but 0
        GVector3 Vector;
    };

    struct LoadInput {
        const IO::FilePath& FilePath;
    };
    struct LoadOutput {
        PointCloud Cloud;                  // with CloudScanDirExtraData and CloudNormalExtraData
        std::vector<PointRecord> Records;  // one for each point
    };
    enum class ExitCodeLoad : std::uint32_t {
        Success = 0,
        ImpossibleToOpenFile = 1,
        WrongShape = 2,  // no rows of 13
        Failure = 3,     // no array of little-endian floats, stored column after column, or cut short
    };

    static Container::Result<LoadOutput, ExitCodeLoad> Load(const LoadInput& iParam);

    struct SaveInput {
        const PointCloud& Cloud;
        const IO::FilePath& FilePath;
        Collection::Span<const PointRecord> Records;  // one for each point
    };
    enum class ExitCodeSave : std::uint32_t {
        Success = 0,
        EmptyCloud = 2,
        Failure = 3,  // also for too few records
    };

    static ExitCodeSave Save(const SaveInput& iParam);  // unless it succeeds, an older file stays as it was
};

}  // namespace kyl::IO::Cloud
