// A cloud as text with a point in each line, which Ascii.cpp reads. The format is checked before any file is touched.
#include <algorithm>

#include "kyl/data/cloud/attribute/CloudAttributeCursor.h"
#include "kyl/data/cloud/component/ScanningInfo.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/io/cloud/PointsToWrite_internal.h"
#include "kyl/io/cloud/TextFile_internal.h"

namespace kyl::Data::Cloud {

using Attribute::CloudPatch;
using Attribute::CloudStripe;
using ExtraData::CloudNameExtraData;
using General::AppendFixed;
using General::GetFactoryTypeId;
using namespace IO::Cloud;

namespace {

// What there is to write: the cloud has it, and the caller wants it.
struct Contents {
    // Intensity means both a value and a colour for each point, so it sets both flags whatever the
    // options say.
    Contents(const GCloud& cloud, int options)
        : Values(cloud.GetType() == GCloud::FloatValue || cloud.GetType() == GCloud::Intensity),
          Colours(cloud.GetType() == GCloud::RgbColor || cloud.GetType() == GCloud::Intensity),
          Stripes(options & GCloud::SaveStripes && cloud.IsAttributeDefined(GetFactoryTypeId<CloudStripe>(), true)),
          Directions(options & GCloud::SaveScanningDirections && cloud.IsScanningDirectionDefinedOnAllPoints()),
          Names(options & GCloud::SaveNames &&
                cloud.IsExtraDataDefinedOnAllPoints(GetFactoryTypeId<CloudNameExtraData>())) {}

    // A cloud with names, values and directions but no colours gives OXYZIUVW.
    std::string DefaultFormat() const {
        return std::string(Names ? "OXYZ" : "XYZ") + (Values ? "I" : "") + (Colours ? "RGB" : "") +
               (Directions ? "UVW" : "");
    }
    // Letters may come in any order and more than once. O is allowed even without names, and its
    // column is then empty. The fractions r, g and b need colours just as the bytes R, G and B do.
    bool Allows(std::string_view format) const {
        const std::string letters = DefaultFormat() + "O" + (Colours ? "rgb" : "");
        return !format.empty() && format.find_first_not_of(letters) == format.npos;
    }

    bool Values, Colours, Stripes, Directions, Names;
};

// Follows stripes and patches along the points. A header names the patch in which its stripe begins.
class StripeHeaders {
public:
    explicit StripeHeaders(const GCloud& cloud) {
        for (const CloudStripe& stripe : CloudAttributeRange<CloudStripe>(cloud)) m_Stripes.push_back(stripe);
        for (const CloudPatch& patch : CloudAttributeRange<CloudPatch>(cloud)) m_Patches.push_back(patch);
    }

    // Both cursors only move forward, so points must be asked for in ascending order. Stripes that
    // begin at the same point get their headers one after the other.
    void WriteBefore(std::uint64_t point, LineWriter& out) {
        for (; m_Stripe < m_Stripes.size() && m_Stripes[m_Stripe].First <= point; ++m_Stripe) {
            const CloudStripe& stripe = m_Stripes[m_Stripe];
            const GVector3& direction = stripe.Orientation;
            const int id = PatchIdAt(point);
            std::string line = OnOneLine(stripe.Name);
            // The patch id fills both number fields of the header, and is -1 in both where no
            // patch holds the point.
            for (const int number : {id, id}) line += "##" + std::to_string(number);
            for (const double c : {direction.x, direction.y, direction.z}) AppendFixed(line += "##", c, 6);
            out.Put(line += '\n');
        }
    }

private:
    // Passes over patches that end before the point. The next one may still begin behind it: with
    // patches 0 to 4 and 8 to 9, point 6 moves on to the second and gets -1.
    int PatchIdAt(std::uint64_t point) {
        while (m_Patch < m_Patches.size() && m_Patches[m_Patch].Last < point) ++m_Patch;
        return m_Patch < m_Patches.size() && m_Patches[m_Patch].First <= point ? int(m_Patches[m_Patch].Id) : -1;
    }

