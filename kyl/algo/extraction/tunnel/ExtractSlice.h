// One cut across a tunnel, and the closed line of its wall there.
//
//     ExtractSlice slice(position, tangent, centre, cloud.GetOctree(true), &parameters);
//     if (slice.Init(nullptr)) error = slice.ExtractLine(nullptr);
//
// Points are averaged in cells that are one degree wide, and as deep as that is in radians: 17 mm, in metres. A radius
// above 100 is taken for that of a tunnel in a smaller unit, and the cells grow with it. Slices only read the octree
// and the parameters, so each may be computed on a thread of its own.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "kyl/algo/extraction/tunnel/AveragePoints.h"
#include "kyl/algo/extraction/tunnel/PolarLines.h"

namespace kyl::Partition::Octree3D {
class VoxBaseMulti;
}

namespace kyl::Algo::Extraction::TunnelExtractorInternal {

class ExtractSlice {
public:
    // The position is the arc length of the centre on the axis. Octree and parameters are borrowed.
    ExtractSlice(double position, const GVector3& direction, const GPointDouble& center,
                 const Partition::Octree3D::VoxBaseMulti* octree, const ExtractSliceParameters* parameters);
    ExtractSlice(ExtractSlice&&) noexcept;
    ExtractSlice& operator=(ExtractSlice&&) noexcept;
    ~ExtractSlice();

    // Collects the points near the cutting plane. False when it meets none, or there is no direction.
    bool Init(Thermometer* progress);
    // Once, after Init has succeeded. Returns how far the line's segments lie at most from the arcs that they stand
    // for; 0 when fewer than three points of the wall were found, and there is no line.
    double ExtractLine(Thermometer* progress);

    double GetPosition() const { return m_Position; }
    const GPointDouble& GetCenter() const { return m_Center; }
    double GetMaxRho() const { return m_MaxRho; }  // the radius, but for a tenth of the directions
    unsigned GetNbAngularSections() const { return m_NbAngularSections; }       // 0 before Init
    const GMultiLine* GetComputedLine() const { return m_ComputedLine.get(); }  // in the cutting plane; may be null

    // Appends the points of the wall, at most one for each section, by rising angle. They get outward normals, and
    // scanning directions towards the centre.
    void AddExteriorPointsToCloud(GCloud& cloud, bool projectOnSlice) const;

protected:
    using Sections = std::vector<std::unique_ptr<AveragePoints>>;  // that make a full turn, by rising angle

    AveragePoints* GetAveragePoints() { return m_AveragePoints.get(); }  // between Init and ExtractLine
    void SetAllowedGapDistanceToMergeConsecutiveLines(double gap) { m_AllowedGapDistanceToMergeConsecutiveLines = gap; }

    PolarLines ComputeExteriorLinesInPolarCoord();
    PolarLines ComputeExteriorLinesInOneDirection();
    Sections ComputeSeeds();
    Sections RefineAngularSections(const Sections& coarse) const;
    PolarLines BuildLinesFromSections(const Sections& sections) const;
    void MergePossibleExteriorLines(PolarLines& lines) const;
    static void UnselectAveragePointsAccordingToExteriorLines(Sections& sections, const PolarLines& lines);
    bool ComputeFinalExteriorLine(const PolarLines& lines);
    static double ComputeExteriorLineError(const PolarLines& lines);
    GPointDouble ConvertPolarToEuclideanPoint(const GPointDouble& polar) const;  // in the world

    Matrix3x4 m_MatrixLocal2World;
    std::vector<GPointDouble> m_ExteriorPoints;  // in the frame of the slice
    std::unique_ptr<GMultiLine> m_ComputedLine;

private:
    void ComputeDistancesToUse();

    double m_Position;
    GVector3 m_Direction;
    GPointDouble m_Center;
    const Partition::Octree3D::VoxBaseMulti* m_Octree;
    const ExtractSliceParameters* m_Parameters;
    Matrix3x4 m_MatrixWorld2Local;  // x across and level, y along the axis, z up

    double m_MaxRho = 0.0;
    double m_Metre = 1.0;  // in the unit of the cloud; the average points and lines are in metres
    std::uint32_t m_NbAngularSections = 0;
    double m_AllowedGapDistanceToMergeConsecutiveLines = 0.0;
    std::unique_ptr<AveragePointParameters> m_AveragePointParameters;
    std::unique_ptr<AveragePoints> m_AveragePoints;
};

}  // namespace kyl::Algo::Extraction::TunnelExtractorInternal
