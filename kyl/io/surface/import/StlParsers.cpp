// Triangles are handed out one at a time, or all at once. In the second case the file is cut between two facets, and
// all cores parse. Damaged facets are passed over or lose their area, and the rest of the file is still read.
#include <algorithm>
#include <cstddef>
#include <cstring>

#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/io/FilePieces_internal.h"
#include "kyl/io/surface/import/Parsers_internal.h"
#include "kyl/io/surface/import/TriangleSoup_internal.h"
#include "kyl/io/surface/stl/StlReader_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::IO::MeshImport {

using Multithread::TBBHelper::ParallelForEach;

namespace {

// Normals and all other lines are passed over. A vertex that is missing repeats the one before, so that the triangle
// has no area.
bool NextTriangle(TextLines& lines, GPointDouble (&corners)[3]) {
    while (lines.Next()) {
        General::TextScanner first(lines.Get());
        if (!IsVertexWord(first.TakeWord()) || !TakePoint(first, corners[0])) continue;
        for (int k = 1; k < 3; ++k) {
            corners[k] = corners[k - 1];
            if (!lines.NextFilled()) continue;
            General::TextScanner line(lines.Get());
            line.TakeWord();
            TakePoint(line, corners[k]);
        }
        return true;
    }
    return false;
}

// Between two facets. Wherever else a triangle may end in a damaged file, none reaches beyond the line "facet".
std::size_t AfterLastFacet(std::string_view text) {
    for (const std::string_view word : {"endfacet", "ENDFACET"}) {
        std::size_t end = text.rfind(word);
        for (int tries = 0; tries < 2 && end != text.npos && end != 0; ++tries, end = text.rfind(word, end - 1)) {
            const std::size_t next = text.find_first_of("\r\n", end);
            if (next != text.npos && IsWord(General::TextScanner(text.substr(next)).TakeWord(), "facet")) return next;
        }
    }
    return 0;
}

class AsciiStl : public MeshLineParser {
public:
    explicit AsciiStl(const FilePath& path)
        : m_Path(path), m_File(OpenToRead(path, EFileOpenMode::TextRead)), m_Lines(m_File) {
        Total = std::uint64_t(std::max<std::int64_t>(0, m_File.GetFileSize()));
        if (Total == 0) return;  // a pipe has no size
        // The last line tells whether it broke off within a facet. Some writers leave "endsolid" out.
        char end[1000];
        m_File.SetPosition(FileContainer::Origin::End, -std::int64_t(std::min<std::uint64_t>(Total, sizeof end)));
        const std::string_view text = General::TextScanner({end, m_File.Read(end, sizeof end, 1)}).TakeRest();
        const std::string_view line = General::TextScanner(text.substr(text.find_last_of("\r\n") + 1)).TakeRest(),
                               word = General::TextScanner(line).TakeWord();
        for (const std::string_view begin : {"facet", "outer", "vertex"})
            ErrorCount += !word.empty() && IsWord(word, begin.substr(0, word.size()));
        for (const std::string_view begin : {"endloop", "endface"})  // some write "end solid"
            ErrorCount += !line.empty() && IsWord(line, begin.substr(0, line.size()));
        m_File.SetPosition(FileContainer::Origin::Start, 0);
    }

    bool Next(MeshVertex (&corners)[3], ParsedTriangleInfo&) override {
        GPointDouble places[3];
        if (!NextTriangle(m_Lines, places)) return false;
        for (int k = 0; k < 3; ++k) corners[k].Position = places[k];
        Consumed = std::uint64_t(m_Lines.GetPosition());
        return true;
    }

