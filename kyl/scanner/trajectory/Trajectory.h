// The way of a moving scanner: its poses over time.
#pragma once

namespace kyl::Scanner {

class Trajectory {
public:
    unsigned GetNumberOfDataPoint() const;  // poses
    double GetDuration() const;             // from the first pose to the last, 0 without poses
};

}  // namespace kyl::Scanner
