// What each array gets is settled once for the whole cloud: whose colours, whose normals, which values. Then points are
// written one by one, each into a slot of its own, so that several threads can share the work.
#include "kyl/data/cloud/display/DisplayWriter_internal.h"

#include <algorithm>

#include "kyl/data/cloud/filter/CloudNormals_internal.h"
#include "kyl/data/cloud/ScanFeature.h"
#include "kyl/data/cloud/split/GCloudSplitEData_internal.h"
#include "kyl/data/cloud/split/SplitEDataTable.h"
#include "kyl/data/extradata/CloudCursorInfo.h"
#include "kyl/data/extradata/ExtraDataRegistry.h"
#include "kyl/data/primitive/ColorValue.h"
#include "kyl/data/SplitEData.h"
#include "kyl/graphics/Camera.h"
#include "kyl/math/CompressedVector32Bits.h"
#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Data::Cloud {

using Math::Algebra::CompressedVector32Bits;
using Partition::Octree3D::VoxOctree3D;
using Primitive::ColorValue;

namespace {

// The colour word of a part: 28 bits of colour, and above them how it is lit.
constexpr std::uint32_t ColorBits = 0x0FFFFFFF;
constexpr std::uint32_t NoPartColor = 0x0FFFFFFE;  // the points keep their own
constexpr std::uint32_t OwnValues = 0x0FFFFEFE;    // they show their own values, not those of the extra data
constexpr std::uint32_t Unlit = 0x10000000;

constexpr double UnitLength = 32767.0;  // of vectors in 16 bits

int NormalTypeId() { return General::GetFactoryTypeId<ExtraData::CloudNormalExtraData>(); }

template <class T>
T* ElementOf(const GCloud::Container& container, std::size_t position) {
    return container ? static_cast<T*>(container->GetElm(position)) : nullptr;
}

void WriteDirection(short* out, const GVector3& unit) {
    const bool isValid = unit.IsValid();
    for (int k = 0; k < 3; ++k) out[k] = isValid ? short(std::clamp(unit[k], -1.0, 1.0) * UnitLength) : short(0);
}

ColorValue ColorValueAt(const GCloud::Container& colors, std::size_t position) {
    ColorValue none;
    none.SetValueFloat(ColorValue::NoValue);
    const ColorValue* const stored = ElementOf<ColorValue>(colors, position);
    return stored ? *stored : none;
}

}  // namespace

// ---- What is written

DisplayWriter::DisplayWriter(const GCloud& cloud, const DisplayRequest& request, const VoxBaseMulti* octree,
                             bool isForCamera)
    : m_Cloud(cloud),
      m_Request(request),
      m_Octree(octree),
      m_IsForCamera(isForCamera),
      m_Centre(cloud.GetBBoxCenter()),
      m_ValueMin(cloud.GetValMin()),
      m_ValueMax(cloud.GetValMax()) {
    if (cloud.GetSplitEData() && cloud.IsExtraDataDefinedOnAllPoints(SplitEDataTypeId())) {
        m_Parts = cloud.GetSplitEData();
        m_HidesPoints = std::ranges::any_of(
            m_Parts->Colors, [](std::uint32_t color) { return (color & ColorBits) == SplitEData::HiddenColor; });
    }
    ChooseArrays();
    FindSources();
}

void DisplayWriter::ChooseArrays() {
    using ExtraData::Details::GetCloudExtraDataConversionPolicy;
    DisplayRequest& r = m_Request;
    if (r.Values) m_ToDouble = GetCloudExtraDataConversionPolicy<double>(r.ExtraDataId);
    if (r.Values) m_ToFloat = GetCloudExtraDataConversionPolicy<float>(r.ExtraDataId);
    if (r.Colors) m_ToColor = GetCloudExtraDataConversionPolicy<ExtraData::Details::ToColor>(r.ExtraDataId);
    if (r.ExtraValues) m_ToIndex = GetCloudExtraDataConversionPolicy<ExtraData::Details::ToIndex>(r.ExtraDataId);

    const bool mayColorBySide = r.Colors && r.UniformColor && r.Camera && !m_Parts;
    m_KnowsScanDirections = (mayColorBySide || r.ScanDirections) && m_Cloud.IsScanningDirectionDefinedOnAllPoints();
    m_ColorsBySide = mayColorBySide && m_KnowsScanDirections;

    const int type = m_Cloud.GetType();
    const bool hasColors = type == GCloud::RgbColor || type == GCloud::Intensity || m_Parts || m_ToColor;
    const bool hasValues = type == GCloud::FloatValue || type == GCloud::Intensity;
    if (!hasColors && !m_ColorsBySide && !(r.UniformColor && !r.Camera)) r.Colors = nullptr;
    if (!m_ToDouble && !m_ToFloat && (!hasValues || m_ColorsBySide)) r.Values = nullptr;

    const bool wantsNormals = r.Normals || m_ColorsBySide, showsNormals = r.ExtraDataId == NormalTypeId();
    const bool hasNormals = m_Cloud.IsExtraDataDefinedOnAllPoints(NormalTypeId());
    const bool isAskedForStored = r.UseNormalExtraData && wantsNormals && hasNormals;
    m_UsesStoredNormals = isAskedForStored || (showsNormals && hasNormals);
    m_UsesLeafNormals = m_Octree && wantsNormals && !(m_IsForCamera ? m_UsesStoredNormals : showsNormals);
    if (!m_Octree && !isAskedForStored) r.Normals = nullptr;

    const auto report = [this](bool is, GCloud::DisplayResult bit) { m_Result |= is ? bit : 0; };
    report(r.Points, GCloud::DisplayHasPoints);
    report(r.Normals && (m_Octree || r.Camera), GCloud::DisplayHasNormals);
    report(r.Colors, GCloud::DisplayHasColors);
    report(r.Values, GCloud::DisplayHasValues);
    report(!m_IsForCamera, GCloud::DisplayIsSequential);
    report(isAskedForStored, GCloud::DisplayStoredNormals);
    report(r.ExtraValues, GCloud::DisplayHasExtraValues);
    report(r.Indices, GCloud::DisplayHasIndices);
}

