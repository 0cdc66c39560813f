// The part of an open file that lies in memory. A FileContainer moves it along the file; streams on the file take
// small reads and writes straight from it.
#pragma once

#include <cstddef>
#include <cstring>

namespace kyl::IO {

// One pair is empty while the other is in use: a file is either being read or being written.
struct FileWindow {
    std::byte* readNext = nullptr;
    std::byte* readEnd = nullptr;
    std::byte* writeNext = nullptr;
    std::byte* writeEnd = nullptr;

    // False, and nothing moves, unless all bytes lie in the window. (A size of 0 is left to the slow way: its
    // pointers may be null.)
    bool Take(void* data, std::size_t size) {
        if (size - 1 >= std::size_t(readEnd - readNext)) return false;
        std::memcpy(data, readNext, size);
        readNext += size;
        return true;
    }
    bool Put(const void* data, std::size_t size) {
        if (size - 1 >= std::size_t(writeEnd - writeNext)) return false;
        std::memcpy(writeNext, data, size);
        writeNext += size;
        return true;
    }
};

}  // namespace kyl::IO
