// Adding a point to a cloud involves its octree and its frames. So once the frame of a subset has settled, points are
// gathered and added in large batches, on all cores. When there are more than twice as many as wanted, the cloud is
// thinned out.
#include "kyl/io/cloud/PointAppender_internal.h"

#include <algorithm>
#include <cstring>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/storage/FirstPoints.h"
#include "kyl/data/cloud/storage/GCloudExtraDataContainer.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::IO::Cloud {

using Data::Cloud::GCloudExtraDataContainer;

PointAppender::PointAppender(Data::Cloud::GCloud& cloud, unsigned maxPoints, Ranges ranges)
    : m_Ranges(ranges), m_Cloud(cloud), m_MaxPoints(maxPoints) {
    Record.Point = &Point;
    Record.Color = &Value;
    m_Count = cloud.GetNumber();
    m_CrowdedAt = maxPoints == 0 ? std::numeric_limits<std::uint64_t>::max() : 2 * std::uint64_t(maxPoints);
}

// The points before a damaged place stay.
PointAppender::~PointAppender() {
    try {
        Flush();
    } catch (...) {
        HandleException();
    }
}

// A normal table judges each point by itself, and values of other types come in many forms.
bool PointAppender::MayWait() const {
    const int intensity = General::GetFactoryTypeId<Data::ExtraData::CloudIntensityTempExtraData>();
    return m_MaxPoints == 0 && m_Ranges == Ranges::AreSetLater && !m_Cloud.NormalTableGet() &&
           std::ranges::all_of(Record.ExtraData, [&](const auto& entry) { return entry.Type == intensity; });
}

void PointAppender::Add() {
    constexpr std::size_t Batch = 1 << 17;  // points that wait until they are stored together
    if (m_Places.empty() && (!IsSettled() || !MayWait())) {
        if (m_Cloud.AddPoint(Record, true) >= 0 && ++m_Count > m_CrowdedAt) ThinOut();
        return;
    }
    m_Places.push_back(Point);
    if (Record.HasColor) m_Colors.push_back(Record.Color->Word);
    if (!Record.ExtraData.empty()) m_Intensities.push_back(*static_cast<const float*>(Record.ExtraData[0].Value));
    if (m_Places.size() == Batch) Flush();
}

// The frame of a subset follows its first points, until there are enough at different places.
bool PointAppender::IsSettled() {
    constexpr std::size_t Enough = Data::Cloud::FirstPoints::Most + 1;
    if (m_PlacesSeen < Enough && std::memcmp(&Point, &m_LastPlace, sizeof Point) != 0) {
        ++m_PlacesSeen;
        m_LastPlace = Point;
    }
    return m_PlacesSeen == Enough && Record.Subset >= 0;
}

void PointAppender::Flush() {
    if (m_Places.empty()) return;
    if (!m_WithoutOctree) m_WithoutOctree.emplace(m_Cloud);
    // Taken out, so that none is added twice when memory ends.
    std::vector<Math::Algebra::GPointDouble> places = std::exchange(m_Places, {});
    std::vector<std::uint32_t> colours = std::exchange(m_Colors, {});
    std::vector<float> intensities = std::exchange(m_Intensities, {});

    Data::Cloud::GCloudSubset& subset = *m_Cloud.GetSubsets()[std::size_t(Record.Subset)];
    const std::size_t start = subset.GetTotalNumber();
    m_Locals.resize(places.size());
    const auto forEach = [&](const auto& call) {
        Multithread::TBBHelper::ParallelForEach(Multithread::Indices<std::size_t>(0, places.size(), 8192), call);
    };
    forEach([&](std::size_t i) { m_Locals[i] = subset.GetInverseMatrix() * places[i]; });
    subset.AddPointsInMemory(m_Locals);

    if (const auto container = subset.GetColorExtraData()) {
        const void* const last = container->GetElm(start - 1);  // what points without a colour get
        forEach([&](std::size_t i) { container->SetElement(start + i, colours.empty() ? last : &colours[i]); });
    }
    if (!intensities.empty()) {
        const auto container = subset.GetExtraData(Record.ExtraData[0].Type);
        forEach([&](std::size_t i) { container->SetElement(start + i, &intensities[i]); });
    }

    const auto giveBack = [](auto& memory, auto& elements) {
        elements.clear();
        memory.swap(elements);
    };
    giveBack(m_Places, places);
    giveBack(m_Colors, colours);
    giveBack(m_Intensities, intensities);
}

void PointAppender::ThinOut() {
    if (m_MaxPoints == 0 || m_Count <= m_MaxPoints) return;
    m_Cloud.Reduce(m_MaxPoints, nullptr);
    Record.Subset = -1;  // the cloud has new ones
    m_Count = m_Cloud.GetNumber();
    m_CrowdedAt = 2 * std::max<std::uint64_t>(m_MaxPoints, m_Count);  // what failed isn't tried again with each point
}

}  // namespace kyl::IO::Cloud
