/*
 * Checks the current time and the build data against the C library's clock. A TimePoint is turned
 * back into a time_t, so that both tests can compare moments as plain numbers.
 */
#include "kyl/platform/System.h"

#include <gtest/gtest.h>

#include <ctime>

namespace kyl {
namespace {

std::time_t ToTime(const Security::TimePoint& t) {
    std::tm fields{};
    fields.tm_year = t.year - 1900;
    fields.tm_mon = t.month - 1;
    fields.tm_mday = t.day;
    fields.tm_hour = t.hour;
    fields.tm_min = t.minute;
    fields.tm_sec = t.second;
    // A negative value lets mktime find out whether summer time holds; zero would shift summer
    // moments by an hour.
    fields.tm_isdst = -1;
    return std::mktime(&fields);
}

TEST(System, NowIsNow) {
    const std::time_t before = std::time(nullptr);
    const std::time_t now = ToTime(Security::TimePoint::Now());
    EXPECT_LE(before, now);
    EXPECT_LE(now, std::time(nullptr));
}

TEST(System, TheBuildDateIsADayInThePast) {
    const auto [day, month, year] = General::Utilities::GetBuildDate();
    EXPECT_TRUE(day >= 1 && day <= 31 && month >= 1 && month <= 12 && year >= 1970)
        << day << "." << month << "." << year;
    EXPECT_LE(ToTime({year, month, day, 0, 0, 0}), std::time(nullptr) + 24 * 3600);  // it is a day in UTC
    EXPECT_NE(General::Utilities::GetDllVersion(), (std::array<std::uint16_t, 3>{}));
}

}  // namespace
}  // namespace kyl
