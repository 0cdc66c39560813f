// What all readers of loose triangles end in: the triangles are loaded into one mesh, which is sewn together, oriented,
// reduced if asked, and taken apart into its pieces.
#include <algorithm>

#include "kyl/algo/deformation/reduction/ReduceDeviation.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/query/Pieces_internal.h"
#include "kyl/data/surface/SmallMesh_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/io/surface/import/BuildMeshes_internal.h"
#include "kyl/io/surface/import/ExplodePoly_internal.h"
#include "kyl/io/surface/import/MemorySources.h"
#include "kyl/io/surface/import/PolyLoadHelper.h"
#include "kyl/io/surface/import/Stitching_internal.h"
#include "kyl/io/surface/ply/PLYFileLoader.h"
#include "kyl/io/surface/stl/StlReader_internal.h"
#include "kyl/math/GVector3.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Surface {

using namespace Helper::PolyLoadHelper;
using General::KylString;
using IO::MeshImport::MeshImportFormat;
using IO::MeshImport::MeshReport;
using MeshTable = GPolyhedron::MeshTable;

namespace {

// Below 0 means that nothing is reduced, while 0 asks for an automatic deviation; so the two must
// not be confused.
constexpr double NoReduction = -1.0;
constexpr double ShareOfLoading = 0.55;  // of the time; the rest is for what follows it

// A thousandth of the model's size, which a sample of its triangles gives.
double FindDeviation(const KylString& path, void* memory, MeshImportFormat format, unsigned flags,
                     Thermometer* progress) {
    // With 4,500,000 triangles, every 4500th is taken. Below 1000 the quotient is 0, and the step
    // is raised to 1.
    constexpr int SampleSize = 1000;  // triangles, for the model's size
    int count = 0, ignored = 0;
    // Calls ReadMeshes, which calls FindDeviation in turn. No ReductionDeviation is passed, so the
    // inner call takes it as NoReduction and the recursion ends there.
    const auto read = [&](unsigned what, int& err, const int* step) {
        StopGauge onlyForStop(progress);
        return IO::MeshImport::ReadMeshes({.Path = path, .Memory = memory},
                                          {.Format = format, .Flags = what, .TriangleStep = step}, err,
                                          progress ? &onlyForStop : nullptr);
    };
    // The count comes back through the error code, which Finish sets before it returns null for a
    // load that only counts.
    read(Helper::PolyLoadHelper::CountOnly, count, nullptr);
    const int step = std::max(1, count / SampleSize);
    // All flags but SkipOrientation are dropped. Without Explode the sample stays one mesh, so
    // that the box of entry 0 is that of the whole sample and not of its first piece.
    const auto sample = read(flags & Helper::PolyLoadHelper::SkipOrientation, ignored, &step);
    GPointDouble min, max;
    // Without a sample or a box the result is 0, which still means automatic to whoever gets it.
    // Otherwise a box of 300 by 400 by 0 has a diagonal of 500 and gives 0.5.
    if (!sample || (*sample)[0]->GetBoundingBox(min, max) != 0) return 0.0;
    return (max - min).Length() / 1000.0;
}

void Reduce(GPolyhedron& mesh, double deviation, bool onlySelection, int flags, const double* sharpEdgeDeviation,
            const double* sharpEdgeAngle, Thermometer* progress) {
    using Algo::Deformation::ReduceDeviation;
    ReduceDeviation::Input input;
    input.Deviation = deviation;
    input.RemeshLocally = flags & Helper::PolyLoadHelper::RemeshLocally;
    input.MoveVertices = flags & Helper::PolyLoadHelper::MoveVertices;
    input.UseSelection = onlySelection;
    input.ProgressBar = progress;
    // Null pointers leave the defaults of the input in place. The angle comes in degrees and is
    // converted to radians.
    if (sharpEdgeDeviation) input.SharpEdgeDeviation = *sharpEdgeDeviation;
    if (sharpEdgeAngle) input.SharpEdgeAngle = Unit::Radian{*sharpEdgeAngle * Degree};
    // The handle only refers to the mesh, which still belongs to the caller and is changed in
    // place.
    Mesh handle(&mesh, Conversion::DontTakeOwnership());
    ReduceDeviation::InOut inOut{handle};
    ReduceDeviation::Compute(input, inOut);
}

// Triangles that disagree with their neighbours are turned as most of the area says. Where that turned more than a
// tenth of a closed piece, the file doesn't know its side: then it faces outwards, as solids do. What lies within it,
// as the wall of a cavity, only turns along.
void Orient(GPolyhedron& mesh, bool isFromFile) {
    // Must be asked before the triangles are turned, since afterwards nothing tells which ones
    // disagreed. The marks go by TableIndex; an empty list means that there is nothing to turn.
    const std::vector<bool> wasTurned = FindTurnedTriangles(mesh.Triangles);
    if (wasTurned.empty()) return;
    GPolyhedron2::CheckInvertPolyTri(mesh);
    // For arrays handed over in memory, the side that most of the area has chosen stands, even if
    // a solid then faces inwards.
    if (!isFromFile) return;

    using namespace Details;
    const std::vector<Piece> pieces = FindPieces(Mesh(&mesh, Conversion::DontTakeOwnership()));
    const Nesting nesting(pieces);
    std::vector<std::uint32_t> outer, inner;
    // Multiplied instead of divided, to stay exact: of 100 triangles, 11 turned ones are enough
    // and 10 are not.
    const auto isMixed = [&](const Piece& piece) {
        const auto count = std::ranges::count_if(piece.Triangles, [&](auto* t) { return wasTurned[t->TableIndex]; });
        return 10 * count > std::ssize(piece.Triangles);
    };
    // A negative volume means that a closed piece faces inwards. Only pieces with nothing around
    // them qualify, since a cavity's wall inside a solid rightly has a negative volume.
    for (std::uint32_t i = 0; i < pieces.size(); ++i)
        if (pieces[i].IsClosed && pieces[i].Volume < 0.0 && isMixed(pieces[i]) &&
            !nesting.FindAround(i, [](std::uint32_t) { return true; }))
            outer.push_back(i);
    // The binary search relies on outer being filled in ascending order, as the loop above does.
    const auto isTurned = [&](std::uint32_t i) { return std::ranges::binary_search(outer, i); };
    // Whatever closed piece lies in a turned one joins it, so that a cavity keeps facing the
    // opposite way to its solid. The two lists can't overlap, because those in outer have nothing
    // around them; so no triangle is inverted twice, which would undo the turn.
    for (std::uint32_t i = 0; i < pieces.size(); ++i)
        if (pieces[i].IsClosed && nesting.FindAround(i, isTurned)) inner.push_back(i);
    constexpr short AllThatTurnsAlong = 0xFF;
    for (const auto& turned : {outer, inner})
        for (const std::uint32_t i : turned)
            for (Triangle* const t : pieces[i].Triangles) t->Invert(AllThatTurnsAlong);
}

// All that follows the loading, with the rest of the progress.
std::unique_ptr<MeshTable> Finish(LoadResult loaded, const LoadParameters& parameters, MeshReport& report, int& err,
                                  Thermometer* progress) {
    // An unknown format leaves err as the caller set it. For a load that only counted, the code is
    // the number of triangles, and null is returned with it.
    if (loaded.Status != LoadResult::Status::UnknownFormat) err = int(loaded.Code);
    if (loaded.Status != LoadResult::Status::Built) return nullptr;

    Thermometer finishing(1.0 - ShareOfLoading, progress);
    // Read after the loading on purpose: the loader may have set the value to -1 through the
    // pointer, as it does for OBJ files.
    double deviation = parameters.ReductionDeviation ? *parameters.ReductionDeviation : NoReduction;
    const bool isReduced = deviation >= 0.0;
    // An accuracy of 0 or below stands for one derived from the mesh itself.
    const double accuracy = parameters.Accuracy > 0.0 ? parameters.Accuracy : Details::AccuracyWithin(*loaded.Mesh);
    {
        Thermometer stitching(0.1, &finishing);
        Stitch(loaded, accuracy, loaded.IsReduced, report, progress ? &stitching : nullptr);
    }
    ThrowIfStopped(progress);
    // Taken a second time, because stitching works on the whole result and can change its code.
    err = int(loaded.Code);
    std::unique_ptr<GPolyhedron> mesh = std::move(loaded.Mesh);
    // Comes before orienting, which judges triangles by their neighbours and so needs the final
    // links at edges where more than two meet.
    if (!loaded.IsOriented) RelinkCrowdedEdges(*mesh, true);
    // This is the flag as the caller gave it. ReadMeshes sets the same bit for the loader only in
    // a copy, so it doesn't suppress the orienting here.
    if (!(parameters.Flags & SkipOrientation)) {
        const Thermometer orienting(0.6, &finishing);
        if (!loaded.IsOriented) Orient(*mesh, parameters.Format < MeshImportFormat::GlArrays);
    }
    ThrowIfStopped(progress);
    if (isReduced) {
        // Still 0 when no sample was taken or it gave no size. Then the box gathered while reading
        // decides: a diagonal of 500 with the usual divisor of 10000 gives 0.05.
        if (deviation == 0.0 && loaded.IsReduced)
            deviation = (loaded.Max - loaded.Min).Length() / parameters.DeviationDivisor;
        Thermometer reducing(1.0, ThermoShare::OfRest, &finishing);
        // A mesh that was reduced while it was read is done but for its seams, so this pass keeps
        // to the selection; any other is reduced as a whole.
        Reduce(*mesh, deviation, loaded.IsReduced, int(parameters.Flags), parameters.SharpEdgeDeviation,
               parameters.SharpEdgeAngle, progress ? &reducing : nullptr);
        ThrowIfStopped(progress);
    }
    // The search for pieces is spared where the loader knows that there is just one. After
    // splitting, the whole mesh is freed on return, as it still belongs to the local pointer.
    if (parameters.Flags & Explode && !loaded.IsOnePiece) return Details::ExplodePoly(*mesh);  // selects all, too
    mesh->ResetAttribSelect(GPolyhedron::SelectionMarks::Triangles);
    auto table = std::make_unique<MeshTable>();
    // The mesh is released only after it was added: if Add throws, the local pointer still frees
    // it.
    table->Add(mesh.get());
    (void)mesh.release();
    return table;
}

}  // namespace

