// Tables of points and lines by their roles, as contours and extended surface points have them.
#pragma once

#include <map>
#include <vector>

namespace kyl::Data::Feature::Details {

template <class Key, class Value>
const Value* FindOrNull(const std::map<Key, Value>& table, Key key) {
    const auto entry = table.find(key);
    return entry == table.end() ? nullptr : &entry->second;
}

template <class Key, class Value>
void AppendKeys(const std::map<Key, Value>& table, std::vector<Key>& keys) {
    for (const auto& entry : table) keys.push_back(entry.first);
}

}  // namespace kyl::Data::Feature::Details
