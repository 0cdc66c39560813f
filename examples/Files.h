// Reading and writing by file name: the extension chooses the format. Each function shows its progress, and throws an
// exception with a message for the user when a file is missing, damaged, of an unknown kind, or can't be written.
#pragma once

#include <algorithm>
#include <cctype>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>
#include <vector>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/io/cloud/AC.h"
#include "kyl/io/cloud/NPY.h"
#include "kyl/io/surface/gltf/GLB.h"
#include "kyl/io/surface/gltf/GLTF.h"
#include "kyl/io/surface/import/PolyLoadHelper.h"
#include "kyl/io/surface/MSD.h"
#include "kyl/io/surface/stl/STL.h"
#include "kyl/platform/File.h"
#include "kyl/platform/table/TableSimple.h"
#include "Program.h"

namespace kyl::Examples {

inline const std::string CloudsRead =
    ".xyz .txt .csv .asc .pts .ptx .ply .stl .npy .ac .dmo .dmi .dmis .3pi .psl .raw .nsd";
inline const std::string CloudsWritten = ".pts .xyz .txt .nsd";
inline const std::string MeshesRead = ".stl .ply .obj .off .gltf .glb .msd";
inline const std::string MeshesWritten = ".stl .ply .obj .glb .msd";

inline std::string InSmallLetters(std::string text) {
    for (char& c : text) c = char(std::tolower(static_cast<unsigned char>(c)));
    return text;
}

inline std::string KindOf(const std::string& path) { return InSmallLetters(IO::GetFileExtension(path).ToUTF8()); }

inline void RequireKind(const std::string& path, const std::string& kinds, const std::string& what) {
    if ((kinds + ' ').find('.' + KindOf(path) + ' ') == std::string::npos)
        throw std::runtime_error(path + " is no known kind of " + what + "; these are: " + kinds);
}

inline void RequireFile(const std::string& path, const std::string& kinds, const std::string& what) {
    if (!IO::FileExists(path)) throw std::runtime_error("there is no file " + path);
    RequireKind(path, kinds, what);
}

// For the name of a result, before the work begins.
inline void RequireOutput(const std::string& path, const std::string& kinds, const std::string& what) {
    RequireKind(path, kinds, what);
    if (std::filesystem::is_directory(path)) throw std::runtime_error(path + " can't be written: it is a folder");
    if (!std::filesystem::is_directory(std::filesystem::absolute(path).parent_path()))
        throw std::runtime_error(path + " can't be written: there is no such folder");
}

// Of an STL text that breaks off, the reader gives what stands before. So its end is looked at here. Some writers leave
// the last line out.
inline bool IsUnfinishedText(const std::string& path) {
    constexpr std::streamoff TailSize = 1000;
    std::ifstream file(path, std::ios::binary | std::ios::ate);
    file.seekg(std::max<std::streamoff>(0, file.tellg() - TailSize));
    const std::string tail = InSmallLetters({std::istreambuf_iterator<char>(file), {}});
    const std::string_view last = "endfacet",
                           behind = std::string_view(tail).substr(std::min(tail.rfind(last), tail.size()));
    return !behind.empty() && behind.find("endsolid") == std::string::npos &&
           behind.find_first_not_of(" \t\r\n", last.size()) != std::string::npos;
}

inline std::vector<Mesh> ReadSolids(const std::string& path, Thermometer* progress) {
    using IO::Surface::Experimental::STL;
    const auto [solids, exitCode] = STL::Load({.FilePath = path, .ProgressBar = progress});
    if (exitCode != STL::ExitCodeLoad::Success || IsUnfinishedText(path))
        throw std::runtime_error(path + " is damaged, or can't be read");
    return solids.Meshes;
}

// A PointCloud is a handle, cheap to pass around; the GCloud behind it has a reader for each format. Some
// readers throw when they fail, the others return a code that isn't 0.
inline PointCloud ReadCloud(const std::string& path) try {
    RequireFile(path, CloudsRead, "cloud");
    ProgressLine line("Reading");
    Thermometer* const progress = line.Gauge();
    constexpr unsigned AllPoints = 0;    // any other number thins the cloud out while it is read
    constexpr unsigned WithScanner = 1;  // where the scanner stood tells which side of the surface is the outside

    PointCloud result;
    GCloud& cloud = result.Convert();
    Collection::TableSimpleDOf<GCloud> scans;  // of files that may hold several
    int error = 0;
    const std::string kind = KindOf(path);
    if (kind == "xyz" || kind == "txt" || kind == "csv") {
        cloud.LoadCloudAscii(path, progress, AllPoints, nullptr, WithScanner);  // finds out which columns there are
    } else if (kind == "asc") {                                                 // a raster of heights, or else columns
        constexpr int NoRaster = 1;
        error = cloud.LoadCloudESRI(path, progress);
        if (error == NoRaster) {
            error = 0;
            cloud.LoadCloudAscii(path, progress, AllPoints, nullptr, WithScanner);
        }
    } else if (kind == "pts") {
        Collection::TableSimpleOf<GCloud>* blocks = nullptr;
        error = GCloud::LoadCloudPts(path, false, blocks, progress, AllPoints);
        if (blocks) scans.Add(*blocks);
        delete blocks;
    } else if (kind == "ptx") {
        error = GCloud::LoadCloudPtx(path, scans, progress, AllPoints, WithScanner);
    } else if (kind == "ply") {
        error = cloud.LoadCloudPLY(path, progress, AllPoints);
    } else if (kind == "stl") {
        for (const Mesh& solid : ReadSolids(path, progress))
            solid.Convert().Sample(0.0, cloud, 0, AllPoints, nullptr);  // its vertices
    } else if (kind == "npy") {
        const auto [array, exitCode] = IO::Cloud::NPY::Load({path});
        if (exitCode != IO::Cloud::NPY::ExitCodeLoad::Success)
            throw std::runtime_error(path + " is damaged, or isn't an array of floats in 13 columns");
        cloud += array.Cloud.Convert();
    } else if (kind == "ac") {
        const auto [subsets, exitCode] = IO::Cloud::AC::Load({path, progress});
        error = int(exitCode);
        for (const PointCloud& subset : subsets.clouds) cloud += subset.Convert();
    } else if (kind == "dmo" || kind == "dmi" || kind == "dmis") {
        cloud.LoadCloudDmis(path);
    } else if (kind == "3pi") {
        cloud.LoadCloud3PI(path, progress, true);
    } else if (kind == "psl") {
        error = cloud.LoadCloudPsl(path, progress, AllPoints, WithScanner);
    } else if (kind == "raw") {
        cloud.LoadCloudRaw(path);
    } else {
        cloud.LoadCloudNSD(path, progress);
    }
    if (error != 0) throw std::runtime_error(path + " is damaged, or can't be read");
    for (const GCloud* const scan : scans) cloud += *scan;  // shares the points: nothing is copied
    return result;
} catch (const Exception::EFileError::E_FileError&) {
    throw std::runtime_error(path + " is damaged, or can't be read");
}

inline Mesh Join(const std::vector<Mesh>& meshes) {
    if (meshes.size() == 1) return meshes.front();
    Mesh all;
    all.AddMesh(meshes, false, nullptr);
    return all;
}

// The format is GLB or GLTF.
template <class Format>
std::vector<Mesh> ReadNodes(const std::string& path, Thermometer* progress) {
    using ExitCode = typename Format::ExitCodeLoad;
    const auto [nodes, exitCode] = Format::Load({path, progress});
    if (exitCode == ExitCode::UnsupportedVersion)
        throw std::runtime_error(path + " can't be read: it isn't of version 2.0 of glTF");
    if (exitCode != ExitCode::Success)
        throw std::runtime_error(path + " is damaged, or stores its mesh compressed, which can't be read");
    return nodes;
}

// All that the file holds, as one mesh. Its triangles face as they do there.
inline Mesh ReadMesh(const std::string& path) {
    using IO::MeshImport::MeshImportFormat;
    using namespace IO::Surface;
    RequireFile(path, MeshesRead, "mesh");
    ProgressLine line("Reading");
    const std::string kind = KindOf(path);
    Mesh mesh;  // stays empty when a reader fails
    if (kind == "msd") {
        const auto [stored, exitCode] = MSD::Load({path, line.Gauge()});
        if (exitCode == MSD::ExitCodeLoad::Success) mesh = stored;
    } else if (kind == "stl") {
        mesh = Join(ReadSolids(path, line.Gauge()));
    } else if (kind == "glb") {
        mesh = Join(ReadNodes<GLB>(path, line.Gauge()));
    } else if (kind == "gltf") {
        mesh = Join(ReadNodes<GLTF>(path, line.Gauge()));
    } else {
        const MeshImportFormat format = kind == "ply"   ? MeshImportFormat::Ply
                                        : kind == "obj" ? MeshImportFormat::Obj
                                                        : MeshImportFormat::Off;
        constexpr double Accuracy = 1e-12, NoReduction = -1.0;  // in whatever unit, only equal corners are joined
        int refused = 0;
        const auto meshes = GPolyhedron::ReadExplodedPolyAndReduce(
            path, {}, refused, line.Gauge(), unsigned(format), Accuracy, NoReduction,
            Data::Surface::Helper::PolyLoadHelper::SkipOrientation, nullptr, nullptr);
        if (meshes) mesh = Mesh(std::move(*(*meshes)[0]));
        if (meshes && refused > 0) line.Remark("faces left out, without area or damaged: " + std::to_string(refused));
    }
    if (mesh.IsEmpty()) throw std::runtime_error(path + " is damaged, or has no triangles");
    return mesh;
}

// With its colours.
inline void WriteCloud(const PointCloud& cloud, const std::string& path) {
    RequireKind(path, CloudsWritten, "cloud");
    ProgressLine line("Writing");
    constexpr int Decimals = 6;
    const std::string kind = KindOf(path);
    const int error = kind == "pts"   ? cloud.Convert().SavePts(path, false, line.Gauge())
                      : kind == "nsd" ? cloud.Convert().SaveNSD(path, line.Gauge())
                                      : cloud.Convert().SaveAscii(path, ' ', line.Gauge(), 0, nullptr, Decimals);
    if (error == Data::Cloud::GCloud::SaveResult::PointsLeftOut) {
        line.Remark("left out the points whose coordinates aren't numbers");
    } else if (error != 0) {
        throw std::runtime_error(path + " can't be written");
    }
}

// STL is what every program opens, but keeps seven digits only; MSD is the library's own, and loses nothing.
inline void WriteMesh(const Mesh& mesh, const std::string& path) try {
    using namespace IO::Surface;
    RequireKind(path, MeshesWritten, "mesh");
    ProgressLine line("Writing");
    Thermometer* const progress = line.Gauge();
    const std::string kind = KindOf(path);
    bool isWritten = false;
    if (kind == "stl") {
        isWritten = mesh.Convert().SaveStlBin(path, progress) == 0;
    } else if (kind == "ply") {
        isWritten = mesh.Convert().SaveBinaryPly(path, progress) == 0;
    } else if (kind == "obj") {
        isWritten = mesh.Convert().SaveObj(path, progress, true, "scan", nullptr, false) == 0;
    } else if (kind == "glb") {
        isWritten =
            GLB::Save({.Meshes = {mesh}, .FilePath = path, .ProgressBar = progress}) == GLB::ExitCodeSave::Success;
    } else {
        isWritten = MSD::Save({mesh, path}) == MSD::ExitCodeSave::Success;
    }
    if (!isWritten) throw std::runtime_error(path + " can't be written");
} catch (const Exception::EFileError::E_FileError&) {
    throw std::runtime_error(path + " can't be written");
}

// As text, with a point in each line.
inline void WritePolylines(const std::vector<Multiline>& polylines, const std::string& path) {
    GMultiLine::ConstMultiLineList list;
    for (const Multiline& polyline : polylines) list.Add(&polyline.Convert());
    if (GMultiLine::SaveAscTable(list, path, ProgressLine("Writing").Gauge()) != 0)
        throw std::runtime_error(path + " can't be written");
}

}  // namespace kyl::Examples
