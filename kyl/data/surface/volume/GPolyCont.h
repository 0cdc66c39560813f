// The surface that is drawn out of a tetrahedrization: a table of contour triangles, which it owns. See GContTri.h for
// how they hang together, and GPolyVolum::FindSurface for where they come from.
//
//     GPolyCont contour;
//     contour.volume = volume;  // for FindSurface_New: it may then change the tetrahedra where the surface gets stuck
//     volume->FindSurface_New(contour, Mesh3D::EHoleOption::KeepHoles, -1.0, nullptr);
//     GPolyhedron mesh(contour);
#pragma once

#include <memory>
#include <vector>

#include "kyl/data/primitive/tetra/GContHole.h"
#include "kyl/data/primitive/tetra/GContTri.h"
#include "kyl/data/surface/volume/ExtractionOptions.h"
#include "kyl/data/surface/volume/SeedSet.h"
#include "kyl/Fwd.h"
#include "kyl/platform/table/TableIndex.h"

namespace kyl::Algo::Reconstruction {
class TriangleMap;
}
namespace kyl::General {
class ThermProgress;
}

namespace kyl::Data::Surface {

class GPolyVolum;
class SubMesh;

// Told of every change of a surface, to keep something else in step. See also ContourMirror.
class ContourObserver {
public:
    virtual ~ContourObserver() = default;
    virtual void Inserted(Primitive::GContTri& t) = 0;  // t is linked and in the table
    virtual void Removing(Primitive::GContTri& t) = 0;  // t is still in the table, but has no neighbours any more
};

class GPolyCont {
public:
    using TetraVertex = Primitive::TetraVertex;
    using SeedSet = Surface::SeedSet;
    using ExtractionOptions = FindSurface_internal::ExtractionOptions;

    Collection::TableIndexOf<Primitive::GContTri> Triangles;
    std::unique_ptr<Algo::Reconstruction::TriangleMap> triangleMap;  // or null
    GPolyVolum* volume = nullptr;                                    // not owned; may be null
    std::unique_ptr<ContourObserver> Observer;                       // or null

    GPolyCont();
    GPolyCont(const GPolyCont&) = delete;
    GPolyCont& operator=(const GPolyCont&) = delete;
    ~GPolyCont();

    // ---- Growing. The vertices have extraction blocks, from GPolyVolum::InitTables. ----

    // Extends the surface from the seeds until none is left. Sets "extended" when it grew anywhere, and appends to
    // "processed" the vertices that may be extended further with other options.
    void ExtendContour(SeedSet& seeds, bool& extended, std::vector<TetraVertex*>& processed,
                       const ExtractionOptions& options, General::ThermProgress& progress);
    void ExtendContour_New(SeedSet& seeds, bool& extended, std::vector<TetraVertex*>& processed,
                           const ExtractionOptions& options, General::ThermProgress& progress);
    struct Growth {
        enum : int {
            None = 0,     // no new triangle
            GapLeft = 1,  // new ones, but not all around the vertex
            Closed = 2,   // the vertex has no gap, or its fan is ready and waits among the seeds
        };
    };
    // The same at one vertex. Gives the Growth.
    int ExtractSurface(TetraVertex* v, SeedSet& seeds, const ExtractionOptions& options);
    int ExtractSurface_New(TetraVertex* v, SeedSet& seeds, const ExtractionOptions& options);
    // Puts triangles on faces, up to the first that doesn't fit; their corners but v become seeds. Gives the Growth.
    int BuildTrianglesAroundVertex(TetraVertex* v, SeedSet& seeds, const std::vector<Primitive::GTetFace*>& faces);
    int BuildTrianglesAroundVertex_New(TetraVertex* v, SeedSet& seeds, const std::vector<Primitive::GTetFace*>& faces) {
        return BuildTrianglesAroundVertex(v, seeds, faces);
    }
    // Adds those triangles of a mesh that are faces of the tetrahedrization and hang together with one that is. The
    // volume gets new extraction blocks; sort: its vertices are put in the order of extraction too.
    void BuildFrom(GPolyVolum& source, GPolyhedron& mesh, bool sort);
    void BuildFrom(GPolyVolum& source, SubMesh& mesh, bool sort);

    // ---- Questions ----

    std::vector<Primitive::GContHole> GetHoleTable() const;  // the smallest first
    // Whether the triangles around each vertex form one fan or, between holes, several, and all counts are right.
    bool CheckAllPointsManifold() const;

    // Adds copies of these triangles to a mesh, linked as they are. After a stop, which throws E_Escape, nobody should
    // rely on the mesh.
    static void FillPolyFromTable(GPolyhedron& mesh, const std::vector<Primitive::GContTri*>& triangles,
                                  General::Thermometer* progress = nullptr);

private:
    enum class Version { Old, New };
    template <Version>
    void Extend(SeedSet& seeds, bool& extended, std::vector<TetraVertex*>& processed, const ExtractionOptions& options,
                General::ThermProgress& progress);
    template <Version>
    int Extract(TetraVertex* v, SeedSet& seeds, const ExtractionOptions& options);
};

}  // namespace kyl::Data::Surface
