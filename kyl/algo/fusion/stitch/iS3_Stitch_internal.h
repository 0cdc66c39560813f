// The stitcher behind StitchMeshes. The method is mesh zippering by clipping: the base's free border is laid onto the
// overlapping mesh and cuts it.
//
//   Setup          finds what lies on the base, bends both meshes together along the border, follows the border across
//                  the overlapping mesh (BaseBorder_internal.h), gives it a vertex at each edge that it crosses, and
//                  moves the triangles that are neither covered nor cut into the base.
//                  Parts that fit edge to edge are joined at once, without all this (CommonEdges_internal.h).
//   Stitching      triangulates what lies outside the border of each cut triangle (CutTriangle_internal.h), and closes
//                  gaps that this leaves.
//   PostTreatment  reshapes the seam and the overlap as asked.
//
// The phases run once each, in this order. They fail by exceptions, and leave both meshes sound between their steps.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/algo/fusion/stitch/CutTriangle_internal.h"
#include "kyl/algo/fusion/stitch/LastingBorder_internal.h"
#include "kyl/algo/fusion/stitch/StitchMeshes.h"
#include "kyl/algo/fusion/stitch/VertexProjection_internal.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Fusion::Stitch {

constexpr double LossReach = 3.0;  // tolerances; an open seam, or noise that is cut away, is no lost surface

class iS3_Stitch {
public:
    iS3_Stitch(Mesh& base, Mesh& overlapping, const StitchMeshes::Input& iParam);

    void Setup();          // (iS3_StitchSetup.cpp)
    void Stitching();      // (iS3_StitchSewing.cpp)
    void PostTreatment();  // (iS3_StitchPostTreatment.cpp)

    // Whether the result lacks surface that one of the meshes had, but for crumbs.
    bool HasLostSurface() const { return m_HasGap || (m_Judge && m_Judge->FindLostArea(m_BaseMesh.Convert()) > 0.0); }
    // Whether triangles lie on each other in the result, or cross, that did so in neither mesh.
    bool IsTwisted() const { return m_IsTwisted; }

private:
    std::uint16_t TextureInBase(std::uint16_t texture) const {
        return texture < m_TexturesInBase.size() ? m_TexturesInBase[texture] : Triangle::NoTexture;
    }
    // ---- (iS3_StitchGaps.cpp)
    // Gives the corners of gaps that couldn't be closed as they are, by table index.
    std::vector<std::uint32_t> CloseGaps();
    // Takes out the triangles around such corners, and around those of FindTwistedCorners, and fills the larger holes.
    // What can't be closed stays open, and sets m_HasGap. Where surface would be lost, or more edges would be open than
    // before, all is left as it was. Gives the corners at fault that it left alone, by their former indices.
    std::vector<std::uint32_t> RemakeAround(const std::vector<std::uint32_t>& faults);
    // One round, for triangles with so many corners at fault. Gives the corners of what couldn't be closed again.
    std::vector<std::uint32_t> ReplaceAround(const std::vector<std::uint32_t>& faults, int leastCorners);
    // The corners of triangles that cross or lie on each other, or run along an edge the same way, though they did so
    // in neither mesh.
    std::vector<std::uint32_t> FindTwistedCorners(const GPolyhedron& mesh) const;
    // What either judge finds in the result: triangles at fault that neither mesh had.
    using Find = std::vector<std::uint32_t> (Data::Surface::Details::HarmJudge::*)(const GPolyhedron&) const;
    std::vector<std::uint32_t> FindNewToBoth(const GPolyhedron& mesh, Find find) const;
    void Step() { m_Progress.Progress(1.0, ProgressMode::Increment); }

    Mesh& m_BaseMesh;
    Mesh& m_OverlappingMesh;
    StitchMeshes::Input m_Param;
    Reach m_Reach;
    General::ThermProgress m_Progress;

    std::optional<Data::Surface::Details::HarmJudge> m_Judge, m_BaseJudge, m_OverlapJudge;  // of both, and of each
    std::size_t m_TurnedOverBefore = 0;                                                     // triangles, in both
    std::optional<LastingBorder> m_LastingBorder;
    BaseBorder m_Border;
    std::vector<CutTriangle> m_CutTriangles;
    std::vector<Triangle*> m_Severed;             // came into the base without any of their neighbours
    std::uint32_t m_TrianglesOfBase = 0;          // come first in its table, when those of the other mesh have come in
    std::vector<MeshVertex*> m_InBase;            // for each vertex left in the overlapping mesh, its twin in the base
    std::vector<std::uint16_t> m_TexturesInBase;  // for each of the overlapping mesh's
    bool m_HasGap = false;                        // one that couldn't be closed
    bool m_IsTwisted = false;
    std::vector<MeshVertex*> m_Seam;  // the vertices of the triangles that Stitching made, or along common edges
};

}  // namespace kyl::Algo::Fusion::Stitch
