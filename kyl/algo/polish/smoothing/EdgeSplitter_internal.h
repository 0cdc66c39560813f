// Splits many edges of a mesh at once: a triangle becomes two, three or four.
//
// All triangles at these edges have an iS3_ReorgInfoTri, and the mesh has no search octree. It is untouched until
// Split.
#pragma once

#include <memory>
#include <vector>

#include "kyl/algo/polish/reorganize/iS3_ReorgInfoTri_internal.h"

namespace kyl::Algo::Polish {

class EdgeSplitter {
public:
    explicit EdgeSplitter(GPolyhedron& mesh);
    ~EdgeSplitter();

    // Once for an edge, which is free or has a neighbour that links back.
    void Add(Triangle& t, int edge, const GPointDouble& place);

    // For the edges of a triangle that would have a part turned over.
    enum class Remedy { SplitInTheMiddle, LeaveWhole };
    void AvoidFolds(Remedy remedy);

    // Gives the new vertices. New triangles get records in the table. Outer edges keep their marks, and those that stay
    // whole their RefinementState; halves may be split again, and inner edges are new.
    std::vector<MeshVertex*> Split(iS3_ReorgInfoTri::Table& records);

private:
    struct Cut;

    Cut* CutOf(const Triangle* t) const;  // null for a triangle that had nothing to split
    Cut& MakeCutOf(Triangle& t);
    void SetMiddle(Cut& cut, int edge, MeshVertex* v);
    void MakeParts(Cut& cut, iS3_ReorgInfoTri::Table& records);
    void LinkParts(const Cut& cut) const;

    GPolyhedron& m_Mesh;
    std::vector<std::unique_ptr<Cut>> m_Cuts;             // by the index of the triangle
    std::vector<std::unique_ptr<MeshVertex>> m_Vertices;  // until the mesh has them; null: left out after all
};

}  // namespace kyl::Algo::Polish
