// The value type of a cloud, its colours and values, and the flags of its points.
//
// The colour types of extra data store the same words (ColorValue), so changing the value type only gives the
// containers another label and rewrites the words. That is done for all stored points, also for those that don't belong
// to the cloud: they may come back.
#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "kyl/data/cloud/attribute/RangeAttribute.h"
#include "kyl/data/cloud/CloudCursor.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/CloudValues_internal.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/ScopeOctreeRegen.h"
#include "kyl/data/cloud/storage/GCloudData.h"
#include "kyl/data/cloud/storage/GCloudExtraDataContainer.h"
#include "kyl/data/cloud/ValueSteps.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/extradata/ExtraDataRegistry.h"
#include "kyl/data/primitive/PointInfo.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Data::Cloud {

using General::GetFactoryTypeId;
using Primitive::ColorValue;

bool IsColorType(int typeId) {
    return typeId != -1 && (typeId == GetFactoryTypeId<ExtraData::CloudColorExtraData>() ||
                            typeId == GetFactoryTypeId<ExtraData::CloudInspectionExtraData>() ||
                            typeId == GetFactoryTypeId<ExtraData::CloudIntensityExtraData>());
}

namespace {

constexpr float Largest = std::numeric_limits<float>::max();

// SetRGB changes only the colour part of the word, so the code that says "no value" survives it.
ColorValue WithoutValue(float r, float g, float b) {
    ColorValue colour;
    colour.SetCompressedValue(ColorValue::NoCode);
    colour.SetRGB(r, g, b);
    return colour;
}

void SetGrey(ColorValue& value) { value.SetRGB(std::int32_t(0x808080)); }

// Sends a limit through the same conversion as the values of the points, so that a limit taken
// from a value still equals that value as it is stored.
float AsStored(float value) {
    ColorValue stored;
    stored.SetValueFloat(value);
    return stored.GetValueFloat();
}

// Values of one subset that follow each other in memory.
struct Stretch {
    const GCloudSubset* Subset;
    std::size_t Position;  // of the first one
    std::span<ColorValue> Values;
};

// Cuts the values at multiples of ClusterSize, because only the elements of one cluster are taken
// to lie next to each other. Two and a half clusters in a subset give three stretches, the last
// one half as long. The flags of the points play no part here.
std::vector<Stretch> CollectValues(std::span<GCloudSubset* const> subsets) {
    constexpr std::size_t Length = GCloudExtraDataContainer::ClusterSize;
    std::vector<Stretch> stretches;
    for (const GCloudSubset* const subset : subsets) {
        const GCloudSubset::Container values = subset->GetColorExtraData();
        if (!values) continue;
        for (std::size_t i = 0; i < values->GetNumber(); i += Length) {
            const std::size_t count = std::min(Length, values->GetNumber() - i);
            stretches.push_back({subset, i, {static_cast<ColorValue*>(values->GetElm(i)), count}});
        }
    }
    return stretches;
}

// Runs f in parallel. The stretches don't overlap, so f may write to its own values without a
// lock, but anything else it touches must bear use from several threads at once.
template <class F>
void ForEachStretch(std::span<GCloudSubset* const> subsets, const F& f, General::Thermometer* progress = nullptr) {
    const std::vector<Stretch> stretches = CollectValues(subsets);
    Multithread::TBBHelper::ParallelForEach(Multithread::TBBHelper::MakeBlockedRange(stretches, 1), f, progress);
}

// Writes go straight into the containers. Whoever changes values through this must have called
// SwitchColorExtraData or UnshareColorExtraData before, or copies of the cloud would change too.
template <class F>
void ForEachValue(std::span<GCloudSubset* const> subsets, const F& f) {
    ForEachStretch(subsets,
                   [&](const Stretch& stretch) { std::for_each(stretch.Values.begin(), stretch.Values.end(), f); });
}

}  // namespace

// ---- Value type

