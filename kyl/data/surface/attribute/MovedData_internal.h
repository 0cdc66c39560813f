// What a mesh carries stays in its place while vertices move.
#pragma once

#include <functional>

#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

// Call the result once the vertices have moved. No triangle may have come, gone or got another corner.
std::function<void()> RememberPlaces(GPolyhedron& mesh);

}  // namespace kyl::Data::Surface::Details
