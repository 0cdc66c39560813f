// A grid in a grid table.
#pragma once

#include <cstdint>
#include <memory>

#include "kyl/scanner/grid/GridHex.h"

namespace kyl::Scanner {

class IGridObject {
public:
    enum class AcquisitionType : std::uint32_t { Stripe = 0, Tile = 1 };
    enum State : std::uint32_t {
        Open = 0,       // it still takes elements
        Validated = 1,  // and its mesh hasn't been handed out since it last changed
        Meshed = 2,
    };

    virtual ~IGridObject() = default;

    std::unique_ptr<GridHex> grid;  // never null
    State state;

protected:
    IGridObject(std::unique_ptr<GridHex> adopted, State initial) : grid(std::move(adopted)), state(initial) {}
};

}  // namespace kyl::Scanner