int CloudCore::GetColorPIDOfType(int type) {
    switch (type) {
        case FloatValue:
            return GetFactoryTypeId<ExtraData::CloudInspectionExtraData>();
        case RgbColor:
            return GetFactoryTypeId<ExtraData::CloudColorExtraData>();
        case Intensity:
            return GetFactoryTypeId<ExtraData::CloudIntensityExtraData>();
        default:
            return -1;
    }
}

// Makes the containers fit a new value type. Their words stay as they are.
void CloudCore::SwitchColorExtraData(int newType) {
    const int before = GetColorPID(), after = GetColorPIDOfType(newType);
    // Done even when the type stays the same, since the callers go on to overwrite words that
    // copies of the cloud may still share.
    if (before != -1) UnshareExtraData(before);
    m_Type = newType;
    if (before == after) return;
    if (before == -1) {
        AddExtraData(after);
    } else if (after == -1) {
        DeleteExtraData(before);
    } else {
        for (GCloudSubset* const subset : m_Subsets) {
            // Only the label changes: a word that held a float still holds it under the new type
            // until the caller rewrites it.
            if (const Container values = subset->GetExtraData(before)) values->SetTypePID(after);
        }
    }
}

// An unknown type changes nothing. A min and max of 0 stand for no given range. A given value goes
// to all stored points; without one, their contents are carried over as far as the new type can
// keep them. When the type changes without setValues, the words are left for the caller to
// rewrite.
void CloudCore::SetType(int type, float min, float max, const ColorValue* value, bool setValues) {
    switch (type) {
        case NoValue:
            if (m_Type != NoValue) DeleteExtraData(GetColorPID());
            m_Type = NoValue;
            break;
        case FloatValue:
            BecomeMeasured(min, max, value, setValues);
            break;
        case RgbColor:
            BecomeColored(value, setValues);
            break;
        case Intensity:
            BecomeIntense(min, max, value, setValues);
            break;
        default:
            break;
    }
}

void CloudCore::BecomeMeasured(float min, float max, const ColorValue* value, bool setValues) {
    if (m_Type == FloatValue && !value) {
        // Only the limits change here, whatever setValues says. The negated test also refuses a
        // NaN, so a bad range leaves the old one in place.
        if (!(min <= max)) return;
    } else {
        const bool hadIntensities = m_Type == Intensity;
        // Built from the old limits before the switch, because the codes can't be decoded with any
        // others.
        const ValueSteps steps(GetValMin(), GetValMax());
        SwitchColorExtraData(FloatValue);
        if (!setValues) return;
        if (hadIntensities && !value) {
            ForEachValue(GetSubsets(), [&](ColorValue& v) {
                const float f = steps.Decode(v);
                // A result as large as NoValue, or one that isn't a number, fails the comparison
                // and is stored as NoValue itself.
                v.SetValueFloat(std::abs(f) < ColorValue::NoValue ? f : ColorValue::NoValue);
            });
        } else {
            const float f = value ? value->GetValueFloat() : ColorValue::NoValue;
            ForEachValue(GetSubsets(), [f](ColorValue& v) { v.SetValueFloat(f); });
        }
    }
    // SetRange skips two zeros, so intensities that become floats without a given range keep the
    // limits they had.
    SetRange(AsStored(min), AsStored(max));
}

void CloudCore::BecomeColored(const ColorValue* value, bool setValues) {
    if (m_Type == RgbColor && !value) return;
    const bool hadColors = m_Type == Intensity;
    SwitchColorExtraData(RgbColor);
    if (!setValues) return;
    const ColorValue colour = value ? *value : WithoutValue(0.0f, 0.0f, 0.0f);
    ForEachValue(GetSubsets(), [&](ColorValue& v) {
        if (value) {
            v = colour;
            return;
        }
        // Has to be asked before the code is written, because that changes the word. An intensity
        // word may also still hold a plain float, which has no colour to keep.
        const bool keepsColor = hadColors && v.IsColour();
        v.SetCompressedValue(ColorValue::NoCode);
        if (!keepsColor) SetGrey(v);
    });
    // Set directly, as SetRange would take two zeros for no range and leave the old limits in
    // place.
    SetValMin(0.0f);
    SetValMax(0.0f);
}

