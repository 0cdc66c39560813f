// Splits many edges of a mesh at once: a triangle becomes two, three or four.
//
// The mesh has no search octree. It is untouched until Split, and also when that runs out of memory. Parts and new
// vertices carry what the whole triangles and the ends of their edges did.
#pragma once

#include <array>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "kyl/algo/polish/reorganize/iS3_ReorgInfoTri.h"

namespace kyl::Algo::Polish {

class EdgeSplitter {
public:
    explicit EdgeSplitter(GPolyhedron& mesh);
    ~EdgeSplitter();

    // Once for an edge, which is free or has a neighbour that links back.
    void Add(Triangle& t, int edge, const GPointDouble& place);

    // For the edges of a triangle that would have a part turned over; SplitInTheMiddle also where parts of a sliver
    // would stand on edge, as beside the teeth of a comb.
    enum class Remedy { SplitInTheMiddle, LeaveWhole };
    void AvoidFolds(Remedy remedy);

    struct Part {
        Triangle* Piece;
        std::array<int, 3> OldEdge;  // of the whole triangle, that each edge lies on; -1 for an inner one
        std::array<bool, 3> IsHalf;
    };
    // Gives the new vertices. Outer edges keep their marks. "made" gets the parts of each triangle, once all are
    // linked; the first one is the triangle itself.
    std::vector<MeshVertex*> Split(const std::function<void(std::span<const Part>)>& made);
    // For triangles that have an iS3_ReorgInfoTri: new ones get theirs in the table. Edges that stay whole keep their
    // RefinementState; halves may be split again, and inner edges are new.
    std::vector<MeshVertex*> Split(iS3_ReorgInfoTri::Table& records);

    // A new vertex, and the edge on which it has what it carries from.
    struct Origin {
        MeshVertex* New;
        const MeshVertex *From, *To;
        double Share;  // of the way

        GPointDouble PlaceBetween(const GPointDouble& from, const GPointDouble& to) const {
            return from + Share * (to - from);
        }
        GPointDouble GetPlace() const { return PlaceBetween(From->Position, To->Position); }
    };
    std::vector<Origin> GetOrigins() const;  // after Split

private:
    struct Cut;

    Cut* CutOf(const Triangle* t) const;  // null for a triangle that had nothing to split
    Cut& MakeCutOf(Triangle& t);
    void SetMiddle(Cut& cut, int edge, MeshVertex* v);
    void MakeTriangles(Cut& cut) const;
    void CutWhole(Cut& cut);
    void LinkParts(const Cut& cut) const;

    GPolyhedron& m_Mesh;
    std::vector<std::unique_ptr<MeshVertex>> m_Vertices;  // until the mesh has them; null: left out after all
    std::vector<std::unique_ptr<Cut>> m_Cuts;             // by the index of the triangle; destroyed before the vertices
};

}  // namespace kyl::Algo::Polish
