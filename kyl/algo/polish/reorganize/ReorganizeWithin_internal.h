// ReorganizeAlgo where the shape counts: flips move the surface no farther than a distance, here and there twice that.
#pragma once

#include "kyl/algo/polish/reorganize/ReorganizeAlgo.h"

namespace kyl::Algo::Polish {

ReorganizeRecords::ExitCode ReorganizeWithin(double distance, const ReorganizeRecords::Input& in,
                                             Collection::Span<Data::Primitive::Triangle* const> triangles);

}  // namespace kyl::Algo::Polish
