#include "kyl/data/SplitEData.h"

#include <algorithm>

namespace kyl::Data::SplitEData {

std::optional<std::vector<std::uint8_t>> ChooseParts(std::span<const std::uint32_t> colors,
                                                     std::span<const unsigned short> listed) {
    std::vector<std::uint8_t> chosen(colors.size());
    if (listed.empty()) {
        std::transform(colors.begin(), colors.end(), chosen.begin(), [](auto color) { return color != HiddenColor; });
    }
    for (const unsigned short part : listed) {
        if (part >= chosen.size()) return std::nullopt;
        chosen[part] = 1;
    }
    return chosen;
}

}  // namespace kyl::Data::SplitEData
