// What KylSetBorders knows about one border line, and the operations on a single border. The words:
//
//     ---------------------   contour: the iso-line of the distance to the line, on the mesh
//            band             what lies between them is cut away, and replaced by a joint
//     =====================   line
//
// Pieces are the contour's lines after they were cut at the end planes. Chains are the runs of free edges that the cut
// along the pieces leaves in the mesh. A region is a sequence of chains that gets one joint.
#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <memory>
#include <vector>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/partition/segment/PolylineTree.h"

namespace kyl::Algo::Deformation {

class KylSetBordersInternal;
struct Border;

using BorderLines = std::vector<Multiline>;

struct BorderSide {
    enum : int { Both = -1, Start = 0, End = 1 };
};

// Places on a polyline, which is copied. A parameter is the index of a segment plus a fraction.
class LineLocator {
public:
    LineLocator() = default;
    explicit LineLocator(const Multiline& line) : m_Tree(line.Convert().GetPoints()) {}

    double DistanceTo(const GPointDouble& p) const;           // infinite without a segment
    double ParameterOnPolyline(const GPointDouble& p) const;  // of the nearest point
    double LastParameter() const { return m_Tree.GetSegmentCount(); }
    GPointDouble PointAt(double parameter) const;

private:
    Partition::Segment::PolylineTree m_Tree;
};

// Where the contour leaves the spherical cap around an end of the line.
struct BorderEnd {
    GPointDouble Point;
    const GMultiLine* Line = nullptr;  // of the contour
    int LineVertex = -1;               // of that line; -1: there is no record
    double Param = 0.0;                // on the segment that leaves the cap
    int PolylineVertex = -1;           // of the border's line, next to the point
    GVector3 Direction;                // into the border; of length 1, or null
    const Border* Owner = nullptr;
};

// A plane at which a band ends.
struct BorderEndPlane {
    GPointDouble Origin;
    GVector3 Normal;           // to the side that the border keeps; null: there is no plane
    double Offset = 0.0;       // of the contour's end in front of the plane
    BorderLines Lines;         // along which the mesh is cut
    BorderLines OuterChains;   // that this cut leaves at a free end
    BorderLines SharedChains;  // and at a shared one: the step between two bands of different widths
    bool IsFreeEnd = false;    // else the neighbouring border ends on the same plane

    bool Exists() const { return Normal.IsValid(); }
    double HeightOf(const GPointDouble& p) const { return Dot(p - Origin, Normal); }
    bool HoldsContourEnd(const GPointDouble& p) const;
};

struct BorderCrossing {
    GPointDouble Point;
    std::array<const GMultiLine*, 2> Lines{};
    std::array<Border*, 2> Borders{};  // that own the lines; the second stays null when one owns both
};

struct iS3_RegionPiece {
    Multiline m_Line;
    bool m_IsJunction = false;  // a curve that bridges the gap between two chains
};

struct iS3_BorderRegion {
    Multiline m_Line;  // all pieces, one after the other
    std::vector<iS3_RegionPiece> m_Pieces;
    Border* m_Border = nullptr;
    int m_StartVertex = -1, m_EndVertex = -1;  // on the border's m_JointLine
    // Null when it failed. Regions of neighbouring borders that end on a common cut share one.
    std::shared_ptr<GPolyhedron> m_Joint;
};

// The way over the surface of a closed line that lies in or near it, with mesh on both sides (InlaidLines.cpp).
struct InlaidWay {
    Multiline Line;                  // empty: there is none
    std::vector<double> Parameters;  // of its points, on the border's line
    bool IsExact = true;             // it is the line
};

struct Border {
    Border(KylSetBordersInternal& owner, const GMultiLine& line);

    static constexpr double m_EndCutRatio = 1.0;    // in bands: how far behind the contour's end a plane may stand
    static constexpr double m_JoinRatio = 0.424;    // of both bands together: ends that near share a plane
    static constexpr double m_MarginRatio = 0.075;  // in bands: what two planes leave between them, each

    KylSetBordersInternal* m_Owner;
    Multiline m_Line;
    std::uint32_t m_Status = 0;  // KylSetBorders::Status; never cleared

    // ---- Found by ComputeBorders
    Multiline m_SmoothLine;  // the working copy of the line
    // These on it, once it has its final direction.
    LineLocator m_Locator;
    double m_Radius = -1.0;  // this and the next two when it is closed
    GPointDouble m_Center;
    GVector3 m_Normal;
    Border* m_Prev = nullptr;
    Border* m_Next = nullptr;
    Mesh m_LocalMesh;  // a copy of the triangles within the reconstruction distance
    InlaidWay m_Inlaid;
    double m_Band = 0.0;  // 0: there is no contour, or it is the line itself, which is inlaid
    BorderLines m_ContourLines, m_CleaningLines, m_Pieces;
    std::vector<const BorderCrossing*> m_Crossings;  // during a pass of their resolution
    std::array<BorderEnd, 2> m_EndPoints;
    std::array<BorderEndPlane, 2> m_EndPlanes;
    std::vector<BorderEndPlane> m_GapPlanes;

