// Grids of heights in text: the rasters of ESRI, and the tables of confocal laser scanning microscopes (CSLM). In both
// a header tells where the cells lie, and the rows follow it.
#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/io/cloud/DelimitedLine_internal.h"
#include "kyl/io/cloud/TextFile_internal.h"

namespace kyl::Data::Cloud {

using General::KylString;
using General::TextScanner;
using namespace IO::Cloud;

namespace {

double NumberAt(std::string_view text) {  // 0 when none begins there
    double number = 0.0;
    TextScanner(text).Take(number);
    return number;
}

// ---- ESRI

class RasterHeader {
public:
    double Columns = 0.0, Rows = 0.0, CellSize = 0.0, NoData = -9999.0;

    bool Read(std::string line) {  // false when it has no keyword
        for (char& c : line) c = c >= 'A' && c <= 'Z' ? char(c - 'A' + 'a') : c;
        const auto take = [&](std::string_view keyword, auto& value) {
            const std::size_t place = line.find(keyword);
            if (place == line.npos) return false;
            LooseNumbers numbers(std::string_view(line).substr(place + keyword.size()));
            if (numbers.Find()) value = numbers.Take();
            return true;
        };
        return take("ncols", Columns) || take("nrows", Rows) || take("xllcorner", m_CornerX) ||
               take("yllcorner", m_CornerY) || take("xllcenter", m_CenterX) || take("yllcenter", m_CenterY) ||
               take("cellsize", CellSize) || take("nodata_value", NoData);
    }

    // The centre of the first cell, which is the upper left one. The header tells of the lower left one.
    double Left() const { return m_CenterX.value_or(m_CornerX + 0.5 * CellSize); }
    double Top() const { return m_CenterY.value_or(m_CornerY + 0.5 * CellSize) + (std::trunc(Rows) - 1.0) * CellSize; }

private:
    double m_CornerX = 0.0, m_CornerY = 0.0;
    std::optional<double> m_CenterX, m_CenterY;
};

// What stands before the number of a word is passed over, and so is a word without any. "nan" is a cell, though.
bool TakeCell(TextScanner& row, double& height) {
    for (std::string_view word; !(word = row.TakeWord()).empty();) {
        if (TextScanner(word).Take(height)) return true;
        if (const std::size_t first = word.find_first_of("-.0123456789"); first != word.npos) {
            height = NumberAt(word.substr(first));
            return true;
        }
    }
    return false;
}

// The format lets lines end anywhere, and some writers wrap long rows: so the header counts, where it suits the cells.
// Where it doesn't, each line is a row. Nothing when cells are missing.
std::optional<std::vector<std::size_t>> RowLengths(const RasterHeader& header, std::vector<std::size_t> lineLengths,
                                                   std::size_t cells) {
    const double columns = std::trunc(header.Columns), rows = std::trunc(header.Rows);
    if (columns < 1.0 || rows < 1.0 || double(cells) > columns * rows) return lineLengths;
    if (double(cells) == columns * rows) return std::vector(std::size_t(rows), std::size_t(columns));
    const bool hasAllRows = double(lineLengths.size()) == rows && lineLengths.back() >= lineLengths.front();
    return hasAllRows ? std::optional(lineLengths) : std::nullopt;
}

// ---- CSLM

struct Calibration {
    double StepX = 0.0, StepY = 0.0;
    GPointDouble Origin;

    void Read(std::string_view line) {
        const auto take = [&](std::string_view label, double& value) {
            if (line.starts_with(label)) value = NumberAt(line.substr(label.size()));
        };
        take("Xcv =", StepX);
        take("Ycv =", StepY);
        take("X Calibration =", Origin.x);
        take("Y Calibration =", Origin.y);
        take("Z Calibration =", Origin.z);
    }
};

// The first field is the row's y, which stands in for the steps that aren't known. The heights are taken from the last.
void AddRow(GCloud& cloud, const Collection::TableSimpleOf<char>& fields, std::size_t row,
            const Calibration& calibration) {
    const double y = calibration.StepY != 0.0 ? double(row) * calibration.StepY : NumberAt(fields[0]);
    const double stepX = calibration.StepX != 0.0 ? calibration.StepX : y;
    for (auto field = fields.size() - 1; field > 0; --field) {
        const GVector3 offset(double(field - 1) * stepX, y, NumberAt(fields[field]));
        int replaced = -1;
        cloud.AddPointInDensity(calibration.Origin + offset, replaced, 0, true);
    }
}

}  // namespace

int GCloud::LoadCloudESRI(const KylString& path, Thermometer* progress) {
    constexpr int NoRaster = 1, CutShort = 2;
    constexpr int FewestKeywords = 5;  // all but that for no data
    LineReader lines(path, progress);
    lines.RequireOpen();

    RasterHeader header;
    std::string_view line;
    int keywords = 0;
    bool hasLine = false;
    while ((hasLine = lines.Next(line)) && header.Read(std::string(line))) ++keywords;
    if (keywords < FewestKeywords) return NoRaster;

    std::vector<double> heights;
    std::vector<std::size_t> lineLengths;
    for (; hasLine; hasLine = lines.Next(line)) {
        const std::size_t before = heights.size();
        TextScanner cells(line);
        for (double height = 0.0; TakeCell(cells, height);) heights.push_back(height);
        if (heights.size() > before) lineLengths.push_back(heights.size() - before);  // a blank line is no row
    }
    const auto rowLengths = RowLengths(header, std::move(lineLengths), heights.size());
    if (!rowLengths) return CutShort;

    const double left = header.Left(), top = header.Top(), step = header.CellSize;
    auto height = heights.begin();
    for (std::size_t row = 0; row < rowLengths->size(); ++row) {
        for (std::size_t column = 0; column < (*rowLengths)[row]; ++column, ++height) {
            if (*height == header.NoData || !std::isfinite(*height)) continue;
            AddPointInMemory(GPointDouble(left + double(column) * step, top - double(row) * step, *height));
        }
    }
    return 0;
}

void GCloud::LoadCloudCSLM(const KylString& path, unsigned short separator, Thermometer* progress) {
    LineReader lines(path, progress);
    lines.RequireOpen();

    Calibration calibration;
    Collection::TableSimpleOf<char> fields;
    std::string text;
    std::size_t width = 0, row = 0;  // no width before the line with the titles of the columns
    for (std::string_view line; lines.Next(line);) {
        text = line;
        if (SplitDelimitedLine(text.data(), char(separator), fields) != 0 || (width != 0 && fields.size() != width)) {
            throw Exception::EFileError::E_UnknownFormat(path, nullptr);
        }
        if (width != 0) {
            AddRow(*this, fields, row++, calibration);
        } else if (fields.size() == 1) {
            calibration.Read(fields[0]);
        } else {
            width = fields.size();
        }
    }
}

}  // namespace kyl::Data::Cloud
