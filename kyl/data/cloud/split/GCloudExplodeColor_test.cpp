#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <set>
#include <thread>

#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/primitive/GPointComp.h"
#include "kyl/platform/table/TableSimple.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/Grid.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Data::Cloud {
namespace {

using namespace Testing;
using Code = GCloud::ColorExplosionResult;
using Table = Collection::TableSimpleOf<GComp>;
using ColorsAndCounts = std::vector<std::pair<std::uintptr_t, std::size_t>>;

// The numbers, by point index, are colours or values, as the type says.
void Paint(GCloud& cloud, GCloud::ValueType type, const std::function<int(int)>& numberOf) {
    cloud.SetType(type, 0.0f, 0.0f, nullptr, true);
    int i = 0;
    for (auto&& value : CloudRange(cloud, Component::WriteUntypedColor())) {
        const int number = numberOf(i++);
        type == GCloud::RgbColor ? value.SetRGB(number) : value.SetValueFloat(float(number));
    }
}

PointCloud Row(int count, GCloud::ValueType type, const std::function<int(int)>& numberOf) {
    PointCloud cloud = Clouds::From(Grid(count, 1));
    Paint(cloud.Convert(), type, numberOf);
    return cloud;
}

ColorsAndCounts Consume(Table* parts) {
    const std::unique_ptr<Table> table(parts);
    ColorsAndCounts list;
    for (GComp* const part : *table) {
        const std::unique_ptr<GComp> owner(part);
        const auto* const cloud = dynamic_cast<const GCloud*>(part);
        EXPECT_TRUE(!cloud || cloud->GetNumber() > 1);
        list.emplace_back(reinterpret_cast<std::uintptr_t>(part->m_pBestFitData), cloud ? cloud->GetNumber() : 1);
    }
    return list;
}

TEST(ExplodeColor, GivesTheLargestPartFirstAndSinglePointsAsSuch) {
    const PointCloud cloud = Row(16, GCloud::RgbColor, [](int i) { return i < 5 ? 0xFF : i == 5 ? 0xFF00 : 0xFF0000; });
    Table* parts = nullptr;
    ASSERT_EQ(cloud.Convert().ExplodeColor(parts, nullptr), Code::Done);
    EXPECT_EQ(GPointDouble(dynamic_cast<GCloud&>(*(*parts)[0]).GetPoint(0)), GPointDouble(6, 0, 0));
    EXPECT_EQ(dynamic_cast<Primitive::GPointComp&>(*(*parts)[2]).x, 5.0);
    EXPECT_EQ(Consume(parts), (ColorsAndCounts{{0xFF0000, 10}, {0xFF, 5}, {0xFF00, 1}}));
}

TEST(ExplodeColor, KeepsTheFirstThousandColorsOfSeveralChunks) {
    const PointCloud cloud = Row(20'020, GCloud::RgbColor, [](int i) { return 2000 - i / 20; });
    Table* parts = nullptr;
    ASSERT_EQ(cloud.Convert().ExplodeColor(parts, nullptr), Code::PointsLeftOut);
    ColorsAndCounts expected;
    for (int color = 2000; color > 1000; --color) expected.emplace_back(color, 20);
    EXPECT_EQ(Consume(parts), expected);
}

TEST(ExplodeWithValues, SortsByColorOrBySize) {
    const PointCloud cloud = Row(25, GCloud::FloatValue, [](int i) { return i * i; });
    const float step = 200.0f;
    const auto green = [](const void* context, unsigned char* rgb, float value) {
        rgb[1] = static_cast<unsigned char>(value / *static_cast<const float*>(context));
        return 0;
    };
    Table* parts = nullptr;
    ASSERT_EQ(cloud.Convert().ExplodeWithValues(parts, &step, green, nullptr, false), Code::Done);
    EXPECT_EQ(Consume(parts), (ColorsAndCounts{{0x200, 5}, {0x100, 5}, {0, 15}}));
    ASSERT_EQ(cloud.Convert().ExplodeWithValues(parts, &step, green, nullptr, true), Code::Done);
    EXPECT_EQ(Consume(parts), (ColorsAndCounts{{0, 15}, {0x100, 5}, {0x200, 5}}));

    EXPECT_EQ(cloud.Convert().ExplodeWithValues(parts, nullptr, green, nullptr, true), Code::NoContext);
    EXPECT_EQ(cloud.Convert().ExplodeColor(parts, nullptr), Code::WrongValueType);
    const HandledExceptions handled;
    StoppingGauge gauge(0.6);
    EXPECT_EQ(cloud.Convert().ExplodeWithValues(parts, &step, green, &gauge, true), Code::Exception);
    EXPECT_EQ(parts, nullptr);
}

TEST(ExplodeWithValues, CallsTheFunctionOnTheCallersThread) {
    const PointCloud cloud = Row(50'000, GCloud::FloatValue, [](int i) { return i % 3; });
    std::set<std::thread::id> threads;  // would race
    const auto remember = [](const void* context, unsigned char*, float) {
        (*static_cast<std::set<std::thread::id>* const*>(context))->insert(std::this_thread::get_id());
        return 0;
    };
    auto* const seen = &threads;
    Table* parts = nullptr;
    ASSERT_EQ(cloud.Convert().ExplodeWithValues(parts, &seen, remember, nullptr, true), Code::Done);
    EXPECT_EQ(Consume(parts), (ColorsAndCounts{{0, 50'000}}));
    EXPECT_EQ(threads, std::set{std::this_thread::get_id()});
}

TEST(CloudColorSplit, MeasuresHowDifferentColorsLook) {
    const int colors[] = {0x0000FF, 0x0505F5, 0xFF0000};  // red, nearly red, blue
    const PointCloud cloud = Row(30, GCloud::RgbColor, [&](int i) { return colors[i % 3]; });
    for (const auto& [tolerance, count] : {std::pair(0, 10u), {10, 20u}, {100'000, 30u}}) {
        GCloud near, far;
        EXPECT_EQ(cloud.Convert().CloudColorSplit(tolerance, 0x0000FF, &near, &far, nullptr), 0);
        EXPECT_EQ(near.GetNumber(), count);
        ExpectDivided(cloud.Convert(), near, far);
    }
    EXPECT_EQ(cloud.Convert().CloudColorSplit(1, 0, nullptr, nullptr, nullptr), GCloud::ColorSplitResult::Refused);
}

TEST(HardClouds, SplitByColors) {
    OnHardClouds([](PointCloud& cloud, const HardCase&) {
        Paint(cloud.Convert(), GCloud::RgbColor, [](int i) { return i % 3 * 100; });
        GCloud near, far;
        EXPECT_EQ(cloud.Convert().CloudColorSplit(1, 100, &near, &far, nullptr), 0);
        ExpectDivided(cloud.Convert(), near, far);

        Table* parts = nullptr;
        ASSERT_EQ(cloud.Convert().ExplodeColor(parts, nullptr), Code::Done);
        std::size_t sum = 0;
        for (const auto& [color, count] : Consume(parts)) sum += count;
        EXPECT_EQ(sum, cloud.GetPointCount());
    });
}

}  // namespace
}  // namespace kyl::Data::Cloud
