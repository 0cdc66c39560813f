/*
 * Each member of the search octree but the destructor goes straight to NotBuiltYet, the
 * constructors included. They share one text, so it tells that an octree was asked for, but not by
 * which member.
 */
#include "kyl/partition/TriangleSearchOctree.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Primitive {

using Collection::Span;

TriangleSearchOctree::TriangleSearchOctree() { NotBuiltYet("search octree of a mesh"); }
TriangleSearchOctree::TriangleSearchOctree(const GPolyhedron&, const GPolyhedron&, Thermometer*) {
    NotBuiltYet("search octree of a mesh");
}
// Doesn't call NotBuiltYet: a destructor is noexcept by default, so an exception leaving it would
// end the process.
TriangleSearchOctree::~TriangleSearchOctree() = default;
void TriangleSearchOctree::operator+=(const GVector3&) { NotBuiltYet("search octree of a mesh"); }
int TriangleSearchOctree::Init(const GPolyhedron&, Thermometer*, const short*) {
    NotBuiltYet("search octree of a mesh");
}
void TriangleSearchOctree::InsertTriangle(Triangle*) { NotBuiltYet("search octree of a mesh"); }
void TriangleSearchOctree::RemoveTriangle(Triangle*) { NotBuiltYet("search octree of a mesh"); }
bool TriangleSearchOctree::RemoveVertex(MeshVertex*) { NotBuiltYet("search octree of a mesh"); }
// The int and the double taken by reference stay as the caller set them.
Triangle* TriangleSearchOctree::GetTriangle(const GPointDouble&, double, int&, double&, double, const GVector3*,
                                            double) {
    NotBuiltYet("search octree of a mesh");
}
bool TriangleSearchOctree::IsValid(const GPolyhedron&, Thermometer*) const { NotBuiltYet("search octree of a mesh"); }

}  // namespace kyl::Data::Primitive
