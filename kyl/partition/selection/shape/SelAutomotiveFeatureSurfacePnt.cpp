// A cell is judged by bounds of the surface over it, not by samples, between which the surface could pass: written as
// its Taylor polynomial around the cell's centre, it strays from the height there by at most the sum of the magnitudes
// of all other terms.
#include "kyl/partition/selection/shape/SelAutomotiveFeatureSurfacePnt.h"

#include "kyl/algo/approximation/PolynomialSurface.h"
#include "kyl/data/cloud/query/ApplySelectionProcedure.h"
#include "kyl/partition/selection/PointTests_internal.h"

namespace kyl::Partition::Selection {

namespace {

constexpr int Degree = 3;

// How far the height may differ from that at (u, v), within so much of it along u and v.
double Variation(const SelAutomotiveFeatureSurfacePnt::Surface& surface, double u, double v, double du, double dv) {
    double c[Degree + 1][Degree + 1] = {};  // of u^i v^j
    for (int degree = 0, k = 0; degree <= Degree; ++degree)
        for (int i = 0; i <= degree; ++i) c[i][degree - i] = surface.GetCoeffs()[k++];

    // Horner's scheme, repeated, moves the origin of a polynomial: first along u, then along v.
    for (int j = 0; j <= Degree; ++j)
        for (int pass = 0; pass < Degree; ++pass)
            for (int i = Degree - 1; i >= pass; --i) c[i][j] += u * c[i + 1][j];
    for (int i = 0; i <= Degree; ++i)
        for (int pass = 0; pass < Degree; ++pass)
            for (int j = Degree - 1; j >= pass; --j) c[i][j] += v * c[i][j + 1];

    const auto monomials = Algo::Approximation::GetMonomials<Degree, 0>(du, dv);
    double sum = 0.0;
    for (int degree = 1, k = 0; degree <= Degree; ++degree)
        for (int i = 0; i <= degree; ++i) sum += std::abs(c[i][degree - i]) * monomials[k++];
    return sum;
}

}  // namespace

bool SelAutomotiveFeatureSurfacePnt::MeetsDomain(const GPointDouble& low, const GPointDouble& high) const {
    const auto [first, last] = m_Domain.GetLowerAndUpperPoints();
    return low.x - m_Margin <= last.x && high.x + m_Margin >= first.x && low.y - m_Margin <= last.y &&
           high.y + m_Margin >= first.y;
}

bool SelAutomotiveFeatureSurfacePnt::TakesSomeHeight(double lowest, double highest) const {
    switch (m_Type) {
        case ETypeOfSelection::Near:
            return lowest < m_Margin && highest > -m_Margin;
        case ETypeOfSelection::Above:
            return highest > 0.0;
        case ETypeOfSelection::Below:
            return lowest < 0.0;
    }
    return false;
}

SelProc_VoxSelectedOutput SelAutomotiveFeatureSurfacePnt::VoxSelected(VoxOcExplo3D* cell) const {
    const double half = cell->size * 0.5;
    GBBox box;
    for (int i = 0; i < 8; ++i)
        box.Update(m_Surface->ToUVCS(cell->centre + half * GVector3(i & 4 ? 1 : -1, i & 2 ? 1 : -1, i & 1 ? 1 : -1)));
    if (!MeetsDomain(box.GetLowerPt(), box.GetUpperPt())) return SelProc_VoxAllOut;

    const GPointDouble centre = box.GetCenter();
    const GVector3 extent = box.GetHalfExtents();
    const double height = centre.z - m_Surface->Evaluate(centre.x, centre.y);
    const double spread = extent.z + Variation(*m_Surface, centre.x, centre.y, extent.x, extent.y);
    return TakesSomeHeight(height - spread, height + spread) ? SelProc_VoxExplore : SelProc_VoxAllOut;
}

SelProc_CompSelectedOutput SelAutomotiveFeatureSurfacePnt::CompSelected(void* point, const GCloudSubset* subset,
                                                                        SelectedComp* current) const {
    if (!point) return SelProc_CompOut;
    const GPointDouble p = m_Surface->ToUVCS(WorldPoint(point, subset));
    if (!MeetsDomain(p, p)) return SelProc_CompOut;
    const double height = p.z - m_Surface->Evaluate(p.x, p.y);
    if (!TakesSomeHeight(height, height)) return SelProc_CompOut;
    if (current) *current = {point, height, subset};
    return SelProc_CompIn;
}

template int Select(Span<VoxOcExplo3D>, SelAutomotiveFeatureSurfacePnt&, SelectedList*, SelectedList*, SelectedComp*,
                    Thermometer*);

}  // namespace kyl::Partition::Selection

namespace kyl::Data::Cloud {
template int GCloud::ApplySelectionProcedure(Partition::Selection::SelAutomotiveFeatureSurfacePnt&, GCloud*, GCloud*,
                                             Thermometer*, AutoCompactOption) const;
}
