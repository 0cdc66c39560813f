// Clears the scratch pointers of a mesh at the end of a scope, for algorithms that hang their records on elements.
// ScratchOf also owns the records, and clears at its start.
#pragma once

#include "kyl/data/surface/GPolyhedron.h"

namespace kyl::Data::Surface {

class ElementPointerResetGuard {
public:
    enum Selection : short { Vertices = 1, Triangles = 2 };

    ElementPointerResetGuard(GPolyhedron* mesh, int which) : m_Mesh(mesh), m_Which(which) {}  // the mesh may be null
    ElementPointerResetGuard(const ElementPointerResetGuard&) = delete;
    ElementPointerResetGuard& operator=(const ElementPointerResetGuard&) = delete;
    ~ElementPointerResetGuard() { Reset(false); }

    void Reset(bool force) {  // now; once is enough, unless forced
        if (!m_Mesh || (m_IsDone && !force)) return;
        if (m_Which & Vertices) Clear(m_Mesh->Vertices);
        if (m_Which & Triangles) Clear(m_Mesh->Triangles);
        m_IsDone = true;
    }

private:
    template <class Table>
    static void Clear(const Table& table) {
        for (auto* const e : table)
            if (e) e->Scratch = nullptr;
    }

    GPolyhedron* m_Mesh;
    int m_Which;
    bool m_IsDone = false;
};

using ScopeClearTempPointers = ElementPointerResetGuard;

}  // namespace kyl::Data::Surface