void CloudCore::BecomeIntense(float min, float max, const ColorValue* value, bool setValues) {
    const int before = m_Type;
    const float oldMin = GetValMin(), oldMax = GetValMax();
    const bool hasRange = min != 0.0f || max != 0.0f;
    if (before == Intensity && !value && (!hasRange || (min == oldMin && max == oldMax))) return;
    // The search needs the floats, so it comes before the switch. If it finds none, min and max
    // stay 0.
    if (before == FloatValue && !value && !hasRange && setValues) FindRangeOfValues(min, max, false);
    SwitchColorExtraData(Intensity);
    if (!setValues) return;

    if (value) {
        const ColorValue same = *value;
        ForEachValue(GetSubsets(), [same](ColorValue& v) { v = same; });
    } else if (before == FloatValue) {
        ForEachValue(GetSubsets(), [&](ColorValue& v) {
            // The float is read as an argument before its code overwrites the word. With limits of
            // 20 and 83 the 126 steps are 0.5 apart, so a value can shift by up to 0.25.
            v.SetCompressedValue(v.GetValueFloat(), min, max);
            SetGrey(v);
        });
    } else if (before == Intensity) {
        ChangeRangeOfIntensities(oldMin, oldMax, min, max);
    } else {
        ForEachValue(GetSubsets(), [&](ColorValue& v) {
            const bool keepsColor = before == RgbColor && v.IsColour();
            v.SetCompressedValue(ColorValue::NoCode);
            if (!keepsColor) SetGrey(v);
        });
    }
    SetRange(min, max);
}

// The steps of the values follow the range; the values stay, as far as the steps can tell them.
void CloudCore::ChangeRangeOfIntensities(float oldMin, float oldMax, float min, float max) {
    // The new limits aren't stored here: the callers do that afterwards, and they unshare the
    // values beforehand.
    const ValueSteps steps(oldMin, oldMax);
    std::array<std::uint8_t, 128> codes;
    // There are only 128 codes, so each is translated once and the points just look theirs up.
    // Going from 20..83 to 10..90, the value 50 lies 60 steps of 0.5 above the old minimum and 63
    // steps of about 0.635 above the new one.
    for (unsigned code = 0; code < codes.size(); ++code) {
        ColorValue value;
        value.SetCompressedValue(std::uint8_t(code));
        codes[code] = value.SetCompressedValue(steps.Decode(value), min, max);
    }
    ForEachValue(GetSubsets(), [&](ColorValue& v) {
        if (v.IsColour()) {
            v.SetCompressedValue(codes[std::size_t(v.GetValueComp127())]);
        } else {
            v.SetCompressedValue(v.GetValueFloat(), min, max);
            SetGrey(v);
        }
    });
}

// Without force, only clouds that have no colours yet are painted. FloatValue becomes Intensity
// for this, which has room for a colour beside the value. With force, existing colours are
// replaced too, while the codes of intensities stay.
void CloudCore::SetColor(float r, float g, float b, bool force) {
    const ColorValue colour = WithoutValue(r, g, b);
    switch (m_Type) {
        case NoValue:
            SetValueType(*this, RgbColor, {.Value = &colour});
            break;
        case RgbColor:
            if (force) SetValueType(*this, RgbColor, {.Value = &colour});
            break;
        case FloatValue:
            SetValueType(*this, Intensity);
            ForEachValue(GetSubsets(), [&](ColorValue& v) { v.SetRGB(colour.GetColorRef()); });
            break;
        case Intensity:
            if (!force) break;
            // The type doesn't change in this case, so no switch has unshared the containers.
            UnshareColorExtraData();
            ForEachValue(GetSubsets(), [&](ColorValue& v) { v.SetRGB(colour.GetColorRef()); });
            break;
        default:
            break;
    }
}

