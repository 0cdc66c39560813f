// The native file of a point cloud.
#pragma once

#include <cstdint>

namespace kyl::Data::Cloud {
class PointCloud;
}
namespace kyl::General {
class Thermometer;
}
namespace kyl::IO {
class FilePath;
}

namespace kyl::IO::Cloud {

class NSD {
public:
    struct SaveInput {
        const Data::Cloud::PointCloud& Cloud;
        const IO::FilePath& FilePath;
        General::Thermometer* ProgressBar = nullptr;
    };
    enum class ExitCodeSave : std::uint32_t { Success = 0, ImpossibleToOpenFile = 2, Failure = 3 };

    static ExitCodeSave Save(const SaveInput& iParam);
};

}  // namespace kyl::IO::Cloud
