// A sample of the points, judged as the march would judge them: it shows where that will have trouble, and why.
#include <array>

#include "kyl/algo/extraction/border/BorderInCloudExtractor_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/GCloudPointData.h"
#include "kyl/data/primitive/ColorValue.h"
#include "kyl/math/Vectors_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Extraction::Details {

namespace {

// The values serve as positions in the array of clouds below, so the two orders must be changed
// together.
enum class PointClass { Interior, Border, MultiLayer, Ambiguous, AmbiguousBorder };

// Judges the sample on all cores, a block at a time, and hands points and verdicts over in order.
template <class Judge, class Take>
void ForEachSample(const Extractor& extractor, double budgetInMinutes, Thermometer* progress, const Judge& judge,
                   const Take& take) {
    constexpr double SamplesPerMinute = 93'750.0;  // fixed, lest the result depend on the machine's speed
    constexpr Index Block = 50'000;                // points that are judged side by side
    // The index that stands for no point is used as the number of points, one past the last valid
    // index.
    const Index points = extractor.NoPoint();
    const double wanted = budgetInMinutes * SamplesPerMinute;
    // The division rounds down, so the sample may exceed what was wanted: a million points and 2
    // minutes want 187,500, which gives a stride of 5 and 200,000 samples. A budget of zero, or
    // one that covers more than the cloud, takes every point.
    const Index stride = wanted >= 1.0 && wanted <= double(points) ? points / Index(wanted) : 1;
    // Rounds up, so that the last partial stride has its sample too: 10 points at a stride of 3
    // give 4 samples, at 0, 3, 6 and 9.
    const Index samples = (points + stride - 1) / stride;
    for (Index first = 0; first < samples; first += Block) {
        const Index count = std::min(Block, samples - first);
        Thermometer share(double(count) / double(samples), progress);
        // The judge runs on several threads at once and may only read what they share. The
        // verdicts are taken in the loop below, one after another, so that step can add to clouds
        // without a lock.
        const auto verdicts = TestEach(
            count, [&](Index k) { return judge((first + k) * stride); }, &share);
        for (Index k = 0; k < count; ++k)
            if (const GPointDouble point = extractor.GetPoint((first + k) * stride); IsFinite(point))
                take(point, verdicts[k]);
    }
}

void AddWithValue(GCloud& cloud, const GPointDouble& point, double value) {
    Data::Primitive::ColorValue colour;
    colour.SetValueFloat(float(value));
    Data::Cloud::GCloudPointData data;
    // The data holds the addresses of the point and of the local colour, so both must live until
    // the call below has returned.
    data.Point = &point, data.Color = &colour, data.HasColor = true;
    cloud.AddPoint(data, true);
}

}  // namespace

void Extractor::SegmentCloudPerAmbiguity(GCloud* interior, GCloud* border, GCloud* multiLayer, GCloud* ambiguous,
                                         GCloud* ambiguousBorder, double budgetInMinutes, Thermometer* progress) const {
    const bool permute = m_EnablePermutations, filter = m_UseNormalFilter;
    const auto classify = [&](Index index) {
        Neighborhood around, flat;
        // The border test goes first: a point on a border isn't examined for layers. It also fills
        // the neighbourhood that the later steps use.
        if (TestBorder(
                *this, index,
                {.Permute = permute, .Filter = filter, .Around = &around, .CountAll = true, .Radius = m_HoleThreshold}))
            return PointClass::Border;
        std::uint8_t layerCount = 0;
        const EMultiLayerType type = IsInMultiLayers(around, layerCount, &flat);
        // Opposite or noisy layers lead on to the tests below, even if the flag for multiple
        // layers is set as well.
        if (!(type & (eMultiLayersOpposite | eNoisyLayers)))
            return type & eMultiLayers ? PointClass::MultiLayer : PointClass::Interior;

        // Only a neighbourhood higher than wide, whose mean offset along the axis stays below 0.6
        // of its height, gets the second border test. With a height of 2 and a radius of 1.5, an
        // offset of 1.3 is ambiguous at once, since 1.2 <= 1.3, while one of 1.0 goes on.
        const double height = around.MaxAbsHeight;
        if (height <= around.MaxRadius || 0.6 * height <= std::abs(Dot(around.LocalAxis.Direction, around.MeanOffset)))
            return PointClass::Ambiguous;
        CorrectCylindricCoordsByPermutation(flat, permute, filter, nullptr);
        return IsNeighborhoodOnBorder(flat, permute, filter, VoidAngle, false, nullptr) ? PointClass::AmbiguousBorder
                                                                                        : PointClass::Ambiguous;
    };
    const std::array clouds{interior, border, multiLayer, ambiguous, ambiguousBorder};
    ForEachSample(*this, budgetInMinutes, progress, classify, [&](const GPointDouble& point, PointClass verdict) {
        if (GCloud* const cloud = clouds[std::size_t(verdict)]) cloud->AddPointInMemory(point);
    });
    // Done once, after the last point: within the loop above, earlier points would be scaled again
    // with each new one. Each class needs a cloud of its own, as one passed twice would be scaled
    // twice. Null drops the points of that class.
    for (GCloud* const cloud : clouds)
        if (cloud) *cloud *= m_FromWorkingScale;
}

void Extractor::SegmentCloudPerLocalDensity(GCloud* density, GCloud* agreement, double budgetInMinutes,
                                            Thermometer* progress) const {
    // The agreement is optional, the density isn't: without it nothing is computed.
    if (!density) return;
    struct Measures {
        double Density, Agreement;
    };
    const auto measure = [&](Index index) {
        Neighborhood around;
        // Only the neighbourhood is wanted here, so the verdict is dropped.
        TestBorder(*this, index,
                   {.Permute = m_EnablePermutations,
                    .Filter = m_UseNormalFilter,
                    .Around = &around,
                    .CountAll = true,
                    .Radius = m_HoleThreshold});
        const GVector3 normal = GetNormalAt(index).Normalized();
        double cosines = 0.0, radii = 0.0;
        for (const CylindricCoords& c : around.Neighbors) {
            // Weighted by radius, so distant neighbours count for more. Cosines of 1 at radius 1
            // and 0.6 at radius 3 give 2.8 / 4 = 0.7.
            cosines += Dot(GetNormalAt(c.Index).Normalized(), normal) * c.Radius;
            radii += c.Radius;
        }
        // The density is per length of radius, not per area: 40 neighbours that stand for 3 points
        // each within a radius of 2 give 60.
        return Measures{double(around.Neighbors.size()) * around.PointsPerNeighbor / around.MaxRadius, cosines / radii};
    };
    ForEachSample(*this, budgetInMinutes, progress, measure, [&](const GPointDouble& point, const Measures& measures) {
        AddWithValue(*density, point, measures.Density);
        if (agreement) AddWithValue(*agreement, point, measures.Agreement);
    });
    for (GCloud* const cloud : {agreement, density})
        if (cloud) *cloud *= m_FromWorkingScale;
}

}  // namespace kyl::Algo::Extraction::Details
