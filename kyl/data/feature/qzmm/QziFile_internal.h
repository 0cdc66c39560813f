// Reads the components that the files of sheet-metal features hold.
#pragma once

#include <memory>

#include "kyl/data/GComp.h"

namespace kyl::Data::Feature::QZMM {

// The next component of the stream, or null when it can't be read whole. A group owns its members.
std::unique_ptr<GComp> ReadOwnedComponent(IO::ReadWrite& stream);

}  // namespace kyl::Data::Feature::QZMM
