// Turns a cloud of points into a triangle mesh through them.
//
//     Mesh3D::Input input{cloud};
//     input.MiniAverageDist = -0.5;  // the spacing of vertices where the surface is plain
//     input.DeviationError = 0.02;   // so far at most the points lie from the mesh
//     input.SizeTriHole = 2.0;       // some four spacings: else triangles also span windows
//     const auto [output, exitCode] = Mesh3D::Compute(input);
//
// The points are tetrahedrized, the faces that make a surface are kept, holes are filled, and the mesh is refined where
// points lie off it. It then faces the scanner, or, if nobody knows where that was, outwards, and land upwards, also
// between houses whose streets are some five spacings wide. Narrower ones may pass under the roofs and face down, and
// so may long valleys steeper than some 40 degrees. Of a wood seen from the air, crowns and ground may pass for the top
// and bottom of one body, above all with a spacing: for land seen from the air, GPolyhedron::MeshIn2DWithDirection is
// surer. What opens upwards may count as land, too: bowls up to 0.3 of their width deep, deeper ones that are long or
// lean, and boxes without a lid, unless they are nearly twice as deep as wide, or if long, over three times. Where
// noise or large triangles tilt the floor, less depth is enough. A single sheet that leans forward by over 20 degrees,
// such as the bow of a ship, may face up, and a rock face steeper than 70 degrees to either side.
//
// Points that aren't numbers are left out, and so are strays some 500 times as far away as the cloud is wide.
//
// A wall keeps its two sides if all points have scanning directions, and the standard deviation of their noise is at
// most a third of its thickness. Without directions it may be an eighth; but walls thinner than two thirds of the
// distance between the vertices may get torn all the same. Else the mesh may run to and fro between the sides, as one
// rough sheet, with Success: such a wall can't be told from noise. And two scans that clearly don't agree can't be told
// from a wall.
//
// With neither spacing nor deviation, every point becomes a vertex; those in exactly one place count as one. Only where
// noise would tear such a mesh are the points smoothed first. If these then lie more than some four times as dense
// along rows as the rows lie apart, one of a few in a row stands for all. All points of rows in which they lie over 12
// times as dense may only make strips: give a spacing then, such as the distance of the rows. A million vertices take a
// gigabyte of memory meanwhile.
//
// The mesh has no colours. GPolyhedron::PutColorOnVertex gives it those of the cloud.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Reconstruction {

// What becomes of the holes of the surface. With a SizeTriHole, those that such triangles can't span stay open.
// If the scan misses more than an underside, a patch over a large hole may run in front of what was scanned.
enum class EHoleOption : std::uint32_t {
    KeepHoles = 0,             // only the smallest are filled, of up to 5 edges; no triangles cut off their corners
    FillInsideHoles = 1,       // all but the largest of each piece
    CreateWaterTightMesh = 2,  // all; very rarely one stays, as Mesh::IsClosed tells
};

// What becomes of the noise of a cloud of 1,000 points or more. Smoothing moves each point onto a smooth surface
// through its neighbours, and all lengths are then meant from there. Detail of a few points goes with the noise. In an
// uneven scan, points stay where they lie 33 times as far apart as the noise is strong.
enum class ENoiseOption : std::uint32_t {
    // Without a spacing and a deviation, noise is smoothed if it tears a mesh through all points: from a seventh of the
    // distance between them on, in dense rows from a tenth to a third of that within a row. With one, it is kept.
    SmoothUnlessMeasured = 0,
    Smooth = 1,  // if it is more than a twentieth of that distance
    Keep = 2,
};

class Mesh3D {
public:
    using EHoleOption = Reconstruction::EHoleOption;
    using ENoiseOption = Reconstruction::ENoiseOption;

    // Lengths are in the units of the cloud.
    struct Input {
        Data::Cloud::PointCloud CloudOfPoints;  // one call at a time: its normal table may be used

        // How far the mesh may lie from the points; with a spacing above 0, only from those that stand for their cell.
        // At the rim of an open surface it may end farther short of them, unless the spacing is below 0.
        // Points more than 31 times as far from the first mesh count as strays. A deviation that the noise exceeds, so
        // below four standard deviations, makes spikes; points stay out whose spikes would cut the mesh. 0: no
        // refinement.
        double DeviationError = 0.0;
        // Points that near are one. 0: the absolute accuracy, but at most a millionth of the cloud's size.
        double EqualityAccuracy = 0.0;
        // The spacing of the vertices, but without UnitLeafCount never finer than one for some 10 points. 0 offers
        // every point; below 0, its absolute value counts, and with a deviation all other points are then offered too.
        double MiniAverageDist = 0.0;
        // The longest side of triangles, but for a few that close holes of up to 5 edges, or that the refinement makes;
        // 0 or less: any. With two spacings or less, the mesh gets holes.
        double SizeTriHole = 0.0;
        // Leaves holes open where triangles would cut the mesh, and those of more than 5 edges that run out of sharp,
        // level corners, as most large ones do. Without it, the ragged holes of a noisy scan get patches that cross.
        bool StopFillingIfIntersection = false;
        EHoleOption HoleOption = EHoleOption::KeepHoles;
        bool OutputListOfPoly = false;  // each piece as a mesh of its own
        bool UseNormalTable = false;    // the cloud's normal table may serve as octree, if its voxels are small enough
        bool TransferScanDirToPolyhedron = false;  // vertices from the refinement get the scanning direction as normal
        bool IgnoreScanDir = false;  // better so when they are guessed normals: each that points inwards tears the mesh
        bool UseOldVersionOfSurfaceExtraction = false;
        std::uint32_t MinimumTriangleNumber = 0;        // smaller pieces are removed, unless there is only one
        bool ForceRecalculationOfCloudNormals = false;  // doesn't trust the normals stored in the cloud
        // Against noise: vertices move onto a smooth surface through the points within this radius, in mean spacings.
        // 0: they stay. Only with a spacing. Walls thinner than the radius collapse, unless all points have scanning
        // directions.
        double SmoothingDistanceFactor = 0.0;
        bool UnitLeafCount = false;  // the octree built for the cloud separates all points, down to the spacing
        General::Thermometer* ProgressBar = nullptr;
        ENoiseOption NoiseOption = ENoiseOption::SmoothUnlessMeasured;
    };

    struct Output {
        std::vector<Data::Surface::Mesh> ListOfMeshes;  // with OutputListOfPoly, the largest first
        Data::Surface::Mesh Mesh;                       // else
        // The standard deviation of the noise that was taken away; 0: none was. Walls that are less than five times as
        // thick may have become one surface; with scanning directions at all points, less than three times.
        double SmoothedNoise = 0.0;
    };

    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyResult = 1,
        NotEnoughPoints = 2,  // fewer than 5
        UnexpectedError = 3,  // also when a stop was requested
    };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Reconstruction
