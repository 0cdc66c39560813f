/*
 * Answers questions about the input of the axis searches, whichever alternative the variants hold.
 */
#include "kyl/algo/surveying/axis/Structure.h"

#include "kyl/math/Tolerances.h"

namespace kyl::Algo::Surveying::NeutralAxis {

using namespace Data::Feature;

bool IsEmpty(const ScannedGeometry& geometry) {
    return std::visit([](const auto& scanned) { return scanned.IsEmpty(); }, geometry);
}

bool HasNominal(const SectionProfile& profile) {
    return std::visit([](const auto& feature) { return feature.getNominal() != nullptr; }, profile);
}

// The nominal feature has to be checked before it is dereferenced below. A slot needs both sides:
// 4 by 3 gives 3.5, but 4 by 0 counts as unknown and gives -1, not 2.
double ExpectedDiameter(const SectionProfile& profile) {
    const double least = Math::Utility::s_AbsoluteAccuracy;
    if (!HasNominal(profile)) return -1.0;
    if (const auto* const circle = std::get_if<MF_Circle>(&profile)) {
        const double radius = circle->getNominal()->Radius;
        return radius > least ? 2.0 * radius : -1.0;
    }
    const FSquareSlot& slot = *std::get<MF_SquareSlot>(profile).getNominal();
    return slot.Length > least && slot.Width > least ? (slot.Length + slot.Width) / 2.0 : -1.0;
}

}  // namespace kyl::Algo::Surveying::NeutralAxis