bool CloudCore::UnshareColorExtraData() { return m_Type == NoValue || UnshareExtraData(GetColorPID()); }

// ---- Values of single points

bool CloudCore::SetColorValue(const GPointSimple* point, const GCloudSubset* subset, const ColorValue& value,
                              bool unshare) {
    // The address gives an index only within the subset that stores the point; a negative one
    // means that the point lies elsewhere.
    const std::int64_t position = subset->GetData().GetPoints().GetIndex(point);
    if (position < 0) return false;
    if (unshare && m_Type != NoValue && subset->GetIndexInCloud() < m_Subsets.size()) {
        // Without compaction: the caller still knows the point by its address.
        m_Subsets[subset->GetIndexInCloud()]->UnshareExtraData(GetColorPID(), false);
    }
    // Fetched only after unsharing, which can give the subset another container.
    const Container values = subset->GetColorExtraData();
    if (!values) return false;
    values->SetElement(std::size_t(position), &value);
    return true;
}

namespace {

const ColorValue* ValueAt(const GCloudSubset& subset, std::int64_t position) {
    const GCloudSubset::Container values = position < 0 ? nullptr : subset.GetColorExtraData();
    return values ? static_cast<const ColorValue*>(values->GetElm(std::size_t(position))) : nullptr;
}

}  // namespace

const ColorValue* CloudCore::GetAddressOfColorValue(const GPointSimple* point, const GCloudSubset* subset) const {
    return ValueAt(*subset, subset->GetData().GetPoints().GetIndex(point));
}

// Counts only the points that belong to the cloud, while GetAddressOfColorValueGlobal counts all
// stored ones. Past the end, both give null.
const ColorValue* CloudCore::GetAddressOfColorValue(std::size_t i) const {
    std::size_t position = 0;
    unsigned subset = 0;
    if (m_Type == NoValue || i >= GetNumber()) return nullptr;
    GetGlobalSubsetIndexFromLocalIndex(i, position, subset);
    return ValueAt(*m_Subsets[subset], std::int64_t(position));
}

const ColorValue* CloudCore::GetAddressOfColorValueGlobal(std::size_t global) const {
    std::size_t position = 0;
    const unsigned subset = FindSubsetOfGlobalIndex(global, position);
    return subset == unsigned(-1) ? nullptr : ValueAt(*m_Subsets[subset], std::int64_t(position));
}

// ---- Range of the values

float CloudCore::GetValMin() const {
    // The subsets keep their own limits and the smallest one counts. If the search still stands at
    // Largest, no subset had a limit, and the answer is 0 as for a cloud without values.
    float min = Largest;
    for (const GCloudSubset* const subset : m_Subsets) min = std::min(min, subset->GetValMin());
    return m_Type == NoValue || min == Largest ? 0.0f : min;
}

float CloudCore::GetValMax() const {
    float max = -Largest;
    for (const GCloudSubset* const subset : m_Subsets) max = std::max(max, subset->GetValMax());
    return m_Type == NoValue || max == -Largest ? 0.0f : max;
}

void CloudCore::SetValMin(float value) {
    if (m_Type == NoValue) return;
    for (GCloudSubset* const subset : m_Subsets) subset->SetValMin(value);
}

void CloudCore::SetValMax(float value) {
    if (m_Type == NoValue) return;
    for (GCloudSubset* const subset : m_Subsets) subset->SetValMax(value);
}

void CloudCore::SetRange(float min, float max) {
    if (min == 0.0f && max == 0.0f) return;
    SetValMin(min);
    SetValMax(max);
}

