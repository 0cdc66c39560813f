// A smooth band between two contours, which usually are free borders of meshes.
//
//     KylJoinContour joiner({border0, border1}, {mesh0, mesh1}, KylJoinContour::Tangency::BothToMeshes, 1.0, 2, 0,
//                           KylJoinContour::Pairing::OwnPoints, KylJoinContour::SmoothControlCurves, 0);
//     const Mesh band = joiner.GetJunction(nullptr);
//
// The band ends on the very points of both contours, so QuickFusion can weld it to the meshes. Its triangles are about
// as large as those of the meshes near the contours. It is closed all round when both contours are. A million triangles
// take some 8 seconds of one core. Where the contours' points lie hundreds of times closer than the band's are across
// it, all triangles are long slivers and take up to three times as long, as each flip leads to others.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Algo::Deformation {

class KylJoinContour {
public:
    // How the band leaves each contour; added up. Of several flags for one side the lowest holds. Without any on both
    // sides, the band is the straight one of MeshFromContours.
    struct Tangency {
        enum : unsigned {
            None = 0,
            FirstToMesh = 0x01,  // continues the mesh across its border
            SecondToMesh = 0x02,
            BothToMeshes = 0x03,
            FirstInwards = 0x04,  // in the contour's mean plane, square to the contour
            SecondInwards = 0x08,
            FirstOutwards = 0x10,
            SecondOutwards = 0x20,
            FirstAlongNormal = 0x40,  // of that plane, towards the other contour
            SecondAlongNormal = 0x80,
            WalkPairing = 0x100,  // joins points that face each other, not those equally far along their contours
        };
    };
    // Which points are joined. Both contours are sampled evenly; then one may be replaced by the other's projection.
    struct Pairing {
        enum : int {
            OwnPoints = -1,  // so is anything above 3
            FirstOntoSecond = 0,
            SecondOntoFirst = 1,
            OntoFewerPoints = 2,  // with equal counts, onto the first
            OntoMorePoints = 3,   // with equal counts, onto the second
        };
    };
    static constexpr unsigned SmoothControlCurves = 2;  // the "smoothing" that evens out the band's directions
    static constexpr unsigned KeepNormals = 1;          // the option that leaves the meshes' vertex normals as they are

    KylJoinContour() = default;
    // Contours and meshes stay shared with the caller; either mesh may be empty. The contours are turned and restarted
    // to run alike, and the meshes get a search octree and normals. For the shape factor see UJoinLine.h; for the next
    // two, the setters below.
    KylJoinContour(const std::array<Multiline, 2>& contours, const std::array<Mesh, 2>& meshes, unsigned tangency,
                   double shapeFactor, int levelNeighbor, unsigned numberPointOnCurve, int pairing, unsigned smoothing,
                   unsigned options);
    void Init(const std::array<Multiline, 2>& contours, const std::array<Mesh, 2>& meshes, unsigned tangency,
              double shapeFactor, int levelNeighbor, unsigned numberPointOnCurve, int pairing, unsigned smoothing,
              unsigned options, Thermometer* progress);

    void SetTangencyCondition(unsigned tangency);  // doesn't read WalkPairing
    // As ReorganizeAlgo's. Negative: no edge is flipped; 0: only along the contours; more: in the whole band.
    void SetLevelNeighbor(int level) { m_LevelNeighbor = level; }
    void SetNumberPointOnCurve(int count);  // across the band, at least 4; 0 or less: about a step apart

    int GetNumberPointOnCurve() const { return m_NumberPointOnCurve; }
    double GetStep() const { return m_Step; }  // the edge length that the band aims at
    // The longest distance between joined points over the shortest, or over the absolute accuracy where they touch.
    // The largest double without points.
    double GetRatioDist() const;

    // A new band, facing like the first mesh that isn't empty. Empty on failure; exceptions pass.
    Mesh GetJunction(Thermometer* progress);

    // Move meshes into the target, delete them, and join the borders that coincide. With lines, each mesh is first
    // oriented along its own. 0; or 1, and the meshes stay the caller's, when there are none or not as many as lines.
    static short QuickFusion(GPolyhedron& target, Collection::TableSimpleOf<GPolyhedron>&& meshes,
                             const Collection::TableSimpleOf<const GMultiLine>* lines, Thermometer* progress);
    static short QuickFusion(GPolyhedron& target, GPolyhedron* mesh, const GMultiLine* line, Thermometer* progress);
    // Turns the mesh over if, at up to ten points of the line, it mostly faces away from the reference.
    static void OrientPolyOnLine(Mesh& mesh, const Mesh& reference, const Multiline& line, Thermometer* progress);

private:
    enum class Condition : std::uint32_t { Free = 0, ToMesh = 1, Inwards = 2, Outwards = 3, AlongNormal = 4 };
    struct Side {
        Multiline Contour;      // the caller's
        Multiline WorkContour;  // evenly sampled
        bool IsRagged = false;  // then the working contour runs amid its zigzag
        Data::Surface::Mesh Mesh;
        std::vector<unsigned> PairPoints;  // for each pair, a point of the working contour
        GVector3 ContourNormal;
        Condition TangencyCondition = Condition::Free;

        const GPointDouble& PointOf(std::size_t pair) const { return WorkContour[PairPoints[pair]]; }
    };

    // KylJoinContour.cpp
    std::size_t PairCount() const { return m_Sides[0].PairPoints.size(); }
    double ChooseStep();
    void PrepareContours();
    void PairPoints();
    void ComputeNumberPointOnCurve();
    double EstimateLength(std::size_t pair) const;
    GVector3 GetTangent(int side, std::size_t pair) const;  // up to the sense, which all pairs vote on
    bool IsProbed(std::size_t pair) const;                  // of many pairs only some vote where that is costly
    int VoteOnTangent(int side, std::size_t pair, const GVector3& tangent) const;
    std::vector<GVector3> GetTangents(int side, Thermometer* progress) const;

    // KylJoinContourJunction.cpp
    std::vector<Multiline> BuildJunctionLines(Thermometer* progress) const;
    std::array<unsigned, 2> ChooseMargins(const std::vector<Multiline>& lines) const;
    Mesh BuildJunctionMesh(std::vector<Multiline> lines, Thermometer* progress) const;
    bool JoinToContours(GPolyhedron& strip, const std::array<Multiline, 2>& borders, Thermometer* progress) const;
    std::optional<Mesh> BuildJoint(const Multiline& contour, const Multiline& border, Thermometer* progress) const;

    std::array<Side, 2> m_Sides;  // a single side with a condition is always the first
    bool m_Swapped = false;       // against the caller's order
    double m_ShapeFactor = 0.0;
    double m_Step = 0.0;
    double m_Accuracy = 0.0;
    int m_LevelNeighbor = 0;
    int m_NumberPointOnCurve = 0;
    int m_PairingMode = Pairing::OwnPoints;
    bool m_SmoothControlCurves = false;
    bool m_WalkPairing = false;
};

}  // namespace kyl::Algo::Deformation
