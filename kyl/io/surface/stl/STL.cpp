// An STL file repeats the corners of each triangle. All are read first; then equal ones are welded, and neighbours are
// linked by their common edges. A text file is told from a binary one by whether it holds a whole facet in words.
#include "kyl/io/surface/stl/STL.h"

#include <cmath>
#include <utility>

#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshFromArrays.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/io/surface/stl/StlReader_internal.h"
#include "kyl/io/surface/stl/VertexWelder_internal.h"
#include "kyl/math/GVector3.h"
#include "kyl/platform/Progress.h"

namespace kyl::IO::Surface::Experimental {

using ExitCode = STL::ExitCodeLoad;

namespace {

// Of the time, what it takes to read the triangles. The rest makes a mesh of them.
constexpr double ShareOfText = 0.8, ShareOfBinary = 0.3;

// The triangles of one solid.
class Solid {
public:
    // The count only reserves room; text files leave it at 0. The options are held by reference
    // and must outlive the solid.
    explicit Solid(const STL::LoadInput& options, std::size_t expectedCount = 0) : m_Options(options) {
        ReserveLarge(m_Corners, 3 * expectedCount);
    }

    // Facets that aren't finite go first, so the orientation isn't computed from them when both
    // options are set. Swapping the first two corners turns (a, b, c) into (b, a, c), which faces
    // the other way.
    void Add(StlFacet facet) {
        if (m_Options.SkipInfiniteFacets && !IsFinite(facet)) return;
        if (m_Options.OrientByNormals && RunsAgainstNormal(facet)) std::swap(facet.Vertex[0], facet.Vertex[1]);
        m_Corners.insert(m_Corners.end(), facet.Vertex, facet.Vertex + 3);
    }
    // Hands the gathered corners to the welder and leaves the solid empty. Nothing is added to the
    // meshes when no triangle is left.
    void MoveTo(std::vector<Mesh>& meshes, Thermometer* progress) {
        using namespace Algo::Reconstruction;
        WeldedTriangles welded = WeldCorners(std::exchange(m_Corners, {}));
        if (welded.Triangles.empty()) return;
        ProgressStages stages(progress, {1, 2});
        Mesh mesh(MeshFromArrays(welded.Points, welded.Triangles, /*addIndexExtraData=*/true, stages.Next()));
        // Kept now because welded is emptied before the neighbourhood is built. Triangles that
        // collapse in welding can leave points that no triangle uses; those are deleted at the
        // end.
        const bool mayHaveLoosePoints = welded.CollapsedCount != 0;
        welded = {};
        BuildNeighborhood(mesh, stages.Next());
        if (mayHaveLoosePoints) mesh.Convert().UpdateTriUsing(Data::Surface::MeshCore::DeleteUnused);
        if (!mesh.IsEmpty()) meshes.push_back(mesh);
    }

private:
    // The comparison is negated because NaN fails every comparison: NaN, infinity and 1e37 are all
    // refused by the one test.
    static bool IsFinite(const StlFacet& facet) {
        for (const GPointSimple& p : facet.Vertex)
            for (const float c : {p.x(), p.y(), p.z()})
                if (!(std::abs(c) <= 1e36f)) return false;
        return true;
    }
    // A normal near 0 0 0 says nothing, and the triangle stays as it is. With corners (0,0,0),
    // (1,0,0), (0,1,0) the cross product is (0,0,1); a stored normal of 0 0 -1 gives the dot
    // product -1, so the triangle runs against it.
    static bool RunsAgainstNormal(const StlFacet& facet) {
        const GPointDouble a(facet.Vertex[0]), b(facet.Vertex[1]), c(facet.Vertex[2]);
        const GPointSimple& n = facet.Normal;
        return std::abs(n.x()) + std::abs(n.y()) + std::abs(n.z()) > 0.001f &&
               Dot(Cross(b - a, c - a), GVector3(n.x(), n.y(), n.z())) < 0.0;
    }

