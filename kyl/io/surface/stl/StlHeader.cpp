/*
 * Keeps one maker's text for the whole program and builds a header of exactly 80 bytes around it.
 */
#include "kyl/io/surface/stl/StlHeader_internal.h"

#include <algorithm>

#include "kyl/platform/System.h"

namespace kyl::IO {

std::string& StlMaker() {
    static std::string maker;
    return maker;
}

std::string MakeStlHeader(const std::string& maker) {
    constexpr std::size_t Size = 80;
    const auto [major, minor, patch] = General::Utilities::GetDllVersion();
    const std::string version =
        "88-" + std::to_string(major) + '.' + std::to_string(minor) + '.' + std::to_string(patch);
    std::string header = "Binary STL file written by KylGeometry ";  // readers take "solid" for a text file
    if (!maker.empty()) header += "(" + maker + ") ";
    // The version always fits: if it has 8 characters, the text before it is cut to 72.
    header.resize(std::min(header.size(), Size - version.size()));
    header += version;
    // Fills a shorter header with zero bytes.
    header.resize(Size);
    return header;
}

}  // namespace kyl::IO
