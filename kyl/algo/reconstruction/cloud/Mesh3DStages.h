// The working object of Mesh3D: a cloud on its way to a mesh. Mesh3D::Compute runs all stages; other algorithms stop
// after the one whose result they need.
//
//     Mesh3D_internal work(input, progress);
//     work.CreateGPolyVolume();    // work.Volume: the tetrahedra
//     work.CreatePolyCont(false);  // work.Contour: the surface among them
//     work.ConvertContour();  // makes it work.Output.Mesh, and frees the tetrahedra
//     work.FillHoles();
//     work.RefinePoly();
//     work.PostTreatment();
//
// Until PostTreatment everything stands in a frame around the centroid of the cloud, so that no digits are lost far
// from the origin. One thread works with it.
//
// The stages up to the tetrahedra stand in Mesh3D_internal.cpp, the others in Mesh3DSurface.cpp, and what moves the
// gauge in Mesh3DGauge.cpp.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

#include "kyl/algo/reconstruction/cloud/Mesh3D.h"
#include "kyl/algo/reconstruction/hole/FillHole3D.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/math/GVector3.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data {
namespace Cloud {
class PointSelection;
}
namespace Primitive {
class TriangleSearchOctree;
}
namespace Surface {
class GPolyCont;
class GPolyVolum;
}  // namespace Surface
}  // namespace kyl::Data
namespace kyl::Partition::Octree3D {
class VoxBaseMulti;
}

namespace kyl::Algo::Reconstruction {

namespace Details {
class RefinementWork;
}

class Mesh3D_internal {
public:
    using GVector3 = Math::Algebra::GVector3;
    using Thermometer = General::Thermometer;
    using VoxBaseMulti = Partition::Octree3D::VoxBaseMulti;

    // Without progress, that of the input counts.
    explicit Mesh3D_internal(const Mesh3D::Input& input, Thermometer* progress = nullptr);
    Mesh3D_internal(const Mesh3D_internal&) = delete;
    Mesh3D_internal& operator=(const Mesh3D_internal&) = delete;
    ~Mesh3D_internal();

    // ---- Stages, in this order
    void CreateGPolyVolume();
    void CreatePolyCont(bool withMesh);  // withMesh: a mesh grows beside the contour, for BorderImprovement
    void FillHoles();
    void RefinePoly();
    void PostTreatment();

    void DropWhatInsertionNeeded();  // between the first two stages, to save memory
    void ConvertContour();           // into the mesh, when the tetrahedra have served

    // ---- Steps of the first stage
    // The normal table of the cloud if it serves, or else a new octree, which belongs to this object.
    const VoxBaseMulti* GetOctree();
    bool UseNormalTable() const;  // whether it serves
    // Offers once more what the tetrahedra could not take. inserted: the number of points so far.
    void ReInsertRefusedPoints(const Data::Cloud::PointSelection& refused, int inserted);

    // The steps that show progress. Each gets its share of what the steps before it have left.
    enum Step : unsigned {
        OctreeStep,
        FirstPass,
        SecondPass,
        WallsStep,  // only where there are thin ones
        Extraction,
        SidesStep,  // only without scanning directions
        Conversion,
        Cleaning,  // of holes, small pieces and the like
        SearchStep,
        Refinement,
        Orientation,
    };
    double GetRatioAtStep(unsigned step) const;
    Thermometer* StartStep(unsigned step);  // null when nobody watches

    double GetSqTolVolumic() const { return Input.DeviationError * Input.DeviationError * 0.25; }
    bool UseNormalTableParam() const { return Input.UseNormalTable; }
    bool UseOldFindSurface() const { return Input.UseOldVersionOfSurfaceExtraction; }
    double GetSmoothingRadius() const { return MeanSpacing * Input.SmoothingDistanceFactor; }  // 0: none

