// A progress gauge whose user loses patience.
//
//     StoppingGauge gauge(0.3);
//     input.ProgressBar = &gauge;
#pragma once

#include "kyl/platform/Progress.h"

namespace kyl::Testing {

class StoppingGauge : public Thermometer {
public:
    // Asks to stop as soon as it shows that fraction of the work; with 0 from the start.
    explicit StoppingGauge(double fraction = 0.0)
        : Thermometer(General::KylString(), [this, fraction](double position, const General::KylString&) {
              if (position >= fraction) RequestStop();
          }) {
        if (fraction <= 0.0) RequestStop();
    }
};

}  // namespace kyl::Testing
