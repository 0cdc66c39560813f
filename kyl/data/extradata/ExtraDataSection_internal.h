// The extra data of many elements as one section of a native file: the vertices of a polyline, or the vertices or
// triangles of a mesh.
//
// Classes that aren't stored (IMeshExtraDataPolicy::IsSerializable) are left out. Each class has a block with its label
// and its size, so that readers which don't know the class can pass over it.
#pragma once

#include <span>

#include "kyl/Fwd.h"

namespace kyl::Data::ExtraData {

class PrimitiveExtraData;

// An element may be null: it has no data. 0, or 1 when a class has no label; short writes throw E_PrematureEOF, and
// streams without positions E_PosFile.
int SaveExtraDataSection(std::span<const PrimitiveExtraData* const> elements, IO::ReadWrite& stream);

// Adds the data to as many elements as were saved; those of null elements are dropped. Throws E_PrematureEOF when the
// section is damaged.
void LoadExtraDataSection(std::span<PrimitiveExtraData* const> elements, IO::ReadWrite& stream);

// A number of bytes that is written before them: made in front, completed behind.
class StoredSize {
public:
    explicit StoredSize(IO::ReadWrite& stream);
    void Complete();

private:
    IO::ReadWrite& m_Stream;
    long long m_Start;
};

}  // namespace kyl::Data::ExtraData
