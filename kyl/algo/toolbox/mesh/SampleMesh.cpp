// Vertices and samples go into two clouds: only the samples are thinned out, to the room that the vertices leave.
#include "kyl/algo/toolbox/mesh/SampleMesh.h"

#include <algorithm>
#include <limits>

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

class Collector {
public:
    explicit Collector(bool withNormals) : m_WithNormals(withNormals) {
        if (withNormals) m_Record.AddExtraData<CloudNormalExtraData>(m_Normal);
    }

    void Add(const GPointDouble& p, const GVector3& normal, PointCloud& cloud) {
        if (m_WithNormals) {
            m_LacksNormal |= normal.SquareLength() == 0.0;
            m_Normal.VectorSet(normal);
        }
        m_Record.Point = &p;
        cloud.AddPoint(m_Record, true);
    }
    bool LacksNormal() const { return m_LacksNormal; }

private:
    const bool m_WithNormals;
    bool m_LacksNormal = false;
    CloudNormalExtraData::Value m_Normal;
    Data::Cloud::GCloudPointData m_Record;
};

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
    if (!(iParam.SamplingStep > Math::Utility::ZERO_DBLE)) return {{}, ExitCode::InvalidStep};
    if (iParam.MaxPointCount == 0u) return {{}, ExitCode::ZeroMaxPointCount};
    if (!options && !mesh.Triangles.empty()) return {{}, ExitCode::InvalidSamplingMode};

    Collector collector(iParam.ComputeNormals);
    Partition::KnownPlaces known(Math::Utility::s_AbsoluteAccuracy);
    PointCloud vertices, samples;
    if (iParam.IncludeVertices) {
        for (const MeshVertex* const v : mesh.Vertices) {
            ThrowIfStopped(iParam.ProgressBar);
            if (known.Add(v->Position)) collector.Add(v->Position, v->GetCompressedNormal(), vertices);
        }
    }
    if (collector.LacksNormal()) return {{}, ExitCode::MissingNormal};

    constexpr unsigned Unlimited = std::numeric_limits<unsigned>::max();
    const auto most = unsigned(std::min<std::uint64_t>(iParam.MaxPointCount.value_or(Unlimited), Unlimited));
    if (iParam.IncludeVertices && most < mesh.Vertices.size()) return {{}, ExitCode::Success};
    const unsigned room = most - unsigned(vertices.GetPointCount());
    if (room == 0 || mesh.Triangles.empty()) return {vertices, ExitCode::Success};

    ForEachSample(mesh, iParam.SamplingStep, *options, iParam.MaxPointCount ? room : 0, iParam.ProgressBar, known,
                  [&](const GPointDouble& p, const GVector3& normal) { collector.Add(p, normal, samples); });
    if (collector.LacksNormal()) return {{}, ExitCode::MissingNormal};
    ThrowIfStopped(iParam.ProgressBar);
    if (samples.GetPointCount() > room) samples.Convert().Reduce(room, nullptr);
    if (samples.GetPointCount() > room) return {{}, ExitCode::InconsistentSampling};

    if (vertices.IsEmpty()) return {samples, ExitCode::Success};
    vertices.AddCloud(samples);
    return {vertices, ExitCode::Success};
}

}  // namespace kyl::Algo::MeshToolbox