void DisplayWriter::FindSources() {
    std::uint64_t index = 0;
    for (const GCloudSubset* const subset : m_Cloud.GetSubsets()) {
        Source& source = m_Sources.emplace_back();
        source.FirstIndex = index;
        index += subset->GetNumber();
        source.Colors = subset->GetColorExtraData();
        if (m_Parts) source.Parts = subset->GetExtraData(SplitEDataTypeId());
        if (m_UsesStoredNormals) source.Normals = subset->GetExtraData(NormalTypeId());
        if (m_ToDouble || m_ToFloat || m_ToColor || m_ToIndex)
            source.Extra = subset->GetExtraData(m_Request.ExtraDataId);
        source.MayKeepNormals = source.Normals && !source.Normals->IsShared();  // else other clouds would see them
        source.Positions = subset->FindScanPosStorage();
        source.Directions = subset->FindScanDirStorage();
    }
}

// ---- Parts

std::uint32_t DisplayWriter::PartColor(const GCloudSubset& subset, std::size_t position) const {
    const std::uint16_t* const part = ElementOf<std::uint16_t>(SourceOf(subset).Parts, position);
    return part && !m_Parts->Colors.empty() ? m_Parts->Colors[m_Parts->PartWith(*part)] : NoPartColor;
}

bool DisplayWriter::IsHidden(const GCloudSubset& subset, std::size_t position) const {
    return (PartColor(subset, position) & ColorBits) == SplitEData::HiddenColor;
}

// ---- Directions

GVector3 DisplayWriter::ScanDirectionOf(const PointInfo& point) const {
    const Source& source = SourceOf(*point.Subset);
    for (const ScanFeatureStorage storage : {source.Positions, source.Directions}) {
        if (storage == ScanFeatureStorage::None) continue;
        const GVector3 direction = GCloudSubset::GetScanningDirectionOfPoint(point, true, storage);
        if (direction.IsValid()) return direction.Normalized();
    }
    return {};
}

GVector3 DisplayWriter::StoredNormal(const PointInfo& point) const {
    GVector3 normal;
    const auto* const stored = ElementOf<CompressedVector32Bits>(SourceOf(*point.Subset).Normals, point.Index);
    return stored && stored->VectorGet(normal) == 0 ? point.Subset->GetMatrix() * normal : GVector3();
}

// From the neighbours, in place of a stored one that is null.
GVector3 DisplayWriter::MakeNormal(const PointInfo& point) const {
    const GVector3 toScanner = m_Request.OrientByScanDirection ? ScanDirectionOf(point) : GVector3();
    GVector3 normal;
    if (CalculateNormal(*m_Octree, point, toScanner.IsValid() ? &toScanner : nullptr, normal) != 0) return {};
    CompressedVector32Bits compressed;
    compressed.VectorSet((point.Subset->GetInverseMatrix() * normal).Normalized());
    if (const Source& source = SourceOf(*point.Subset); source.MayKeepNormals)
        *ElementOf<CompressedVector32Bits>(source.Normals, point.Index) = compressed;
    compressed.VectorGet(normal);  // as the next call will find it
    return point.Subset->GetMatrix() * normal;
}

GVector3 DisplayWriter::NormalOf(const PointInfo& point, const VoxOctree3D* leaf) const {
    GVector3 normal = StoredNormal(point);
    if (normal.IsValid()) return normal;
    if (m_IsForCamera && m_UsesStoredNormals) {
        normal = MakeNormal(point);
    } else if (leaf && leaf->normalState >= VoxOctree3D::NormalComputed) {
        normal = {leaf->leaf.normal[0], leaf->leaf.normal[1], leaf->leaf.normal[2]};
    }
    return m_IsForCamera && !normal.IsValid() ? GVector3::ZDir : normal;
}

