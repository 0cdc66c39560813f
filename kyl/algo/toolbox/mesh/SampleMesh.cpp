// Vertices and samples go into two clouds: only the samples are thinned out, to the room that the vertices leave.
#include "kyl/algo/toolbox/mesh/SampleMesh.h"

#include <algorithm>
#include <limits>
#include <span>
#include <vector>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/GCloudPointData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/query/SurfaceSamples_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"

namespace kyl::Algo::MeshToolbox {

using Data::ExtraData::CloudNormalExtraData;
using Mode = SampleMesh::Mode;
using ExitCode = SampleMesh::ExitCode;

namespace {

// Adds points with their normals, using one record for all of them. The record is tied to m_Normal
// once, in the constructor, so Add only has to overwrite that value before each point.
class Collector {
public:
    explicit Collector(PointCloud& cloud) : m_Cloud(cloud) { m_Record.AddExtraData<CloudNormalExtraData>(m_Normal); }

    void Add(const GPointDouble& p, const GVector3& normal) {
        // Stays set after the first zero normal. The point is added all the same; Compute drops
        // the whole cloud afterwards.
        m_LacksNormal |= normal.SquareLength() == 0.0;
        m_Normal.VectorSet(normal);
        m_Record.Point = &p;
        m_Cloud.AddPoint(m_Record, true);
    }
    bool LacksNormal() const { return m_LacksNormal; }

private:
    PointCloud& m_Cloud;
    bool m_LacksNormal = false;
    CloudNormalExtraData::Value m_Normal;
    Data::Cloud::GCloudPointData m_Record;
};

// Many at once to an empty cloud, but for the first ones, which its frame follows.
void AddDifferent(std::span<const GPointDouble> places, PointCloud& cloud, const Thermometer* onlyForStop) {
    constexpr std::size_t First = 16, Many = 4096;
    for (const GPointDouble& p : places.first(std::min(places.size(), First))) cloud.AddPoint(p);
    // Taken only after the first points, because they settle the frame. The others are brought
    // into it here, as AddPointsInMemory gets them in the cloud's own coordinates.
    const Math::Algebra::Matrix3x4 toFrame = cloud.Convert().GetInverseMatrix(0);
    std::vector<Math::Algebra::GPointSimple> next;
    // 5000 places give 16 single points, then blocks of 4096 and 888. With 16 or fewer the loop
    // doesn't run. A stop is noticed once per block.
    for (std::size_t i = First; i < places.size(); i += Many) {
        ThrowIfStopped(onlyForStop);
        next.clear();
        for (const GPointDouble& p : places.subspan(i, std::min(Many, places.size() - i)))
            next.emplace_back(toFrame * p);
        cloud.Convert().AddPointsInMemory(next);
    }
}

// 0 is a valid option, so an unknown mode needs the empty optional to be told apart.
std::optional<int> OptionsFor(Mode mode) {
    switch (mode) {
        case Mode::SmoothIfExactNormals:
            return 0;
        case Mode::SmoothIfAnyNormals:
            return GPolyhedron::SampleSmooth;
        case Mode::Flat:
            return GPolyhedron::SampleFlat;
    }
    return std::nullopt;
}

}  // namespace

Result<PointCloud, ExitCode> SampleMesh::Compute(const Input& iParam) {
    const GPolyhedron& mesh = iParam.SourceMesh.Convert();
    const std::optional<int> options = OptionsFor(iParam.SamplingMode);
    // Written as a negation so that NaN is refused too.
    if (!(iParam.SamplingStep > Math::Utility::ZERO_DBLE)) return {{}, ExitCode::InvalidStep};
    if (iParam.MaxPointCount == 0u) return {{}, ExitCode::ZeroMaxPointCount};
    // Past this line options can be empty only for a mesh without triangles, and that returns
    // before options is read.
    if (!options && !mesh.Triangles.empty()) return {{}, ExitCode::InvalidSamplingMode};

    PointCloud vertices, samples;
    // The places already taken by vertices. SampleSurface gets them too, since each place may come
    // only once.
    std::vector<GPointDouble> known;
    if (iParam.IncludeVertices) {
        const std::vector<const MeshVertex*> different = VerticesAtDifferentPlaces(mesh);
        ThrowIfStopped(iParam.ProgressBar);
        known.reserve(different.size());
        for (const MeshVertex* const v : different) known.push_back(v->Position);
        if (iParam.ComputeNormals) {
            Collector collector(vertices);
            for (const MeshVertex* const v : different) collector.Add(v->Position, v->GetCompressedNormal());
            if (collector.LacksNormal()) return {{}, ExitCode::MissingNormal};
        } else {
            AddDifferent(known, vertices, iParam.ProgressBar);
        }
    }

    constexpr unsigned Unlimited = std::numeric_limits<unsigned>::max();
    // Clamped before the cast: a limit of 2^32 + 5 would otherwise wrap round to 5.
    const auto most = unsigned(std::min<std::uint64_t>(iParam.MaxPointCount.value_or(Unlimited), Unlimited));
    // Has to come before the unsigned subtraction below, which would wrap round if the vertices
    // were more than the limit. With 42 vertices, a limit of 41 ends here, 42 leaves no room, and
    // 43 leaves room for one sample.
    if (iParam.IncludeVertices && most < VerticesOfTriangles(mesh).size()) return {{}, ExitCode::Success};
    const unsigned room = most - unsigned(vertices.GetPointCount());
    if (room == 0 || mesh.Triangles.empty()) return {vertices, ExitCode::Success};

    // 0 stands for no limit here. A real room can't be mistaken for it, as a room of 0 has
    // returned above.
    const auto found =
        SampleSurface(mesh, iParam.SamplingStep, *options, iParam.MaxPointCount ? room : 0, iParam.ProgressBar, known);
    if (iParam.ComputeNormals) {
        Collector collector(samples);
        found.ForEachTriangle([&](std::span<const GPointDouble> places, const GVector3& normal) {
            ThrowIfStopped(iParam.ProgressBar);
            // All points of a triangle share its normal, so one triangle without area that has
            // points is enough for MissingNormal.
            for (const GPointDouble& p : places) collector.Add(p, normal);
        });
        if (collector.LacksNormal()) return {{}, ExitCode::MissingNormal};
    } else {
        AddDifferent(found.Places, samples, iParam.ProgressBar);
    }
    ThrowIfStopped(iParam.ProgressBar);
    if (samples.GetPointCount() > room) samples.Convert().Reduce(room, nullptr);
    // Counted again, because the result is refused rather than returned above the limit.
    if (samples.GetPointCount() > room) return {{}, ExitCode::InconsistentSampling};

    if (vertices.IsEmpty()) return {samples, ExitCode::Success};
    // The samples go behind the vertices, so the vertices keep the first indices.
    vertices.AddCloud(samples);
    return {vertices, ExitCode::Success};
}

}  // namespace kyl::Algo::MeshToolbox
