// STL and PLY files of two million triangles, beside as many bytes that are copied through memory. All files lie in the
// system's cache.
#include <benchmark/benchmark.h>
#include <unistd.h>

#include <cmath>
#include <filesystem>
#include <string>
#include <vector>

#include "kyl/algo/reconstruction/MeshFromArrays.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/io/ply/PLYFileLoader.h"
#include "kyl/io/surface/experimental/STL.h"
#include "kyl/platform/File.h"
#include "kyl/platform/Text.h"

namespace {

using kyl::Data::Cloud::GCloud;
using kyl::Data::Surface::GPolyhedron;
using kyl::General::KylString;
using kyl::IO::FilePath;
using Saver = int (GPolyhedron::*)(const KylString&, kyl::General::Thermometer*) const;

const GPolyhedron& Waves() {
    static const auto mesh = [] {
        constexpr unsigned Size = 1000;
        std::vector<kyl::Math::Algebra::GPointDouble> points;
        std::vector<unsigned> corners;
        for (unsigned y = 0; y <= Size; ++y) {
            for (unsigned x = 0; x <= Size; ++x) {
                points.push_back({0.1 * x, 0.1 * y, std::sin(0.01 * x) + std::cos(0.01 * y)});
                if (x == Size || y == Size) continue;
                const unsigned i = y * (Size + 1) + x, up = i + Size + 1;
                corners.insert(corners.end(), {i, i + 1, up, up + 1, up, i + 1});
            }
        }
        return kyl::Algo::Reconstruction::MeshFromArrays(points, corners, false, nullptr);
    }();
    return *mesh;
}

struct TempFile {
    std::string Path = (kyl::IO::GetTempDir() / ("kyl_bench_meshes" + std::to_string(getpid()))).ToUtf8();
    explicit TempFile(Saver save = nullptr) {
        if (save) (Waves().*save)(Path, nullptr);
    }
    ~TempFile() { kyl::IO::RemoveFile(Path); }
    std::int64_t GetSize() const { return std::int64_t(std::filesystem::file_size(Path)); }
};

void Save(benchmark::State& state, Saver save) {
    const TempFile file(save);
    for (auto _ : state) (Waves().*save)(file.Path, nullptr);
    state.SetBytesProcessed(state.iterations() * file.GetSize());
}

void Copy(benchmark::State& state, Saver save) {
    const TempFile file(save), copy;
    for (auto _ : state) {
        std::vector<std::uint8_t> bytes;
        kyl::General::Buffer::LoadFromFile(FilePath(file.Path), bytes);
        kyl::General::Buffer::SaveToFile(bytes, FilePath(copy.Path));
    }
    state.SetBytesProcessed(state.iterations() * file.GetSize());
}

template <class Read>
void Load(benchmark::State& state, Saver save, const Read& read) {
    const TempFile file(save);
    for (auto _ : state)
        if (!read(file.Path)) state.SkipWithError("can't be read");
    state.SetBytesProcessed(state.iterations() * file.GetSize());
}

bool ReadStl(const std::string& path) {
    return kyl::IO::Surface::Experimental::STL::Load({path}).Output.Meshes.size() == 1;
}
bool ReadPlyCloud(const std::string& path) {
    GCloud cloud;
    return kyl::LoaderPLY::PLYFileLoader(path).LoadCloudPLY(cloud, 0, nullptr) == 0;
}
template <unsigned Format>
bool ReadMeshes(const std::string& path) {
    int err = 0;
    return GPolyhedron::ReadExplodedPoly(path, "", err, nullptr, Format, 0.0, true) != nullptr;
}

#define KYL_MESH_FILES(save, cloudOrSoup, format)                                                                 \
    BENCHMARK_CAPTURE(Copy, save, &GPolyhedron::save)->Unit(benchmark::kMillisecond)->UseRealTime();              \
    BENCHMARK_CAPTURE(Save, save, &GPolyhedron::save)->Unit(benchmark::kMillisecond)->UseRealTime();              \
    BENCHMARK_CAPTURE(Load, save, &GPolyhedron::save, cloudOrSoup)->Unit(benchmark::kMillisecond)->UseRealTime(); \
    BENCHMARK_CAPTURE(Load, save##AsMeshes, &GPolyhedron::save, ReadMeshes<format>)                               \
        ->Unit(benchmark::kMillisecond)                                                                           \
        ->UseRealTime();

KYL_MESH_FILES(SaveStlBin, ReadStl, 4)
KYL_MESH_FILES(SaveBinaryPly, ReadPlyCloud, 9)
KYL_MESH_FILES(SaveStl, ReadStl, 4)
KYL_MESH_FILES(SaveAsciiPly, ReadPlyCloud, 9)

}  // namespace
