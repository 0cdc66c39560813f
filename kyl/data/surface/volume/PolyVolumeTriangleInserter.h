// Forces the triangles of a mesh into a tetrahedrization, each as a face.
//
//     PolyVolumeTriangleInserter inserter(volume);
//     for (MeshVertex* v : corners) inserter.AddVertex(v);  // all of them first
//     for (const Triangle* t : triangles)
//         if (!inserter.InsertTriangle(t)) ...
//
// The tetrahedra that a triangle crosses are cut out, and the cavity is filled anew around it. The members are open to
// those who prepare a cavity of their own, such as the removal of an edge.
#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "kyl/data/primitive/tetra/GTetFace.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/data/surface/volume/TriangleMap.h"

namespace kyl::Algo::Reconstruction {

class PolyVolumeTriangleInserter {
public:
    using GPolyVolum = Data::Surface::GPolyVolum;
    using GTetFace = Data::Primitive::GTetFace;
    using GTetNeighb = Data::Primitive::GTetNeighb;
    using GTetrah = Data::Primitive::GTetrah;
    using MeshVertex = Data::Primitive::MeshVertex;
    using TetraVertex = Data::Primitive::TetraVertex;
    using Triangle = Data::Primitive::Triangle;
    using VertexMap = TriangleMap::VertexMap;

    struct Configuration {
        // Faces still to be closed, from the side of A when it has a tetrahedron, else from the outer side of B. Flag
        // 1: the face must exist in the end; 0: it is the border of the cavity.
        std::vector<GTetNeighb> front;
        std::vector<GTetrah*> createdTetras;
        std::vector<GTetFace> forcedFaces;  // to be marked on the new tetrahedra
        bool failed = false;
    };
    struct BestSolution {
        const GTetFace* face = nullptr;  // the first one of the front
        TetraVertex* vertex = nullptr;   // null: there is none
        unsigned next = 0;               // where to go on among the candidates
    };

    GPolyVolum& volume;
    std::vector<GTetrah*> crossedTetras;    // by the triangle at work: the cavity
    std::unique_ptr<GTetrah> phantomTetra;  // below the triangle, to give it a place in the front
    std::vector<GTetNeighb> cutLinks;       // between the cavity and its surroundings
    std::vector<TetraVertex*> vertexTable;  // of the cavity: the candidates for new tetrahedra
    std::vector<std::pair<const TetraVertex*, const TetraVertex*>> edgesToAvoid;  // in new tetrahedra
    VertexMap vertexMap;                                                          // held
    VertexMap phantomVertexMap;                                                   // held; of the triangle at work
    TriangleMap triangleMap;                                                      // knows vertexMap
    TriToInsert current;

    explicit PolyVolumeTriangleInserter(GPolyVolum& volume);
    PolyVolumeTriangleInserter(PolyVolumeTriangleInserter&& other);
    PolyVolumeTriangleInserter& operator=(PolyVolumeTriangleInserter&&) = delete;
    ~PolyVolumeTriangleInserter();

    // Makes it a vertex of the tetrahedrization, if it can be one. Those at the same place become the same one.
    void AddVertex(MeshVertex* m);
    TetraVertex* FindVertex(MeshVertex* m) const;  // or null
    TetraVertex* FindVertexOrCreate(MeshVertex* m, bool isTemporary);
    // False, and nothing changes, when the triangle can't be a face, or a corner isn't in the tetrahedrization.
    bool InsertTriangle(const Triangle* t);

    // ---- Steps
    Configuration PrepareMeshing(const Triangle& t);
    void AddPhantomFace(const Triangle* t, Configuration& cfg);
    void CreatePhantomTetra(const Triangle* t);
    void InsertTriangle(Configuration& cfg);  // fills the cavity of a prepared configuration; see its "failed"
    // The same without marking the forced faces, and only in this cavity: where that fails, InsertTriangle(t) lets it
    // grow.
    Configuration InsertRecusiv(const Configuration& cfg);
    BestSolution FindBestSolution(const Configuration& cfg, unsigned start);
    void UpdateFaces(Configuration& cfg, GTetrah* t);
    void CleanUpCrossedFaces();  // ends an insertion
    void UndoInsertion();        // or takes it back
    void Reset();

    // Appends the tetrahedra that a triangle crosses. When it is a face already: none, and one that has it.
    static GTetrah* FindIntersectingTetras(const TriToInsert& t, std::vector<GTetrah*>& out);

private:
    Configuration OpenCavity();                    // cuts crossedTetras off, and gives the faces to be closed
    Configuration Fill(const Configuration& cfg);  // closes the first face in all ways, until one leads to the end

    unsigned m_TriesLeft = 0;           // tetrahedra that the search under way may still build
    std::vector<GTetrah*> m_Obstacles;  // outside of the cavity: their faces stood in the way at its dead ends
};

}  // namespace kyl::Algo::Reconstruction
