// Three small formats of scanners: 3PI, Psl, and bare numbers.
#include <cstring>

#include "kyl/data/cloud/CloudValues_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/io/cloud/PointAppender_internal.h"
#include "kyl/io/cloud/TextFile_internal.h"
#include "kyl/math/AsciiPoints.h"

namespace kyl::Data::Cloud {

using General::KylString;
using Math::Algebra::GPointDoubleCol;
using Primitive::ColorValue;
using namespace Exception::EFileError;
using namespace IO::Cloud;

namespace {

template <class Point>
void AddToCloud(GCloud& cloud, const Point& point) {
    int replaced = -1;
    cloud.AddPointInDensity(point, replaced, 0, true);
}

// ---- 3PI: lines of x, y, z and an intensity, and comments that begin with "#". After one that announces a pose, four
// lines hold the rows of the matrix that places the points to come.

class Reader3PI {
public:
    // Opening is checked here, before ReadInto empties the cloud, so a missing file leaves the
    // cloud as it was.
    Reader3PI(const KylString& path, General::Thermometer* progress) : m_Path(path), m_Lines(path, progress) {
        m_Lines.RequireOpen();
    }

    void ReadInto(GCloud& cloud, bool applyPoses) {
        // Upside down at first, so that the first intensity lies outside it and sets both ends.
        ValueRange range{ColorValue::NoValue, -ColorValue::NoValue};
        const auto showRange = [&] {
            cloud.SetValMin(range.Min);
            cloud.SetValMax(range.Max);
        };
        cloud.Empty();
        SetValueType(cloud, GCloud::FloatValue);
        showRange();

        std::optional<Matrix3x4> pose;
        for (std::string_view line; m_Lines.Next(line);) {
            if (line.starts_with("#:Pose Transformation")) {
                // Holds for the points up to the next announcement. A pose with a bad row gives
                // none, so the points after it stay as written instead of taking the pose before
                // it.
                pose = ReadPose(applyPoses);
            } else if (!line.starts_with('#') && Scan(line)) {
                const auto [x, y, z, intensity] = m_Numbers;
                ColorValue value;
                value.SetValueFloat(float(intensity));
                if (float(intensity) < range.Min || float(intensity) > range.Max) {
                    range.Widen(float(intensity));
                    showRange();
                }
                GPointDoubleCol point;
                // With the rows 0 -1 0 10, 1 0 0 20 and 0 0 1 30, the point 1 0 0 moves to 10 21
                // 30.
                static_cast<GPointDouble&>(point) = pose ? *pose * GPointDouble(x, y, z) : GPointDouble(x, y, z);
                // The colour's word carries the float intensity, to match the type FloatValue set
                // above.
                point.colour = value.Word;
                AddToCloud(cloud, point);
            }
        }
        showRange();
        // Scan forgives the first ten bad lines, so a short file is judged only here: 3 of 20 give
        // 20 / 3 = 6 and throw, with the points already in the cloud.
        ThrowIfTooBad();
    }

private:
    // Passes all four lines. None when the pose isn't wanted, or one of its rows is bad.
    std::optional<Matrix3x4> ReadPose(bool isWanted) {
        Matrix3x4 pose;
        std::string_view line;
        // All four lines are passed even when unwanted, or else a row such as 1 0 0 20 would come
        // in as a point.
        for (int row = 0; row < 4 && m_Lines.Next(line); ++row) {
            if (!isWanted || row == 3) continue;
            // A comment in place of a row is scanned as an empty text and so counts as a bad line;
            // the rows after it are skipped unread.
            isWanted = Scan(line.starts_with('#') ? "" : line);
            pose.SetRow(row, {m_Numbers[0], m_Numbers[1], m_Numbers[2]});
            pose.t[std::size_t(row)] = m_Numbers[3];
        }
        return isWanted ? std::optional(pose) : std::nullopt;
    }

    bool Scan(std::string_view line) {                 // false for a bad line
        constexpr std::uint32_t ForgivenAtFirst = 10;  // lines: a file may begin badly and go on well
        if (ScanLineNumbers(line, m_Numbers) == m_Numbers.size()) return true;
        if (m_BadLines++ == 0) m_FirstBadLine = m_Lines.GetLineNumber();
        if (m_BadLines > ForgivenAtFirst) ThrowIfTooBad();
        return false;
    }

    void ThrowIfTooBad() const {
        // Whole division, so one bad line in ten just passes: 100 / 10 = 10, but 109 / 11 = 9
        // throws.
        if (m_BadLines > 0 && m_Lines.GetLineNumber() / m_BadLines < 10) throw E_SyntaxError(m_Path, m_FirstBadLine);
    }

