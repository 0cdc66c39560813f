// Sections of a mesh or a cloud by planes that stand across a curve, such as the profiles of a tunnel or a pipe.
//
//     SectionsAlongCurve sections(axis, 0);
//     sections.CreateLimitFilter(5.0);
//     SectionsAlongCurve::Distances distances;
//     for (double d = 0.0; d < axis.GetLength(); d += 2.0) distances.New(d);
//     SectionsAlongCurve::TableOfTables lines;
//     sections.Run(distances, {}, {}, nullptr, &mesh, lines, progress);
//
// Planes are endless, and cut far parts too: the filters keep what belongs to the place on the curve. Each plane costs
// a pass over the whole mesh, unless that has its search octree. A requested stop, or a section that fails, throws.
#pragma once

#include <memory>
#include <vector>

#include "kyl/algo/section/PlanarSection.h"
#include "kyl/platform/table/TableCluster.h"
#include "kyl/platform/Text.h"

namespace kyl::Algo::Section {

class SectionsAlongCurve;

struct ComputePlaneParams {
    bool InterpolateOnSegment = false;  // else a plane is square to its segment, between the ends of that
    double Spare = 0.0;                 // not read
    bool VerticalPlanes = false;
    bool Projected2D = false;  // distances are measured on the curve as seen from above
};

class SectionsAlongCurveFilter {
public:
    using LineTable = GMultiLine::MultiLineTable;

    // Empties the input, which is the section by one plane, and replaces the output.
    virtual void Filter(const SectionsAlongCurve& sections, LineTable& input, std::size_t plane,
                        LineTable& output) const = 0;
    virtual ~SectionsAlongCurveFilter() = default;
};

// The distances from the curve at which the wall of a pipe is looked for.
struct FilterPointsWithDiameter {
    double MaxDistance, MinDistance;

    FilterPointsWithDiameter(bool ring, double diameter)
        : MaxDistance((ring ? 0.75 : 2.5) * diameter), MinDistance(ring ? 0.25 * diameter : 0.0) {}
    bool IsCloseToCircle(double distance) const { return MinDistance < distance && distance < MaxDistance; }
};

// One polyline through all points at such a distance from the plane's point, in reverse order.
struct KeepCloseToCircle final : SectionsAlongCurveFilter, FilterPointsWithDiameter {
    using FilterPointsWithDiameter::FilterPointsWithDiameter;
    void Filter(const SectionsAlongCurve&, LineTable&, std::size_t, LineTable&) const override;
};

// One polyline, in reverse order, through those that start nearest to a vertex of the curve whose index is within the
// tolerance of the plane's.
struct KeepCloseIndex final : SectionsAlongCurveFilter {
    int IndexTolerance;

    explicit KeepCloseIndex(int tolerance) : IndexTolerance(tolerance) {}
    void Filter(const SectionsAlongCurve&, LineTable&, std::size_t, LineTable&) const override;
};

// The runs of points nearer than the limit to the plane's point; all, when it isn't above 0. Several are chained where
// they touch.
struct KeepClosePoints final : SectionsAlongCurveFilter {
    double Limit;
    bool UseLimit;

    explicit KeepClosePoints(double limit) : Limit(limit), UseLimit(limit > 0.0) {}
    void Filter(const SectionsAlongCurve&, LineTable&, std::size_t, LineTable&) const override;
};

class SectionsAlongCurve {
public:
    using LineTable = GMultiLine::MultiLineTable;
    using TableOfTables = Collection::TableSimpleDOf<LineTable>;
    using Distances = Collection::TableClusterBinOf<double>;

    int StartIndex = 0;  // the vertex from which distances count
    std::unique_ptr<SectionsAlongCurveFilter> DiameterFilter, IndexFilter, LimitFilter;  // in this order; may be null
    std::vector<PlanarSection> Planes;
    bool EmptyMarked = false;  // whether the planes' IsEmpty is set
    struct {
        General::KylString Planes{"SectionPlanes.asc"}, Sections{"SectionLines.asc"}, Curve{"SectionCurve.asc"};
    } TracePaths;  // of KeepSectionTrace

