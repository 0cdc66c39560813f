// How a handle takes over an object that it is given by pointer.
#pragma once

namespace kyl::Data::Conversion {

struct DontTakeOwnership {};  // shares the object without ever deleting it: it must outlive the handle and its copies

}  // namespace kyl::Data::Conversion
