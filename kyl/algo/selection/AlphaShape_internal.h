// Sorts the triangles of a mesh by the size of their circumcircles, for AlphaShape, SelectTrianglesWithBadAspect, and
// meshers that keep records of their own.
//
// One parameter tells how. Above 0 it is the largest radius that is kept. Below -1, without its sign, it tells how many
// times larger than those around it a circle may be; values from -1 to 0 stand for -3.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Selection::Details {

// What the kept triangles around a vertex add up to.
struct iS3_AlphaShapeVtx {
    double AngleSum = 0.0;
    double WeightedRadiusSum = 0.0;      // radii times angles
    std::vector<std::uint32_t> Waiting;  // triangles that get another chance when the mean here rises

    // The vertices as seen along a direction, in x and y, by their table indices.
    static void ComputePointInNewCS(const Data::Surface::GPolyhedron& mesh, const Math::Algebra::GVector3& direction,
                                    std::vector<Math::Algebra::GPointDouble>& points);
};

// Records stand in a list at the table indices of their triangles.
struct iS3_AlphaShapeTri {
    using Records = std::vector<iS3_AlphaShapeTri>;
    enum Mode : int { AlongZ = 0, OfPoints = 1, InSpace = 2 };  // where circles are measured

    Data::Primitive::Triangle* Triangle = nullptr;
    double CircumRadius = 0.0;
    double Angles[3] = {};  // at its corners, in space
    double MaxEdgeLength = 0.0;
    bool SetAside = false;  // tried as a seed, and nothing grew from it
    bool Rejected = false;

    // Fills a record for each triangle, and points its Scratch there. minMax, which may be null, gets the least and the
    // greatest MaxEdgeLength. The points are for the mode OfPoints, see ComputePointInNewCS.
    static void ComputeInfoOfTriangle(Data::Surface::GPolyhedron& mesh, int mode, double* minMax,
                                      const std::vector<Math::Algebra::GPointDouble>* points, Records& records);
    static void ComputeAlphaShape(const Data::Surface::GPolyhedron& mesh, double parameter, Records& records,
                                  General::Thermometer* progress);  // sets Rejected

private:
    static void RestoreSmallPackets(Records& records);
};

struct AlphaShape_internal {
    enum Status : std::uint32_t { Done = 0, NotFacing = 1, Failed = 2 };
    struct Classification {
        std::vector<unsigned> KeptTriangles, RejectedTriangles;  // ascending; empty unless done
        AlphaShape_internal::Status Status = Done;
    };
    // A null direction: in space. Clears the scratch pointers of the mesh.
    static Classification Compute(Data::Surface::GPolyhedron& mesh, double parameter,
                                  const Math::Algebra::GVector3& direction, General::Thermometer* progress);

    // The same, as the result of one of the two algorithms.
    template <class Algorithm, class ExitCode = typename Algorithm::ExitCode>
    static Container::Result<typename Algorithm::Output, ExitCode> SelectRejected(
        const typename Algorithm::Input& iParam, double parameter) {
        Classification found = Compute(iParam.Mesh.Convert(), parameter, iParam.Direction, iParam.ProgressBar);
        if (found.Status == Done) return {{std::move(found.RejectedTriangles)}, ExitCode::Success};
        return {{}, found.Status == NotFacing ? ExitCode::MeshNotFacingDirection : ExitCode::UnexpectedError};
    }
};

}  // namespace kyl::Algo::Selection::Details
