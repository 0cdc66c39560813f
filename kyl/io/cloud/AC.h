// The AC files of range scanners: a chain of subsets, each with a placement and either plain points, points in named
// scans, or a range image.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/Fwd.h"
#include "kyl/platform/File.h"
#include "kyl/platform/Result.h"

namespace kyl::IO::Cloud {

class AC {
public:
    struct LoadInput {
        const FilePath& filePath;
        Thermometer* thermometer = nullptr;
        std::uint32_t maxPointCount = 0;  // of each subset that is no range image, see GCloud::Reduce; 0: any number
        bool limitPointCount = false;     // whether the maximum counts
        bool splitSubsets = false;        // a cloud for each subset, instead of one for all
    };
    struct LoadOutput {
        // In their places. A subset with an orientation has a patch; scans, and runs of pixels in a row, are stripes.
        std::vector<PointCloud> clouds;
    };
    enum class ExitCodeLoad : std::uint32_t {
        Success = 0,
        ImpossibleToOpenFile = 1,
        Failure = 2,         // also when the user cancels
        NoDataPosition = 3,  // a header without FIRST_DATA_BYTE
        WrongFormat = 4,
        Damaged = 5,  // data are missing, a count or a position makes no sense, or the chain leads backwards
    };

    // Unlike other readers, it gives what it has read before NoDataPosition or Damaged. That may include the beginning
    // of the last subset, but never one whose list of points breaks off, nor a lone one without NUMBER_OF_POINTS.
    static Container::Result<LoadOutput, ExitCodeLoad> Load(const LoadInput& iParam);
};

}  // namespace kyl::IO::Cloud
