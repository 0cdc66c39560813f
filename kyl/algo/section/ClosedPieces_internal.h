// Which triangles belong to a piece of a mesh without free edges. Hardly any section needs to know, so it is found out
// when the first one asks; several threads may.
#pragma once

#include <mutex>
#include <vector>

#include "kyl/data/surface/MeshCore.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Section {

class ClosedPieces {
public:
    explicit ClosedPieces(const MeshCore& mesh) : m_Mesh(mesh) {}  // borrowed, and not to be changed meanwhile
    bool Contain(const Triangle& t) const;
    const MeshCore& GetMesh() const { return m_Mesh; }

private:
    void FindOpenPieces() const;

    const MeshCore& m_Mesh;
    mutable std::once_flag m_IsFound;
    mutable std::vector<bool> m_IsOpen;  // by the TableIndex of triangles
};

}  // namespace kyl::Algo::Section
