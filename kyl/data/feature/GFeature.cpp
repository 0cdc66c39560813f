// What all features share: a centre and three axes that are kept at right angles, and the form in which a feature is
// stored. The frame has a version of its own in files, beside that of the feature.
#include "kyl/data/feature/GFeature.h"

#include "kyl/data/feature/FeatureStream_internal.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/math/solver/DenseMath.h"

namespace kyl::Data::Feature {

using Details::ReadVersion;
using Details::ReportingErrors;
using Math::Utility::s_AbsoluteAccuracySquare;

namespace {

constexpr IO::ReadWrite::GlobalVersionStruct FrameVersions[] = {{1, 0}, {2, 4}};  // the second has OutwardNormal

Matrix3x4 FromAxes(const GVector3& x, const GVector3& y, const GVector3& z, const GVector3& origin) {
    Matrix3x3 axes;
    axes.SetColumn(0, x);
    axes.SetColumn(1, y);
    axes.SetColumn(2, z);
    return Matrix3x4(axes, origin);
}

}  // namespace

Matrix3x4 GFeature::GetMatrix() const { return FromAxes(XDir, YDir, Normal, GVector3(Center)); }
Matrix3x4 GFeature::GetNormedMatrix() const {
    return FromAxes(XDir.Normalized(), YDir.Normalized(), Normal.Normalized(), GVector3(Center));
}

short GFeature::SetNormalDir(GVector3 normal) {
    if (normal.SquareLength() != 1.0) {
        normal.Normalize();
        if (!(normal.SquareLength() >= s_AbsoluteAccuracySquare)) return 1;
    }
    Normal = normal;
    YDir = Cross(Normal, std::abs(Normal.x) > 0.5 ? GVector3::YDir : GVector3::XDir).Normalized();
    XDir = Cross(YDir, Normal);
    return 0;
}

short GFeature::SetNormals(GVector3 normal, GVector3 xDir) {
    for (GVector3* v : {&normal, &xDir}) {
        if (!(v->SquareLength() >= s_AbsoluteAccuracySquare)) return 1;
        if (v->SquareLength() != 1.0) v->Normalize();
    }
    Normal = normal;
    XDir = xDir;
    YDir = Cross(normal, xDir);
    if (YDir.SquareLength() < s_AbsoluteAccuracySquare) return 1;
    YDir.Normalize();
    XDir = Cross(YDir, Normal);
    return 0;
}

bool GFeature::operator*=(const Matrix3x4& matrix) {
    Center *= matrix;
    Matrix3x3 turn = matrix.Linear();
    if (!turn.IsOrthonormal(false)) Math::Utility::DenseMath::Orthogonalize3x3(matrix.m, turn.m);
    SetNormals(turn * Normal, turn * XDir);
    return true;
}

GVector3 GFeature::GetScales(const Matrix3x4& matrix) const {
    return {(matrix * XDir).Length(), (matrix * YDir).Length(), (matrix * Normal).Length()};
}

double GFeature::GetRadiusScale(const GVector3& scales) {
    const auto isOne = [](double scale) { return std::abs(scale - 1.0) < 1e-10; };
    return isOne(scales.x) ? scales.y : isOne(scales.y) ? scales.x : (scales.x + scales.y) / 2.0;
}

GFeature& GFeature::operator=(const GFeature& other) {
    Center = other.Center;
    Normal = other.Normal;
    XDir = other.XDir;
    YDir = other.YDir;
    OutwardNormal = other.OutwardNormal;
    return *this;
}

void GFeature::InitNull() {
    Center = {};
    Normal = XDir = YDir = {};
}

std::vector<Line::Multiline> GFeature::GetBorders() const { return {}; }

// ---- Files

int GFeature::BinSave(IO::ReadWrite& stream, Thermometer* progress, char* message) const {
    return Details::SaveBlock(*this, GetStoredForm(), stream, progress, message);
}

int GFeature::BinRead(IO::ReadWrite& stream, Thermometer* progress, char* message) {
    return Details::ReadBlock(*this, GetStoredForm(), stream, progress, message);
}

int GFeature::SaveInExternalFile(IO::ReadWrite& stream, Thermometer* progress, char*) const {
    const StoredForm form = GetStoredForm();
    return ReportingErrors(form, [&]() -> int {
        FieldStream fields(stream, form.Version, form.OnShortWrite, progress);
        fields.Write(form.Version);
        WriteFrame(stream);
        WriteFields(fields);
        return BinCode::Done;
    });
}

int GFeature::LoadFromExternalFile(IO::ReadWrite& stream, Thermometer* progress, char*) {
    const StoredForm form = GetStoredForm();
    return ReportingErrors(form, [&]() -> int {
        std::uint8_t version = 0;
        if (const int result = ReadVersion(stream, form.Version, version); result != BinCode::Done) return result;
        if (const int result = ReadFrame(stream); result != BinCode::Done) return result;
        FieldStream fields(stream, version, form.OnShortRead, progress);
        ReadFields(fields);
        return BinCode::Done;
    });
}

void GFeature::WriteFrame(IO::ReadWrite& stream) const {
    const auto version = static_cast<std::uint8_t>(stream.GetLocalVersion(FrameVersions, 2));
    FieldStream fields(stream, version, Throw<Exception::PrematureEOF>);
    fields.Write(version, Type, Center, Normal, XDir, YDir);
    if (version == 2) fields.Write(OutwardNormal);
}

int GFeature::ReadFrame(IO::ReadWrite& stream) {
    std::uint8_t version = 0;
    if (const int result = ReadVersion(stream, 2, version); result != BinCode::Done) return result;
    FieldStream fields(stream, version, Throw<Exception::PrematureEOF>);
    GFeatureType type;  // not taken over: callers cast by Type, which a damaged file must not change
    fields.Read(type, Center, Normal, XDir, YDir);
    if (version == 2) fields.Read(OutwardNormal);
    return BinCode::Done;
}

}  // namespace kyl::Data::Feature
