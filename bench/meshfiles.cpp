// Files of two million triangles, beside as many bytes that are copied through memory. All files lie in the system's
// cache. Parse only hands out the triangles; the meshes have their vertices welded, and links.
#include <benchmark/benchmark.h>
#include <unistd.h>
#include <optional>

#include <cmath>
#include <filesystem>
#include <string>
#include <vector>

#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshFromArrays.h"
#include "kyl/io/surface/gltf/GLB.h"
#include "kyl/io/surface/import/PolyLoadHelper.h"
#include "kyl/io/surface/MSD.h"
#include "kyl/io/surface/ply/PLYFileLoader.h"
#include "kyl/io/surface/stl/STL.h"
#include "kyl/platform/File.h"
#include "kyl/platform/Text.h"

namespace {

using kyl::Data::Cloud::GCloud;
using kyl::Data::Surface::GPolyhedron;
using kyl::General::KylString;
using kyl::IO::FilePath;
using Saver = int (*)(const KylString& path);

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

// For formats that hold the links, or in which each unlinked triangle would be a piece with vertices of its own.
const std::vector<kyl::Mesh>& LinkedWaves() {
    static const std::vector meshes = [] {
        kyl::Mesh linked{GPolyhedron(Waves())};
        kyl::Algo::Reconstruction::BuildNeighborhood(linked);
        return std::vector{linked};
    }();
    return meshes;
}

int BinaryStl(const KylString& path) { return Waves().SaveStlBin(path, nullptr); }
int BinaryPly(const KylString& path) { return Waves().SaveBinaryPly(path, nullptr); }
int TextStl(const KylString& path) { return Waves().SaveStl(path, nullptr); }
int TextPly(const KylString& path) { return Waves().SaveAsciiPly(path, nullptr); }
int Obj(const KylString& path) { return Waves().SaveObj(path, nullptr, true, "waves", nullptr, false); }
int Msh(const KylString& path) { return Waves().SaveMsh(path, 0, nullptr); }
int Glb(const KylString& path) { return int(kyl::IO::Surface::GLB::Save({LinkedWaves(), path})); }
int Pbi(const KylString& path) { return LinkedWaves()[0].Convert().SavePbi(path, nullptr); }
int Poly(const KylString& path) { return LinkedWaves()[0].Convert().SavePoly(path, nullptr); }
int Step(const KylString& path) { return LinkedWaves()[0].Convert().SaveStep(path, nullptr); }
int Msd(const KylString& path) { return int(kyl::IO::Surface::MSD::Save({LinkedWaves()[0], path})); }

struct TempFile {
    static inline int Count = 0;
    std::string Path =
        (kyl::IO::GetTempDir() / ("kyl_bench_meshes" + std::to_string(getpid()) + "_" + std::to_string(++Count)))
            .ToUtf8();
    explicit TempFile(Saver save = nullptr) {
        if (save) save(Path);
    }
    ~TempFile() {
        kyl::IO::RemoveFile(Path);
        kyl::IO::RemoveFile(Path + ".mtl");
    }
    std::int64_t GetSize() const { return std::int64_t(std::filesystem::file_size(Path)); }
};

void Save(benchmark::State& state, Saver save) {
    const TempFile file(save);
    for (auto _ : state) save(file.Path);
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

// The reader gives what it made, or null. Deleting that isn't counted.
template <class Read>
void Load(benchmark::State& state, Saver save, const Read& read) {
    const TempFile file(save);
    for (auto _ : state) {
        auto made = read(file.Path);
        if (!made) state.SkipWithError("can't be read");
        state.PauseTiming();
        made.reset();
        state.ResumeTiming();
    }
    state.SetBytesProcessed(state.iterations() * file.GetSize());
}

auto ReadStl(const std::string& path) {
    const auto meshes = kyl::IO::Surface::Experimental::STL::Load({path}).Output.Meshes;
    return meshes.size() == 1 ? std::make_unique<kyl::Data::Surface::Mesh>(meshes[0]) : nullptr;
}
auto ReadGlb(const std::string& path) {
    const auto meshes = kyl::IO::Surface::GLB::Load({path}).Output;
    return meshes.size() == 1 ? std::make_unique<kyl::Mesh>(meshes[0]) : nullptr;
}
auto ReadMsd(const std::string& path) {
    return std::make_unique<kyl::Mesh>(kyl::IO::Surface::MSD::Load({path}).Output);
}
auto ReadPbi(const std::string& path) { return GPolyhedron::ReadPBI(path, nullptr, nullptr); }
auto ReadPlyCloud(const std::string& path) {
    auto cloud = std::make_unique<GCloud>();
    return kyl::LoaderPLY::PLYFileLoader(path).LoadCloudPLY(*cloud, 0, nullptr) == 0 ? std::move(cloud) : nullptr;
}
template <unsigned Format>
auto CountTriangles(const std::string& path) {
    int count = 0;
    GPolyhedron::ReadExplodedPolyAndReduce(path, "", count, nullptr, Format, 0.0, -1.0,
                                           kyl::Data::Surface::Helper::PolyLoadHelper::CountOnly, nullptr, nullptr);
    return count > 0 ? std::optional(count) : std::nullopt;
}
template <unsigned Format>
auto ReadMeshes(const std::string& path) {
    int err = 0;
    return GPolyhedron::ReadExplodedPoly(path, "", err, nullptr, Format, 0.0, true);
}

#define KYL_MEASURE(...) BENCHMARK_CAPTURE(__VA_ARGS__)->Unit(benchmark::kMillisecond)->UseRealTime()
#define KYL_MESH_FILES(save, format)                              \
    KYL_MEASURE(Copy, save, save);                                \
    KYL_MEASURE(Save, save, save);                                \
    KYL_MEASURE(Load, save##Parse, save, CountTriangles<format>); \
    KYL_MEASURE(Load, save##AsMeshes, save, ReadMeshes<format>)

KYL_MESH_FILES(BinaryStl, 4);
KYL_MESH_FILES(BinaryPly, 9);
KYL_MESH_FILES(TextStl, 4);
KYL_MESH_FILES(TextPly, 9);
KYL_MESH_FILES(Obj, 5);
KYL_MESH_FILES(Msh, 6);
KYL_MEASURE(Save, Glb, Glb);
KYL_MEASURE(Load, GlbAsMeshes, Glb, ReadGlb);
KYL_MEASURE(Save, Pbi, Pbi);
KYL_MEASURE(Load, Pbi, Pbi, ReadPbi);
KYL_MEASURE(Save, Msd, Msd);
KYL_MEASURE(Load, Msd, Msd, ReadMsd);
KYL_MEASURE(Save, Step, Step);
KYL_MEASURE(Save, Poly, Poly);
KYL_MEASURE(Load, Poly, Poly, GPolyhedron::ReadPoly);
KYL_MEASURE(Load, BinaryStlAsSolids, BinaryStl, ReadStl);
KYL_MEASURE(Load, TextStlAsSolids, TextStl, ReadStl);
KYL_MEASURE(Load, BinaryPlyAsCloud, BinaryPly, ReadPlyCloud);
KYL_MEASURE(Load, TextPlyAsCloud, TextPly, ReadPlyCloud);

}  // namespace
