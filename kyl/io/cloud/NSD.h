// The native file of a point cloud.
#pragma once

#include <cstdint>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/Fwd.h"
#include "kyl/platform/File.h"
#include "kyl/platform/Result.h"

namespace kyl::IO::Cloud {

class NSD {
public:
    struct LoadInput {
        const IO::FilePath& FilePath;
        General::Thermometer* ProgressBar = nullptr;
    };
    enum class ExitCodeLoad : std::uint32_t { Success = 0, ImpossibleToOpenFile = 1, Failure = 2 };

    static Container::Result<Data::Cloud::PointCloud, ExitCodeLoad> Load(const LoadInput& iParam);

    struct SaveInput {
        const Data::Cloud::PointCloud& Cloud;
        const IO::FilePath& FilePath;
        General::Thermometer* ProgressBar = nullptr;
    };
    enum class ExitCodeSave : std::uint32_t { Success = 0, ImpossibleToOpenFile = 2, Failure = 3 };

    static ExitCodeSave Save(const SaveInput& iParam);  // a failure leaves an older file as it was
};

// Counts what the clouds in a native file of a group hold; other files leave the counts alone. 0, or 1 when the file
// can't be read to its end. The first argument is not used.
short CloudDataFromGGroupFileTest(bool, const wchar_t* fileName, unsigned& cloudCount, std::uint64_t& pointCount,
                                  unsigned& extraDataCount);

}  // namespace kyl::IO::Cloud