    std::vector<CloudStripe> m_Stripes;
    std::vector<CloudPatch> m_Patches;
    std::size_t m_Stripe = 0, m_Patch = 0;
};

// Relies on Allows having refused other letters: the last branch takes whatever is left as R, G or
// B.
void AppendColumn(std::string& line, char letter, const PointToWrite& point, const GVector3& direction,
                  std::string_view name, int decimals) {
    const auto placeIn = [&](std::string_view letters) { return letters.find(letter); };
    if (letter >= 'X' && letter <= 'Z') {
        AppendFixed(line, point.Position[placeIn("XYZ")], decimals);
    } else if (letter >= 'U' && letter <= 'W') {
        AppendFixed(line, direction[placeIn("UVW")], decimals);
    } else if (letter == 'O') {
        line += name;
    } else if (letter == 'I') {
        // A point without a value still fills its column, so that the columns behind it don't
        // move.
        point.Value ? AppendFixed(line, *point.Value, decimals) : line.push_back(LooseNumbers::Gap);
    } else if (letter >= 'a') {
        // A byte of 51 becomes 51 / 255 = 0.2.
        AppendFixed(line, point.Rgb[placeIn("rgb")] / 255.0, decimals);
    } else {
        General::AppendInteger(line, point.Rgb[placeIn("RGB")]);
    }
}

}  // namespace

int GCloud::SaveAscii(const General::KylString& path, unsigned short separator, Thermometer* progress, int options,
                      const char* format, int precision) const {
    constexpr int MostDecimals = 100;  // far beyond what a double has, and within what AppendFixed takes
    const int decimals = std::clamp(precision, 0, MostDecimals);
    const Contents contents(*this, options);
    std::string columns = format ? format : contents.DefaultFormat();
    // A ? stands for a column to pass over in reading and has nothing to write. A format of
    // nothing but ? becomes empty here and is refused below.
    std::erase(columns, '?');
    if (!contents.Allows(columns)) return SaveResult::Failure;

    return WriteTextFile(path, false, [&](LineWriter& out) {
        General::ThermProgress steps(progress, double(GetNumber()));
        const PointsToWrite points(*this, PointsToWrite::Values::All);
        std::optional<StripeHeaders> headers;
        if (contents.Stripes) headers.emplace(*this);
        const auto write = [&](std::size_t first, std::size_t end, LineWriter& lines) {
            // Both iterators start at first and must move in step with ForEach, one step for each
            // point, and are read only when their column is wanted.
            auto scanner = CloudRange(*this, first, end, Component::CloudScanningInfo()).begin();
            auto names = CloudRange(*this, first, end, Component::ReadExtraData<CloudNameExtraData>()).begin();
            std::string line, name;
            GVector3 direction;
            points.ForEach(first, end, [&](const PointToWrite& point) {
                if (headers) {
                    steps.Progress(1.0, ProgressMode::Increment);
                    headers->WriteBefore(first++, lines);
                }
                if (contents.Directions) {
                    direction = (*scanner).GetScanningDirection();
                    ++scanner;
                }
                if (contents.Names) {
                    name = OnOneLine((*names).ToUTF8());
                    ++names;
                }
                line.clear();
                for (const char letter : columns) {
                    AppendColumn(line, letter, point, direction, name, decimals);
                    line += char(separator);
                }
                // Replaces the separator behind the last column. The line can't be empty here, as
                // Allows refuses a format without letters.
                line.back() = '\n';
                lines.Put(line);
            });
        };
        // The cursors of StripeHeaders need all points in order, so one call writes the whole
        // cloud and counts the progress itself; otherwise PutRows gets the rows and the progress.
        if (headers) {  // which follow one another
            write(0, GetNumber(), out);
        } else {
            out.PutRows(GetNumber(), write, steps);
        }
    });
}

}  // namespace kyl::Data::Cloud
