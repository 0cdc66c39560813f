// The record of a texture map. Up to version 6 its camera has a layout of its own, with the legacy model of distortion.
#include <cmath>
#include <memory>

#include "kyl/foundation/Record.h"
#include "kyl/texture/KylTextureMap.h"

namespace kyl::Texture {

using Record::Read;
using Record::Skip;
using Record::Write;

namespace {

// BinSave marks its block with this number and BinRead refuses a block with another; it must stay
// distinct from the 58 of static textures.
constexpr std::int16_t BlockType = 59;

// The first versions with...
constexpr int NoReserve = 3, WithOptions = 4, TextureVersion = 5, WithCoverage = 6, CameraRecords = 7,
              CoverageInLens = 8;
// Versions 7 and 9 are accepted when reading, but the table below never chooses them for writing.
constexpr int Newest = 9;  // as the one before
// Each pair holds a version of this record and the first version of the whole stream that uses it:
// a stream of version 17 still gets record 6, one of version 18 gets record 8.
constexpr Record::Versions Versions[] = {{2, -1},           {NoReserve, 0},      {WithOptions, 3}, {TextureVersion, 4},
                                         {WithCoverage, 6}, {CoverageInLens, 18}};

constexpr std::uint8_t Present = 1, LegacyLensVersion = 1;
using Reserve = std::array<std::uint8_t, 16>;

// In versions 6 and 7 the coverage follows the options; from 8 on it is part of the record of the
// lens.
bool HasCoverage(int version) { return version >= WithCoverage && version < CoverageInLens; }

// The legacy model measures the radius in widths of the image, and has all its powers. So it can say what K[0] to K[3]
// do; the rest is lost.
CamInternalParams AsLegacy(const CamInternalParams& lens) {
    CamInternalParams legacy = lens;
    legacy.ResetDistortion();
    // Without these lengths there is no scale between the two measures of the radius, so the
    // legacy lens stays without distortion.
    if (lens.FocalX == 0.0 || lens.FocalY == 0.0 || lens.SensorWidth == 0.0) return legacy;
    const double scale = lens.SensorWidth / lens.FocalX;
    legacy.Aspect = lens.SensorHeight / lens.FocalY / scale;
    // Reads from lens and writes to legacy, because K[2] is both a source and a target. With a
    // focal length of 30 and a sensor width of 36 the scale is 1.2, and K[1] = -0.1 becomes K[2] =
    // -0.144.
    for (int i = 0; i <= 3; ++i) legacy.K[2 * i] = lens.K[i] * std::pow(scale, 2 * i);
    return legacy;
}

}  // namespace

// ---- Writing

int KylTextureMap::BinSave(IO::ReadWrite& stream, Thermometer* progress, char*) const {
    IO::FileBlocWrite block(stream, BlockType);
    const int result = SaveInExternalFile(stream, progress, nullptr, 1);
    Record::Expect(block.Complete());
    return result;
}

int KylTextureMap::SaveInExternalFile(IO::ReadWrite& stream, Thermometer* progress, char*, short) const try {
    const int version = stream.GetLocalVersion(Versions, std::size(Versions));
    Write(stream, std::uint8_t(version));
    // Old records say whether a texture record follows and give its version in a byte of its own;
    // the reader skips that byte.
    if (version < TextureVersion) Write(stream, Present, RecordVersion(stream));
    WriteTextureRecord(stream);

    Write(stream, m_RefPoints.size());
    for (const KylTexRefPoint* const point : m_RefPoints) {
        Write(stream, point->Point, point->ImagePoint, point->Vector);
        Record::Expect(stream.WriteString(point->Name));
    }
    Write(stream, m_ProjectionMatrix);
    if (version < NoReserve) Write(stream, Reserve());
    Write(stream, Offset, VisibilityMode, Projection);

    if (version >= CameraRecords) {
        m_Internal.SaveInExternalFile(stream, progress, nullptr);
        m_External.SaveInExternalFile(stream, progress, nullptr);
    } else {
        // The layout has no room for coverage. Version 6 adds it after the options, older versions
        // lose it.
        WriteLegacyCamera(stream, progress);
    }
    if (version >= WithOptions) Write(stream, Options);
    if (HasCoverage(version)) {
        Write(stream, m_Internal.HorizontalCoverage, m_Internal.VerticalCoverage, m_Internal.VerticalOffset);
    }
    return 0;
} catch (...) {
    HandleException();
    throw;
}

void KylTextureMap::WriteLegacyCamera(IO::ReadWrite& stream, Thermometer* progress) const {
    const CamInternalParams lens = AsLegacy(m_Internal);
    // The aspect is stored squared, and the reader takes the root. It skips the two bytes at the
    // end.
    Write(stream, Present, LegacyLensVersion, lens.CentreX, lens.CentreY, lens.K, lens.Aspect * lens.Aspect,
          std::uint8_t(lens.K.size()), std::uint8_t(1));
    const std::int16_t order = 0, unit = 0;
    double a = 0.0, b = 0.0, c = 0.0;
    m_External.GetWorld2ImageAngles(a, b, c);
    Write(stream, m_External.GetPosition(), order, unit, a, b, c);
    // There is one focal length only, so the reader uses it for both axes. The zeros are the third
    // values of sensor and principal point, which it drops.
    Write(stream, float(lens.FocalX), float(lens.PixelSize), float(lens.SensorWidth), float(lens.SensorHeight), 0.0f,
          float(lens.PrincipalX), float(lens.PrincipalY), 0.0f);
    lens.GetDistortionTable(*this, -1).SaveInFile(stream, progress, nullptr);
}

// ---- Reading

int KylTextureMap::BinRead(IO::ReadWrite& stream, Thermometer* progress, char*) {
    if (IO::FileBlocRead(stream).GetType() != BlockType) throw Exception::VersionError();
    return LoadFromExternalFile(stream, progress, nullptr);
}

int KylTextureMap::LoadFromExternalFile(IO::ReadWrite& stream, Thermometer* progress, char*) try {
    const int version = Read<std::uint8_t>(stream);
    // This comes before any member is touched. A later failure leaves the map with the members
    // read so far.
    if (version < 1 || version > Newest) throw Exception::VersionError();
    if (version >= TextureVersion) {
        ReadTextureRecord(stream, progress, true);
    } else if (Read<std::uint8_t>(stream) != 0) {
        Skip(stream, 1);
        ReadTextureRecord(stream, progress, false);
    }

    // The points are added to those the map already has. Nothing is reserved for the count, as a
    // damaged record can claim any number.
    for (auto count = Read<std::uint32_t>(stream); count > 0; --count) {
        // The pointer owns the point while its name is read, which can throw; then the map takes
        // it over.
        auto point = std::make_unique<KylTexRefPoint>();
        Read(stream, point->Point, point->ImagePoint, point->Vector);
        point->Name = Record::ReadText(stream);
        AddRefPoint(point.release());
    }
    Read(stream, m_ProjectionMatrix);
    if (version < NoReserve) Read<Reserve>(stream);
    Read(stream, Offset, VisibilityMode, Projection);

    if (version >= CameraRecords) {
        m_Internal.LoadFromExternalFile(stream, progress, nullptr);
        m_External.LoadFromExternalFile(stream, progress, nullptr);
    } else {
        ReadLegacyCamera(stream, progress);
    }
    if (version < NoReserve) m_Internal.CentreX = m_Internal.CentreY = 0.0;
    if (version >= WithOptions) Read(stream, Options);
    if (HasCoverage(version)) {
        // Must follow the camera: ReadLegacyCamera replaces the whole lens and would reset the
        // coverage to its defaults.
        Read(stream, m_Internal.HorizontalCoverage, m_Internal.VerticalCoverage, m_Internal.VerticalOffset);
        // For these versions the matrix comes from the pose just read and replaces the stored one.
        m_ProjectionMatrix = m_External.GetProjectionMatrix();
    }
    return 0;
} catch (...) {
    HandleException();
    throw;
}

void KylTextureMap::ReadLegacyCamera(IO::ReadWrite& stream, Thermometer* progress) {
    // The lens is built aside and assigned at the end, so a failure on the way leaves m_Internal
    // as it was. The pose is changed directly.
    CamInternalParams lens;
    if (Read<std::uint8_t>(stream) != 0) {
        if (Read<std::uint8_t>(stream) != LegacyLensVersion) throw Exception::VersionError();
        Read(stream, lens.CentreX, lens.CentreY, lens.K);
        lens.Aspect = std::sqrt(Read<double>(stream));
        Skip(stream, 2);
    }
    std::int16_t order, unit;
    double a, b, c;
    m_External.SetPosition(Read<GPointDouble>(stream));
    Read(stream, order, unit, a, b, c);
    // The stream has the order before the unit, but the call takes the unit first.
    m_External.SetOrientation(a, b, c, unit, order);

    lens.FocalX = lens.FocalY = Read<float>(stream);
    lens.PixelSize = Read<float>(stream);
    const auto sensor = Read<std::array<float, 3>>(stream), principal = Read<std::array<float, 3>>(stream);
    lens.SensorWidth = sensor[0];
    lens.SensorHeight = sensor[1];
    lens.PrincipalX = principal[0];
    lens.PrincipalY = principal[1];

    CamInternalParams::DistortionLine table;
    table.LoadFromFile(stream, progress, nullptr);
    // The fit needs the aspect, so it must come after the lens part above. If that part is
    // missing, the default aspect is used.
    lens.ComputeDistortionFromTable(table, lens.Aspect);
    m_Internal = lens;
}

}  // namespace kyl::Texture
