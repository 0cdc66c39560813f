// A hole of the surface that grows out of a tetrahedrization, and what changes holes.
#pragma once

#include "kyl/data/primitive/tetra/GContTri.h"
#include "kyl/foundation/Dump.h"

namespace kyl::Data::Primitive {

class GContHole : public DebugTool::DumpableObject {
public:
    explicit GContHole(GContElmChn* first);  // counts the elements

    GEdge* GetFirst() const { return m_First; }
    int GetNumber() const { return static_cast<int>(m_Number); }
    int BadIntegrity() const;  // 1 when the links are broken or the number has changed
    void Dump(DebugTool::DumpEmpty& tool, const std::string& name, const PathMaker& nextPath) const override;

    // The edge of the surface from a to b, the last one met around a; null without one.
    static GEdge* FindEdgeConnectingVertices(const TetraVertex* a, const TetraVertex* b);
    struct EdgesOnHoles {
        enum : int { None = 3, One = 1, Two = 0, All = -3 };
    };
    // Takes a triangle off the surface and deletes it. The result tells how many of its edges lay on holes.
    static int RemoveTriangle(GContTri* t, Surface::GPolyCont& container);
    // Exchanges what comes before two elements that start at one vertex: splits their hole in two, or joins two holes.
    static void SwapContours(GContElmChn* a, GContElmChn* b);

private:
    GContElmChn* m_First;
    std::uint32_t m_Number = 0;
};

}  // namespace kyl::Data::Primitive
