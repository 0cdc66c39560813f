// Keys of stored values: pairs of names, written as one text with an underscore between them.
#pragma once

#include <optional>
#include <string>
#include <utility>

namespace kyl::Data::ISerialize {

struct Helper {
    using Key = std::pair<std::string, std::string>;

    static std::string KeyAsString(const Key& key) { return key.first + "_" + key.second; }
    // Split at the first underscore; nothing when there is none, or a part would be empty.
    static std::optional<Key> StringAsKey(const std::string& text) {
        const std::size_t middle = text.find('_');
        if (middle == std::string::npos || middle == 0 || middle + 1 == text.size()) return std::nullopt;
        return Key(text.substr(0, middle), text.substr(middle + 1));
    }
};

}  // namespace kyl::Data::ISerialize
