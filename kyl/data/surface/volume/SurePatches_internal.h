// The parts of a surface that leave no choice. They are found, and put on a contour, on all cores; the advancing front
// of FindSurface.cpp decides the rest.
//
//     SurePatches patches(volume, maxSquaredLength);  // after GPolyVolum::InitTables
//     if (patches.Place(v, contour, seeds, options)) ...
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "kyl/data/surface/volume/FindSurface_internal.h"
#include "kyl/platform/table/PackedLists_internal.h"

namespace kyl::Data::Surface {

class GPolyVolum;

namespace FindSurface_internal {

// About the share of the surface that will lie in no patch, told by few of the tetrahedra.
double EstimateShareInDoubt(const GPolyVolum& volume);

class SurePatches {
public:
    // No surface stands on the volume yet, and its vertices keep their positions in the table as long as this lives.
    // The gauge may be null. A stop throws E_Escape.
    SurePatches(const GPolyVolum& volume, double maxSquaredLength, General::Thermometer* progress = nullptr);

    // Puts the patch around a vertex on the contour, but for triangles with corners that are there already. Most
    // scanning directions of the patch tell on which side the front is. Without any, the triangles around the vertex do
    // if it is on the contour, or else its normal. The fan of one that isn't may be no larger than the options allow.
    // The vertices along the border become seeds. False when there is no such patch, or it was placed before: then
    // nothing changes. The progress counts the work done, out of ExpectWork.
    bool Place(const TetraVertex* v, GPolyCont& contour, SeedSet& seeds, const ExtractionOptions& options,
               General::ThermProgress* progress = nullptr);

    // For a gauge, in the time that a triangle of a patch takes on its way to the contour. The front takes far longer.
    double ExpectWork() const;  // before the first patch is placed
    double GetWorkDone(std::size_t triangleCount) const;

private:
    struct Face {
        GTetrah* Tetrah;
        std::uint32_t Number;                  // in the tetrahedron
        float Overlap;                         // of the spheres beside it, see the source
        std::array<std::uint32_t, 3> Corners;  // vertices; anticlockwise, seen from outside of the tetrahedron

        std::pair<std::uint32_t, std::uint32_t> CornersAfter(std::uint32_t v) const {
            return v == Corners[0]   ? std::pair(Corners[1], Corners[2])
                   : v == Corners[1] ? std::pair(Corners[2], Corners[0])
                                     : std::pair(Corners[0], Corners[1]);
        }
    };
    std::span<std::uint32_t> FanAt(std::uint32_t v) { return m_Around[v].first(m_FanSizes[v]); }

    void FindCandidates(General::Thermometer* progress);
    std::size_t FindFan(std::uint32_t v, double maxSquaredLength);
    bool IsEven(std::uint32_t v, std::span<const std::uint32_t> rim, double maxSquaredLength) const;
    void FindPatches(General::Thermometer* progress);

    bool IsThere(const Face& face) const;
    double SeenFromFront(std::uint32_t patch) const;  // below 0: from behind; 0: nobody knows
    // Whether the patch of a face at v is to be turned over before it looks to the front, as far as v can tell. Nothing
    // if it doesn't fit there.
    std::optional<bool> FindTurn(const TetraVertex* v, std::uint32_t face, const ExtractionOptions& options);
    std::vector<std::uint32_t> TakeFreeFaces(std::uint32_t patch);
    void MakeTriangles(const std::vector<std::uint32_t>& faces, bool isTurned, GPolyCont& contour);
    void JoinTriangles(std::uint32_t v);
    void OpenHoles(const std::vector<std::uint32_t>& border, SeedSet& seeds,
                   const std::function<void(double share)>& tell);

    const GPolyVolum& m_Volume;
    std::vector<Face> m_Faces;
    // At each vertex: the candidates, as positions of faces, with those of its fan in front.
    Collection::PackedLists<std::uint32_t, std::uint32_t> m_Around;
    std::vector<std::uint8_t> m_FanSizes;               // of vertices; 0: no fan
    std::vector<std::uint32_t> m_PatchOf;               // of faces
    std::vector<bool> m_IsBack;                         // of faces: the first one of the patch shows its other side
    std::vector<std::vector<std::uint32_t>> m_Patches;  // faces; none once it is placed
    std::vector<GContTri*> m_Made;                      // on the faces
    std::size_t m_PlacedCount = 0;                      // of triangles
};

}  // namespace FindSurface_internal
}  // namespace kyl::Data::Surface
