#include "kyl/data/cloud/query/PointSelection.h"

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/primitive/PointInfo.h"

namespace kyl::Data::Cloud {

PointSelection::PointSelection(const GCloud& source, const Math::Algebra::GVector3& translation)
    : m_Selected(source.GetClone()), m_Source(&source) {
    *m_Selected += translation;
}
PointSelection::PointSelection(PointSelection&& other) noexcept = default;
PointSelection::~PointSelection() = default;

void PointSelection::select(const GCloudPointRef& point) { m_Selected->SetBit(point, true); }

void PointSelection::select(int index) {
    std::size_t position = 0;
    unsigned subset = 0;
    if (index >= 0 && m_Source->GetGlobalSubsetIndexFromLocalIndex(std::size_t(index), position, subset) == 0)
        select(GCloudPointRef{subset, std::uint32_t(position)});
}

void PointSelection::ApplySelection(GCloud& out) const { out = *m_Selected; }

}  // namespace kyl::Data::Cloud
