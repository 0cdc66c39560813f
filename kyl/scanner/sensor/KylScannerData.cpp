/*
 * Gives a copied record its own points, and frees points only for records whose OwnerFlags say
 * that they own them.
 */
#include "kyl/scanner/sensor/KylScannerData.h"

#include <memory>

#include "kyl/math/GPointDouble.h"
#include "kyl/platform/Exception.h"
#include "kyl/platform/Memory.h"

namespace kyl::Scanner {
namespace {

GPointDouble* CopyOf(const GPointDouble* points, std::int32_t count) {  // null for none
    if (!points || count <= 0) return nullptr;
    auto* const copy = static_cast<GPointDouble*>(Malloc(std::size_t(count) * sizeof(GPointDouble)));
    if (!copy) throw Exception::E_NotEnoughMemory();
    // Malloc returns raw memory, so the points are constructed in it, not assigned.
    std::uninitialized_copy_n(points, count, copy);
    return copy;
}

}  // namespace

// The delegated constructor has completed before the body runs. If a later CopyOf throws, the
// destructor therefore still frees the copies made so far.
KylScannerData::KylScannerData(const KylScannerData& other) : KylScannerData(OwnsPoints) {
    FirstPoint = CopyOf(other.FirstPoint, 1);
    SecondPoint = CopyOf(other.SecondPoint, 1);
    Points = CopyOf(other.Points, other.PointCount);
    SecondPoints = CopyOf(other.SecondPoints, other.SecondPointCount);
    // A count without an array isn't taken over: null Points with a PointCount of 5 become 0.
    if (Points) PointCount = other.PointCount;
    if (SecondPoints) SecondPointCount = other.SecondPointCount;
}

KylScannerData::~KylScannerData() {
    if (!(OwnerFlags & OwnsPoints)) return;
    for (GPointDouble* const points : {FirstPoint, SecondPoint, Points, SecondPoints}) Free(points);
}

}  // namespace kyl::Scanner