    SectionsAlongCurve() = default;
    SectionsAlongCurve(const GMultiLine& curve, int startIndex) { Init(curve, startIndex); }
    void Init(const GMultiLine& curve, int startIndex);  // copies the curve; forgets filters and planes

    const GMultiLine& GetCurve() const { return m_Curve; }
    const PlanarSection& GetPlane(std::size_t i) const { return Planes[i]; }

    // Each replaces the filter of its kind.
    void CreateDiameterFilter(bool ring, double diameter);
    void CreateIndexFilter(int tolerance);
    void CreateLimitFilter(double limit);

    double GetStartingDistance() const;  // the arc length at the start index; 0 when there is no such vertex
    // Whether they rise from 0 to at most the curve's length, within the absolute accuracy. Those beyond the end, as
    // counted from the start index, are found by ComputePlanes.
    bool CheckCurvilinearDistances(const Distances& distances) const;

    // Adds a plane for each distance, until one fails.
    ComputeSectionError ComputePlanes(const Distances& distances, const ComputePlaneParams& params);
    // Of either a cloud or a mesh. Appends a table for each plane, or null where it meets nothing.
    ComputeSectionError ComputeSections(const ComputeSectionParams& params, GCloud* cloud, const GPolyhedron* mesh,
                                        TableOfTables& output, Thermometer* progress);
    // Both steps. The second form replaces its output by the longest polyline of each plane, or null.
    ComputeSectionError Run(const Distances& distances, const ComputePlaneParams& planeParams,
                            const ComputeSectionParams& params, GCloud* cloud, const GPolyhedron* mesh,
                            TableOfTables& output, Thermometer* progress);
    ComputeSectionError Run(const Distances& distances, const ComputePlaneParams& planeParams,
                            const ComputeSectionParams& params, GCloud* cloud, const GPolyhedron* mesh,
                            LineTable& output, Thermometer* progress);

    void MarkEmpty(const LineTable& sections);  // sets IsEmpty by the output of the second Run
    void RemoveEmpty(double* distances) const;  // of one for each plane, moves those of the others to the front

    // Appends the curve from a plane to the next, if that has a length. The first piece begins with the curve, and the
    // last one ends with it.
    void ExportPolyPieces(LineTable* pieces, std::size_t plane) const;
    // The curve, flattened along the direction into the plane through its first point; empty when that fails.
    void ProjectCurve(const GVector3& direction, GMultiLine& projected) const;
    // For debugging: writes the planes' points, the sections and the curve as text.
    void KeepSectionTrace(const GMultiLine::MultiLineList& sections) const;

private:
    GMultiLine m_Curve;
};

struct ListDistances {
    // The spacing of so many values that are spread evenly from a to b, either way; 0 for fewer than two.
    static double Step(double a, double b, int count);
};

// So many sections of a cloud or a mesh, evenly from the arc length "start" to the end of the curve: one polyline for
// each plane that finds any. The thickness is that of CloudPlaneSection. A diameter above 0 chooses KeepCloseToCircle;
// without one (null) it is KeepCloseIndex, within two vertices. Null for other components, after a failure or a stop.
struct SectionStart {
    enum : short { AtDistance = 0, AtCurveStart = 1 };  // the latter leaves "start" aside
};
std::unique_ptr<GMultiLine::MultiLineTable> ComputeSection(Data::GComp* component, const GMultiLine& curve, int count,
                                                           double thickness, double start, const double* diameter,
                                                           short startMode, Thermometer* progress, bool ring);

int GetNearestIndex(const GMultiLine& curve, const GPointDouble& point);  // of a vertex; -1 when there is none
// How many vertices lie from indexA to the vertex of a that is nearest to vertex indexB of b.
int DistanceBtwIndex(const GMultiLine& a, int indexA, const GMultiLine& b, int indexB);
// The end of a segment that is nearer to the place at the parameter; null when there is no such vertex.
const GPointDouble* NearestPoint(const GMultiLine& curve, int index, double parameter);

}  // namespace kyl::Algo::Section
