// The stages of ConstrainMesh, and what they hand to each other. All of it is in the working frame.
#pragma once

#include <optional>
#include <vector>

#include "kyl/algo/reconstruction/constraint/ConstrainMesh.h"
#include "kyl/data/primitive/TriangleParts_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/partition/segment/PolylineTree.h"

namespace kyl::Algo::Reconstruction::Constraining {

using ContourType = ConstrainMesh::ContourType;
using ConstraintMode = ConstrainMesh::ConstraintMode;
using Lines = std::vector<Multiline>;

struct ConstraintLine {
    Multiline Line;
    Lines ProjectedPieces = {};
    std::vector<std::vector<GPointDouble>> TargetPoints = {};  // where each point of each piece must go, if fitted
    // What is cut into the mesh. Of a fitted contour only the stretches on it: the others would drag its border along.
    Lines Cuts = {};
};

struct ConstraintsGroup {
    std::vector<ConstraintLine> Lines;
    ContourType Type;
    ConstraintMode Mode;  // Fit for breaklines
};

// The direction along which a line is seen.
GVector3 ContourDirection(ConstraintMode mode, const ConstrainMesh::Input& input, const Multiline& line);
void DumpDirection(const char* name, const GPointDouble& from, const GVector3& direction);

// ---- ConstraintProjection.cpp

// Lays the lines of a group on a mesh, which must not change meanwhile.
class ConstraintProjector {
public:
    ConstraintProjector(Mesh& mesh, const ConstraintsGroup& group, const ConstrainMesh::Input& input);

    // Sets the pieces and targets of the result. False, with those as they were, when the line can't be projected.
    bool ProjectMultiline(const Multiline& line, ConstraintLine& result);

private:
    bool CloseAlongSilhouette(Lines& parts, const Lines& projected, const GVector3& direction) const;

    Mesh& m_Mesh;
    ContourType m_Type;
    ConstraintMode m_Mode;
    const ConstrainMesh::Input& m_Input;
    std::optional<std::vector<Partition::Segment::PolylineTree>> m_Borders;  // once they were needed
};

// Fills an empty mesh with what closed lines enclose, as seen along a direction.
bool MeshInside(const Lines& contours, const GVector3& direction, Mesh& inside);

// ---- ConstraintCut.cpp

// Projects the lines of the group, and cuts the mesh along them. Gives the projected lines; nothing when contours
// don't part the mesh, or leave none of it.
std::optional<Lines> ApplyConstraints(Mesh& mesh, ConstraintsGroup& group, const ConstrainMesh::Input& input,
                                      Thermometer* progress);

// ---- ConstraintFit.cpp

// Moves the vertices along the projected pieces to their targets, but for those on the breaklines, which may be null.
// Extends the mesh to a boundary that it doesn't reach; false when that fails.
bool FitGroupLines(Mesh& mesh, ConstraintsGroup& group, const ConstrainMesh::Input& input,
                   const ConstraintsGroup* breaklines, Thermometer* progress);

// ---- BoundaryExtension.cpp

// Fills the gaps between the border of the mesh and a closed line that partly runs along it, and the mesh's holes.
// False leaves the mesh as it was.
bool ExtendMeshToBoundary(Mesh& mesh, const Multiline& boundary, const GVector3& direction, Thermometer* progress);

}  // namespace kyl::Algo::Reconstruction::Constraining
