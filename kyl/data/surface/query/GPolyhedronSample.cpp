// Triangles are sampled one by one, and points at the same place are welded. Under a limit, the step grows with the
// surface, so that no more than some ten times the wanted number are ever made.
#include <cmath>
#include <vector>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/GCloudPointData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/primitive/TriangleUtils.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/query/SurfaceSamples_internal.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/LargePages.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/Scope.h"

namespace kyl::Data::Surface {

using Primitive::TriangleUtils;

namespace {

// Adds each place once. While it lives, the cloud is moved so that the centre is its origin: there floats are finest.
class WeldedOutput {
public:
    WeldedOutput(Cloud::GCloud& cloud, const GPointDouble& centre, bool withNormals)
        : m_Cloud(cloud), m_Centre(centre), m_MoveBack([this] { m_Cloud += m_Centre; }) {
        m_Cloud += -m_Centre;
        if (withNormals) m_Record.AddExtraData<ExtraData::CloudScanDirExtraData>(m_Normal);
    }

    void Add(const GPointDouble& p, const GVector3& normal) {
        const GPointDouble place = p - m_Centre;
        if (!m_Welder.IsNew(place)) return;
        m_Record.Point = &place;
        m_Normal = normal;
        m_Cloud.AddPoint(m_Record, true);
    }

private:
    Cloud::GCloud& m_Cloud;
    GVector3 m_Centre;
    ScopeBase m_MoveBack;
    PlaceWelder m_Welder;
    GVector3 m_Normal;
    Cloud::GCloudPointData m_Record;
};

short PatchOption(const Triangle& t, int options) {
    if (options & GPolyhedron::SampleFlat) return 0;
    const bool isSmooth = (options & GPolyhedron::SampleSmooth) || TriangleUtils::HasExactNormals(t);
    return isSmooth ? TriangleUtils::OnSmoothPatch : 0;
}

}  // namespace

Partition::PointCells PlaceWelder::CellsFor(std::size_t count) {
    constexpr double Width = 16.0;  // of a cell, in accuracies
    return {count, Math::Utility::s_AbsoluteAccuracy, Width};
}

bool PlaceWelder::IsNew(const GPointDouble& p) {
    bool isKnown = false;
    m_Cells.ForEachNear(p, [&](std::uint32_t i) {
        const double square = (m_Places[i] - p).SquareLength();
        return isKnown = square < Math::Utility::s_AbsoluteAccuracySquare || square == 0.0;
    });
    if (isKnown) return false;
    if (m_Places.size() == m_Room) {
        m_Room *= 4;
        m_Cells = CellsFor(m_Room);
        for (std::uint32_t i = 0; i < m_Places.size(); ++i) m_Cells.Add(i, m_Places[i]);
    }
    m_Cells.Add(std::uint32_t(m_Places.size()), p);
    AppendLarge(m_Places, p);
    return true;
}

void ForEachSample(const GPolyhedron& mesh, double step, int options, unsigned maximumCount, Thermometer* gauge,
                   const std::function<void(const GPointDouble& point, const GVector3& normal)>& take) {
    struct Source {
        const Triangle* Of;
        std::size_t End;  // of its samples
    };
    std::vector<Source> sources;
    Cloud::PointCloud samples;
    General::ThermProgress progress(gauge, mesh.Triangles.size());
    // Under a limit, some ten times as many samples are enough to choose from. Small triangles keep a few of their own.
    const double enough = maximumCount == 0 ? 0.0 : std::sqrt(mesh.GetSurface() / (10.0 * maximumCount));
    for (const Triangle* t : mesh.Triangles) {
        const double spacing = enough > step ? std::clamp(std::sqrt(t->GetArea()), step, enough) : step;
        TriangleUtils::Sample(*t, spacing, samples, PatchOption(*t, options), 0.0);
        const std::size_t count = samples.GetPointCount();
        if (count > (sources.empty() ? 0 : sources.back().End)) sources.push_back({t, count});
        progress.Progress(1, ProgressMode::Increment);
    }

    auto sample = samples.cbegin();
    std::size_t i = 0;
    for (const auto& [triangle, end] : sources) {
        ThrowIfStopped(gauge);
        const GVector3 normal = triangle->GetNormal(1);
        for (; i < end; ++i, ++sample) take(*sample, normal);
    }
}

void GPolyhedron::Sample(double step, Cloud::GCloud& cloud, int options, unsigned maximumCount,
                         Thermometer* progress) const {
    const bool withVertices = !(options & SampleWithoutVertices), isLimited = maximumCount != 0;
    if (options & SampleWithNormals) UpdateCompressedNormal(NormalUpdate::VerticesAndTriangles);
    if (isLimited && withVertices && maximumCount < Vertices.size()) return cloud.Empty();

    WeldedOutput output(cloud, GetCentroid(), options & SampleWithNormals);
    if (withVertices) {
        for (const MeshVertex* v : Vertices) output.Add(v->Position, v->GetCompressedNormal());
    }
    if (std::abs(step) > Math::Utility::ZERO_DBLE) {
        ForEachSample(*this, std::abs(step), options, maximumCount, progress,
                      [&](const GPointDouble& p, const GVector3& normal) { output.Add(p, normal); });
    }
    if (isLimited && cloud.GetNumber() > maximumCount) cloud.Reduce(maximumCount, nullptr);
}

}  // namespace kyl::Data::Surface
