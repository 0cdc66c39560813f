// The scope in which a mesh is edited. It looks after what the mesh keeps beside its elements.
//
//     {
//         const MeshEdit edit(mesh);           // anything may change
//         for (MeshVertex* v : mesh.Vertices) v->Position += step;
//     }
//     {
//         const MeshEdit edit(mesh, aroundV);  // only these triangles change their shape
//         v->Position += step;
//     }
//
// The search octree knows triangles by where they lie, so they have to leave it before their corners move or change.
// An edit takes out the whole octree, or some triangles. At its end it puts them back, and makes the mesh forget its
// kept bounding box and number of pieces. The end never throws: an octree that can't be restored is dropped.
//
// Checking builds assert at the end that GetBrokenInvariant finds nothing, unless the mesh came in broken or an
// exception is under way. Edits may be nested; the outermost one checks. An edit of a few triangles of a large mesh
// isn't checked, since a loop of those would be quadratic.
#pragma once

#include <memory>
#include <unordered_set>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/platform/Span.h"

namespace kyl::Data::Primitive {
class TriangleSearchOctree;
}

namespace kyl::Data::Surface {

class MeshEdit {
public:
    // What becomes of the octree, if the mesh has one or is building one.
    enum class Octree { Rebuild, RebuildInBackground, Drop };

    // An edit of the whole mesh, which has no octree meanwhile. One that the editor makes it build goes at the end.
    explicit MeshEdit(GPolyhedron& mesh, Octree afterwards = Octree::Rebuild);

    // An edit of some triangles, in time proportional to their number; the list may be empty, and hold repeats. A
    // vertex may move when all triangles around it are out. The octree stays the same object, and follows InsertInTable
    // and RemoveTriAndDel as ever. Don't search it meanwhile: from a quarter of the mesh on, it is taken away and
    // filled anew.
    MeshEdit(GPolyhedron& mesh, Collection::Span<Triangle* const> triangles);

    ~MeshEdit();
    MeshEdit(const MeshEdit&) = delete;
    MeshEdit& operator=(const MeshEdit&) = delete;

    void TakeOut(Triangle* t);  // one more that is about to change; also one that was inserted during the edit
    void Delete(Triangle* t);   // RemoveTriAndDel; in an edit of some triangles, the only way for those that are out

    // For one step of a longer work, after which the mesh may be incomplete until the caller's UpdateTriUsing.
    void SkipCheck() { m_IsChecked = false; }

    // The mesh is without its octree from here to the end. For an editor that searches it and keeps it in step by
    // itself, or that hands triangles which are out to operations such as FlipEdge, which would put them back too
    // early. Null when there is none to keep in step, as in an edit of the whole mesh.
    Primitive::TriangleSearchOctree* BorrowOctree();

private:
    enum class Ending { Drop, Rebuild, RebuildInBackground, PutBack, Refill };

    void Begin(bool isWorthChecking);
    void RestoreOctree();

    GPolyhedron& m_Mesh;
    Ending m_Ending = Ending::Drop;
    Primitive::TriangleSearchOctree* m_Octree = nullptr;      // that triangles are taken out of
    std::unique_ptr<Primitive::TriangleSearchOctree> m_Held;  // while the mesh is without it
    std::vector<Triangle*> m_Order;                           // in which they were taken out; some may be deleted
    std::unordered_set<const Triangle*> m_Out;
    bool m_IsChecked = false;
    int m_ExceptionsBefore = 0;
};

}  // namespace kyl::Data::Surface
