// Writes long rows of records, texts or bytes, which are made on all cores and reach the file in their order.
#pragma once

#include <algorithm>
#include <cstring>
#include <functional>
#include <string>

#include "kyl/platform/File.h"
#include "kyl/platform/Progress.h"

namespace kyl::IO {

// append(first, end, bytes) makes the records from first up to, not including, end. The size, which need not be exact,
// is that of a record.
using AppendChunk = std::function<void(std::size_t first, std::size_t end, std::string& bytes)>;
void WriteChunks(FileContainer& file, std::size_t count, std::size_t size, const AppendChunk& append,
                 General::ThermProgress* progress);

class RecordWriter {
public:
    // Throws E_ImpossibleToOpenFile.
    RecordWriter(const FilePath& path, EFileOpenMode mode);

    void Write(const std::string& bytes) { m_File.Write(bytes.data(), 1, bytes.size()); }
    // append(i, bytes) adds record i to the bytes. The size, which need not be exact, is that of a record.
    template <class Append>
    void WriteRecords(std::size_t count, std::size_t size, const Append& append, General::ThermProgress* progress) {
        WriteChunks(
            m_File, count, size,
            [&](std::size_t first, std::size_t last, std::string& bytes) {
                for (std::size_t i = first; i < last; ++i) append(i, bytes);
            },
            progress);
    }
    // For records of just this size: fill(i, bytes) puts record i there.
    template <class Fill>
    void WriteFixedRecords(std::size_t count, std::size_t size, const Fill& fill, General::ThermProgress* progress) {
        const auto append = [&](std::size_t first, std::size_t last, std::string& bytes) {
            bytes.resize((last - first) * size);
            char* next = bytes.data();
            for (std::size_t i = first; i < last; ++i, next += size) fill(i, next);
        };
        WriteChunks(m_File, count, size, append, progress);
    }
    int Finish();  // 0 when the file is in its place, else 1: then an older one is as it was

private:
    Replacement m_Replacement;
    FileContainer m_File;
};

// As they lie in memory. Tells where they end.
template <class... Values>
char* PutBytes(char* bytes, const Values&... values) {
    ((std::memcpy(bytes, &values, sizeof values), bytes += sizeof values), ...);
    return bytes;
}

}  // namespace kyl::IO
