// Consecutive points of a run that lie on a line in x and y. It keeps their moments, so a point is added, and the line
// fitted, in constant time.
#pragma once

#include <span>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Scanner {

// The mean squares and the mean product of x and y about some point.
struct PlanarMoments {
    double xx = 0.0, xy = 0.0, yy = 0.0;

    GVector3 PrincipalAxis() const;  // of length 1; its x isn't negative
    double SquareAcross() const;     // the mean square distance from that axis
};

class StripeLineSegment {
public:
    StripeLineSegment(std::span<const GPointDouble> run, std::size_t first)
        : m_Run(run), m_First(first), m_Last(first) {}
    void ExtendTo(std::size_t last);

    std::size_t GetFirst() const { return m_First; }
    std::size_t GetLast() const { return m_Last; }
    std::size_t GetCount() const { return m_Last - m_First + 1; }
    const GPointDouble& GetFirstPoint() const { return m_Run[m_First]; }
    const GPointDouble& GetLastPoint() const { return m_Run[m_Last]; }

    GPointDouble GetCentroid() const { return GetFirstPoint() + m_Sum / double(GetCount()); }
    PlanarMoments GetCovariance() const;
    PlanarMoments GetMomentsAbout(const GPointDouble& centre) const;
    GVector3 GetDirection() const { return GetCovariance().PrincipalAxis(); }

    bool IsBent = false;  // it is part of a curve

private:
    std::span<const GPointDouble> m_Run;
    std::size_t m_First, m_Last;
    GVector3 m_Sum;  // of the points, relative to the first
    PlanarMoments m_Squares;
};

// The likeliest point to belong to both: the mean of their centroids, weighted by their inverse covariances. That is
// the crossing of two clear lines, and a point between two that are nearly parallel. A pull above 0, an inverse
// variance, draws it to the last point of a. It has that point's z.
GPointDouble JunctionOf(const StripeLineSegment& a, const StripeLineSegment& b, double pull = 0.0);

}  // namespace kyl::Scanner
