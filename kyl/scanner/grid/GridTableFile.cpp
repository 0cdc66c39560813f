// Every record begins with a version byte, and every slot with a byte that tells whether a record follows.
//
//     table    1   count, slots of grids, options
//     grid     2   both lattice axes, worldToLocal, the six corners, the cell size, the box, lines
//     lines    1   count, first index, slots of lines
//     line     1   count, first index, slots of cells
//     cell     1   normal, score, height, state
//     options  2   three doubles, three integers, four flags
//
// Version 1 of a grid has four points in place of the box, and that of the options has gaps between its flags.
#include <string>

#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Record.h"
#include "kyl/platform/File.h"
#include "kyl/scanner/grid/GridTable.h"

namespace kyl::Scanner {

namespace {

using Collection::TableSimpleDOf;
using Record::Expect;
using Record::Read;
using Record::Write;

// A change to a record's layout needs a higher number here and a branch in its reader. Only
// ReadGrid and LoadGridOptions choose a layout by the number.
constexpr std::int8_t TableVersion = 1, GridVersion = 2, LineVersion = 1, CellVersion = 1, OptionsVersion = 2;

// 0, or 1 when the work throws. A short or damaged stream is no news for the log.
template <class Work>
int ResultOf(const Work& work) {
    // The work returns nothing, so a failure inside it has to be thrown to be noticed. That is why
    // status codes in this file pass through Expect or Require.
    return RunAlgorithm(1, [&] {
        try {
            work();
            return 0;
        } catch (const Exception::PrematureEOF&) {
            return 1;
        }
    });
}

// ---- Writing

template <class Line, class WriteElement>
void WriteLine(IO::ReadWrite& stream, const Line& line, const WriteElement& writeElement) {
    // Serves both levels, the lines of a grid and the cells of a line. Slots carry no index of
    // their own; the reader derives it from the first one. A line from -2 up to but not including
    // 3 is written as 5, -2 and five slots.
    Write(stream, LineVersion, std::int32_t(line.End() - line.First()), std::int32_t(line.First()));
    for (int index = line.First(); index < line.End(); ++index) {
        Write(stream, line.At(index) != nullptr);
        if (line.At(index)) writeElement(*line.At(index));
    }
}

void WriteGrid(IO::ReadWrite& stream, const GridHex& grid) {
    const SkewCoorSys& frame = grid.frame;
    // The order must match ReadGrid. Up to the box the record takes 297 bytes: 1 for the version,
    // 48 for the axes, 96 for the matrix, 144 for the corners and 8 for the cell size.
    Write(stream, GridVersion, frame.skewToLocal.Column(0), frame.skewToLocal.Column(1), frame.worldToLocal,
          grid.hexCorners, grid.cellSize);
    Expect(grid.box.SaveBin(stream));
    WriteLine(stream, grid.Lines(), [&](const GridHex::Line& line) {
        WriteLine(stream, line, [&](const GridCellHex& cell) {
            Write(stream, CellVersion, cell.normal);
            Expect(cell.score.BinSave(stream));
            Write(stream, cell.height, cell.state);
        });
    });
}

void WriteTable(IO::ReadWrite& stream, GridTable& table) {
    Write(stream, TableVersion, std::int32_t(table.GetNumberOfGrids()));
    for (unsigned k = 0; k < table.GetNumberOfGrids(); ++k) {
        // No slot is left empty here, but ReadTable expects the flag before each grid. With the
        // version byte and the four-byte count before it, the first grid starts at byte 6.
        Write(stream, true);
        WriteGrid(stream, *table.GetGrid(k));
    }
    Expect(GridTable::SaveGridOptions(stream, table.GetOptions()));
}

// ---- Reading

void Require(bool isSound) { Expect(isSound ? 0 : 1); }

// Refuses zero and negative bytes. An upper limit is left to the caller.
std::int8_t ReadVersion(IO::ReadWrite& stream) {
    const auto version = Read<std::int8_t>(stream);
    Require(version >= 1);
    return version;
}

template <class ReadElement>
void ReadLine(IO::ReadWrite& stream, const ReadElement& readElement) {
    ReadVersion(stream);
    // The initialisers run from left to right, so the count is read before the first index, as
    // WriteLine wrote them. Both are 64 bits wide so that first + count can't overflow in the
    // check below, whatever the two stored numbers are.
    const std::int64_t count = Record::ReadCount<std::int32_t>(stream, 1), first = Read<std::int32_t>(stream);
    // Keeps each index within twice the reach of a grid before a line or cell is created for it.
    // An empty line may start at the upper bound, as first + 0 still passes.
    Require(first >= -2 * GridHex::Reach && first + count <= 2 * GridHex::Reach);
    for (int index = int(first); index < first + count; ++index)
        if (Read<bool>(stream)) readElement(index);
}

void ReadCell(IO::ReadWrite& stream, GridCellHex& cell) {
    // The version byte is read as unsigned here: only 0 is refused.
    Require(Read<std::uint8_t>(stream) != 0);
    Read(stream, cell.normal);
    Expect(cell.score.BinRead(stream));
    Read(stream, cell.height, cell.state);
    // Refuses infinities as well as NaN, which would otherwise spread into what is computed from
    // the height.
    Require(std::isfinite(cell.height));
}

// The unique_ptr frees a half-read grid when a later read or check throws.
std::unique_ptr<GridHex> ReadGrid(IO::ReadWrite& stream) {
    const std::int8_t version = ReadVersion(stream);
    GVector3 g1, g2;
    Matrix3x4 worldToLocal;
    Read(stream, g1, g2, worldToLocal);
    auto grid = std::make_unique<GridHex>(worldToLocal, g1);
    // The constructor was given the first axis only. The frame is set again from both stored axes,
    // so that the cells keep the lattice they were saved on.
    grid->frame = SkewCoorSys(worldToLocal, g1, g2);
    Read(stream, grid->hexCorners, grid->cellSize);
    Require(grid->frame.IsValid());
    // New grids take this cell size: a tiny one would fill the memory with the next stripe.
    Require(std::abs(grid->cellSize - g1.Length()) < 1e-6 * g1.Length());
    // Four points take the place of the box, and all must be read to keep the stream in step. Only
    // the last two define the box.
    if (version == 1) {
        const auto points = Read<std::array<GPointDouble, 4>>(stream);
        grid->box = Data::Primitive::GOrientedBBox(points[2], points[3], Matrix3x3());
    } else {
        Expect(grid->box.ReadBin(stream));
    }
    // The outer index selects the line and the inner one the cell. Cells are created just for
    // filled slots, so a line without cells leaves nothing behind.
    ReadLine(stream, [&](int i) { ReadLine(stream, [&](int j) { ReadCell(stream, *grid->GetOrCreate({i, j})); }); });
    return grid;
}

int ReadTable(IO::ReadWrite& stream, TableSimpleDOf<GridHex>& grids, GridOptions& options) {
    // Grids gather in a local table and reach the caller's only after the options, the last part
    // of the record, have been read. LoadGridOptions assigns its result as its last step, so a
    // stream that fails earlier changes neither argument.
    return ResultOf([&] {
        ReadVersion(stream);
        TableSimpleDOf<GridHex> read;
        // A negative count is taken as 0, and the options are then read at once. Empty slots are
        // skipped, so fewer grids may come out than the count says.
        for (auto left = Record::CheckedCount(stream, std::max(Read<std::int32_t>(stream), 0), 1); left > 0; --left)
            if (Read<bool>(stream)) read.Add(ReadGrid(stream).release());
        Expect(GridTable::LoadGridOptions(stream, options));
        while (!read.empty()) grids.Add(read.RemoveFirst());
    });
}

// ---- Memory

class MemoryBuffer final : public IMemoryBuffer {
public:
    // Reads start at byte 0 on each call, while writes append to what is there. A failed write is
    // cut back to the former size, so earlier content survives it; after a failed read the resize
    // changes nothing.
    template <class Work>
    int WithStream(const Work& work) {  // which reads from the beginning, and writes at the end
        m_Position = 0;
        const std::size_t size = m_Bytes.size();
        // The context must be passed as a MemoryBuffer pointer, because the callbacks cast it
        // straight back to that type.
        IO::ReadWrite stream(this, ReadBytes, WriteBytes);
        const int result = work(stream);
        if (result != 0) m_Bytes.resize(size);
        return result;
    }

private:
    static std::size_t ReadBytes(IO::ReadWrite& stream, void* data, std::size_t size) {
        MemoryBuffer& self = *static_cast<MemoryBuffer*>(stream.GetContext());
        // m_Position never exceeds the size, so the difference can't wrap. With 46 bytes and the
        // position at 40, a request for 8 yields 6, and the next one 0.
        size = std::min(size, self.m_Bytes.size() - self.m_Position);
        std::copy_n(self.m_Bytes.begin() + std::ptrdiff_t(self.m_Position), size, static_cast<char*>(data));
        self.m_Position += size;
        return size;
    }
    static std::size_t WriteBytes(IO::ReadWrite& stream, const void* data, std::size_t size) {
        static_cast<MemoryBuffer*>(stream.GetContext())->m_Bytes.append(static_cast<const char*>(data), size);
        return size;
    }

