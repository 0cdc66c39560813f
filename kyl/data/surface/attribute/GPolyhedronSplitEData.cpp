// The parts in colours into which the triangles of a mesh may be divided.
#include "kyl/data/surface/attribute/SplitEDataParts_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Data::Surface {

unsigned GPolyhedron::GetSplitEDataPartNumber() const {
    return m_SplitEData ? unsigned(m_SplitEData->Colors.size()) : 0;
}

unsigned GPolyhedron::GetSplitEDataColor(unsigned short part) const {
    return part < GetSplitEDataPartNumber() ? m_SplitEData->Colors[part] : 0;
}

unsigned GPolyhedron::GetSplitEDataColorFromTriangleIndex(unsigned triangle) const {
    const auto* const parts = m_SplitEData ? m_SplitEData->PartIndexes.get() : nullptr;
    return parts && triangle < Triangles.size() && triangle < parts->size() ? GetSplitEDataColor((*parts)[triangle])
                                                                            : 0;
}

}  // namespace kyl::Data::Surface
