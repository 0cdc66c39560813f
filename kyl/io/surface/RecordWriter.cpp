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
    // The chunks of a batch stay in the processor's caches, and their memory serves again for the next batch.
    constexpr std::size_t ChunkBytes = 64 << 10, BatchChunks = 32;
    const std::size_t chunk = std::max<std::size_t>(1, ChunkBytes / size);
    std::vector<std::string> batch(std::min(BatchChunks, (count + chunk - 1) / chunk));
    for (std::size_t done = 0; done < count;) {
        const auto make = [&](std::size_t i) {
            const std::size_t first = std::min(count, done + i * chunk);
            batch[i].clear();
            append(first, std::min(count, first + chunk), batch[i]);
        };
        Multithread::TBBHelper::ParallelForEach(Multithread::Indices<std::size_t>(0, batch.size(), 1), make);
        for (const std::string& bytes : batch) file.Write(bytes.data(), 1, bytes.size());
        const std::size_t next = std::min(count, done + batch.size() * chunk);
        if (progress) progress->Progress(double(next - done), ProgressMode::Increment);
        done = next;
    }
}

int RecordWriter::Finish() { return m_File.Close() && m_Replacement.Finish() ? 0 : 1; }

}  // namespace kyl::IO
