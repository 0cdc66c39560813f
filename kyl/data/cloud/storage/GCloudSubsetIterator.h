// Walks over the points of one subset. To walk over a cloud, use CloudRange.
#pragma once

#include "kyl/data/cloud/storage/GCloudData.h"
#include "kyl/data/cloud/storage/GCloudSubset.h"

namespace kyl::Data::Cloud {

class GCloudSubset::Iterator {
public:
    // From the point of that rank; with allPoints, over all stored points, selected or not.
    Iterator(const GCloudSubset& subset, std::size_t start, bool allPoints);

    bool IsValid() const { return m_Position < m_Subset->GetTotalNumber(); }  // false at the end
    bool Increment() {                                                        // returns IsValid
        if (m_Dense) {
            ++m_Position;
        } else if (const std::size_t step = m_Bits.Increment()) {
            m_Position += step;
        } else {
            m_Position = m_Subset->GetTotalNumber();
        }
        return IsValid();
    }

    // Of a valid iterator.
    const GPointSimple& GetPoint() const { return m_Subset->GetData().GetPoints()[m_Position]; }
    GPointDouble GetWorldPoint() const { return GetMatrix() * GPointDouble(GetPoint()); }
    std::size_t GetPosition() const { return m_Position; }
    const Matrix3x4& GetMatrix() const { return m_Subset->GetMatrix(); }

private:
    LightTableOfBit::Iterator m_Bits;
    const GCloudSubset* m_Subset;
    std::size_t m_Position;
    bool m_Dense;
};

}  // namespace kyl::Data::Cloud
