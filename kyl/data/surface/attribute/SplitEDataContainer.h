// A snapshot of the parts of a mesh: which triangle belongs to which part, without the triangles.
//
//     GPolyhedron::SplitEDataContainer before;
//     mesh.DuplicateSplitEDataToContainer(before);
//     ...                                     // move triangles between parts
//     mesh.ApplySplitEDataContainer(before);  // undo
//
// Copies share the table of part numbers, and so does the mesh after ApplySplitEDataContainer, until one of them is
// changed by the operations of GPolyhedron.
#pragma once

#include <cstdint>
#include <memory>

#include "kyl/data/SplitEData.h"
#include "kyl/data/surface/attribute/SplitEDataParts.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/platform/Span.h"

namespace kyl::Data::Surface {

class GPolyhedron::SplitEDataContainer : public SplitEData::ISplitEDataContainerBase {
public:
    const GPolyhedron* Owner = nullptr;  // that it was taken from
    SplitEDataParts Parts;

    std::unique_ptr<SplitEDataContainer> DuplicateEData() const;  // a copy that shares nothing
    unsigned GetSplitEDataEltsNumber(unsigned short part) const;  // 0 for a part that doesn't exist
    int SetSplitEDataColor(unsigned short part, unsigned color);  // always 1
    bool IsCompatible(const GPolyhedron& mesh) const;             // it is the owner, and has the triangles that it had

    // Bytes of the tables that only snapshots keep. The owners must be alive.
    static std::uint64_t GetMemorySize(Collection::Span<SplitEDataContainer* const> containers);
};

}  // namespace kyl::Data::Surface