    void TakeAll(TriangleSoup& soup, General::Thermometer* progress) override {
        General::ThermProgress steps(progress, double(Total));
        FilePieces file(m_Path);
        std::vector<std::vector<GPointDouble>> found(FilePieces::MostAtOnce);
        while (file.Next(AfterLastFacet)) {
            file.ForEach([&](std::size_t i, std::string_view text) {
                TextLines lines(text);
                found[i].clear();
                for (GPointDouble places[3]; NextTriangle(lines, places);)
                    found[i].insert(found[i].end(), places, places + 3);
            });
            std::vector<std::size_t> starts{soup.Points.size()};
            for (std::size_t i = 0; i < file.GetCount(); ++i) starts.push_back(starts.back() + found[i].size());
            if (starts.back() > soup.Points.capacity()) {  // as many as come if the rest is like this, and some more
                const double share = double(file.GetPosition()) / double(std::max<std::uint64_t>(Total, 1));
                soup.Points.reserve(std::size_t(1.1 * double(starts.back()) / std::clamp(share, 0.01, 1.0)));
            }
            soup.Points.resize(starts.back());
            ParallelForEach(Multithread::Indices<std::size_t>(0, file.GetCount(), 1), [&](std::size_t i) {
                std::ranges::copy(found[i], soup.Points.begin() + std::ptrdiff_t(starts[i]));
            });
            steps.Progress(double(file.GetPosition()), ProgressMode::Position);
        }
    }

private:
    FilePath m_Path;
    FileContainer m_File;
    TextLines m_Lines;
};

class BinaryStl : public MeshLineParser {
public:
    explicit BinaryStl(const FilePath& path)
        : m_Path(path), m_File(OpenToRead(path, EFileOpenMode::BinaryRead)), m_Reader(m_File) {
        Total = std::uint64_t(std::max<std::int64_t>(0, m_File.GetFileSize()));
        Consumed = BinaryStlReader::HeaderSize;
        m_Count = m_Reader.GetCount();
        ExpectedTriangles = std::min<std::uint64_t>(m_Count, Total / BinaryStlReader::RecordSize);
        const std::uint64_t size = BinaryStlReader::HeaderSize + std::uint64_t(m_Count) * BinaryStlReader::RecordSize;
        if (Total == 0 || m_Count == 0 || size <= Total) return;  // a pipe has no size
        if (!m_Reader.HasTextForCount()) throw Exception::EFileError::E_PrematureEOF(path.ToUtf8());
        m_Count = 0;  // any text, and no STL file
    }

    bool Next(MeshVertex (&corners)[3], ParsedTriangleInfo&) override {
        if (m_Delivered == m_Count) return false;
        if (m_Next == m_BlockSize) {
            m_BlockSize = m_Reader.ReadBlock();
            m_Next = 0;
            if (m_BlockSize == 0) return false;
        }
        const StlFacet facet = m_Reader.GetFacet(m_Next++);
        for (int k = 0; k < 3; ++k) corners[k].Position = facet.Vertex[k];
        ++m_Delivered;
        Consumed += BinaryStlReader::RecordSize;
        return true;
    }

    void TakeAll(TriangleSoup& soup, General::Thermometer* progress) override {
        constexpr std::size_t HeaderSize = BinaryStlReader::HeaderSize, RecordSize = BinaryStlReader::RecordSize;
        if (Total < HeaderSize) return MeshLineParser::TakeAll(soup, progress);  // a pipe has no size
        const std::size_t count = std::min<std::size_t>(m_Count, (Total - HeaderSize) / RecordSize);
        soup.SinglePoints = LargeArray<std::array<float, 3>>(3 * count);
        General::ThermProgress steps(progress, double(count));
        FilePieces file(m_Path, HeaderSize);
        std::size_t done = 0;
        while (done < count && file.Next(FilePieces::AfterRecords(RecordSize))) {
            const char* const start = file.Get(0).data();
            file.ForEach([&](std::size_t, std::string_view records) {
                std::size_t t = done + std::size_t(records.data() - start) / RecordSize;
                for (; records.size() >= RecordSize && t < count; records.remove_prefix(RecordSize), ++t)
                    std::memcpy(&soup.SinglePoints[3 * t], records.data() + offsetof(StlFacet, Vertex), 36);
            });
            for (std::size_t i = 0; i < file.GetCount(); ++i) done += file.Get(i).size() / RecordSize;
            steps.Progress(double(std::min(done, count)), ProgressMode::Position);
        }
        soup.SinglePoints.resize(3 * done);  // the file may have become shorter
    }

private:
    FilePath m_Path;
    FileContainer m_File;
    BinaryStlReader m_Reader;
    std::uint32_t m_Count = 0, m_Delivered = 0;
    std::size_t m_Next = 0, m_BlockSize = 0;
};

}  // namespace

std::unique_ptr<MeshLineParser> OpenAsciiStl(const FilePath& path) { return std::make_unique<AsciiStl>(path); }
std::unique_ptr<MeshLineParser> OpenBinaryStl(const FilePath& path) { return std::make_unique<BinaryStl>(path); }

}  // namespace kyl::IO::MeshImport