// Returns whether the normal had to be turned to face the camera.
bool DisplayWriter::WriteNormal(std::size_t slot, const PointInfo& point, const GPointDouble& place,
                                const VoxOctree3D* leaf) const {
    const GVector3 normal = NormalOf(point, leaf);
    bool showsBack = false;
    if (const Graphics::Camera* const camera = m_Request.Camera; camera && m_Octree)
        showsBack = Dot(normal, camera->IsPerspective() ? place - camera->GetPosition() : camera->GetDirection()) > 0.0;
    if (m_Request.Normals) WriteDirection(m_Request.Normals + 3 * slot, showsBack ? -normal : normal);
    return showsBack;
}

// ---- Colours and values

// With red in the lowest byte.
std::uint32_t DisplayWriter::ColorOf(const PointInfo& point, std::uint32_t partColor, bool showsBack) const {
    if ((partColor & ColorBits) != NoPartColor) return partColor;
    const Source& source = SourceOf(*point.Subset);
    const void* const extra = m_ToColor ? ElementOf<void>(source.Extra, point.Index) : nullptr;
    const int type = m_Cloud.GetType();
    const bool hasOwn = extra || type == GCloud::RgbColor || type == GCloud::Intensity;
    if (const unsigned char* const uniform = m_Request.UniformColor; uniform && (m_IsForCamera || !hasOwn)) {
        const std::uint32_t color = uniform[0] | uniform[1] << 8 | uniform[2] << 16;
        return m_ColorsBySide && showsBack ? ~color : color;
    }
    if (extra) return m_ToColor->GetValue(extra, {&m_Cloud, point.Subset}).Value;
    std::uint8_t red, green, blue;
    ColorValueAt(source.Colors, point.Index).GetRGB(red, green, blue);
    return red | green << 8 | blue << 16;
}

float DisplayWriter::ValueOf(const PointInfo& point, std::uint32_t partColor) const {
    const Source& source = SourceOf(*point.Subset);
    if ((!m_ToDouble && !m_ToFloat) || (partColor & ColorBits) == OwnValues)
        return ColorValueAt(source.Colors, point.Index).GetValue(m_ValueMin, m_ValueMax);
    const void* const extra = ElementOf<void>(source.Extra, point.Index);
    if (!extra) return ColorValue::NoValue;
    const CloudCursorInfo where{&m_Cloud, point.Subset};
    // In double where it can be: the offset is there for values, such as times, that a float can't tell apart.
    return float((m_ToDouble ? m_ToDouble->GetValue(extra, where) : m_ToFloat->GetValue(extra, where)) -
                 m_Request.ValueOffset);
}

void DisplayWriter::Write(std::size_t slot, const PointInfo& point, const VoxOctree3D* leaf) const {
    const DisplayRequest& r = m_Request;
    const Source& source = SourceOf(*point.Subset);
    const GPointDouble place = point.Subset->GetMatrix() * GPointDouble(*point.Point);
    if (r.Points)
        for (int k = 0; k < 3; ++k) r.Points[3 * slot + k] = float(place[k] - m_Centre[k]);
    if (r.Indices) r.Indices[slot] = source.FirstIndex + point.Subset->GetBitTableConst().GetLocalIndex(point.Index);

    const std::uint32_t partColor = PartColor(*point.Subset, point.Index);
    bool showsBack = false;
    if (r.Normals && r.Colors && (partColor & ~ColorBits) == Unlit) {
        WriteDirection(r.Normals + 3 * slot, {});
    } else if (r.Normals || m_ColorsBySide || m_UsesStoredNormals) {  // before the colour, which may show it
        showsBack = WriteNormal(slot, point, place, leaf);
    }
    if (r.Colors) {
        const std::uint32_t color = ColorOf(point, partColor, showsBack);
        for (int k = 0; k < 3; ++k) r.Colors[3 * slot + k] = static_cast<unsigned char>(color >> 8 * k);
    }
    if (r.Values) r.Values[slot] = ValueOf(point, partColor);
    if (r.ExtraValues) {
        const void* const extra = m_ToIndex ? ElementOf<void>(source.Extra, point.Index) : nullptr;
        r.ExtraValues[slot] = extra ? m_ToIndex->GetValue(extra, {&m_Cloud, point.Subset}).Value : 0;
    }
    if (r.ScanDirections)
        WriteDirection(r.ScanDirections + 3 * slot,
                       m_KnowsScanDirections && !m_IsForCamera ? ScanDirectionOf(point) : GVector3());
}

}  // namespace kyl::Data::Cloud