int CloudCore::GetGradientRange(float& min, float& max, bool update) {
    if (update) UpdateGradientRange();
    return std::as_const(*this).GetGradientRange(min, max);
}

int CloudCore::GetGradientRange(float& min, float& max) const {
    if (m_Type != FloatValue && m_Type != Intensity) return 1;
    min = GetValMin();
    max = GetValMax();
    return 0;
}

bool CloudCore::FindRangeOfValues(float& min, float& max, bool within) const {
    float low = Largest, high = -Largest;
    for (const GCloudSubset* const subset : m_Subsets) {
        // Each subset gets fresh copies: with within set, min and max are the limits of the
        // search, and the call overwrites them with what it found.
        float subsetMin = min, subsetMax = max;
        if (subset->ComputeGradientRange(subsetMin, subsetMax, within) != 0) continue;
        low = std::min(low, subsetMin);
        high = std::max(high, subsetMax);
    }
    if (low > high) return false;
    min = low;
    max = high;
    return true;
}

// low and high serve first as limits, then as results. If one subset holds 1 and 4 and the next 6
// and 9, limits of 2 and 9 give 4 to 4 and 6 to 9, together 4 to 9.
int CloudCore::GetGradientRangeWithin(float& min, float& max, float low, float high) const {
    if ((m_Type != FloatValue && m_Type != Intensity) || !FindRangeOfValues(low, high, true)) return 1;
    min = low;
    max = high;
    return 0;
}

void CloudCore::UpdateGradientRange() {
    float min = 0.0f, max = 0.0f;
    if ((m_Type == FloatValue || m_Type == Intensity) && FindRangeOfValues(min, max, false)) {
        // Goes through the value type instead of SetRange, because the codes of intensities must
        // be rewritten for the new limits.
        SetValueType(*this, m_Type, {.Min = min, .Max = max});
    }
}

// ---- Colours and intensities from values

int GCloud::ConvertInspectionToColor(const void* context,
                                     int (*colorOf)(const void* context, unsigned char* rgb, float value),
                                     Thermometer* progress, int typeId) {
    using ExtraData::Details::GetCloudExtraDataConversionPolicy;
    // All checks come before the first change, so a result of 1 leaves the cloud as it was.
    if (!context) return 1;
    const bool isFromOwnValues = typeId == -1 || typeId == GetColorPID();
    if (isFromOwnValues && m_Type != FloatValue && m_Type != Intensity) return 1;
    const auto* const policy = isFromOwnValues ? nullptr : GetCloudExtraDataConversionPolicy<float>(typeId);
    if (!isFromOwnValues && (!policy || !IsExtraDataDefinedOnAllPoints(typeId))) return 1;

    // Runs on several threads at once, and so does colorOf. Its result isn't looked at; if it
    // writes nothing, the point turns black. The code in the word survives, as only the colour is
    // set.
    const auto paint = [&](ColorValue& colour, float value) {
        std::uint8_t rgb[3] = {0, 0, 0};
        colorOf(context, rgb, value);
        colour.SetRGB(rgb);
    };
    float min = GetValMin(), max = GetValMax();
    if (isFromOwnValues && m_Type == FloatValue) {
        // The colours need the exact values, so both are worked out in one go.
        if (min == 0.0f && max == 0.0f) FindRangeOfValues(min, max, false);
        // Leaves the floats in place for the loop, which reads each one before replacing it by its
        // code and colour.
        SetValueType(*this, Intensity, {.Min = min, .Max = max, .OnlyType = true});
        ForEachStretch(
            GetSubsets(),
            [&](const Stretch& stretch) {
                for (ColorValue& v : stretch.Values) {
                    const float value = v.GetValueFloat();
                    v.SetCompressedValue(value, min, max);
                    paint(v, value);
                }
            },
            progress);
        SetRange(min, max);
        return 0;
    }

    // Adding 2 turns NoValue into RgbColor, so the numbers of the value types matter here.
    // RgbColor and Intensity stay what they are.
    if (m_Type == NoValue || m_Type == FloatValue) SetValueType(*this, m_Type + 2, {.Min = min, .Max = max});
    UnshareColorExtraData();
    const ValueSteps steps(min, max);
    ForEachStretch(
        GetSubsets(),
        [&](const Stretch& stretch) {
            if (isFromOwnValues) {
                for (ColorValue& v : stretch.Values) paint(v, steps.Decode(v));
                return;
            }
            const Container source = stretch.Subset->GetExtraData(typeId);
            if (!source) return;  // none of its points belongs to the cloud
            const CloudCursorInfo info{this, stretch.Subset};
            // The extra data of a subset follow the same order of points, so the position of the
            // stretch fits here too.
            auto value = source->GetIterator(stretch.Position);
            for (ColorValue& v : stretch.Values) {
                paint(v, policy->GetValue(value.GetElm(), info));
                ++value;
            }
        },
        progress);
    return 0;
}

