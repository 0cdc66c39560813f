// Triangles are sampled one by one, and points at the same place are welded. Under a limit, the step grows with the
// surface, so that no more than some ten times the wanted number are ever made.
#include <algorithm>
#include <array>
#include <cmath>
#include <span>
#include <vector>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/GCloudPointData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/primitive/TriangleUtils.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/query/SurfaceSamples_internal.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/Scope.h"

namespace kyl::Data::Surface {

using Primitive::TriangleUtils;

namespace {

// While it lives, the cloud is moved so that the centre is its origin: there floats are finest.
class CentredOutput {
public:
    CentredOutput(Cloud::GCloud& cloud, const GPointDouble& centre, bool withNormals)
        : m_Cloud(cloud), m_Centre(centre), m_MoveBack([this] { m_Cloud += m_Centre; }) {
        m_Cloud += -m_Centre;
        if (withNormals) m_Record.AddExtraData<ExtraData::CloudScanDirExtraData>(m_Normal);
    }

    void Add(const GPointDouble& p, const GVector3& normal) {
        const GPointDouble place = p - m_Centre;
        m_Record.Point = &place;
        m_Normal = normal;
        m_Cloud.AddPoint(m_Record, true);
    }

private:
    Cloud::GCloud& m_Cloud;
    GVector3 m_Centre;
    ScopeBase m_MoveBack;
    GVector3 m_Normal;
    Cloud::GCloudPointData m_Record;
};

short PatchOption(const Triangle& t, int options) {
    if (options & GPolyhedron::SampleFlat) return 0;
    const bool isSmooth = (options & GPolyhedron::SampleSmooth) || TriangleUtils::HasExactNormals(t);
    return isSmooth ? TriangleUtils::OnSmoothPatch : 0;
}

}  // namespace

void ForEachSample(const GPolyhedron& mesh, double step, int options, unsigned maximumCount, Thermometer* gauge,
                   Partition::KnownPlaces& known,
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

    std::array<GPointDouble, 32> next;  // they are looked up together
    std::size_t i = 0;
    auto source = sources.begin();
    const Triangle* of = nullptr;
    GVector3 normal;
    for (auto sample = samples.cbegin(); i < samples.GetPointCount();) {
        ThrowIfStopped(gauge);
        const std::span places(next.data(), std::min(next.size(), samples.GetPointCount() - i));
        for (GPointDouble& p : places) p = *sample, ++sample, known.Expect(p);
        for (const GPointDouble& p : places) {
            if (i++ == source->End) ++source;
            if (!known.Add(p)) continue;
            if (of != source->Of) of = source->Of, normal = of->GetNormal(1);
            take(p, normal);
        }
    }
}

void GPolyhedron::Sample(double step, Cloud::GCloud& cloud, int options, unsigned maximumCount,
                         Thermometer* progress) const {
    const bool withVertices = !(options & SampleWithoutVertices), isLimited = maximumCount != 0;
    if (options & SampleWithNormals) UpdateCompressedNormal(NormalUpdate::VerticesAndTriangles);
    if (isLimited && withVertices && maximumCount < Vertices.size()) return cloud.Empty();

    CentredOutput output(cloud, GetCentroid(), options & SampleWithNormals);
    Partition::KnownPlaces known(Math::Utility::s_AbsoluteAccuracy);
    if (withVertices) {
        for (const MeshVertex* v : Vertices)
            if (known.Add(v->Position)) output.Add(v->Position, v->GetCompressedNormal());
    }
    if (std::abs(step) > Math::Utility::ZERO_DBLE) {
        ForEachSample(*this, std::abs(step), options, maximumCount, progress, known,
                      [&](const GPointDouble& p, const GVector3& normal) { output.Add(p, normal); });
    }
    if (isLimited && cloud.GetNumber() > maximumCount) cloud.Reduce(maximumCount, nullptr);
}

}  // namespace kyl::Data::Surface
