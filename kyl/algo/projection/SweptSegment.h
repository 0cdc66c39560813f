// A segment that is swept along a direction, and what the strip so made cuts out of triangles.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Algo::Projection::Details {

// A point so near to a plane, an edge or a corner is on it. Far above rounding, even in map coordinates, and so far
// below the accuracy that the ends of two pieces still meet after both were shifted by it on a steep slope.
inline double OnTolerance() { return Math::Utility::s_AbsoluteAccuracy / 100.0; }

// The projection of a segment on one triangle.
struct Chord {
    Triangle* OnTriangle = nullptr;
    GPointDouble Start, End;
    double From = 0.0, To = 0.0;  // their positions along the segment; From <= To

    GPointDouble At(double position) const;  // beyond an end: that end
    // Appends a point of the chord to a polyline, unless it matches the last one there.
    void Append(const GPointDouble& point, bool storeLocation, GMultiLine& line) const;
    GMultiLine ToPiece(bool storeLocation) const;
};

// Positions are distances from the segment's start as seen along the direction; depths are measured along it.
class SweptSegment {
public:
    SweptSegment(const GPointDouble& a, const GPointDouble& b, const GVector3& direction);

    bool HasWidth() const;  // false for a segment along the direction, or with an end that isn't finite
    double GetWidth() const { return m_Width; }  // the position of b
    double PositionOf(const GPointDouble& p) const { return Dot(p - m_A, m_Along); }
    GPointDouble At(double position) const { return m_A + (position / m_Width) * (m_B - m_A); }
    double DepthOf(const GPointDouble& p) const { return Dot(p - At(PositionOf(p)), m_Direction); }

    // Where the whole plane of the strip meets the edges: no point, one, two, or the three corners. Triangles that
    // share an edge get the very same point on it.
    struct Section {
        std::array<GPointDouble, 3> Points;
        int Count = 0;
    };
    Section SectionOf(const Triangle& triangle) const;
    // However short. Of a triangle that lies in the strip, it is the part of the segment itself that is inside.
    std::optional<Chord> ChordOn(Triangle& triangle, bool onlyAhead) const;

private:
    std::optional<Chord> Clip(Triangle& triangle, const Section& section) const;
    bool KeepPartAhead(Chord& chord) const;

    GPointDouble m_A, m_B;
    GVector3 m_Direction, m_Along, m_Across;  // a frame
    double m_Width;
};

// Triangles as they are seen along a direction, in a hierarchy of bounding rectangles.
class TrianglesInView {
public:
    TrianglesInView(const std::vector<Triangle*>& triangles, const GVector3& direction);

    // The chords of a segment, in the order of their starts, all longer than the accuracy. A shorter one is added to
    // the one that goes on from it, so that no gap opens where the segment passes close to a vertex.
    std::vector<Chord> ChordsOf(const GPointDouble& a, const GPointDouble& b, bool onlyAhead) const;

private:
    using Place = std::array<double, 2>;
    struct Rectangle {
        Place Low, High;
        void Add(const Rectangle& other);
        double GetArea() const { return (High[0] - Low[0]) * (High[1] - Low[1]); }
        bool MayMeet(const Place& a, const Place& b) const;
    };
    // Between two parallel lines; without a direction across them, everywhere.
    struct Strip {
        Place Across{};
        double Low = 0.0, High = 0.0;
        bool MayMeet(const Place& a, const Place& b) const;
    };
    struct Item {
        Rectangle Bounds;
        Triangle* Candidate;
    };
    struct Node {
        Rectangle Bounds;
        Strip Around;  // also around all items
    };
    Place PlaceOf(const GPointDouble& p) const { return {Dot(p - m_Origin, m_Right), Dot(p - m_Origin, m_Up)}; }
    void Build(std::size_t node, std::size_t first, std::size_t end);
    Strip StripAround(std::span<const Item> items, const Rectangle& bounds) const;
    void Collect(std::size_t node, std::size_t first, std::size_t end, const Place& a, const Place& b,
                 std::vector<Triangle*>& found) const;

    GPointDouble m_Origin;
    GVector3 m_Direction, m_Right, m_Up;
    std::vector<Item> m_Items;
    std::vector<Node> m_Nodes;  // node n has the halves of its items in the nodes 2n + 1 and 2n + 2
};

}  // namespace kyl::Algo::Projection::Details
