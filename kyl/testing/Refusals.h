// What a step of the automotive processing throws.
#pragma once

#include <string>

#include "kyl/data/feature/qzmm/E_QZMM_Exception.h"

namespace kyl::Testing {

// Such as "15 average point spacing too big"; empty when it throws nothing.
std::string RefusalOf(const auto& step) {
    try {
        step();
    } catch (const Data::Feature::QZMM::E_QZMM_Exception& exception) {
        return std::to_string(exception.GetExitCode()) + " " + exception.what();
    }
    return "";
}

}  // namespace kyl::Testing
