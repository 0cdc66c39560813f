#include <algorithm>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/GCloudAttributeSet.h"
#include "kyl/data/cloud/GCloudData.h"
#include "kyl/data/cloud/ScopeOctreeRegen.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Data::Cloud {

using namespace Multithread;

// ---- Moving: by the frames of the subsets, which costs nothing per point. Only a scale must reach the points.

void GCloud::operator+=(const GVector3& translation) {
    if (translation.equals({})) return;
    const ScopeOctreeRegen scope(*this);
    for (GCloudSubset* const subset : m_Subsets) {
        Matrix3x4 frame = subset->GetMatrix();
        frame.t += translation;
        subset->SetMatrix(frame, false);
    }
}

bool GCloud::operator*=(const Matrix3x4& matrix) {
    if (!GComp::operator*=(matrix)) return false;
    if (matrix.Linear() == Matrix3x3()) {
        *this += matrix.t;
        return true;
    }
    const ScopeOctreeRegen scope(*this);
    if (!matrix.IsDiagonalAndPositive()) {
        for (GCloudSubset* const subset : m_Subsets) subset->SetMatrix(matrix * subset->GetMatrix(), false);
        return true;
    }
    GCloud own(*this, true, false);  // has all its points for itself
    SwapSubsets(*this, own);
    for (GCloudSubset* const subset : m_Subsets) {
        const Matrix3x4 frame = subset->GetMatrix();
        const Matrix3x4 scale(subset->GetInverseMatrix().Linear() * matrix.Linear() * frame.Linear());
        GCloudData& data = subset->GetData();
        TBBHelper::ParallelForEach(TBBHelper::MakeBlockedRange(data.GetPoints(), 8192),
                                   [&](GPointSimple& p) { p = scale * GPointDouble(p); });
        GCloudAttributeSetTable& attributes = data.GetAttributeSets();
        attributes.GetAttributeSet<Attribute::CloudStripe>().Transform(scale);
        attributes.GetAttributeSet<Attribute::CloudTile>().Transform(scale);
        attributes.GetAttributeSet<Attribute::CloudPatch>().Transform(scale);
        subset->SetMatrix(Matrix3x4(frame.Linear(), (matrix * GPointDouble(frame.t)) - GPointDouble()), false);
    }
    return true;
}

// ---- Measuring

Math::Algebra::GPointDouble GCloud::GetLowerPoint() const {
    GPointDouble lower, upper;
    GPointDouble::BoundingBox_Init(lower, upper);
    for (const GCloudSubset* const subset : m_Subsets) {
        if (subset->GetNumber() > 0) subset->GetLowerPoint().BoundingBox_Update(lower, upper);
    }
    return lower;
}

Math::Algebra::GPointDouble GCloud::GetUpperPoint() const {
    GPointDouble lower, upper;
    GPointDouble::BoundingBox_Init(lower, upper);
    for (const GCloudSubset* const subset : m_Subsets) {
        if (subset->GetNumber() > 0) subset->GetUpperPoint().BoundingBox_Update(lower, upper);
    }
    return upper;
}

double GCloud::GetMaxDimension() const {
    const GVector3 extent = GetUpperPoint() - GetLowerPoint();
    return std::max(extent.z, std::max(extent.y, extent.x));
}

void GCloud::UpdateBoundingBox() {
    for (GCloudSubset* const subset : m_Subsets) subset->UpdateBoundingBox();
}

short GCloud::GetCentroid(GPointDouble& centroid) const {
    const std::size_t count = GetNumber();
    if (count == 0) return 1;
    GPointDouble sum;
    for (const GCloudSubset* const subset : m_Subsets) {
        if (subset->GetNumber() > 0) sum += subset->GetCentroid() * double(subset->GetNumber());
    }
    centroid = sum / double(count);
    return 0;
}

}  // namespace kyl::Data::Cloud
