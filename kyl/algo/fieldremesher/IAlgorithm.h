// Field-aligned remeshing: an even network of triangles or quadrilaterals whose edges follow the shape of a mesh or a
// cloud.
//
//     IAlgorithm::Builder builder;
//     builder.Options = {.RotationalSymmetry = 6, .PositionalSymmetry = 3, .Scale = 0.1};
//     const std::unique_ptr<IAlgorithm> remesher(builder.Build());
//     if (remesher->Preprocess(mesh, nullptr) && remesher->Compute(nullptr))
//         result.reset(remesher->ExtractMesh(nullptr));
//
// Two fields are solved over the input. The orientation field gives the direction of the edges at each place, and the
// position field a lattice on which the new vertices lie.
//
// Triangles on a closed mesh are closed, too, and face the same way. What is thinner than an edge stays in its place,
// but may lose a part of its thickness, and triangles may cross each other there: a smaller Scale helps.
// Quadrilaterals, and any network on a cloud, may be open, non-manifold or crossing at such places and at sharp edges.
//
// The order of calls is: Preprocess, SetCurveConstraints if wanted, Compute, and then any extractions, any number of
// times. Before a successful Preprocess, all others give false or null and change nothing. So does an operation that is
// stopped through its gauge or meets an exception, which goes to HandleException. Every gauge may be null. Tables and
// meshes that are returned belong to the caller. One thread at a time may use an object.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Algo::FieldRemesher {

class IAlgorithm {
public:
    using Lines = Collection::TableSimpleDOf<GMultiLine>;

    struct Options {
        // How many directions of edges meet at a vertex: 2, 4 or 6. Take 4 for quadrilaterals, 6 for triangles.
        std::int32_t RotationalSymmetry = 4;
        std::int32_t PositionalSymmetry = 4;  // 4: a lattice of squares; 3: of triangles
        // Not 0: neighbours are compared in space, so that edges turn into the directions of curvature and along sharp
        // edges. 0: they are compared after unfolding the surface, and the network is only as straight as it can be.
        std::int32_t Extrinsic = 1;
        // The length of the new edges, in the input's units; not 0. Negative: a length that leaves about a sixteenth of
        // the input's vertices. A mesh is first subdivided to half of it: time and memory grow with area / Scale².
        double Scale = -1.0;
        bool Deterministic = true;       // the same bits in each run, on any number of threads
        bool AlignToBoundaries = false;  // edges follow the free borders of a mesh
        // In degrees: edges of a mesh that bend more are creases, of which new edges follow about three quarters. Give
        // SetCurveConstraints those that must be held. Negative: none.
        float CreaseAngle = -1.0f;
        std::int32_t KnnPoints = 20;        // a point of a cloud is linked to so many neighbours at most; at least 1
        std::int32_t SmoothIterations = 0;  // passes that relax the new vertices and put them back on the input mesh
        bool PureQuad = false;              // subdivides once, so that only quadrilaterals are left
        bool FillHoles = true;              // the small ones that the extraction leaves
        bool RemoveNonManifold = false;     // drops the faces that make the result non-manifold

        friend bool operator==(const Options&, const Options&) = default;
    };

    struct Builder {
        IAlgorithm::Options Options;
        IAlgorithm* Build() const;  // the caller deletes it
    };

    virtual ~IAlgorithm() = default;

    virtual bool IsPreprocessed() const = 0;

    // Takes a copy of the input, in place of the one before and of its curves and results. A failure changes nothing.
    // False for an empty input, coordinates that aren't finite, a Scale of 0 or one far too small for the mesh, and a
    // negative Scale with fewer than 16 vertices or no area. Of a model that is stored twice in the same place, one
    // copy is taken; ExtractMesh gives two again.
    //
    // A cloud needs its normal table (GCloud::NormalTableCreate), or else the octree of a noise reduction, and that
    // must give a normal for every point. Where no scanner tells their sides, the normals are turned outwards, or
    // upwards. Groups of less than a hundredth of the points that lie apart are left out.
    virtual bool Preprocess(const GCloud& cloud, Thermometer* progress) = 0;
    virtual bool Preprocess(const GPolyhedron& mesh, Thermometer* progress) = 0;

