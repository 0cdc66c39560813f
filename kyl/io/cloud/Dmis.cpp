// The output of measuring machines in DMIS: a header of text statements, then "/ x, y, z, i, j, k" for each point.
#include <fmt/format.h>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/io/cloud/TextFile_internal.h"
#include "kyl/platform/System.h"

namespace kyl::Data::Cloud {

using General::KylString;
using namespace IO::Cloud;

namespace {

// The label is brought onto one line, since a line break in it could begin a line with "/" that
// LoadCloudDmis would take for a point. The first statement is also the one that loading waits
// for.
std::string HeaderWith(const std::string& label) {
    const auto now = Security::TimePoint::Now();
    return fmt::format(
        "TEXT/OUTFIL,'(a) {}'\n"
        "TEXT/OUTFIL,'(b) '\n"
        "TEXT/OUTFIL,'(c) {:02}-{:02}-{} {:02}:{:02}:{:02}'\n"
        "TEXT/OUTFIL,'(d) 7 4 3 0.000 110 8 0 0'\n"
        "UNITS/MM,ANGDEC\n"
        "SNSDEF/PROBE, 333.1551, 480.3269, -140.6690, 0.0532034, -0.0970167, 0.9938597 0\n",
        OnOneLine(label), now.day, now.month, now.year, now.hour, now.minute, now.second);
}

void FormatStatement(const GPointDouble& p, std::string& line) {
    constexpr std::size_t Width = 11;
    line = "/ ";
    for (const double coordinate : {p.x, p.y, p.z}) {
        const std::size_t first = line.size();
        General::AppendFixed(line, coordinate, 6);
        // The minimum keeps the unsigned difference from wrapping. -4.500000 has 9 characters and
        // gets 2 blanks; 123456.000000 has 13 and gets none, so the column grows but no digit is
        // lost.
        line.insert(first, Width - std::min(Width, line.size() - first), ' ');
        line += ',';
    }
    line += "          0,          0,          1\n";
}

}  // namespace

void GCloud::LoadCloudDmis(const KylString& path) {
    constexpr std::size_t NumbersOfAPoint = 6;
    LineReader lines(path, nullptr);
    lines.RequireOpen();
    bool isInData = false;
    for (std::string_view line; lines.Next(line);) {
        // Once set it stays set, so the header of an appended section is passed over like other
        // text and its points are read too.
        isInData = isInData || line.starts_with("TEXT/OUTFIL");
        // One place more than a point needs, so that a line of seven numbers is told from one of
        // six.
        double numbers[NumbersOfAPoint + 1];
        if (!isInData || !line.starts_with('/') || ScanSoundNumbers(line, numbers) != NumbersOfAPoint) continue;
        int replaced = -1;
        AddPointInDensity(GPointDouble(numbers[0], numbers[1], numbers[2]), replaced, 0, true);
    }
}

int GCloud::SaveDmis(const KylString& path, const KylString& label, short append, Thermometer* progress) const {
    bool isAnyLeftOut = false;
    const int result = WriteTextFile(path, append != 0, [&](LineWriter& out) {
        General::ThermProgress steps(progress, double(GetNumber()));
        out.Put(HeaderWith(label.ToUTF8()));
        std::string line;
        for (const GPointDouble& p : CloudRange(*this, Component::Coordinate())) {
            steps.Progress(1.0, ProgressMode::Increment);
            // A point that isn't valid still counts as progress, but leaves no line. The caller
            // learns of it only from the result, and only when the writing itself succeeded: a
            // failure keeps its own code.
            if (!p.IsValid()) {
                isAnyLeftOut = true;
                continue;
            }
            FormatStatement(p, line);
            out.Put(line);
        }
        out.Put("ENDAT\n\n");
    });
    return result == SaveResult::Done && isAnyLeftOut ? SaveResult::PointsLeftOut : result;
}

}  // namespace kyl::Data::Cloud
