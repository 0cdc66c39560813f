/*
 * Both queries, for the number of poses and for the duration, go to NotBuiltYet without reading
 * the trajectory.
 */
#include "kyl/scanner/trajectory/Trajectory.h"

#include "kyl/foundation/NotBuiltYet_internal.h"

namespace kyl::Scanner {

unsigned Trajectory::GetNumberOfDataPoint() const { NotBuiltYet("poses of a scanner's trajectory"); }
double Trajectory::GetDuration() const { NotBuiltYet("duration of a scanner's trajectory"); }

}  // namespace kyl::Scanner
