// The native file of a list of features. Neither operation throws.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "kyl/data/feature/GFeature.h"
#include "kyl/Fwd.h"
#include "kyl/platform/File.h"
#include "kyl/platform/Result.h"
#include "kyl/platform/Span.h"

namespace kyl::IO::Feature {

class FSD {
public:
    using Features = std::vector<std::unique_ptr<Data::Feature::GFeature>>;

    struct LoadInput {
        const IO::FilePath& FilePath;
        General::Thermometer* ProgressBar = nullptr;  // may be null
    };
    enum class ExitCodeLoad : std::uint32_t { Success = 0, ImpossibleToOpenFile = 1, UnknownFeature = 2, Failure = 3 };

    struct SaveInput {
        Collection::Span<const Data::Feature::GFeature* const> Features;  // null ones are left out
        const IO::FilePath& FilePath;
    };
    enum class ExitCodeSave : std::uint32_t { Success = 0, Ended = 1, ImpossibleToOpenFile = 2, Failure = 3 };

    static Container::Result<Features, ExitCodeLoad> Load(const LoadInput& iParam);  // all features, or none
    static ExitCodeSave Save(const SaveInput& iParam);  // a failure leaves an older file as it was
};

}  // namespace kyl::IO::Feature
