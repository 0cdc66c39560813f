// Copies of extra data, on one thread and on all at once: what copied meshes pay for each element that carries some.
// The last one only copies the object, for comparison.
#include <benchmark/benchmark.h>

#include <memory>

#include "kyl/data/extradata/ExtraDataRegistry.h"
#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/data/extradata/PrimitiveExtraData.h"

namespace {

using namespace kyl::Data::ExtraData;

void CopyHolder(benchmark::State& state) {
    PrimitiveExtraData source;
    source.AddExtraData(*new MeshExtraDataColor);
    for (auto _ : state) {
        PrimitiveExtraData copy(source);
        benchmark::DoNotOptimize(copy);
    }
}
BENCHMARK(CopyHolder)->Threads(1)->Threads(8);

void FindPolicy(benchmark::State& state) {
    const int id = kyl::General::GetFactoryTypeId<MeshExtraDataColor>();
    for (auto _ : state) benchmark::DoNotOptimize(Details::GetMeshExtraDataPolicy(id));
}
BENCHMARK(FindPolicy)->Threads(1)->Threads(8);

void CopyObject(benchmark::State& state) {
    const MeshExtraDataColor source;
    for (auto _ : state) benchmark::DoNotOptimize(std::make_unique<MeshExtraDataColor>(source));
}
BENCHMARK(CopyObject)->Threads(1)->Threads(8);

}  // namespace
