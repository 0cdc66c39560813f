// CurvilinearPoint for callers that want only the point.
#pragma once

#include "kyl/data/line/Curvilinear.h"

namespace kyl::Algo::MultilineToolbox {

// At a distance along the line from one of its vertices. Gives a code of CurvilinearPoint.
inline std::uint32_t PointAlong(const Multiline& line, double distance, GPointDouble& point, std::uint32_t start = 0) {
    return CurvilinearPoint(line, distance, start, point, nullptr, nullptr);
}

}  // namespace kyl::Algo::MultilineToolbox
