// Splitting a cloud by the colours of its points, or by those that their values are shown in.
#include <algorithm>
#include <memory>
#include <numeric>

#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/split/PointGroups_internal.h"
#include "kyl/data/primitive/GPointComp.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/graphics/ColorUtils.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Data::Cloud {

using Primitive::ColorValue;

namespace {

using Parts = Collection::TableSimpleOf<GComp>;
enum class Order { BySize, ByColor };  // both from the highest down

std::unique_ptr<GComp> MakeComponent(const PointGroups& groups, std::size_t group) {
    if (groups.CountPoints(group) == 1) return std::make_unique<Primitive::GPointComp>(groups.GetFirstPoint(group));
    std::unique_ptr<GCloud> cloud = groups.MakeCloud(group);
    cloud->AutoCompact();
    return cloud;
}

struct NoLabel {};
using GroupsByColor = GroupsByKey<NoLabel>;  // the keys are 0x00BBGGRR
std::pair<std::size_t, NoLabel> KeyOf(std::int64_t color) { return {std::size_t(color), {}}; }

int Explode(const GCloud& cloud, const GroupsByColor& byColor, Order order, Parts*& parts, Thermometer* gauge) {
    const std::size_t count = std::min<std::size_t>(byColor.Keys.size(), GCloud::MaxColorGroups);
    const PointGroups groups(cloud, byColor.GroupOfPoint, count);

    std::vector<std::size_t> sorted(count);
    std::iota(sorted.begin(), sorted.end(), 0);
    std::ranges::stable_sort(sorted, std::greater(), [&](std::size_t group) {
        return order == Order::BySize ? groups.CountPoints(group) : byColor.Keys[group].first;
    });

    Collection::TableSimpleDOf<GComp> components;
    General::ThermProgress steps(gauge, double(count));
    for (const std::size_t group : sorted) {
        steps.Progress(1.0, ProgressMode::Increment);
        std::unique_ptr<GComp> component = MakeComponent(groups, group);
        component->m_pBestFitData = reinterpret_cast<void*>(std::uintptr_t(byColor.Keys[group].first));
        components.Add(component.get());
        (void)component.release();
    }
    parts = new Parts;
    parts->Swap(components);
    return count < byColor.Keys.size() ? GCloud::ColorExplosionResult::PointsLeftOut
                                       : GCloud::ColorExplosionResult::Done;
}

void Deliver(PointCloud& part, GCloud* out) {
    if (!out) return;
    GCloud::Swap(part.Convert(), *out);
    out->AutoCompact();
}

}  // namespace

int GCloud::ExplodeColor(Parts*& parts, Thermometer* progress) const {
    parts = nullptr;
    if (m_Type != RgbColor && m_Type != Intensity) return ColorExplosionResult::WrongValueType;
    return RunAlgorithm(ColorExplosionResult::Exception, [&] {
        ProgressStages stages(progress, {1, 1});
        const auto keyOf = [](const ColorValue& value) { return KeyOf(value.GetColorRef()); };
        const auto byColor = GroupByKey<NoLabel>(*this, stages.Next(), keyOf, Component::ReadUntypedColor());
        return Explode(*this, byColor, Order::BySize, parts, stages.Next());
    });
}

int GCloud::ExplodeWithValues(Parts*& parts, const void* context,
                              int (*colorOf)(const void* context, unsigned char* rgb, float value),
                              Thermometer* progress, bool sortBySize) const {
    parts = nullptr;
    if (m_Type != FloatValue && m_Type != Intensity) return ColorExplosionResult::WrongValueType;
    if (!context) return ColorExplosionResult::NoContext;
    const auto shownColorOf = [&, min = GetValMin(), max = GetValMax()](const ColorValue& value) {
        unsigned char rgb[3] = {};
        colorOf(context, rgb, value.GetValue(min, max));
        ColorValue shown;
        shown.SetRGB(rgb);
        return shown.GetColorRef();
    };
    return RunAlgorithm(ColorExplosionResult::Exception, [&] {
        ProgressStages stages(progress, {1, 1, 2});
        std::vector<std::int32_t> colors;  // found on this thread: a caller's function needn't stand several
        colors.reserve(GetNumber());
        General::ThermProgress steps(stages.Next(), double(GetNumber()));
        for (const ColorValue& value : CloudRange(*this, Component::ReadUntypedColor())) {
            steps.Progress(1.0, ProgressMode::Increment);
            colors.push_back(shownColorOf(value));
        }
        const auto forEachKey = [&](std::size_t first, std::size_t last, const auto& number) {
            for (std::size_t i = first; i < last; ++i) number(KeyOf(colors[i]));
        };
        const auto byColor = GroupKeys<NoLabel>(colors.size(), stages.Next(), forEachKey);
        return Explode(*this, byColor, sortBySize ? Order::BySize : Order::ByColor, parts, stages.Next());
    });
}

int GCloud::CloudColorSplit(int tolerance, unsigned color, GCloud* near, GCloud* far, Thermometer* progress) const {
    if ((m_Type != RgbColor && m_Type != Intensity) || (!near && !far)) return ColorSplitResult::Refused;
    if (GetNumber() == 0) return ColorSplitResult::Done;
    const ColorUtils::Lab wanted = ColorUtils::RGB2LAB(color);
    const double limit = double(tolerance) * tolerance;
    const auto isNear = [&](const ColorValue& value) {
        const ColorUtils::Lab own = ColorUtils::RGB2LAB(unsigned(value.GetColorRef()));
        return GVector3(own.L - wanted.L, own.a - wanted.a, own.b - wanted.b).SquareLength() <= limit;
    };
    return RunAlgorithm(ColorSplitResult::Exception, [&]() -> int {
        MarkedAndOthers parts = SplitByMarks(*this, MarkWhere(*this, progress, isNear, Component::ReadUntypedColor()));
        Deliver(parts.Marked, near);
        Deliver(parts.Others, far);
        return ColorSplitResult::Done;
    });
}

}  // namespace kyl::Data::Cloud