// Explode isn't added here, so the result is one mesh unless the flags ask for pieces. The
// deviation follows the rule of ReadMeshes: 0 is automatic, below 0 reduces nothing.
std::unique_ptr<MeshTable> GPolyhedron2::ReadExplodedPolyAndReduce(const KylString& path, const KylString& log,
                                                                   void* memory, int& err, Thermometer* progress,
                                                                   unsigned format, double accuracy, double deviation,
                                                                   int flags, Cloud::GCloud* cloud, const int* step,
                                                                   const double* sharpEdgeDeviation,
                                                                   const double* sharpEdgeAngle) {
    return IO::MeshImport::ReadMeshes({.Path = path, .Memory = memory, .Log = log},
                                      {.Format = MeshImportFormat(format),
                                       .Accuracy = accuracy,
                                       .ReductionDeviation = &deviation,
                                       .Flags = unsigned(flags),
                                       .TriangleStep = step,
                                       .SharpEdgeDeviation = sharpEdgeDeviation,
                                       .SharpEdgeAngle = sharpEdgeAngle},
                                      err, progress, cloud);
}

// Always splits into pieces and never reduces, as no deviation is passed on.
std::unique_ptr<MeshTable> GPolyhedron2::ReadExplodedPoly(const KylString& path, const KylString& log, void* memory,
                                                          int& err, Thermometer* progress, unsigned format,
                                                          double accuracy, bool orient) {
    return IO::MeshImport::ReadMeshes({.Path = path, .Memory = memory, .Log = log},
                                      {.Format = MeshImportFormat(format),
                                       .Accuracy = accuracy,
                                       .Flags = unsigned(orient ? Explode : Explode | SkipOrientation)},
                                      err, progress);
}

