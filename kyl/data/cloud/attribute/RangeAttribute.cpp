/*
 * Ties a scanner's position or direction to a run of stored points. When points are removed,
 * CoversAny tells whether the run keeps one, and Update renumbers its ends by counting the kept
 * points before them. The kinds share one comparison of range and scanner and add their own fields
 * to it.
 */
#include "kyl/data/cloud/attribute/RangeAttribute.h"

#include <algorithm>

#include "kyl/math/GPointSimple.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/platform/table/TableBits.h"

namespace kyl::Data::Cloud::Attribute {

Math::Algebra::GVector3 RangeAttribute::GetScanningDirection(const Math::Algebra::GPointSimple* point) const {
    // From a point (0, 0, 4) to a scanner at (0, 0, 10) this gives (0, 0, 1). Without a point only
    // the orientation can answer.
    if (point && Position.IsValid()) return (Position - *point).Normalized();
    return Orientation.IsValid() ? Orientation : GVector3();
}

bool RangeAttribute::CoversAny(const Collection::LightTableOfBit& bits) const {
    if (!IsRangeValid() || First >= bits.size()) return false;
    const std::uint64_t last = std::min<std::uint64_t>(Last, bits.size() - 1);
    // GetLocalIndex counts the on bits before a position, so last needs a look of its own. With
    // bits 1, 0, 0, 1 the range 1-2 has counts 1 and 1 and bit 2 off, hence no point.
    return bits.GetBit(last) || bits.GetLocalIndex(last) != bits.GetLocalIndex(First);
}

bool RangeAttribute::Update(const Collection::LightTableOfBit& bits) {
    if (bits.size() == 0) return false;
    const bool coversAny = CoversAny(bits);
    if (coversAny) {
        const std::uint64_t last = std::min<std::uint64_t>(Last, bits.size() - 1);
        First = bits.GetLocalIndex(First);
        // With bits 1, 0, 1, 1, 0 the range 1-4 becomes 1-2, as 3 + 0 - 1 = 2. An open end is
        // closed here; Purge opens the last one again.
        Last = bits.GetLocalIndex(last) + bits.GetBit(last) - 1;
    } else {
        First = Last = Unset;
    }
    return coversAny;
}

void RangeAttribute::Transform(const Matrix3x4& matrix) {
    Position = matrix * Position;
    Orientation = (matrix * Orientation).Normalized();
}

bool RangeAttribute::HasSameRangeAndScanner(const RangeAttribute& other) const {
    const auto areAlike = [](const auto& a, const auto& b) {
        // Two invalid ones are alike whatever they hold.
        return a.IsValid() ? b.IsValid() && a == b : !b.IsValid();
    };
    return First == other.First && Last == other.Last && areAlike(Position, other.Position) &&
           areAlike(Orientation, other.Orientation);
}

bool CloudPatch::operator==(const RangeAttribute& other) const {
    return Id == other.GetId() && HasSameRangeAndScanner(other);
}

bool CloudStripe::operator==(const RangeAttribute& other) const {
    return Name == other.GetName() && HasSameRangeAndScanner(other);
}

bool CloudTile::IsCompatible(const RangeAttribute& other) const {
    const auto* const tile = dynamic_cast<const CloudTile*>(&other);
    // Tiles that differ just in Id are compatible, but not equal.
    return tile && Rows == tile->Rows && Columns == tile->Columns && HasSameRangeAndScanner(other);
}

bool CloudTile::operator==(const RangeAttribute& other) const { return Id == other.GetId() && IsCompatible(other); }

// The names under which the kinds are registered.

const std::string& CloudPatch::GetStaticType() {
    // Built at the first call, so it is ready for the registration during start-up, whichever file
    // is initialized first.
    static const std::string name = "kyl::Data::Cloud::Attribute::CloudPatch";
    return name;
}

const std::string& CloudStripe::GetStaticType() {
    static const std::string name = "kyl::Data::Cloud::Attribute::CloudStripe";
    return name;
}

const std::string& CloudTile::GetStaticType() {
    static const std::string name = "kyl::Data::Cloud::Attribute::CloudTile";
    return name;
}

}  // namespace kyl::Data::Cloud::Attribute
