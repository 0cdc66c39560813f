// Ends the work once a stop is requested, without advancing the gauge.
#pragma once

#include "kyl/foundation/Exceptions.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Progress.h"

namespace kyl {

// Throws Exception::E_Escape; the gauge may be null. Also for use after an algorithm that turns a stop into an exit
// code, as it does with failures that the work goes on after.
inline void ThrowIfStopped(const Thermometer* gauge) {
    if (gauge && gauge->IsStopRequested()) throw Exception::E_Escape();
}

}  // namespace kyl
