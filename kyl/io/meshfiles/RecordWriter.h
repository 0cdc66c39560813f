// Writes long rows of records, texts or bytes, which are made on all cores and reach the file in their order.
#pragma once

#include <algorithm>
#include <cstring>
#include <functional>
#include <string>

#include "kyl/platform/File.h"
#include "kyl/platform/Progress.h"

namespace kyl::IO {

class RecordWriter {
public:
    // Throws E_ImpossibleToOpenFile.
    RecordWriter(const FilePath& path, EFileOpenMode mode);

    void Write(const std::string& bytes) { m_File.Write(bytes.data(), 1, bytes.size()); }
    // append(i, bytes) adds record i to the bytes. The size, which need not be exact, is that of a record.
    template <class Append>
    void WriteRecords(std::size_t count, std::size_t size, const Append& append, General::ThermProgress* progress) {
        WriteChunks(
            count, size,
            [&](std::size_t first, std::size_t last, std::string& bytes) {
                for (std::size_t i = first; i < last; ++i) append(i, bytes);
            },
            progress);
    }
    int Finish();  // 0 when the file is in its place, else 1: then an older one is as it was

private:
    using AppendChunk = std::function<void(std::size_t first, std::size_t last, std::string& bytes)>;
    void WriteChunks(std::size_t count, std::size_t size, const AppendChunk& append, General::ThermProgress* progress);

    Replacement m_Replacement;
    FileContainer m_File;
};

template <class... Values>
void AppendBytes(std::string& bytes, const Values&... values) {  // as they lie in memory
    char together[(sizeof(Values) + ...)];
    char* next = together;
    ((std::memcpy(next, &values, sizeof values), next += sizeof values), ...);
    bytes.append(together, sizeof together);
}

}  // namespace kyl::IO
