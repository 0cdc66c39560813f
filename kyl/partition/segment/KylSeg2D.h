// A straight piece between two points, seen from above: x and y count, heights are only carried along.
//
// A segment knows the segments that meet it at its ends, in their order around the vertex, so that contours can be
// walked from one to the next. Ends are numbered 0 (P0) and 1 (P1); where an argument "end" may be -1, the operation
// finds the end that lies at the vertex. Points closer than the absolute accuracy are one vertex.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/math/GPointDouble.h"
#include "kyl/platform/Memory.h"
#include "kyl/platform/table/TableIndex.h"

namespace kyl::Partition::Segment {

class KylSeg2D : public AllocatedObject {
public:
    using GPointDouble = Math::Algebra::GPointDouble;

    struct ContourSide {
        enum : int {
            Unknown = -1,   // or on the contour
            NearStart = 0,  // nearest to the start of the contour's segment
            NearEnd = 1,
            Left = 2,
            Right = 3,
        };
    };
    static constexpr int NeitherEnd = 2;

    // What a segment knows about one of its ends. All pointers are borrowed.
    struct End {
        std::vector<KylSeg2D*> Links;  // the segments that meet it there
        std::vector<double> Angles;  // their pseudo-angles, in ascending order; empty while nobody asked for the order
        int Side = ContourSide::Unknown;  // where the end lies, seen from the nearest contour
        KylSeg2D* Closest = nullptr;      // the contour's segment; only for comparisons, since it may be gone
        double ClosestSquareDistance = double(1e38f);
    };

    GPointDouble P0, P1;
    KylSeg2D* Prev = nullptr;  // of a segment of a closed contour: its neighbour there at P0
    KylSeg2D* Next = nullptr;  // and at P1
    End Ends[2];
    Math::Algebra::GVector3 Dir;  // of length 1, level
    double Length = 0.0;          // seen from above
    double DirDotP0 = 0.0;
    double LineOffset = 0.0;         // Dir.x * y - Dir.y * x, for all points of the line
    std::uint32_t SearchNumber = 0;  // the last search that met the segment
    std::uint32_t TableIndex = Collection::NoTableIndex;

    // From p0 to p1; meets seg0 with its start and seg1 with its end, if given.
    KylSeg2D(const GPointDouble& p0, const GPointDouble& p1, KylSeg2D* seg0 = nullptr, int end0 = 0,
             KylSeg2D* seg1 = nullptr, int end1 = 0);
    // Cuts s in two at a point of it: this one becomes the first part, s remains the second.
    KylSeg2D(KylSeg2D& s, const GPointDouble& cut);
    ~KylSeg2D();  // leaves the lists of the segments it is linked with
    KylSeg2D(const KylSeg2D&) = delete;
    KylSeg2D& operator=(const KylSeg2D&) = delete;

    const GPointDouble& Point(int end) const { return end == 0 ? P0 : P1; }
    KylSeg2D* Neighbour(int end) const { return end == 0 ? Prev : Next; }

    // The distance from the line, positive on its left, and the position along it: 0 at P0, Length at P1.
    double DistanceOf(const GPointDouble& p) const { return Dir.x * p.y - Dir.y * p.x - LineOffset; }
    double PositionOf(const GPointDouble& p) const { return Dir.x * p.x + Dir.y * p.y - DirDotP0; }

    int GetSamePoint(const GPointDouble& p) const;  // the end at p, the nearer one of two; or NeitherEnd

    // The angle of another segment around a vertex, counted from this one; 5 when it doesn't meet the vertex.
    double ComputeAngle(int end, const KylSeg2D& other, int otherEnd) const;
    void MakeAngleList(int end);           // brings the links into their order
    KylSeg2D* GetNextSeg(int end, int i);  // link i in this order, null beyond the last

    // Links another segment at an end unless it is linked there already; with bothWays, it links this one as well.
    void LinkAdd(int end, KylSeg2D* other, int otherEnd, int bothWays);
    void LinkRemove(const KylSeg2D* other);  // forgets it; the other one's links stay
    void LinkReplace(const KylSeg2D* old, KylSeg2D* replacement);

    void Reverse();  // swaps the ends, with all that is known about them

    // The side of p at the vertex of a contour: Left, Right or Unknown.
    static int SideOnVrtxCont(const GPointDouble& p, KylSeg2D* seg, int end);

    // Moves an end that is between one and two accuracies away from a target, until it counts as the same point: 1,
    // and out gets the end; else 0.
    short CheckIntOnEnd(GPointDouble& out, short end, const GPointDouble& target);

    enum IntersectBits : unsigned {
        Meet = 0x1,     // in one point
        Overlap = 0x2,  // two or more ends coincide with points of the other one
        AtP0 = 0x4,     // of this segment
        AtP1 = 0x8,
        AtOtherP0 = 0x10,
        AtOtherP1 = 0x20,
        OtherP0Left = 0x80,  // of this segment's line
        OtherP1Left = 0x100,
    };
    // Where two segments meet, as a set of these bits: with neither Meet nor Overlap they don't. out[0] gets the point
    // on this segment and out[1] that on the other one, each with its own height; of an overlap, those nearest to P0.
    // May move an end of one of them onto the other, and keeps the nearest contours of both up to date.
    unsigned Intersect(KylSeg2D& other, GPointDouble* out);

private:
    friend class Crossing;
    void SetLine();
    void ReplaceAt(int end, const KylSeg2D* old, KylSeg2D* replacement);
    void UpdateClosestContour(KylSeg2D& contour, const double (&distances)[2]);
};

}  // namespace kyl::Partition::Segment