    const Mesh3D::Input Input;  // its cloud without points that aren't numbers, and without the farthest strays
    Mesh3D::Output Output;
    const bool UsesScanningDirections;  // all points have one, and it isn't ignored
    const GVector3 Translation;         // from the frame of the cloud to that of the stages
    const bool IsSpacingAutomatic;
    const double MeanSpacing;
    static constexpr double ShareOfFewInsertions = 0.002;  // of the points; so few end the refinement
    const double SquareVolumicTolerance;                   // an existing vertex that near makes a point redundant
    double ShareInDoubt = 0.0;           // of the surface, for the gauge: a guess before the extraction
    std::optional<double> ThinnestWall;  // see TypicalNoise; none: found when it is needed
    std::uint64_t InsertionLimit = 0;    // of points; 0: none
    const VoxBaseMulti* Octree = nullptr;
    Data::Primitive::GBBox Cut;  // has cut the points out of a larger cloud, unless it is empty; in this frame
    bool KnowsWalls = false;     // vertices of the contour in thin walls have the outward direction as their normal
    std::unique_ptr<Data::Surface::GPolyCont> Contour;
    std::unique_ptr<Data::Surface::GPolyVolum> Volume;

private:
    void PurgeMemoryAfterMany() const;
    std::uint64_t OfferPoints(Data::Primitive::TriangleSearchOctree& search, Details::RefinementWork& work,
                              General::ThermProgress& shareDone);

    // ---- For the gauge (Mesh3DGauge.cpp)
    bool InsertsAllPoints() const;
    void LearnFromOctree();
    double EstimateVertexCount(unsigned step) const;
    double EstimateWork(unsigned step, double vertexCount) const;
    Details::RefinementWork ExpectRefinement(double vertexCount) const;
    double ExpectSecondInsertions() const;

    Thermometer m_Progress;
    const bool m_HasProgress;
    // Of the octree and the cloud. Without the octree, or when nobody watches, the first is a guess.
    double m_LeafCount;
    double m_ShareOff = 0.0;  // of the points that will lie off the first mesh
    bool m_HasWalls = false;
    std::unique_ptr<VoxBaseMulti> m_OwnOctree;
};

namespace Details {

// All stages. The edit, unless it is empty, comes right after CreatePolyCont(true), and may insert points. For the box
// see MeshPart; empty: the cloud is whole. For the last two see ShareInDoubt and ThinnestWall.
using SurfaceEdit = std::function<void(Mesh3D_internal& work)>;
Container::Result<Mesh3D::Output, Mesh3D::ExitCode> RunStages(const Mesh3D::Input& iParam, const SurfaceEdit& edit,
                                                              const Data::Primitive::GBBox& box = {},
                                                              double shareInDoubt = 0.0,
                                                              std::optional<double> thinnestWall = {});
// As Mesh3D::Compute, for what a box has cut out of a larger cloud: the surface may go on beyond. The outward
// directions of vertices in thin walls are kept, for another FaceOutwards on the whole.
Container::Result<Mesh3D::Output, Mesh3D::ExitCode> MeshPart(const Mesh3D::Input& iParam,
                                                             const Data::Primitive::GBBox& box,
                                                             std::optional<double> thinnestWall = {});

// ---- Steps that meshers which join the results of Mesh3D repeat on the whole

constexpr unsigned AlwaysFilled = 5;  // edges of a hole

void FillOrRestore(const FillHole3DExt::Input& input, Mesh& mesh, MeshHole& hole);  // a failure changes nothing
void RemoveSmallPieces(GPolyhedron& mesh, std::uint32_t fewestTriangles);           // with their vertices
// For when nobody knows on which side the scanner was. Where a good part of a piece has measured normals at its
// vertices, these tell where outside is.
void FaceOutwards(GPolyhedron& mesh);
bool KnowsScanner(const GCloud& cloud);      // the scanning direction of some points at least
GVector3 NormalAround(const MeshVertex& v);  // of the triangles there, whatever normal it bears

}  // namespace Details

}  // namespace kyl::Algo::Reconstruction
