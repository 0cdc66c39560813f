// A file cut at every byte, and with every byte changed: readers must survive them all.
//
//     ForEachDamage(folder / "mesh.stl", [](const std::string& path) { STL::Load({path}); });
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

#include "kyl/platform/File.h"

namespace kyl::Testing {

// The reader gets the damaged copies of a small file, which lie beside it.
template <class Reader>
void ForEachDamage(const std::string& path, const Reader& read) {
    std::vector<std::uint8_t> whole;
    General::Buffer::LoadFromFile(IO::FilePath(path), whole);
    const std::string damaged = path + ".damaged";
    const auto readFrom = [&](const std::vector<std::uint8_t>& bytes) {
        std::filesystem::remove(damaged);  // to replace a file, many systems wait for the disk
        General::Buffer::SaveToFile(bytes, IO::FilePath(damaged));
        read(damaged);
    };
    for (std::size_t i = 0; i < whole.size(); ++i) {
        readFrom({whole.begin(), whole.begin() + std::ptrdiff_t(i)});
        for (const int change : {0x01, 0x80, 0xFF}) {
            std::vector<std::uint8_t> changed = whole;
            changed[i] = std::uint8_t(changed[i] ^ change);
            readFrom(changed);
        }
    }
}

inline void WriteText(const std::string& path, const std::string& text) {
    General::Buffer::SaveToFile({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()}, IO::FilePath(path));
}
inline std::string ReadText(const std::string& path) {
    std::vector<std::uint8_t> bytes;
    General::Buffer::LoadFromFile(IO::FilePath(path), bytes);
    return {bytes.begin(), bytes.end()};
}

}  // namespace kyl::Testing