std::unique_ptr<MeshTable> GPolyhedron::ReadExplodedPoly(const KylString& path, const KylString& log, int& err,
                                                         Thermometer* progress, unsigned format, double accuracy,
                                                         bool orient) {
    return GPolyhedron2::ReadExplodedPoly(path, log, nullptr, err, progress, format, accuracy, orient);
}

std::unique_ptr<MeshTable> GPolyhedron::ReadExplodedPolyAndReduce(const KylString& path, const KylString& log, int& err,
                                                                  Thermometer* progress, unsigned format,
                                                                  double accuracy, double deviation, int flags,
                                                                  Cloud::GCloud* cloud, int* step) {
    return IO::MeshImport::ReadMeshes({.Path = path, .Log = log},
                                      {.Format = MeshImportFormat(format),
                                       .Accuracy = accuracy,
                                       .ReductionDeviation = &deviation,
                                       .Flags = unsigned(flags),
                                       .TriangleStep = step},
                                      err, progress, cloud);
}

std::unique_ptr<MeshTable> GPolyhedron::ReadGlPoly(const void* vertices, int doubleVertices, int vertexCount,
                                                   const void* indices, int wideIndices, int triangleCount,
                                                   const float* textureCoordinates, int, bool oneBased,
                                                   const KylString& log, int& err, Thermometer* progress,
                                                   double accuracy) {
    // Lives on the stack and travels as an untyped pointer, which the format GlArrays tells the
    // loader how to read. That suffices, since the reading is over when the call returns.
    IO::MeshImport::GlPolyArrays arrays{vertices,         doubleVertices != 0, vertexCount, indices,
                                        wideIndices != 0, triangleCount,       oneBased,    textureCoordinates};
    // Orienting is asked for, but as GlArrays doesn't count as a file, triangles are only made to
    // agree with each other and solids aren't turned outwards.
    return GPolyhedron2::ReadExplodedPoly({}, log, &arrays, err, progress, unsigned(MeshImportFormat::GlArrays),
                                          accuracy, true);
}