    // ---- Left by the cut
    bool m_KeepsLeft = false, m_IsHole = false;  // of an inlaid line: which side of it stays, and whether that is the
                                                 // outer one
    std::vector<const GPolyhedron*> m_ConstraintMeshes;  // the band
    BorderLines m_OuterChains;

    // ---- Made for the joints
    Multiline m_JointLine;  // the line, without long segments
    std::vector<iS3_BorderRegion> m_Regions;

    bool IsInlaid() const { return !m_Inlaid.Line.IsEmpty(); }
    void ResetWorkingLine();
    void MeasureWorkingLine();
    void ClearResults();  // all but the working line, the links and the status
    void Turn();
    std::vector<BorderEndPlane*> GetPlanes();  // the two ends, then the gaps

    // ---- RoughContour.cpp
    double NarrowestBand() const;  // that is tried
    // Stamps triangles of the mesh, which has its search octree: one border at a time.
    void BuildLocalMesh(Mesh& mesh);
    // Finds the contour on the local mesh; when there is one already, a narrower one. Returns the triangles of the
    // mesh, some of them twice, that lie under the iso-lines which aren't part of it.
    std::vector<Triangle*> ComputeRoughCleaningContour(const Mesh& mesh);
    // Whether a point lies in the band that was cut out; signedDistance is negative then.
    bool IsPointInCleaningZone(const GPointDouble& p, double& signedDistance) const;
};

// ---- BorderLines.cpp

GVector3 TangentAt(const Multiline& line, double parameter);
const GPointDouble& EndPointOf(const Multiline& line, int side);
// The unit part of a tangent that is square to the way from the line to the contour.
GVector3 DirectionAcross(const GVector3& tangent, const GVector3& toContour);
// A smooth curve from the end of one line to the start of another.
Multiline JunctionBetween(const Multiline& from, const Multiline& to, int pointCount);

// How a line fits to an end of a chain of lines.
struct ChainMatch {
    double SquareGap = 1e100;
    bool AtFront = true;
    bool CandidateFirst = false;  // its first point is the one that meets the chain

    bool MustTurn() const { return AtFront == CandidateFirst; }
};
// Whether an open candidate comes closer to an end of the chain than the best one so far, which it then replaces.
bool MatchChainEnds(const BorderLines& chain, const Multiline& candidate, bool checkJunction, ChainMatch& best);
// Ends a loop that overshoots its start level with it.
void TrimOvershoot(std::deque<GPointDouble>& loop);
void ClipEnd(std::deque<GPointDouble>& points, const BorderEndPlane& plane);  // that overshoots the plane
// Whether joining these ends would make a hairpin, or fold back.
bool IsBadJunction(const Multiline& a, const Multiline& b, bool aStart, bool bStart);
void ExtendChain(BorderLines& chain, Multiline line, const ChainMatch& match);  // turns the line if it must
// Orders and turns open lines into one chain by their nearest ends. It starts, or else ends, at the end nearer to the
// reference, which may be null. Closed lines come last, or else first.
void ChainBorderLines(BorderLines& lines, const GPointDouble* reference, bool startAtReference);

// The record of one side of an open border with this line. The contour has a point at least.
BorderEnd ComputeBorderEnd(const Border& border, const Multiline& line, const BorderLines& contour, int side);
void ComputeBorderEnds(Border& border);  // its own two, if it is open and has a contour

// ---- RoughContour.cpp

// An iso-line, turned to run along the border's line, and the parameters of its ends there.
struct ContourInterval {
    Multiline line;
    double start = 0.0, end = 0.0, length = 0.0;
};
// Of intervals sorted by their starts, the positions of those that neither overlap nor touch and are longest together.
std::vector<std::size_t> ComputeBestChain(const std::vector<ContourInterval>& intervals);

// Both return the triangles under the short lines that they drop from the contour.
std::vector<Triangle*> TrimContourLines(Border& border, const Mesh& mesh);  // keeps what still lies on the mesh
std::vector<Triangle*> PruneShortPieces(Border& border, const Mesh& mesh);

// ---- BorderJoints.cpp

// The line as it is joined to a contour at this distance.
Multiline WithoutLongSegments(const Multiline& line, double band);

// ---- BorderPieces.cpp

// Places the end planes, and cuts the contour into pieces there. Reads the end records of the neighbours.
void ComputeBorderPieces(Border& border);
void CutAtPieceGaps(Border& border);
// Lets the pieces of a border and of the next one meet in one point, where they all but do.
void ShareJunctionWithNext(Border& border);

}  // namespace kyl::Algo::Deformation
