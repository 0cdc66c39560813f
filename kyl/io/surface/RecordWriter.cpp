/*
 * Writes records in batches of chunks, so that making and writing overlap. WriteChunks has two
 * rows of strings: threads fill one while a single task writes the other in order, and then the
 * rows change places. RecordWriter writes to the path its Replacement names, and only Finish puts
 * the result in its place.
 */
#include "kyl/io/surface/RecordWriter_internal.h"

#include <vector>

#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::IO {

RecordWriter::RecordWriter(const FilePath& path, EFileOpenMode mode)
    : m_Replacement(path), m_File(m_Replacement.Written(), mode) {
    if (!m_File.IsOpen()) throw Exception::EFileError::E_ImpossibleToOpenFile(path.ToUtf8());
}

void WriteChunks(FileContainer& file, std::size_t count, std::size_t size, const AppendChunk& append,
                 General::ThermProgress* progress) {
    // While one batch is written, the next one is made. The chunks stay in the processor's caches, and their memory
    // serves again.
    constexpr std::size_t ChunkBytes = 64 << 10, BatchChunks = 32;
    // With records of 28 bytes a chunk has 65536 / 28 = 2340 of them. Larger records than a chunk
    // go one by one. The size must not be 0.
    const std::size_t chunk = std::max<std::size_t>(1, ChunkBytes / size);
    std::vector<std::string> made(std::min(BatchChunks, (count + chunk - 1) / chunk)), ready(made.size());
    const auto write = [&] {
        for (std::string& bytes : ready) {
            file.Write(bytes.data(), 1, bytes.size());
            bytes.clear();
        }
    };
    for (std::size_t done = 0; done < count;) {
        const auto make = [&](std::size_t i) {
            // In the last batch, chunks past the end get an empty range.
            const std::size_t first = std::min(count, done + i * chunk);
            append(first, std::min(count, first + chunk), made[i]);
        };
        // Task 0 writes, and task i makes chunk i - 1. In the first round there is nothing to
        // write yet.
        Multithread::TBBHelper::ParallelForEach(Multithread::Indices<std::size_t>(0, made.size() + 1, 1),
                                                [&](std::size_t i) { i == 0 ? write() : make(i - 1); });
        made.swap(ready);
        const std::size_t next = std::min(count, done + made.size() * chunk);
        if (progress) progress->Progress(double(next - done), ProgressMode::Increment);
        done = next;
    }
    // The last batch made is still waiting in ready.
    write();
}

int RecordWriter::Finish() { return m_File.Close() && m_Replacement.Finish() ? 0 : 1; }

}  // namespace kyl::IO
