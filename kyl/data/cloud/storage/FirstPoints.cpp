#include "kyl/data/cloud/storage/FirstPoints.h"

#include <cstring>

#include "kyl/data/cloud/Bulk.h"
#include "kyl/math/GPointSimple.h"

namespace kyl::Data::Cloud {

namespace {

template <class T>
bool HaveSameBits(const T& a, const T& b) {
    return std::memcmp(&a, &b, sizeof(T)) == 0;
}

}  // namespace

bool FirstPoints::Follows(const PointTable& points, const Matrix3x4& frame) const {
    return m_Count == points.size() && HaveSameBits(m_Frame, frame);
}

void FirstPoints::StartFrom(const PointTable& points, const Matrix3x4& frame) {
    Clear();
    m_Frame = frame;
    for (const GPointSimple& p : points) Add(frame * GPointDouble(p));
}

bool FirstPoints::Add(const GPointDouble& world) {
    const bool isNew = IsEmpty() || !HaveSameBits(m_Runs.back().World, world);
    if (isNew) m_Runs.push_back({world, 0});
    ++m_Runs.back().Count;
    ++m_Count;
    return isNew;
}

GPointDouble FirstPoints::GetMeanWithoutStrays() const {
    std::vector<GPointDouble> places;
    for (const Run& run : m_Runs) places.push_back(run.World);
    const Bulk majority = FindMajority(places);
    std::erase_if(places, [&](const GPointDouble& p) { return !majority.IsNear(p); });
    GPointDouble sum;
    for (const GPointDouble& p : places) sum += p;
    return places.empty() ? sum : sum * (1.0 / double(places.size()));
}

void FirstPoints::Reframe(PointTable& points, const Matrix3x4& frame) {
    const Matrix3x4 toOld = m_Frame.Inverse(), toNew = frame.Inverse();
    std::size_t i = 0;
    for (const Run& run : m_Runs) {
        const GPointSimple asStored(toOld * run.World);
        for (std::size_t n = 0; n < run.Count && i < points.size(); ++n, ++i) {
            GPointSimple& p = points[i];
            p = toNew * (HaveSameBits(p, asStored) ? run.World : m_Frame * GPointDouble(p));
        }
    }
    m_Frame = frame;
}

}  // namespace kyl::Data::Cloud
