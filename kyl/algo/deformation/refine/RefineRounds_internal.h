// The rounds of a refinement against a cloud, for RemeshWithCloudInterpolated and ExperimentalRefineWithCloud. Each of
// the two brings the steps with its own kind of records.
#pragma once

#include <cmath>
#include <functional>
#include <optional>
#include <vector>

#include "kyl/algo/deformation/refine/RefinePasses_internal.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"

namespace kyl::Algo::Deformation::Refinement {

// The input that the algorithms have in common; see RemeshWithCloudInterpolated.h.
struct Settings {
    template <class Input>
    explicit Settings(const Input& in)
        : DeviationError(in.DeviationError),
          MinimalTriangleSize(in.MinimalTriangleSize),
          MaxTriangles(in.MaximalNumberOfTriangle),
          DistanceWrongPoint(in.DistanceWrongPoint),
          CosAngleMax(in.MaxAngle ? std::cos(in.MaxAngle->Value) : -1.0),
          Borders(in.ExtendFreeBorders ? KylRefine::GrowingBorders
                  : in.MoveFreeBorders ? KylRefine::MovingBorders
                                       : KylRefine::FixedBorders),
          MoveNonCoveredVertices(in.MoveNonCoveredVertices),
          WorkOnSelection(in.WorkOnSelection),
          KeepsSharpEdges(in.ReorganizeOnSharpEdges || in.AvoidLateSmoothing),
          AvoidLateSmoothing(in.AvoidLateSmoothing),
          ProgressBar(in.ProgressBar) {}

    bool IsValid() const {
        return DeviationError >= 0.0 && MinimalTriangleSize >= 0.0 && DistanceWrongPoint.value_or(0.0) >= 0.0;
    }

    double DeviationError, MinimalTriangleSize;
    int MaxTriangles;
    std::optional<double> DistanceWrongPoint;
    double CosAngleMax;
    KylRefine::BorderMode Borders;
    bool MoveNonCoveredVertices, WorkOnSelection, KeepsSharpEdges, AvoidLateSmoothing;
    Thermometer* ProgressBar;
    double Reach = 0.0;  // surface with points within it was scanned
};

// In the order of their calls. The mesh may be smoothed after any of them but Fit, so they leave no Scratch pointers.
// The destructor takes all records off the mesh.
class Steps {
public:
    virtual ~Steps() = default;

    virtual void Begin() = 0;  // chooses what takes part; once more when the mesh has been replaced
    virtual bool MovesSelectedOnly() const { return false; }  // vertices; after the first round
    virtual void UnselectFar(const GCloud& cloud, double distance) = 0;
    virtual void Unselect(MeshVertex& v) = 0;  // for good: it stays, and so do its edges to others like it

    // Projects, moves the vertices and gives them their types. With a border cloud, points beyond free borders count.
    // The first time, there is a cloud for the others.
    virtual void Fit(const GCloud& cloud, double distance, GCloud* borderCloud, GCloud* innerCloud,
                     Thermometer* progress) = 0;
    virtual void RegenCloud(GCloud& clone, bool keepBorder, double& noiseSum, int& noiseCount) = 0;
    virtual int GrowBorders(GCloud& borderCloud, double distance, double averageEdge) = 0;
    virtual void Split(const GCloud& cloud) = 0;  // the whole one. It may clear the marks of edges

    virtual void End() = 0;  // sets the selection that the caller gets
};

// Without a cloud there is no round; it has an octree, or gets one. "initial" is a copy of the mesh as it is now, which
// is only needed for growing borders. Vertices that are marked by their table indices stay. Belongs into a MeshEdit of
// the whole mesh. Throws after a failure or a stop.
void RunRounds(Mesh& mesh, const GCloud* cloud, const Mesh& initial, const Settings& settings,
               const std::vector<bool>& stays, Steps& steps);

// Long slivers that make up much of the surface that may change, which is marked by the table indices of triangles.
// Else there are none.
struct Slivers {
    std::vector<char> Region;  // marks these triangles and the ones beside them, by their table indices
    double EvenLength;         // of edges, with which about as many even triangles take their place
};
std::optional<Slivers> FindManySlivers(const Mesh& mesh, const std::vector<char>& mayChange);
// Sharp edges stay, and so does the selection of triangles; all vertices end as selected. The mesh has no carried data,
// or the caller takes it over.
void EvenOut(const Slivers& slivers, Mesh& mesh, Thermometer* progress);

// Refines with the given function, which calls RunRounds with the cloud that it gets: one with an octree. The vertices
// around which the mesh fits stay, see FindFitting. Before, slivers that don't fit are evened out, unless some vertices
// are to stay. After an exception the mesh is as it came.
void RefineWhatDeviates(Mesh& mesh, const PointCloud& cloud, const Settings& settings,
                        const std::function<void(const PointCloud& cloud, const Settings& settings,
                                                 const std::vector<bool>& stays)>& refine);

}  // namespace kyl::Algo::Deformation::Refinement