// The table holds the intensities of the points added last. With 5 points and 2 values, before is
// 3, and the table fills points 3 and 4. If the old range was 30 to 40 and the new one is 20 to
// 36, the cloud ends with 20 to 40 and the old codes are rewritten for it.
void GCloud::MergeIntensityTable(Collection::TableCluster& values, float min, float max) {
    SetValueType(*this, Intensity);
    const std::size_t count = GetNumber(), added = std::min(values.size(), count), before = count - added;
    if (before > 0) {
        const float oldMin = GetValMin(), oldMax = GetValMax();
        min = std::min(min, oldMin);
        max = std::max(max, oldMax);
        if (min != oldMin || max != oldMax) {
            UnshareColorExtraData();
            ChangeRangeOfIntensities(oldMin, oldMax, min, max);
        }
    }
    SetValMin(min);
    SetValMax(max);

    CloudCursor point(*this, before);
    auto target = point.GetExtraDataIterator(GetColorPID(), point.GetPosition());
    for (Collection::TableCluster::Iterator source(values, 0); !point.IsAtEnd(); ++source) {
        if (void* const element = target.GetElm()) {
            static_cast<ColorValue*>(element)->SetCompressedValue(*static_cast<const float*>(source.GetElm()), min,
                                                                  max);
        }
        // The cursor steps over stored points that don't belong to the cloud, so the iterator
        // moves by the same distance. It is only good for one subset and is fetched anew for the
        // next.
        const CloudCursor::MoveInfo move = point.Increment();
        if (move.SubsetChanged) {
            target = point.GetExtraDataIterator(GetColorPID(), point.GetPosition());
        } else {
            target += move.Step;
        }
    }
    values.Clear();
}

// Encodes the floats of the temporary extra data as intensities and then deletes them. Equal
// limits leave nothing to divide into steps, so then only the deletion happens.
int GCloud::TransferFloatDataToColorVal(float min, float max) {
    using ExtraData::CloudIntensityTempExtraData;
    const int temporary = GetFactoryTypeId<CloudIntensityTempExtraData>();
    if (m_Type != Intensity) return 1;
    if (min != max) {
        SetValMin(min);
        SetValMax(max);
        if (!IsExtraDataDefinedOnAllPoints(temporary)) return 1;
        for (auto [value, intensity] :
             CloudRange(*this, Component::WriteExtraData<ExtraData::CloudIntensityExtraData>(),
                        Component::ReadExtraData<CloudIntensityTempExtraData>())) {
            value.SetCompressedValue(intensity, min, max);
        }
    }
    DeleteExtraData(temporary);
    return 0;
}

// ---- Flags

bool CloudCore::GetFlagGlobal(std::size_t global) const {
    std::size_t position = 0;
    const unsigned subset = FindSubsetOfGlobalIndex(global, position);
    return subset != unsigned(-1) && m_Subsets[subset]->GetBitTableConst().GetBit(position);
}