std::unique_ptr<MeshTable> GPolyhedron::ReadGlPoly(const void* vertices, int doubleVertices, int vertexCount,
                                                   const void* indices, int wideIndices, int triangleCount,
                                                   bool oneBased, const KylString& log, int& err, Thermometer* progress,
                                                   double accuracy) {
    return ReadGlPoly(vertices, doubleVertices, vertexCount, indices, wideIndices, triangleCount, nullptr, 0, oneBased,
                      log, err, progress, accuracy);
}

}  // namespace kyl::Data::Surface

std::unique_ptr<kyl::Data::Surface::MeshTable> kyl::IO::MeshImport::ReadMeshes(const TriangleSource& source,
                                                                               Data::Surface::LoadParameters parameters,
                                                                               int& leftOut,
                                                                               General::Thermometer* progress,
                                                                               Data::Cloud::GCloud* cloud) {
    // A copy, because sanitizing changes the path in place.
    General::KylString file = source.Path;
    SanitizeFilePath(file);
    double deviation = parameters.ReductionDeviation ? *parameters.ReductionDeviation : Data::Surface::NoReduction;
    // Automatic deviation costs two more passes over the source, one to count and one for the
    // sample, before the real loading starts.
    if (deviation == 0.0)
        deviation = Data::Surface::FindDeviation(file, source.Memory, parameters.Format, parameters.Flags, progress);
    // Points to the local from here on, so what the loader writes reaches Finish but not the
    // caller. It stays valid, as Finish is done before this returns.
    parameters.ReductionDeviation = &deviation;

    // The general format is settled by looking at the file; a caller who names the binary or text
    // kind skips this.
    if (parameters.Format == MeshImportFormat::Stl) {
        const StlKind kind = FindStlKind(FilePath(file));
        if (kind == StlKind::Missing) throw Exception::EFileError::E_ImpossibleToOpenFile(file);
        // A damaged text still gives its sound triangles.
        parameters.Format = kind == StlKind::Binary ? MeshImportFormat::BinaryStl : MeshImportFormat::AsciiStl;
    }
    // Sources in memory have no file to look into and go straight to the loader, as does a path
    // where nothing exists; that one fails there.
    if (parameters.Format == MeshImportFormat::Ply && FileExists(FilePath(file))) {
        const LoaderPLY::PLYFileLoader header{FilePath(file)};
        if (!header.HasFace() && header.HasStrips())
            throw Exception::EFileError::E_FileError("%s stores its triangles as strips, which can't be read", file);
        // Neither faces nor strips, such as bare points: null without an exception, and leftOut
        // keeps its value.
        if (!header.HasFace()) return nullptr;
    }

    MeshReport report(source.Log);
    General::Thermometer loading(Data::Surface::ShareOfLoading, progress);
    // Only triangles that agree with their neighbours can be reduced, so pieces are oriented in any case.
    Data::Surface::LoadParameters inPieces = parameters;
    // Set in the copy alone. The bit equals SkipOrientation, so in parameters it would make Finish
    // leave out the orienting that the caller wants.
    inPieces.Flags |= Data::Surface::OrientPieces;
    auto loaded = LoadFacets(inPieces, file, source.Memory, report, progress ? &loading : nullptr, cloud);
    // Fills up the share of the loading, however much of it was reported, before Finish starts on
    // the rest.
    loading.ProgressUntilMaxi();
    return Data::Surface::Finish(std::move(loaded), parameters, report, leftOut, progress);
}

// For a source that is already open. Unlike ReadMeshes, it takes no sample for a deviation of 0
// and passes the flags on unchanged, so SkipOrientation also reaches the loader, as OrientPieces.
std::unique_ptr<kyl::Data::Surface::MeshTable> kyl::IO::MeshImport::BuildMeshes(
    MeshLineParser& source, Data::Surface::LoadParameters parameters, MeshReport& report, int& err,
    General::Thermometer* progress) {
    General::Thermometer loading(Data::Surface::ShareOfLoading, progress);
    auto loaded = LoadFacets(parameters, source, report, progress ? &loading : nullptr, nullptr);
    loading.ProgressUntilMaxi();
    return Data::Surface::Finish(std::move(loaded), parameters, report, err, progress);
}
