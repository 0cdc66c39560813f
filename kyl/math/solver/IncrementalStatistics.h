// Sums and extremes of values that come one by one.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

namespace kyl::Math::Utility::Statistics {

template <class Value, class Counter>
struct IncrementalStatistics {
    Value Sum = 0;
    Value SumOfSquares = 0;
    Value SumOfAbsolute = 0;
    Value Last = 0;
    Value Max = std::numeric_limits<Value>::lowest();
    Value Min = std::numeric_limits<Value>::max();
    Counter Count = 0;

    void Add(Value value) { *this += {value, value * value, std::abs(value), value, value, value, 1}; }
    IncrementalStatistics& operator+=(const IncrementalStatistics& later) {
        Sum += later.Sum;
        SumOfSquares += later.SumOfSquares;
        SumOfAbsolute += later.SumOfAbsolute;
        if (later.Count > 0) Last = later.Last;
        Max = std::max(Max, later.Max);
        Min = std::min(Min, later.Min);
        Count += later.Count;
        return *this;
    }

    Value GetRootMeanSquare() const { return Count > 0 ? std::sqrt(SumOfSquares / Value(Count)) : Value(0); }
};

}  // namespace kyl::Math::Utility::Statistics