    // Makes the next Compute lay edges along the curves, where these run within half an edge length of the input. They
    // replace earlier curves and the alignment to boundaries; an empty table changes nothing. In ExtractEdges, vertices
    // within distanceRatio (kept to 0 to 0.45) edge lengths of a curve move onto it. So creases are held, too. The
    // gauge isn't used.
    virtual bool SetCurveConstraints(const Collection::TableSimpleOf<GMultiLine>& curves, double distanceRatio,
                                     Thermometer* progress) = 0;

    // Solves the fields, starting from their present values. False for a symmetry that doesn't exist. A network that
    // has been extracted stays as it is until ExtractNetworkGraph is called again.
    virtual bool Compute(Thermometer* progress) = 0;

    // Makes the network of vertices, edges and faces anew from the fields, and keeps it. ExtractEdges and ExtractMesh
    // call it when there is none yet. It may be empty: for an input of few edge lengths across, or for a cloud whose
    // points lie about an edge length apart.
    virtual bool ExtractNetworkGraph(Thermometer* progress) = 0;

    // The edges of the network, each as a polyline of its own. Without a mesh they are straight. With one, as a rule
    // the input, the network's vertices move onto it and stay there, and edges run over its triangles, or along a
    // constraint curve where they are near one. An edge is cut where it leaves the mesh, and is missing where it finds
    // no way over it, as across a bore or through a wall of less than an edge length. The mesh gets a search octree.
    //
    // The two tables may be null, and are emptied. If one is given and the mesh has free borders, the network first
    // grows by a ring of faces, to reach beyond them, and stays so. The result is then the edges of the faces that lie
    // wholly on the mesh, and
    //   borderEdges  gets the mesh's free contours, the edges up to where they reach these, and the other whole edges
    //   outerEdges   gets the edges of the faces that lie partly on the mesh, continued straight beyond it, but none
    //                of the result
    // Only a manifold network of quadrilaterals can grow (see RemoveNonManifold); else the tables stay empty.
    virtual Lines* ExtractEdges(const GPolyhedron* mesh, Lines* borderEdges, Lines* outerEdges,
                                Thermometer* progress) = 0;

    // The lines of the position field's lattice on the input's triangles; meant for a lattice of squares. With a
    // negative distance each segment is a polyline; else ends within that distance are joined, 0 standing for the
    // absolute accuracy. A cloud has no segments: its table is empty, or null if they are to be joined.
    virtual Lines* ExtractIsolines(double mergeDistance, Thermometer* progress) = 0;

    // The straight edges between the lattice points that neighbours agree on: the network before it gets its faces,
    // and so without filled holes, subdivision and smoothing. It neither uses nor changes the network that is kept.
    virtual Lines* ExtractConsensusEdges(Thermometer* progress) = 0;

    // The input as it was subdivided, with a value at each vertex: how far that is from its lattice point, in edge
    // lengths, along the orientation or across it, whichever is more. A cloud gives vertices only. The gauge isn't
    // used, and exceptions reach the caller.
    virtual GPolyhedron* ComputeUVParameterization(Thermometer* progress) = 0;

    // The network as a mesh, less any triangles without area and flaps of two that lie back to back. On a mesh, much
    // too short edges are collapsed, and where the network would cross or fold, or lose what is thinner than an edge,
    // finer triangles of the input stand in for it. Null unless it has triangles: so also with the default
    // PositionalSymmetry of 4. Smoothing wears off the sharp edges that CreaseAngle doesn't hold. Textures, colours and
    // extra data of an input mesh are taken over.
    virtual GPolyhedron* ExtractMesh(Thermometer* progress) = 0;
};

}  // namespace kyl::Algo::FieldRemesher
