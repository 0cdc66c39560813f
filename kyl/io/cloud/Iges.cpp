// IGES, in its fixed form of 80 columns: a start and a global section, two directory lines for each point, a parameter
// line for each, and a line that counts all these. A point is an entity of type 116.
#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cmath>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/io/cloud/IgesText_internal.h"
#include "kyl/io/cloud/TextFile_internal.h"
#include "kyl/io/Maker_internal.h"
#include "kyl/platform/System.h"

namespace kyl::IO::Cloud {

int WriteIgesLine(std::string_view text, FileContainer& file, int pointer, char section, int& lineCount) {
    constexpr std::size_t DataColumns = 72, Columns = 80;
    std::array<char, Columns + 1> line;
    line.fill(' ');
    const auto putBefore = [&](std::size_t end, int number) {  // returns where it begins
        const fmt::format_int digits(number);
        std::copy_n(digits.data(), digits.size(), &line[end - digits.size()]);
        return end - digits.size();
    };
    const std::size_t room = pointer < 0 ? DataColumns : putBefore(DataColumns, pointer) - 1;
    const std::size_t written = text.copy(line.data(), room);
    putBefore(Columns, ++lineCount);
    line[DataColumns] = section;
    line[Columns] = '\n';
    file.Write(line.data(), 1, line.size());
    return int(text.size() - written);
}

void FormatIgesReal(double value, std::string& text) {
    if (!std::isfinite(value)) throw Exception::EFileError::E_FileError();
    const int width = value < 0.0 ? 14 : 15;  // without the sign
    int exponent = 0;
    double size = std::abs(value);
    for (; size > 10.0; size /= 10.0) ++exponent;
    for (; size != 0.0 && size < 0.1; size *= 10.0) --exponent;
    const bool fits = exponent >= -5 && exponent < width - 2;
    General::AppendFixed(text, value, fits ? width - std::max(exponent, 0) - 2 : width - 7);  // one decimal at least
}

void FormatHollerith(std::string_view string, std::string& text, char delimiter) {
    General::AppendInteger(text, string.size());
    text.append("H").append(string);
    if (delimiter != 0) text += delimiter;
}

namespace {

struct Section {
    FileContainer& File;
    char Letter;
    int Lines = 0;

    void Write(std::string_view text, int pointer = NoIgesPointer) {  // on as many lines as it takes
        do {
            text.remove_prefix(text.size() - std::size_t(WriteIgesLine(text, File, pointer, Letter, Lines)));
        } while (!text.empty());
    }
};

std::string Field(std::string_view string) {
    std::string text;
    FormatHollerith(string, text, ',');
    return text;
}

std::string UnitFields(int units) {
    constexpr int Millimetres = 2;
    constexpr std::array<std::string_view, 12> Names = {"",  "IN", "MM",  "",   "FT", "MI",
                                                        "M", "KM", "MIL", "UM", "CM", "UIN"};
    if (units < 0 || units >= std::ssize(Names) || Names[std::size_t(units)].empty()) units = Millimetres;
    return fmt::format("{},{}", units, Field(Names[std::size_t(units)]));
}

// The fields stand in the order of the standard; none may be missing.
void WriteGlobalSection(Section& global, const std::string& fileName, int units) {
    const auto now = Security::TimePoint::Now();
    const std::string date = fmt::format("13H{:02}{:02}{:02}.{:02}{:02}{:02}", now.year % 100, now.month, now.day,
                                         now.hour, now.minute, now.second);
    const auto version = General::Utilities::GetDllVersion();
    global.Write(",,24H3D VANTROPE cloud output,");  // the usual delimiters, the product
    global.Write(Field(OnOneLine(fileName)));
    global.Write(Field(fmt::format("3D VANTROPE - {}", Maker::WebAddress)));           // the system
    global.Write(Field(fmt::format("{}.{}.{}", version[0], version[1], version[2])));  // its version
    global.Write("32,38,6,99,15,11HPoint Cloud,1.0," + UnitFields(units));  // sizes of numbers, the product, the scale
    global.Write("32767,32.767," + date + ",1E-05,0,,");  // line weights, the resolution, no extent and no author
    global.Write(Field(fmt::format("MARDELSTONE - {}", Maker::MailAddress)) + "1,0," + date + ";");
}

void WriteDirectoryEntry(Section& directory, int parameterLine) {
    directory.Write(fmt::format("     116{:8}       0       0       0       0       0       000000000", parameterLine));
    directory.Write("     116       0       0       1       0                   Point", 0);
}

// Coordinates that are too long for the line get exponents, with which any three fit.
void FormatParameters(const GPointDouble& p, std::string& text) {
    constexpr std::size_t ParameterColumns = 64;
    text = "116,";
    for (const double coordinate : {p.x, p.y, p.z}) {
        FormatIgesReal(coordinate, text);
        text += ',';
    }
    text += "0;";
    if (text.size() > ParameterColumns) text = fmt::format("116,{:.10E},{:.10E},{:.10E},0;", p.x, p.y, p.z);
}

// Returns how many points were written.
std::size_t WriteSections(const GCloud& cloud, FileContainer& file, const std::string& fileName, int units,
                          Thermometer* progress) {
    Section start{file, 'S'}, global{file, 'G'}, directory{file, 'D'}, parameters{file, 'P'}, terminate{file, 'T'};
    start.Write("");
    start.Write("");
    WriteGlobalSection(global, fileName, units);

    General::ThermProgress steps(progress, 2.0 * double(cloud.GetNumber()));
    const Data::Cloud::CloudRange points(cloud, Data::Cloud::Component::Coordinate());
    for (const GPointDouble& p : points) {
        steps.Progress(1.0, ProgressMode::Increment);
        if (p.IsValid()) WriteDirectoryEntry(directory, directory.Lines / 2 + 1);
    }
    std::string text;
    for (const GPointDouble& p : points) {
        steps.Progress(1.0, ProgressMode::Increment);
        if (!p.IsValid()) continue;
        FormatParameters(p, text);
        parameters.Write(text, 2 * parameters.Lines + 1);
    }
    terminate.Write(fmt::format("S{:7}G{:7}D{:7}P{:7}", start.Lines, global.Lines, directory.Lines, parameters.Lines));
    return std::size_t(parameters.Lines);
}

}  // namespace
}  // namespace kyl::IO::Cloud

namespace kyl::Data::Cloud {

short GCloud::SaveIges(const General::KylString& path, int units, Thermometer* progress) const {
    using namespace IO::Cloud;
    constexpr short NoPoints = 3;
    constexpr std::size_t MostLines = 9'999'999;  // their numbers have seven columns
    if (GetNumber() == 0) return NoPoints;
    if (2 * GetNumber() > MostLines) return SaveResult::Failure;

    std::size_t written = 0;
    const int result = WriteTextFile(path, false, [&](LineWriter& out) {
        written = WriteSections(*this, out.GetFile(), path.ToUTF8(), units, progress);
    });
    if (result == SaveResult::NotOpened) throw Exception::EFileError::E_ImpossibleToOpenFile(path);
    return short(result == SaveResult::Done && written < GetNumber() ? SaveResult::PointsLeftOut : result);
}

}  // namespace kyl::Data::Cloud
