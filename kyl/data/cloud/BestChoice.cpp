#include "kyl/data/cloud/BestChoice.h"

#include <algorithm>
#include <cmath>

#include "kyl/platform/table/TableCluster.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Algo::Toolbox {
namespace {

const BestChoice& Record(const BestChoice& choice) { return choice; }
const BestChoice& Record(const BestChoice* choice) { return *choice; }
const BestChoice& Record(const std::unique_ptr<BestChoice>& choice) { return *choice; }

template <class Iterator>
void SortRange(Iterator begin, Iterator end, short descending, short tieBreak) {
    std::stable_sort(begin, end, [&](const auto& first, const auto& second) {
        const BestChoice &a = Record(first), &b = Record(second);
        if (std::isnan(a.Value) || std::isnan(b.Value)) return !std::isnan(a.Value);
        if (a.Value != b.Value) return descending ? a.Value > b.Value : a.Value < b.Value;
        return tieBreak == 1 && (descending ? a.Index > b.Index : a.Index < b.Index);
    });
}

}  // namespace

void BestChoice::Sort(Collection::Span<BestChoice*>& choices, short descending, short tieBreak) {
    SortRange(choices.begin(), choices.end(), descending, tieBreak);
}
void BestChoice::Sort(Collection::Span<std::unique_ptr<BestChoice>>& choices, short descending, short tieBreak) {
    SortRange(choices.begin(), choices.end(), descending, tieBreak);
}
void BestChoice::Sort(Collection::TableClusterOf<BestChoice>& choices, short descending, short tieBreak) {
    SortRange(choices.begin(), choices.end(), descending, tieBreak);
}
void BestChoice::Sort(Collection::TableSimpleOf<BestChoice>& choices, short descending, short tieBreak) {
    SortRange(choices.begin(), choices.end(), descending, tieBreak);
}
void BestChoice::Sort(BestChoice* choices, int count, short descending, short tieBreak) {
    SortRange(choices, choices + count, descending, tieBreak);
}

}  // namespace kyl::Algo::Toolbox