    const STL::LoadInput& m_Options;
    std::vector<GPointSimple> m_Corners;
};

// ---- Text files

// Long lines are a sign of a binary file, unless they give a solid its name.
bool FindSolid(TextLines& lines) {
    while (lines.Next()) {
        const std::string_view line = lines.Get(), word = General::TextScanner(line).TakeWord();
        const bool isSolid = word == "solid" || word == "SOLID", isLong = line.size() > 98;
        // A binary header may begin with "solid" as well. Its line is then long and holds a zero
        // byte, which a long name in a text file doesn't.
        if (isLong && (!isSolid || line.find('\0') != line.npos)) return false;
        if (isSolid) return true;
    }
    return false;
}

// The order counts: ReadAscii goes on with the solid while the value is at most Damaged, and stops
// at the others.
enum class FacetEnd { Complete, Damaged, EndOfSolid, Failure };

// The lines of a facet come in a fixed order; lines with other words may stand between them. A normal that isn't given
// stays.
FacetEnd ReadFacet(TextLines& lines, StlFacet& facet) {
    // The index of a word here must equal the number of steps already done. "endloop" straight
    // after "outer" is found at 3 where 2 is expected, and that is a Failure.
    constexpr std::string_view order[] = {"facet", "outer", "vertex", "endloop", "endfacet"};
    bool isWhole = true;
    for (int expected = 0; lines.Next();) {
        General::TextScanner line(lines.Get());
        const std::string_view word = line.TakeWord();
        // Tested before the order of the words, so a solid may end even within a facet. That facet
        // is dropped, and the next solid can still be read.
        if (IsWord(word, "endsolid")) return FacetEnd::EndOfSolid;
        if (IsWord(word, "normal")) TakePoint(line, facet.Normal);
        int found = 0;
        while (found < 5 && !IsWord(word, order[found])) ++found;
        if (found == 5) continue;
        if (found != expected) return FacetEnd::Failure;
        ++expected;
        if (found == 0 && IsWord(line.TakeWord(), "normal")) TakePoint(line, facet.Normal);
        // All three vertices are taken in this one step, which is why "vertex" stands only once in
        // the order.
        if (found == 2) {
            // A missing number is only noted. Reading goes on to "endfacet", so the next facet
            // starts in step and just this one is lost.
            isWhole = TakePoint(line, facet.Vertex[0]);
            for (int k = 1; k < 3; ++k) {
                if (!lines.NextFilled()) return FacetEnd::Failure;
                General::TextScanner next(lines.Get());
                if (!IsVertexWord(next.TakeWord())) return FacetEnd::Failure;
                isWhole &= TakePoint(next, facet.Vertex[k]);
            }
        }
        if (found == 4) return isWhole ? FacetEnd::Complete : FacetEnd::Damaged;
    }
    return FacetEnd::Failure;
}

ExitCode ReadAscii(const STL::LoadInput& iParam, std::vector<Mesh>& meshes) {
    FileContainer file(iParam.FilePath, EFileOpenMode::TextRead);
    if (!file.IsOpen()) return ExitCode::ImpossibleToOpenFile;
    const double size = double(file.GetFileSize());
    Thermometer reading(ShareOfText, iParam.ProgressBar);
    General::ThermProgress progress(&reading, size);
    TextLines lines(file);
    // From here on the result is Success: a Failure inside a facet ends the loop, but what was
    // read before it is kept.
    if (!FindSolid(lines)) return ExitCode::NotStl;
    FacetEnd end;
    do {
        Solid solid(iParam);
        const double start = double(lines.GetPosition());
        StlFacet facet;
        for (int i = 1; (end = ReadFacet(lines, facet)) <= FacetEnd::Damaged; ++i) {
            if (end == FacetEnd::Complete) solid.Add(facet);
            if (i % 256 == 0) progress.Progress(double(lines.GetPosition()), ProgressMode::Position);
        }
        // Each solid gets the part of the building time that matches its part of the file: one
        // that fills half of it gets 0.2 * 0.5 = 0.1 of the whole bar.
        Thermometer building((1.0 - ShareOfText) * (double(lines.GetPosition()) - start) / size, iParam.ProgressBar);
        solid.MoveTo(meshes, &building);
    } while (end == FacetEnd::EndOfSolid && FindSolid(lines));
    return ExitCode::Success;
}

// Anything but a whole first facet sends the file to ReadBinary. The lines are read ahead from
// this file object, so ReadAscii opens the path anew.
bool IsAscii(FileContainer& file) {
    TextLines lines(file);
    StlFacet facet;
    return FindSolid(lines) && ReadFacet(lines, facet) == FacetEnd::Complete;
}

// ---- Binary files

ExitCode ReadBinary(const STL::LoadInput& iParam, std::vector<Mesh>& meshes) {
    FileContainer file(iParam.FilePath, EFileOpenMode::BinaryRead);
    if (!file.IsOpen()) return ExitCode::ImpossibleToOpenFile;
    BinaryStlReader reader(file);
    const std::size_t count = reader.GetCount();
    // A count of 12 needs at least 84 + 12 * 50 = 684 bytes; a longer file is accepted and its
    // surplus ignored. This also keeps a wrong count from reserving more memory than the size of
    // the file bears out.
    if (!reader.HasHeader() || file.GetFileSize() < std::int64_t(reader.HeaderSize + count * reader.RecordSize))
        return ExitCode::NotStl;

    ProgressStages stages(iParam.ProgressBar, {ShareOfBinary, 1.0 - ShareOfBinary});
    General::ThermProgress progress(stages.Next(), double(count));
    ThrowIfStopped(iParam.ProgressBar);  // before memory is taken for all of them
    Solid solid(iParam, count);
    for (std::size_t done = 0; done < count;) {
        // The last block may hold more records than the count allows. With a count of 1500 and a
        // longer file, the first block gives 1000 facets and the second is cut to 500.
        const std::size_t found = std::min(count - done, reader.ReadBlock());
        if (found == 0) return ExitCode::Failure;  // the file was long enough: it couldn't be read
        for (std::size_t i = 0; i < found; ++i) solid.Add(reader.GetFacet(i));
        done += found;
        progress.Progress(double(done), ProgressMode::Position);
    }
    solid.MoveTo(meshes, stages.Next());
    return ExitCode::Success;
}

Result<STL::LoadOutput, ExitCode> Run(const STL::LoadInput& iParam) {
    // A kind that the caller names is taken without a look at the file; only Automatic opens it
    // once more to find out.
    bool isAscii = iParam.FileKind == STL::Ascii;
    if (iParam.FileKind == STL::Automatic) {
        FileContainer file(iParam.FilePath, EFileOpenMode::TextRead);
        if (!file.IsOpen()) return {{}, ExitCode::ImpossibleToOpenFile};
        isAscii = IsAscii(file);
    }
    STL::LoadOutput output;
    const ExitCode exitCode = isAscii ? ReadAscii(iParam, output.Meshes) : ReadBinary(iParam, output.Meshes);
    // Meshes finished before the failure are dropped, so a code other than Success comes with an
    // empty output.
    if (exitCode != ExitCode::Success) return {{}, exitCode};
    return {std::move(output), exitCode};
}

}  // namespace

Result<STL::LoadOutput, ExitCode> STL::Load(const LoadInput& iParam) {
    return RunAlgorithm(ExitCode::Failure, Run, iParam);
}

}  // namespace kyl::IO::Surface::Experimental