    const KylString& m_Path;
    LineReader m_Lines;
    std::array<double, 4> m_Numbers{};
    std::uint32_t m_BadLines = 0, m_FirstBadLine = 0;
};

// ---- Psl: binary. After a header come scans, each a header and lines; each line is a header and points.

constexpr std::uint32_t GreatestPslCount = 0x7FFFFFFE;

// An image of the first 512 bytes, so the order and sizes of the members are the format: ScanCount
// lies at 4 + 132 = 136.
struct PslHeader {
    char Magic[4];
    char Unknown[132];
    std::uint32_t ScanCount;
    std::uint32_t DirectionsAreForward;
    char Rest[368];
};
static_assert(sizeof(PslHeader) == 512);

struct PslPartHeader {   // of a scan, or of a line
    std::int32_t Count;  // of its lines, or points
    float Direction[3];  // of a line
    char Rest[48];
};
static_assert(sizeof(PslPartHeader) == 64);

template <class Record>
bool ReadRecord(IO::FileBytes& file, Record& record) {
    const std::byte* const bytes = file.Take(sizeof record);
    if (bytes) std::memcpy(&record, bytes, sizeof record);
    return bytes;
}

PslPartHeader ReadPartHeader(IO::FileBytes& file, const KylString& path) {
    PslPartHeader header;
    // Negative counts pass, as the caller treats them by kind: a scan with one is skipped, a line
    // with one throws.
    if (!ReadRecord(file, header) || header.Count > std::int32_t(GreatestPslCount)) throw E_FileError(path);
    return header;
}

}  // namespace

void GCloud::LoadCloud3PI(const KylString& path, Thermometer* progress, int applyPoses) {
    Reader3PI(path, progress).ReadInto(*this, applyPoses != 0);
}

// A file that can't be opened or has a bad header gives 1 before the cloud is touched. Later
// breaks throw E_FileError, and the points read until then stay.
int GCloud::LoadCloudPsl(const KylString& path, Thermometer* progress, unsigned maxPoints, unsigned options) {
    const bool withStripes = options & PslOption::StripePerLine, withPatches = options & PslOption::PatchPerScan;
    IO::FileBytes file(path);
    PslHeader header;
    if (!file.IsOpen() || !ReadRecord(file, header)) return 1;
    if (std::string_view(header.Magic, 4) != "PSLF" || header.ScanCount > GreatestPslCount) return 1;

    General::ThermProgress steps(progress, double(file.GetFileSize()));
    for (std::uint32_t scan = 0; scan < header.ScanCount; ++scan) {
        const std::int32_t lineCount = ReadPartHeader(file, path).Count;
        // Comes before NewPatch, so a scan without lines leaves no patch. Its number is still used
        // up: if scan 1 is such a one, the next patch has the id 2.
        if (lineCount <= 0) continue;
        if (withPatches) NewPatch(scan, nullptr, nullptr, nullptr);
        for (std::int32_t number = 0; number < lineCount; ++number) {
            const PslPartHeader line = ReadPartHeader(file, path);
            if (line.Count < 0) throw E_FileError(path);
            const GVector3 direction(line.Direction[0], line.Direction[1], line.Direction[2]);
            if (withStripes && direction.SquareLength() > 1e-10) {
                NewStripe(std::to_string(number), header.DirectionsAreForward ? direction : -direction, nullptr);
            }
            float xyz[3];
            // Nothing is set aside for the count, so a wrong one ends at the first point that
            // isn't there.
            for (std::int32_t i = 0; i < line.Count; ++i) {
                if (!ReadRecord(file, xyz)) throw E_FileError(path);
                AddToCloud(*this, GPointDouble(xyz[0], xyz[1], xyz[2]));
            }
            steps.Progress(double(file.GetPosition()), ProgressMode::Position);
        }
        // Done after each scan, not once at the end, so that the surplus doesn't pile up over the
        // scans.
        if (maxPoints != 0 && GetNumber() > maxPoints) Reduce(maxPoints, nullptr);
    }
    return 0;
}

void GCloud::LoadCloudRaw(const KylString& path) {
    IO::FileContainer file(path, IO::EFileOpenMode::TextRead);
    if (!file.IsOpen()) throw E_ImpossibleToOpenFile(path);
    // Line and position outlive the turns of the loop, since a point may end in a later line than
    // it began: "1 2", then "3,4;5 6 7" give two points, and the 7 is dropped.
    char line[256] = "";
    unsigned position = 0;
    for (double xyz[3]; General::ReadRawPoint(line, sizeof line, &position, file, xyz);) {
        AddToCloud(*this, GPointDouble(xyz[0], xyz[1], xyz[2]));
    }
}

}  // namespace kyl::Data::Cloud
