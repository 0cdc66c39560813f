// The parallel loop over those triangles or vertices that have a working record behind their Scratch pointer.
#pragma once

#include "kyl/data/surface/MeshCore.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Algo::Polish {

// Calls f(element, record). Record::Of finds the record of an element, which may be null.
template <class Record, class Table, class F>
void ForEachRecord(const Table& elements, const F& f, Thermometer* progress = nullptr) {
    const auto call = [&f](auto* e) {
        if (Record* const record = Record::Of(e)) f(*e, *record);
    };
    Multithread::TBBHelper::ParallelForEach(Multithread::TBBHelper::MakeBlockedRange(elements), call, progress);
}

}  // namespace kyl::Algo::Polish
