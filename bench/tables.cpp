// The tables beside the standard containers that do the same: appending, indexing and walking ten million elements.
// Run with --benchmark_enable_random_interleaving --benchmark_repetitions=5 and compare the smallest times.
#include <benchmark/benchmark.h>

#include <deque>
#include <vector>

#include "kyl/platform/table/TableCluster.h"
#include "kyl/platform/table/TableIndex.h"

namespace {

using namespace kyl::Collection;

constexpr std::size_t Count = 10'000'000;

struct Point {
    float x, y, z;
};

struct Points : TableClusterOf<Point> {  // in clusters as large as those of clouds
    Points() : TableClusterOf<Point>(0, 8192) {}
};

void Append(Points& table, float x) { table.New(x, x, x); }
template <class Table>
void Append(Table& table, float x) {
    table.push_back({x, x, x});
}

template <class Table>
Table Filled() {
    Table table;
    for (std::size_t i = 0; i < Count; ++i) Append(table, static_cast<float>(i));
    return table;
}

template <class Table>
void AppendPoints(benchmark::State& state) {
    for (auto _ : state) {
        Table table = Filled<Table>();
        benchmark::DoNotOptimize(table[Count / 2]);
    }
}

template <class Table>
void IndexPoints(benchmark::State& state) {
    Table table = Filled<Table>();
    for (auto _ : state) {
        float sum = 0;
        for (std::size_t i = 0; i < Count; ++i) sum += table[i].x;
        benchmark::DoNotOptimize(sum);
    }
}

// In an order that jumps through the whole table.
template <class Table>
void JumpToPoints(benchmark::State& state) {
    Table table = Filled<Table>();
    for (auto _ : state) {
        float sum = 0;
        for (std::size_t i = 0, at = 0; i < Count; ++i) {
            sum += table[at].x;
            at = (at + 6'180'339) % Count;
        }
        benchmark::DoNotOptimize(sum);
    }
}

template <class Table>
void WalkPoints(benchmark::State& state) {
    Table table = Filled<Table>();
    for (auto _ : state) {
        for (Point& point : table) point.x = point.y + point.z;
        benchmark::ClobberMemory();
    }
}

// As the cursors of clouds do it.
void WalkPointsUntyped(benchmark::State& state) {
    const Points table = Filled<Points>();
    for (auto _ : state) {
        for (TableCluster::Iterator it(table, 0); void* element = it.GetElm(); ++it) {
            Point& point = *static_cast<Point*>(element);
            point.x = point.y + point.z;
        }
        benchmark::ClobberMemory();
    }
}

BENCHMARK(AppendPoints<Points>)->Unit(benchmark::kMillisecond);
BENCHMARK(AppendPoints<std::vector<Point>>)->Unit(benchmark::kMillisecond);
BENCHMARK(AppendPoints<std::deque<Point>>)->Unit(benchmark::kMillisecond);
BENCHMARK(IndexPoints<Points>)->Unit(benchmark::kMillisecond);
BENCHMARK(IndexPoints<std::vector<Point>>)->Unit(benchmark::kMillisecond);
BENCHMARK(IndexPoints<std::deque<Point>>)->Unit(benchmark::kMillisecond);
BENCHMARK(JumpToPoints<Points>)->Unit(benchmark::kMillisecond);
BENCHMARK(JumpToPoints<std::vector<Point>>)->Unit(benchmark::kMillisecond);
BENCHMARK(JumpToPoints<std::deque<Point>>)->Unit(benchmark::kMillisecond);
BENCHMARK(WalkPoints<Points>)->Unit(benchmark::kMillisecond);
BENCHMARK(WalkPoints<std::vector<Point>>)->Unit(benchmark::kMillisecond);
BENCHMARK(WalkPoints<std::deque<Point>>)->Unit(benchmark::kMillisecond);
BENCHMARK(WalkPointsUntyped)->Unit(benchmark::kMillisecond);

// Pointers to elements that know their position: the vector's loop writes it too.

struct Element {
    float value;
    std::uint32_t TableIndex;
};

struct Numbering {
    std::vector<Element*> slots;
    void RecordNewElm(Element* element) {
        element->TableIndex = static_cast<std::uint32_t>(slots.size());
        slots.push_back(element);
    }
    Element* operator[](std::size_t i) const { return slots[i]; }
    auto begin() const { return slots.begin(); }
    auto end() const { return slots.end(); }
};

std::vector<Element>& Elements() {
    static std::vector<Element> elements(Count, Element{1, NoTableIndex});
    return elements;
}

template <class Table>
Table Recorded() {
    Table table;
    for (Element& element : Elements()) table.RecordNewElm(&element);
    return table;
}

template <class Table>
void AppendElements(benchmark::State& state) {
    Elements();
    for (auto _ : state) {
        Table table = Recorded<Table>();
        benchmark::DoNotOptimize(table[Count / 2]);
    }
}

template <class Table>
void IndexElements(benchmark::State& state) {
    const Table table = Recorded<Table>();
    for (auto _ : state) {
        float sum = 0;
        for (std::size_t i = 0; i < Count; ++i) sum += table[i]->value;
        benchmark::DoNotOptimize(sum);
    }
}

template <class Table>
void WalkElements(benchmark::State& state) {
    const Table table = Recorded<Table>();
    for (auto _ : state) {
        for (Element* element : table) element->value += 1;
        benchmark::ClobberMemory();
    }
}

BENCHMARK(AppendElements<TableIndexOf<Element>>)->Unit(benchmark::kMillisecond);
BENCHMARK(AppendElements<Numbering>)->Unit(benchmark::kMillisecond);
BENCHMARK(IndexElements<TableIndexOf<Element>>)->Unit(benchmark::kMillisecond);
BENCHMARK(IndexElements<Numbering>)->Unit(benchmark::kMillisecond);
BENCHMARK(WalkElements<TableIndexOf<Element>>)->Unit(benchmark::kMillisecond);
BENCHMARK(WalkElements<Numbering>)->Unit(benchmark::kMillisecond);

}  // namespace