    std::string m_Bytes;
    std::size_t m_Position = 0;
};

}  // namespace

// The caller owns the result. SaveToBuffer and LoadFromBuffer accept no other implementation:
// their dynamic_cast gives null for a foreign one, and they return 1.
IMemoryBuffer* IMemoryBuffer::Create() { return new MemoryBuffer; }

int GridTable::SaveGridOptions(IO::ReadWrite& stream, const GridOptions& o) {
    return ResultOf([&] {
        // Takes 41 bytes: 1 for the version, 24 for the doubles, 12 for the integers and 4 for the
        // flags. The order must match LoadGridOptions.
        Write(stream, OptionsVersion, o.MaxMergingDist, o.MaxTriangleFactor, o.MaxHoleSize, o.SmoothingFactor,
              o.BorderRadius, o.TransferDepth, o.NoMergeOnTransfer, o.FillStripeEnds, o.LimitGapToHoleSize,
              o.NoCurvature);
    });
}

int GridTable::LoadGridOptions(IO::ReadWrite& stream, GridOptions& options) {
    // A merge takes memory and time by the square of these radii. A larger one is damage.
    constexpr int LargestRadius = 1000;
    return ResultOf([&] {
        const std::int8_t version = ReadVersion(stream);
        Require(version <= OptionsVersion);
        // Starts from the caller's values, so fields that the record lacks, such as MinNbPts, keep
        // them. Working on a copy leaves the caller's options alone if a later read or check
        // fails.
        GridOptions o = options;
        Read(stream, o.MaxMergingDist, o.MaxTriangleFactor, o.MaxHoleSize, o.SmoothingFactor, o.BorderRadius,
             o.TransferDepth);
        // In version 1 unused bytes follow each flag: 2, 1, 1 and 3 of them, which makes 11 bytes
        // instead of 4.
        const auto readFlag = [&](bool& flag, unsigned oldGap) {
            Read(stream, flag);
            if (version == 1) Record::Skip(stream, oldGap);
        };
        readFlag(o.NoMergeOnTransfer, 2);
        readFlag(o.FillStripeEnds, 1);
        readFlag(o.LimitGapToHoleSize, 1);
        readFlag(o.NoCurvature, 3);
        Require(o.SmoothingFactor <= LargestRadius && o.BorderRadius <= LargestRadius);
        options = o;
    });
}

int GridTable::SaveToFile(const IO::FilePath& path) {
    return ResultOf([&] {
        IO::Replacement replacement(path);
        IO::FileContainer file(replacement.Written(), IO::EFileOpenMode::BinaryWrite);
        IO::ReadWrite stream;
        Require(stream.InitWriteTo(file));
        WriteTable(stream, *this);
        // The order matters: the file has to be closed, with its data written out, before it takes
        // the place of the old one. If closing fails, Finish isn't called.
        Require(file.Close() && replacement.Finish());
    });
}

int GridTable::SaveToBuffer(IMemoryBuffer* buffer) {
    auto* const memory = dynamic_cast<MemoryBuffer*>(buffer);
    if (!memory) return 1;
    // ResultOf sits inside WithStream, so that an exception arrives there as a 1 and the bytes
    // written so far are dropped.
    return memory->WithStream([&](IO::ReadWrite& stream) { return ResultOf([&] { WriteTable(stream, *this); }); });
}

int GridTable::LoadFromFile(const IO::FilePath& path, TableSimpleDOf<GridHex>& grids, GridOptions& options) {
    IO::FileContainer file(path, IO::EFileOpenMode::BinaryRead);
    IO::ReadWrite stream;
    return stream.InitReadFrom(file) ? ReadTable(stream, grids, options) : 1;
}

int GridTable::LoadFromFile(const IO::FilePath& path) {
    TableSimpleDOf<GridHex> grids;
    // m_Options can be passed directly, since ReadTable touches it only on success. The table's
    // own grids stay until the whole file has been read.
    if (LoadFromFile(path, grids, m_Options) != 0) return 1;
    ReplaceGrids(grids);
    return 0;
}

int GridTable::LoadFromBuffer(IMemoryBuffer* buffer) {
    auto* const memory = dynamic_cast<MemoryBuffer*>(buffer);
    TableSimpleDOf<GridHex> grids;
    // A null or foreign buffer ends the test before WithStream is called.
    if (!memory || memory->WithStream([&](IO::ReadWrite& stream) { return ReadTable(stream, grids, m_Options); }) != 0)
        return 1;
    ReplaceGrids(grids);
    return 0;
}

}  // namespace kyl::Scanner
