// The values that extra data carry, each kind under the label that names it in files.
#pragma once

#include <algorithm>
#include <cstddef>
#include <string>

namespace kyl::Data::ExtraData {

// A text as a template argument.
template <std::size_t N>
struct Label {
    consteval Label(const char (&text)[N]) { std::copy_n(text, N, Text); }
    char Text[N];
};

template <class V, Label Name>
struct ExtraDataValue {
    V Content{};

    static const std::string& GetStaticType() {
        static const std::string name = Name.Text;
        return name;
    }
};

}  // namespace kyl::Data::ExtraData
