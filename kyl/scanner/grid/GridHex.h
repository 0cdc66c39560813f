// What a scanner saw from about one direction: a sparse height field over a hexagonal lattice. Between the centres of
// the cells, the surface is that of the lattice's triangles. See IGridTable.h for how grids come about.
//
// A grid takes about 24 bytes a cell. Its constant operations may run on several threads at once.
#pragma once

#include <array>
#include <cmath>
#include <cstdint>

#include "kyl/data/primitive/GOrientedBBox.h"
#include "kyl/Fwd.h"
#include "kyl/math/CompressedVector32Bits.h"
#include "kyl/scanner/grid/iS3_Grid.h"
#include "kyl/scanner/grid/SkewCoorSys.h"
#include "kyl/scanner/sensor/ScanningScore.h"

namespace kyl {

// What the four scores of a cell rate, each from 0 to 255 for the best.
struct CellScore {
    enum : unsigned char {
        Centring = 0,   // the scanner stood on the viewing axis
        Incidence = 1,  // the surface faces that axis
        Density = 2,    // the samples lay close together
        Curvature = 3,  // the surface is flat
    };
};

struct PointWithScore {
    GPointDouble point;
    Scanner::ScanningScore score;
};

// Scores are cut to their range, and truncated.
PointWithScore InterpolatePointWithScore(const PointWithScore& a, const PointWithScore& b, double t);
// With the weights u of a and v of b. Weights outside the triangle are brought back into it.
Scanner::ScanningScore InterpolateScore(const Scanner::ScanningScore& base, const Scanner::ScanningScore& a,
                                        const Scanner::ScanningScore& b, double u, double v);

// Whether its area is below factor / sqrt(2) times that of an equilateral triangle with the given squared side. A
// larger one spans a step of the surface.
bool IsSmallTriangle(const GPointDouble& a, const GPointDouble& b, const GPointDouble& c, double squareSide,
                     double factor);

struct GridCellHex {
    enum State : std::uint8_t {
        New = 0,
        Written = 1,
        Excluded = 2,  // missing from meshes and clouds
        Seam = 5,      // where a merge left this grid and another one the same surface
    };

    Math::Algebra::CompressedVector32Bits normal;  // in the world, as it was scanned; may be null
    float height = 0.0f;
    Scanner::ScanningScore score;
    std::uint8_t state = New;

    // Averages the height with the sample's z. The merge qualities are the weights; they add up, to 65535 at most.
    void Merge(const PointWithScore& p);
};
static_assert(sizeof(GridCellHex) == 16);

class GridHex : public iS3_Grid<GridCellHex> {
public:
    using LatticeTriangle = std::array<GPoint2DIndex, 3>;  // a cell and two of its neighbours

    // Nothing is sampled more cells away from the origin: one wild coordinate would take all memory.
    static constexpr int Reach = 1 << 20;

    // The first axis of the lattice is given in the local frame; the second is that one turned by 60 degrees about z.
    GridHex(const Matrix3x4& worldToLocal, const GVector3& axis1);

    double cellSize;                     // from centre to centre
    std::array<GVector3, 6> hexCorners;  // from the centre of a cell, in the local frame
    Data::Primitive::GOrientedBBox box;  // of the scanned points; whoever adds cells keeps it
    SkewCoorSys frame;
    GVector3 viewAxis;  // the local z in the world, towards the scanner; of length 1, or null

    void Transform(const Matrix3x4& motion);  // the cells stay as they are, and so do their normals

    // ---- Cells and points
    // These two take skewed coordinates. A point out of reach gets a cell out of reach.
    static bool IsInReach(const GPointDouble& q) { return std::abs(q.x) < Reach && std::abs(q.y) < Reach; }
    static GPoint2DIndex PointToCell(const GPointDouble& q);
    GPoint2DIndex WorldPointToCell(const GPointDouble& p) const { return PointToCell(frame.worldToSkew * p); }
    // A height of 0 stands for that of the cell, if it exists.
    GPointDouble CellLocalPoint(const GPoint2DIndex& c, double h = 0.0) const;
    GPointDouble CellPoint(const GPoint2DIndex& c, double h = 0.0) const;
    const GridCellHex* FindValid(const GPoint2DIndex& c) const {  // null for an excluded cell, too
        const GridCellHex* const cell = Find(c);
        return cell && cell->state != GridCellHex::Excluded ? cell : nullptr;
    }

    // ---- Projection of world points (GridHexProjection.cpp). 1 when done; with 0, "out" is as before.
    void ProjectOn(const GPointDouble& p, LatticeTriangle& tri) const;  // whether its cells exist or not
    int ProjectOn(const GPointDouble& p, PointWithScore& out) const;    // along the viewing axis
    // Replaces missing and excluded cells by other neighbours of the first one.
    int CompleteTriangle(LatticeTriangle& tri) const;
    // Along this grid's viewing axis, on the plane of a triangle of g.
    int ProjectOnTri(const GPointDouble& p, const GridHex& g, const LatticeTriangle& tri, PointWithScore& out) const;
    // On this grid's completed triangle at p, if that is small by the factor; along the other grid's viewing axis.
    int ProjectOnBorder(const GPointDouble& p, const GridHex& other, PointWithScore& out, double factor) const;

    // ---- The curvature scores (GridHexCurvature.cpp)
    void ComputeCurvature();  // by how far the cells within two rings leave the plane of a cell's normal
    // The score is a radius in cells, of curves fitted along the three lattice lines through a cell.
    enum class CurvatureType : std::uint32_t {
        Circle = 0,         // the mean, over 21 cells each; a straight line has none, so an exact plane scores 0
        Parabola = 1,       // the smallest, over 21 cells each
        SmoothedCubic = 2,  // the smallest, over 11 cells each, then averaged over these
    };
    void ComputeCurvatureNew(CurvatureType type);

    // ---- Meshes and clouds (GridHexOutput.cpp)
    struct CreatePolyInput {
        double MaxTriangleFactor = 10.0;  // see IsSmallTriangle
        bool WithScanningScore = false;   // each vertex gets a ScanningScoreVertexExtraData
        Thermometer* Progress = nullptr;
        bool QualityWithCurvature = true;  // in the quality that each vertex gets as its value
        bool SkipPinchedVertices = false;  // a cell between two gaps starts no triangles
    };
    // The caller owns the mesh. In a left-handed local frame, which is that of a grid table, it faces the scanner.
    GPolyhedron* CreateGPoly(const CreatePolyInput& input) const;

    enum class EToCloudMode : std::uint32_t {
        Centres = 0,
        Corners = 1,      // six for each cell
        Samples = 2,      // as Centres
        FlatCorners = 3,  // at height 0
        Quality = 4,      // the centres, with their quality as value
        Surface = 5,      // as Centres
        Curvature = 6,    // the centres, with their curvature score as value
    };
    void ToCloud(GCloud& cloud, EToCloudMode mode, bool qualityWithCurvature) const;  // appends a patch
    // Each point gets the quality of its cell as value, from 0 to 1, or ColorValue::NoValue.
    void SetQuality(GCloud& cloud) const;
};

}  // namespace kyl
