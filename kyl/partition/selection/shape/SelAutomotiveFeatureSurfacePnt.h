// The points of a cloud near a cubic surface, above it or below it, within a rectangle of its plane. Two of them in a
// CombineSelection give the points between two surfaces.
#pragma once

#include "kyl/data/primitive/GBBox.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Algo::Approximation {
template <int Degree, int HasConstant, int Count>
class PolynomialSurface;
}

namespace kyl::Partition::Selection {

struct SelAutomotiveFeatureSurfacePnt : SelectProc3D {
    using Surface = Algo::Approximation::PolynomialSurface<3, 1, 10>;

    // By heights along the normal of the surface's plane, and strictly. Near: by less than the margin.
    enum class ETypeOfSelection : int { Near = 0, Above = 1, Below = 2 };

    bool IsParallel() const { return true; }

    const Surface* m_Surface;  // borrowed
    GBBox m_Domain;            // its x and y bound u and v, borders included
    ETypeOfSelection m_Type;
    double m_Margin;  // also widens the domain

    SelAutomotiveFeatureSurfacePnt(const Surface& surface, const GBBox& domain, ETypeOfSelection type, double margin)
        : m_Surface(&surface), m_Domain(domain), m_Type(type), m_Margin(margin) {}
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    // The record gets the height over the surface.
    SelProc_CompSelectedOutput CompSelected(void* point, const Data::Cloud::GCloudSubset* subset,
                                            SelectedComp* current) const;

private:
    bool MeetsDomain(const GPointDouble& low, const GPointDouble& high) const;
    bool TakesSomeHeight(double lowest, double highest) const;
};

}  // namespace kyl::Partition::Selection
