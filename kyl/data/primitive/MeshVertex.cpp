#include "kyl/data/primitive/MeshVertex.h"

#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/math/Matrix3x3.h"

namespace kyl::Data::Primitive {

using ExtraData::MeshScanDirExtraData;

namespace {

int ScanDirId() { return General::GetFactoryTypeId<MeshScanDirExtraData>(); }

template <class Holder>
auto* ScanDirOf(Holder& extraData) {
    using Datum = std::conditional_t<std::is_const_v<Holder>, const MeshScanDirExtraData, MeshScanDirExtraData>;
    return extraData.IsEmpty() ? nullptr : static_cast<Datum*>(extraData.GetExtraData(ScanDirId()));
}

}  // namespace

void MeshVertex::CopyFrom(const MeshVertex& source, unsigned what) {
    if (what & CopyPart::Attributes) {
        TableIndex = source.TableIndex;
        Colour = source.Colour;
        Attrib = source.Attrib;
        Position = source.Position;
    }
    if (what & CopyPart::TriUsing) TriUsing = source.TriUsing;
    if (what & CopyPart::ExtraData) ExtraData = source.ExtraData;
}

void MeshVertex::PartialReset() {
    TableIndex = NoTableIndex;
    Colour.Reset();
    Scratch = nullptr;
    HolderCount = 0;
    Attrib = VertexAttrib::VertexAttributDefault;
    TriUsing = nullptr;
}

MeshVertex MeshVertex::operator*(const Matrix3x3& matrix) const { return MeshVertex(matrix * Position); }

void MeshVertex::ProductMatrixPoint(const Matrix3x3& matrix, const MeshVertex& source, MeshVertex& target) {
    target.Position = matrix * source.Position;
}

bool MeshVertex::ScanningDirectionExist() const { return ScanDirOf(ExtraData) != nullptr; }

short MeshVertex::ScanningDirectionGet(GVector3& direction) const {
    const auto* const stored = ScanDirOf(ExtraData);
    if (!stored) return NoScanningDirection;
    direction = stored->Content;
    return direction.nequals(GVector3::NullVector) ? 0 : NoScanningDirection;
}

void MeshVertex::ScanningDirectionSet(const GVector3& direction) {
    if (auto* const stored = ScanDirOf(ExtraData))
        stored->Content = direction;
    else
        ExtraData.AddExtraData(*new MeshScanDirExtraData(direction));
}

void MeshVertex::ScanningDirectionReverse() {
    if (auto* const stored = ScanDirOf(ExtraData)) stored->Content = -stored->Content;
}

void MeshVertex::ScanningDirectionReset() {
    if (!ExtraData.IsEmpty()) ExtraData.DeleteExtraData(ScanDirId());
}

}  // namespace kyl::Data::Primitive
