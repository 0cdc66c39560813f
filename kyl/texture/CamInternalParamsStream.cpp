// The record of a camera's inside, and the tables of distortion that old records of texture maps hold.
#include <cmath>
#include <numbers>

#include "kyl/foundation/Record.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/TextNumbers.h"
#include "kyl/texture/CamInternalParams.h"
#include "kyl/texture/DistortionFit.h"
#include "kyl/texture/KylTextureMap.h"

namespace kyl::Texture {

using Record::Read;
using Record::Write;

namespace {

// The first versions with...
constexpr std::int32_t PresentModel = 3, Denominator = 4, WithSkew = 5, TwoFocals = 6, WithAffinity = 7;
// Streams of global version 16 and later get version 7, older ones version 6, which has no
// Affinity, T[2] or T[3].
constexpr Record::Versions Versions[] = {{TwoFocals, -1}, {WithAffinity, 16}};

constexpr int ConversionSteps = 30;  // across the image, for sampling the legacy model

constexpr std::uint8_t TableVersion = 3;
constexpr std::int32_t PlainLayout = 1;
constexpr float TableMarker = 123456.0f;

// Hands the values of a record to "move", in their order. The flag stands as a byte.
template <class Move>
void ForEachValue(std::int32_t version, CamInternalValues& v, const Move& move) {
    // Saving and loading both go through this list, so its order is the layout of the record. A
    // new value needs a version of its own, or older records would be read out of step.
    move(v.FocalX);
    if (version >= TwoFocals) move(v.FocalY);
    move(v.SensorWidth, v.SensorHeight, v.PixelSize, v.Aspect, v.PrincipalX, v.PrincipalY, v.CentreX, v.CentreY, v.K);
    if (version >= Denominator) move(v.Q);
    move(v.P1, v.P2);
    if (version >= Denominator) move(v.T[0], v.T[1]);
    if (version >= WithAffinity) move(v.T[2], v.T[3]);
    std::uint8_t flag = v.Flag;
    move(flag);
    v.Flag = flag != 0;
    if (version >= PresentModel) move(v.HorizontalCoverage, v.VerticalCoverage, v.VerticalOffset);
    if (version >= WithSkew) move(v.Skew);
    if (version >= WithAffinity) move(v.Affinity);
}

// Rounds to significant digits by way of text, so the result is the double nearest to a short
// decimal: 3.637 with 2 digits becomes 3.6.
double Rounded(double value, int digits) {
    std::string text;
    General::AppendGeneral(text, value, digits);
    General::TextScanner(text).Take(value);
    return value;
}

}  // namespace

int CamInternalParams::SaveInExternalFile(IO::ReadWrite& stream, Thermometer*, char*) const try {
    const auto version = std::int32_t(Record::WriteVersion(stream, Versions));
    // ForEachValue takes its values by a reference that isn't const, and writes the flag back, so
    // a const lens has to hand it a copy.
    CamInternalValues copy = *this;
    ForEachValue(version, copy, [&](const auto&... values) { Write(stream, values...); });
    return 0;
} catch (...) {
    HandleException();
    // Without this, control would run off the end of a function that has to return a value.
    throw;
}

int CamInternalParams::LoadFromExternalFile(IO::ReadWrite& stream, Thermometer*, char*) try {
    // Values that an old version lacks are never touched below, so they must hold their defaults
    // by now.
    Reset();
    const auto version = Read<std::int32_t>(stream);
    if (version < 1 || version > WithAffinity) throw Exception::VersionError();
    ForEachValue(version, *this, [&](auto&... values) { Read(stream, values...); });
    if (version < TwoFocals) FocalY = FocalX;
    // Records of versions 1 and 2 hold coefficients of the legacy model. FocalY is set before, so
    // that the conversion gets a complete lens.
    if (version < PresentModel) *this = UpdateInternalParameterModel(*this, ConversionSteps);
    return 0;
} catch (...) {
    HandleException();
    throw;
}

// ---- Tables

CamInternalParams::DistortionLine CamInternalParams::GetDistortionTable(const KylTextureMap& map, int count) const {
    DistortionLine line;
    if (std::abs(SensorWidth) < Math::Utility::s_AbsoluteAccuracy) return line;
    if (count == -1) {
        count = int(map.GetRefPointTable().size());
        if (count == 0) count = CentreX != 0.0 || CentreY != 0.0 ? 11 : 7;
    }
    if (count <= 0) return line;
    // For a width of 36 and 7 entries the step is 3.637, rounded to 3.6. The last entry lies one
    // step short of the full length, since the first is at 0.
    const double step = Rounded(0.5 * std::numbers::sqrt2 / count * SensorWidth, 2);  // up to the corner of a square
    for (int i = 0; i < count; ++i) {
        // The legacy model measures r in parts of the sensor's width, not in normalised
        // coordinates.
        const double radius = i * step / SensorWidth;
        double x, y;
        DistortLegacy(radius, 0.0, x, y);
        line.Entries.push_back({i * step, Rounded((x - radius) * SensorWidth, 4), 0.0});
    }
    return line;
}

void CamInternalParams::ComputeDistortionFromTable(const DistortionLine&, double aspect) {
    // Has to come before the conversion, which reads K as legacy coefficients, and their r depends
    // on Aspect.
    Aspect = aspect;
    *this = UpdateInternalParameterModel(*this, ConversionSteps);
}

int CamInternalParams::DistortionLine::SaveInFile(IO::ReadWrite& stream, Thermometer* progress, char*) const try {
    Write(stream, TableVersion, PlainLayout, TableMarker, std::int32_t(Entries.size()));
    General::ThermProgress steps(Entries.size() >= 10000 ? progress : nullptr, double(Entries.size()));
    for (const auto& entry : Entries) {
        Write(stream, entry);
        steps.Progress(1.0, ProgressMode::Increment);
    }
    return 0;
} catch (...) {
    HandleException();
    throw;
}

int CamInternalParams::DistortionLine::LoadFromFile(IO::ReadWrite& stream, Thermometer*, char*) try {
    Entries.clear();
    const auto version = Read<std::uint8_t>(stream);
    if (version < 1 || version > TableVersion) throw Exception::VersionError();
    // Version 3 names the layout in a word of its own. Before that the version was the layout: 1
    // plain, 2 with extra data.
    const bool isPlain = (version == TableVersion ? Read<std::int32_t>(stream) : version) == PlainLayout;
    if (Read<float>(stream) != TableMarker) throw Exception::E_InconsistentValue();
    const auto count = Read<std::int32_t>(stream);
    if (!isPlain) Record::Skip(stream, 1);
    // Nothing is reserved by the count, so a wrong one takes no memory before its entries have
    // been read. A negative one gives an empty table.
    for (std::int32_t i = 0; i < count; ++i) {
        Entries.push_back(Read<std::array<double, 3>>(stream));
        if (isPlain) continue;
        // In the extended layout an integer and a byte follow each entry, and three more doubles
        // if that byte isn't 0. They are skipped, to reach the next entry.
        Record::Skip(stream, sizeof(std::int32_t));
        if (Read<std::uint8_t>(stream) != 0) Record::Skip(stream, 3 * sizeof(double));
    }
    return 0;
} catch (...) {
    HandleException();
    throw;
}

}  // namespace kyl::Texture