bool CloudCore::SetFlagGlobal(std::size_t global, bool value) { return SetFlagGlobal(global, global, value); }

bool CloudCore::SetFlagGlobal(std::size_t first, std::size_t last, bool value) {
    std::size_t firstPosition = 0, lastPosition = 0;
    const unsigned firstSubset = FindSubsetOfGlobalIndex(first, firstPosition);
    const unsigned lastSubset = FindSubsetOfGlobalIndex(last, lastPosition);
    // With first not behind last, finding the last point is enough. A run that ends past the
    // stored points is refused as a whole.
    if (first > last || lastSubset == unsigned(-1)) return false;
    SetFlags({firstSubset, std::uint32_t(firstPosition)}, {lastSubset, std::uint32_t(lastPosition)}, value);
    return true;
}

// The range counts points of the cloud, but everything stored between its ends is set. If the
// stored points 0, 1 and 5 are the first to belong, the range 1 to 2 reaches from 1 to 5, and 2, 3
// and 4 change too. A range that can't be found changes nothing and still gives true.
bool CloudCore::SetFlagGlobal(const Attribute::RangeAttribute& range, bool value) {
    std::size_t firstPosition = 0, lastPosition = 0;
    unsigned firstSubset = 0, lastSubset = 0;
    const bool hasPoints = range.First <= range.Last &&
                           GetGlobalSubsetIndexFromLocalIndex(range.First, firstPosition, firstSubset) == 0 &&
                           GetGlobalSubsetIndexFromLocalIndex(range.Last, lastPosition, lastSubset) == 0;
    if (hasPoints)
        SetFlags({firstSubset, std::uint32_t(firstPosition)}, {lastSubset, std::uint32_t(lastPosition)}, value);
    return true;
}

// Of all stored points from the first to the last one, both included.
void CloudCore::SetFlags(const GCloudPointRef& first, const GCloudPointRef& last, bool value) {
    const ScopeOctreeRegen scope(*this);
    for (unsigned s = first.Subset; s <= last.Subset; ++s) {
        const std::size_t count = m_Subsets[s]->GetTotalNumber();
        if (count == 0) continue;
        // Subsets between the two ends are covered whole. With subsets of 4, 0, 3 and 5 points, a
        // run from 2 to 8 takes positions 2 to 3, none, 0 to 2 and 0 to 1.
        const std::size_t from = s == first.Subset ? first.Position : 0;
        const std::size_t to = s == last.Subset ? last.Position : count - 1;
        // In a subset of 6400 points, runs of up to 100 points are set one by one. Below 64 points
        // the quotient is 0, so the table is always used.
        if (to - from < count / 64) {  // for so few points, a table of bits would cost more
            for (std::size_t i = from; i <= to; ++i) m_Subsets[s]->SetBit(i, value);
            continue;
        }
        // The table spans the subset but has only the bits of the run, so the rest of the flags
        // stay untouched by either operation.
        LightTableOfBit run(count);
        run.SetBit(from, to, true);
        if (value) {
            m_Subsets[s]->ApplyBooleanOr(run);
        } else {
            m_Subsets[s]->ApplyBooleanMinus(run);
        }
    }
}

void CloudCore::SetBit(const GCloudPointRef& point, bool value) {
    if (point.Subset < m_Subsets.size()) m_Subsets[point.Subset]->SetBit(point.Position, value);
}

void CloudCore::ResetBits(bool value) {
    const ScopeOctreeRegen scope(*this);
    for (GCloudSubset* const subset : m_Subsets) subset->ResetBits(value);
}

// Empty subsets don't prevent this, and a cloud without subsets counts as full.
bool CloudCore::IsFull() const {
    return std::all_of(m_Subsets.begin(), m_Subsets.end(),
                       [](const GCloudSubset* subset) { return subset->GetBitTableConst().AllBitsTrue(); });
}

}  // namespace kyl::Data::Cloud
