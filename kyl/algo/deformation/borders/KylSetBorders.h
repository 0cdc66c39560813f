// Rebuilds the rim of a mesh so that it ends cleanly on given lines. A band along each line is cut away, and new
// triangles lead from the cut to the line.
//
//     KylSetBorders borders(mesh, 0.5);
//     borders.AddBorders({outline, hole});
//     const int failures = borders.ComputeFinalMesh(progress, nullptr, nullptr, nullptr);
//
// The band is as wide as the reconstruction distance, or down to half of it where a narrower one follows the line
// better or keeps clear of another border's; that of a closed line down to a sixteenth, where there are thin walls or
// other rims. The surface beyond the band stays as it was. The distance should span a few triangles, and be larger than
// the rim's raggedness. Somewhere a line must come within a sixth of it of the mesh.
//
// - A closed line needs an unbroken strip of mesh at the band's distance. Beside a hole that breaks it the rim stays as
//   it is, and the gap counts as a junction that failed.
// - Of a closed line with mesh on both sides, the outer one stays: a line in the middle of a surface makes a hole, and
//   loose pieces within the hole go too. But a side that ends within the distance all along the line is its ragged rim,
//   and goes: so an outline may lie a little within the mesh. Of the rings of a plane's section all keep the same side,
//   that on which they are longer together. Where such a line stays within a sixth of the distance of the surface,
//   there is no band: the mesh is cut under the line, and its new rim moves there.
// - An open line needs a band that ends on the mesh's rim. Where it has mesh on both sides, the other side is cut loose
//   by a gap of one triangle. Give such a cut across the surface as a single line: parts of it fail.
// - Open lines whose ends meet, in any order and direction, make one rim; so do ends up to about a band apart. A single
//   line whose own ends do is closed, unless the mesh has a hole there.
//
// The mesh gets a vertex on each edge that the cut crosses, and the time grows with these vertices: where thousands of
// slivers meet in a vertex, a border across them takes many times as long as on even triangles.
//
// New parts continue the textures, colours and extra data of the cut mesh. Vertices in one place are welded, what isn't
// manifold is repaired, and everything is selected afterwards. Where the surface is curved, a small triangle at the
// seam lies upside down once in a long while.
//
// With the environment variable KylBorderDumpDir, the n-th object of the process writes its distance and the mesh
// before and after into that folder's sub-folder __Dump<n>_, if there is one. The first removes the dumps of earlier
// runs.
#pragma once

#include <memory>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Algo::Deformation {

class KylSetBordersInternal;

class KylSetBorders {
public:
    struct Status {  // added up
        enum : int {
            Fine = 0,
            JointFailed = 4,  // a band was cut away, and the cut isn't joined to its line, or not all along
            // Or a requested stop. The count returned is then that of the borders. The mesh is sound, but may lack
            // the bands; ComputeFinalMesh goes on from there.
            ExceptionCaught = 8,
        };
    };
    using LineTable = Collection::TableSimpleOf<Multiline>;  // gets new handles, which the caller deletes

    KylSetBorders(Mesh& mesh, double reconstructionDistance);  // the mesh is edited in place, and outlives the object
    ~KylSetBorders();

    // Copies the lines; those of fewer than two points are ignored. What was computed is forgotten, but the mesh keeps
    // its changes. Always 0. Throws ImpossibleOperation when ComputeFinalMesh broke off while it joined or smoothed.
    short AddBorders(const std::vector<Multiline>& lines);

    // A preview: finds where the mesh will be cut. It already splits long edges across lines and between close borders,
    // and removes the triangles under contours that it rejects. The tables, which may be null like all pointers here,
    // are appended to:
    //   borderLines    a line for each border, turned so that those which meet run the same way, or closed
    //   pieceLines     the lines of the cut
    //   cleaningLines  the contours that were of no use, which show why a border failed
    // Returns the number of failures; borders without a cut count only when pieceLines is given.
    int ComputeBorders(Thermometer* progress, LineTable* borderLines, LineTable* pieceLines, LineTable* cleaningLines,
                       int* status) const;

    // Does all that is still to do, and returns the number of junctions that failed. A border has one junction, or
    // more where its contour has long gaps. failedPoints gets the ends of each failed one, also of earlier calls that
    // didn't ask for them.
    int ComputeFinalMesh(Thermometer* progress, int* status, int* junctionCount,
                         Collection::TableSimpleDOf<GPointDouble>* failedPoints) const;

private:
    std::unique_ptr<KylSetBordersInternal> m_Internal;
};

}  // namespace kyl::Algo::Deformation
