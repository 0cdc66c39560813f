/*
 * Turns a point cloud into rows of 13 floats and back. Loading reads the whole array, checks its
 * shape and order, and only then appends a point and a record for each row. Saving checks the
 * counts first, fills an array in memory and hands it over for writing. Exceptions end at the two
 * public methods and become exit codes.
 */
#include "kyl/io/cloud/NPY.h"

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ScanningInfo.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/io/cloud/NpyArray_internal.h"
#include "kyl/io/cloud/PointAppender_internal.h"
#include "kyl/platform/LargePages.h"

namespace kyl::IO::Cloud {

namespace {

struct Column {  // the first of each group
    enum : std::uint32_t { Position = 0, Direction = 3, Normal = 6, Flag = 9, Vector = 10, Count = 13 };
};

GVector3 TripleAt(const float* values) { return {values[0], values[1], values[2]}; }

void PutTriple(const GVector3& v, float* values) {
    for (unsigned axis = 0; axis < 3; ++axis) values[axis] = float(v[axis]);
}

// The number of values must be a multiple of 13, which Load has checked; otherwise the last row
// would reach past the end.
NPY::LoadOutput PointsOf(const std::vector<float>& values) {
    NPY::LoadOutput output;
    ReserveLarge(output.Records, values.size() / Column::Count);
    PointAppender appender(output.Cloud.Convert(), 0);
    GVector3 direction;
    Math::Algebra::CompressedVector32Bits normal;
    // The appender is tied to these two locals: the loop changes them, and each Add takes what
    // they hold at that moment.
    appender.Record.AddExtraData<Data::ExtraData::CloudScanDirExtraData>(direction);
    appender.Record.AddExtraData<Data::ExtraData::CloudNormalExtraData>(normal);
    for (std::size_t first = 0; first < values.size(); first += Column::Count) {
        const float* const row = &values[first];
        appender.Point = GPointDouble(TripleAt(row + Column::Position));
        direction = TripleAt(row + Column::Direction);
        // Packed into 32 bits, so a normal comes back slightly changed.
        normal.VectorSet(TripleAt(row + Column::Normal).Normalized());
        appender.Add();
        output.Records.push_back({row[Column::Flag] != 0.0f, TripleAt(row + Column::Vector)});
    }
    return output;
}

// Needs a record for each point and a count that fits 32 bits; Save makes sure of both.
NpyArray ArrayOf(const PointCloud& cloud, Collection::Span<const NPY::PointRecord> records) {
    using namespace Data::Cloud;
    NpyArray array;
    array.Header.Shape = {std::uint32_t(cloud.GetPointCount()), Column::Count};
    array.Values = MakeLarge<float>(cloud.GetPointCount() * Column::Count);
    std::size_t i = 0;
    for (auto&& [position, scanner, normal] :
         CloudRange(cloud, Component::Coordinate(), Component::CloudScanningInfo(), Component::EstimatedNormal())) {
        float* const row = &array.Values[i * Column::Count];
        // Records are matched by order alone. The index moves on only after the row was found with
        // it.
        const NPY::PointRecord& record = records[i++];
        const GVector3& direction = scanner.GetScanningDirection();
        PutTriple(GVector3(position), row + Column::Position);
        // A point without a known direction keeps the zeros its row started with.
        if (direction.IsValid()) PutTriple(direction, row + Column::Direction);
        PutTriple(normal.Value(false), row + Column::Normal);
        row[Column::Flag] = record.Flag ? 1.0f : 0.0f;
        PutTriple(record.Vector, row + Column::Vector);
    }
    return array;
}

}  // namespace

Container::Result<NPY::LoadOutput, NPY::ExitCodeLoad> NPY::Load(const LoadInput& iParam) try {
    // Tried here because ReadNpyArray reports everything by exception, which would end as Failure.
    if (!FileContainer(iParam.FilePath, EFileOpenMode::BinaryRead).IsOpen()) {
        return {{}, ExitCodeLoad::ImpossibleToOpenFile};
    }
    const auto [header, values] = ReadNpyArray(iParam.FilePath);
    const std::vector<std::uint32_t>& shape = header.Shape;
    // The length is tested first, so that shape[1] exists. Further dimensions pass only if they
    // don't change the count: (2, 13, 1) has 26 values, (2, 13, 2) has 52 and is refused.
    if (shape.size() < 2 || shape[1] != Column::Count || values.size() != std::size_t(shape[0]) * Column::Count) {
        return {{}, ExitCodeLoad::WrongShape};
    }
    if (header.IsFortranOrder) return {{}, ExitCodeLoad::Failure};
    return {PointsOf(values), ExitCodeLoad::Success};
} catch (...) {
    return {{}, ExitCodeLoad::Failure};
}

NPY::ExitCodeSave NPY::Save(const SaveInput& iParam) try {
    const std::size_t count = iParam.Cloud.GetPointCount();
    if (count == 0) return ExitCodeSave::EmptyCloud;
    // Surplus records are ignored. The upper limit is that of a shape entry, which has 32 bits.
    if (count > iParam.Records.size() || count > UINT32_MAX) return ExitCodeSave::Failure;
    WriteNpyArray(iParam.FilePath, ArrayOf(iParam.Cloud, iParam.Records));
    return ExitCodeSave::Success;
} catch (...) {
    return ExitCodeSave::Failure;
}

}  // namespace kyl::IO::Cloud
