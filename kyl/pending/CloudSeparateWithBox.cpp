/*
 * Compute reads nothing of its Input and ends in NotBuiltYet, so neither an Output nor an ExitCode
 * is produced.
 */
#include "kyl/algo/segmentation/CloudSeparateWithBox.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Algo::Segmentation {

Container::Result<CloudSeparateWithBox::Output, CloudSeparateWithBox::ExitCode> CloudSeparateWithBox::Compute(
    const Input&) {
    NotBuiltYet("points of a cloud inside a swept profile");
}

}  // namespace kyl::Algo::Segmentation
