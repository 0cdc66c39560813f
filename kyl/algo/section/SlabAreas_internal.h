// Faces of a cloud that lie in the plane of its section.
#pragma once

namespace kyl::Partition::Selection {
struct SelPrcPlane2;
}

namespace kyl::Algo::Section {

// Such a face fills an area with points, and no line leads through these. So what a selection holds of it gives way to
// its outline. Faces that are only some leaves of the octree wide are left as they are.
void ReduceAreasToOutlines(Partition::Selection::SelPrcPlane2& selection);

}  // namespace kyl::Algo::Section
