// The driver. Each step leaves its results in the records of Border_internal.h, where the next one finds them:
//
//   Borders    an iso-line of the distance beside each line, cut at planes where open lines end (PipeLine.cpp)
//              or just the way of a closed line over the surface (InlaidLines.cpp)
//   Cut        the mesh is cut along these, and the parts within the bands are taken out (ConstraintMesh.cpp)
//   Joints     strips of triangles lead from the cut to the lines (BorderJoints.cpp)
//   Fused      they are welded to the mesh, and what is missing is counted (JointFusion.cpp)
//   Optimized  the slivers along the seams are flipped and smoothed away
#include "kyl/algo/deformation/borders/KylSetBorders.h"

#include <fmt/format.h>

#include <atomic>
#include <cassert>
#include <cstdlib>
#include <numeric>

#include "kyl/algo/deformation/borders/KylSetBorders_internal.h"
#include "kyl/algo/reconstruction/constraint/Seams_internal.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/SmallMesh_internal.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/io/surface/MSD.h"
#include "kyl/platform/Exception.h"
#include "kyl/platform/MemoryFailures_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Deformation {

namespace {

// Share of the whole work per step, indexed by Step, so the order must follow that enum. The eight
// shares add up to 1.0: Added and Final cost nothing, and Optimized alone takes 0.35.
constexpr std::array StepWeights{0.0, 0.001, 0.149, 0.15, 0.15, 0.2, 0.35, 0.0};

// Clones, because Scaled transforms the appended lines in place and the borders' own lines must
// not move with them.
void AppendClones(BorderLines& to, const BorderLines& lines) {
    for (const Multiline& line : lines) to.push_back(line.Clone());
}

// Appends behind what the table already holds, hence the sum in Reserve. A null table means that
// the caller doesn't want these lines.
void HandOver(const BorderLines& lines, KylSetBorders::LineTable* table) {
    if (!table) return;
    table->Reserve(std::uint32_t(table->size() + lines.size()));
    for (const Multiline& line : lines) table->Add(new Multiline(line));
}

// ---- Dumps

IO::FilePath DumpPrefix(const char* folder, unsigned number) { return fmt::format("{}/__Dump{}_", folder, number); }

// Whether the first of the files was there.
bool RemoveFiles(const std::string& prefix, std::initializer_list<const char*> names) {
    // Only this removal decides the result, so the list must not be empty, and the name that marks
    // a dump as present has to come first.
    const bool wasThere = IO::RemoveFile(prefix + *names.begin());
    for (const char* const name : names) IO::RemoveFile(prefix + name);
    return wasThere;
}

// Dumps are numbered from 1 without gaps, so the search ends at the first number without an
// InputMesh.msd: with dumps 1 and 2 present, it looks at 3, finds nothing and returns.
void RemoveEarlierDumps(const char* folder) {
    for (unsigned dump = 1;; ++dump) {
        const std::string prefix = DumpPrefix(folder, dump).ToUtf8();
        const bool wasThere = RemoveFiles(prefix + "/", {"InputMesh.msd", "OutputMesh.msd", "CleaningDist.txt"});
        bool hadLines = true;
        // The files of a border lie beside the dump's folder, as in __Dump1_Add1Border.mli. The
        // count goes on as long as one of the four groups had its first file.
        for (unsigned border = 1; hadLines; ++border) {
            const std::string added = fmt::format("{}Add{}", prefix, border);
            hadLines = RemoveFiles(added, {"Border.mli"});
            // With |= each call still runs when an earlier group was found; a short-circuiting ||
            // would leave its files behind.
            hadLines |= RemoveFiles(added + "Dir_", {"Trim.mli", "Dir.mli"});
            hadLines |= RemoveFiles(added + "Round_", {"A.mli", "B.mli", "C.mli"});
            hadLines |= RemoveFiles(added + "Spline_", {"A.mli", "B.mli", "C.mli", "D.mli", "ParticularDist.txt"});
        }
        // Tested only after the loop over borders, so that border files go even where the mesh of
        // that number is gone.
        if (!wasThere) return;
    }
}

}  // namespace

// ---- A border

Border::Border(KylSetBordersInternal& owner, const GMultiLine& line) : m_Owner(&owner), m_Line(GMultiLine(line)) {}

// Steps turn and close the working line; starting from a clone keeps m_Line as a fresh origin for
// the next run.
void Border::ResetWorkingLine() { m_SmoothLine = m_Line.Clone(); }

// Reads the working line as it is at the call, so it has to run again after that line changes. For
// an open line the radius stays -1, and normal and centre keep what they held before.
void Border::MeasureWorkingLine() {
    m_Locator = LineLocator(m_SmoothLine);
    m_Radius = -1.0;
    if (!m_SmoothLine.IsClosed()) return;
    m_SmoothLine.Convert().GetNormal(m_Normal, m_Center);
    for (const GPointDouble& p : std::as_const(m_SmoothLine)) m_Radius = std::max(m_Radius, (p - m_Center).Length());
}

// Forgets what the steps found, but leaves m_Line and m_SmoothLine alone; the latter is renewed by
// ResetWorkingLine.
void Border::ClearResults() {
    m_LocalMesh = Mesh();
    m_Band = 0.0;
    for (BorderLines* const lines : {&m_ContourLines, &m_CleaningLines, &m_Pieces, &m_OuterChains}) lines->clear();
    m_EndPoints = {};
    m_EndPlanes = {};
    m_GapPlanes.clear();
    m_ConstraintMeshes.clear();
    m_Regions.clear();
}

// Both lines turn together, so that the working line keeps running the same way as the one it came
// from. What MeasureWorkingLine took from it isn't renewed here.
void Border::Turn() {
    m_Line.Reverse();
    m_SmoothLine.Reverse();
}

// The start plane comes first, then the end plane, then those at gaps; without gaps there are two.
// The pointers lead into this border, and those to gap planes die when ClearResults empties their
// list.
std::vector<BorderEndPlane*> Border::GetPlanes() {
    std::vector planes{&m_EndPlanes[BorderSide::Start], &m_EndPlanes[BorderSide::End]};
    for (BorderEndPlane& plane : m_GapPlanes) planes.push_back(&plane);
    return planes;
}

// ---- The steps

KylSetBordersInternal::KylSetBordersInternal(GPolyhedron* mesh, double reconstructionDistance, double enlargement)
    : m_Mesh(mesh, Data::Conversion::DontTakeOwnership()),
      m_Enlargement(enlargement),
      m_ReconstructionDist(reconstructionDistance),
      m_HalfReconstructionDist(reconstructionDistance * 0.5),
      m_FifthReconstructionDist(reconstructionDistance / 5.0) {
    Data::Surface::GPolyhedron2::CheckInvertPolyTri(*mesh);  // files may have triangles turned over, or not linked
    Reconstruction::CloseSeams(m_Mesh);
    InitDumpFolder();
    if (m_DumpPrefix.IsEmpty()) return;
    IO::FileContainer file(m_DumpPrefix / "CleaningDist.txt", IO::EFileOpenMode::TextWrite);
    // The dump folder isn't created here: where it is missing, the file can't be opened and the
    // input mesh isn't written either.
    if (!file.IsOpen()) return;
    // The distance was enlarged along with the mesh; the division brings back the number that the
    // caller gave.
    file.Print("Global m_ReconstructionDist = %.10g\n", m_ReconstructionDist / m_Enlargement);
    file.Close();
    // Comes after the repairs above, so the dump shows the mesh that the steps start from, not
    // quite the one handed in.
    DumpMesh("InputMesh.msd");
}

// The counter is shared by all objects of the process, and atomic so that objects made on several
// threads get different numbers. It moves only while the variable is set, and number 1 alone
// clears away old dumps.
void KylSetBordersInternal::InitDumpFolder() {
    static std::atomic<unsigned> dumpCount = 0;
    const char* const folder = std::getenv("KylBorderDumpDir");
    if (!folder) return;
    const unsigned number = ++dumpCount;
    if (number == 1) RemoveEarlierDumps(folder);
    m_DumpPrefix = DumpPrefix(folder, number);
}

void KylSetBordersInternal::DumpMesh(const char* name) const {
    if (m_DumpPrefix.IsEmpty()) return;
    // Scaling back happens on a clone, since the steps go on with the enlarged mesh.
    Mesh mesh = m_Mesh.Clone();
    mesh.Transform(Math::Utility::EnlargedBy(1.0 / m_Enlargement));
    IO::Surface::MSD::Save({mesh, m_DumpPrefix / name});
}

// Old borders stay in the list and are computed again together with the new ones. Lines that are
// too short get no border, so positions in m_Borders may differ from those in the given list.
short KylSetBordersInternal::AddBorders(const BorderLines& lines) {
    RunToStep(Step::Added, nullptr);  // first: when it refuses, no border joins a computation that is half done
    for (const Multiline& line : lines)
        if (line.GetPointCount() >= 2) m_Borders.push_back(std::make_unique<Border>(*this, line.Convert()));
    return 0;
}

// Divides the progress between the missing steps before the target and the target itself. From
// Added to Cut, Started and Borders weigh 0.001 + 0.149 = 0.15 and Cut another 0.15, so the result
// is 0.5.
double KylSetBordersInternal::StepProgressWeight(int target) const {
    // Without this, a target already reached would give accumulate a range that ends before it
    // begins.
    if (target <= m_Step || target > Step::Final) return 0.0;
    const double before = std::accumulate(StepWeights.begin() + m_Step + 1, StepWeights.begin() + target, 0.0);
    // From Optimized to Final both weights are 0, and the division would be 0 / 0.
    return before == 0.0 ? 0.0 : before / (before + StepWeights[target]);
}

// Also leads back: when the target was reached before, this returns to the step just before it,
// which is how ComputeBorders and ComputeFinalMesh come to run again.
void KylSetBordersInternal::RunStepsBefore(int target, Thermometer* progress) {
    Thermometer before(StepProgressWeight(target), ThermoShare::OfWhole, progress);
    RunToStep(target - 1, &before);
}

// Recurses through RunStepsBefore until just one step is missing, then does that one. An exception
// leaves m_Step at the last step that was finished, so the next call resumes there.
void KylSetBordersInternal::RunToStep(int target, Thermometer* progress) {
    const bool goesBack = target < m_Step;
    if (target > Step::Final || (goesBack && (m_Step == Step::Cut || m_Step == Step::Fused)))
        throw Exception::ImpossibleOperation();
    // Going back to Borders or later keeps the results, as when a repeated ComputeFinalMesh
    // returns from Final to Optimized.
    if (goesBack && target < Step::Borders) ClearBorderResults();

    if (m_Step + 1 < target) RunStepsBefore(target, progress);
    if (m_Step < target) {
        assert(m_Step + 1 == target);
        const StepsInMemory steps;
        Thermometer own(1.0, ThermoShare::OfRest, progress);
        switch (target) {
            case Step::Borders:
                ComputeBorders(&own);
                break;
            case Step::Cut:
                ComputeConstraintMesh(&own);
                break;
            case Step::Joints:
                ComputePolyhedronJoints(&own);
                break;
            case Step::Fused:
                FusePolyhedronJoints();
                break;
            case Step::Optimized:
                OptimizeTriangles(&own);
                break;
            case Step::Final:
                ComputeFinalMesh(&own);
                break;
            // Started has no work of its own; the assignment at the end is all it takes to reach
            // it.
            default:
                break;
        }
        // Has to come before m_Step is set, or a step that failed would count as done.
        steps.ThrowIfOneFailed();
    }
    m_Step = target;
}

// Puts every working line back to the line as it was added, which undoes the turning and closing
// of an earlier run.
void KylSetBordersInternal::SmoothBorderLine() {
    for (const auto& border : m_Borders) border->ResetWorkingLine();
}

// Leaves m_ParticularPoints alone: these wait until somebody takes them.
void KylSetBordersInternal::ClearBorderResults() {
    for (const auto& border : m_Borders) border->ClearResults();
    m_ConstraintMeshes.clear();
}

int KylSetBordersInternal::ComputeBorders(Thermometer* progress, BorderLines* borderLines, BorderLines* pieceLines,
                                          BorderLines* cleaningLines) {
    // Returns to Started even when Borders was reached, and throws from Cut or Fused before
    // anything is changed.
    RunStepsBefore(Step::Borders, progress);
    const StepsInMemory steps;
    Thermometer own(1.0, ThermoShare::OfRest, progress);
    SmoothBorderLine();
    ClearBorderResults();
    Thermometer phase(0.5, ThermoShare::OfWhole, &own);
    FindInlaidLines();
    PrepareMesh(&phase);
    phase.ReInitChild(0.4, ThermoShare::OfWhole);
    ChainOpenBorders();
    _ComputePipeLine2(&phase);

    // Counted anew in each run, so a repeated preview doesn't add to the failures of the one
    // before.
    m_Status = m_NbFailedBorders = 0;
    for (const auto& border : m_Borders) {
        if (borderLines) borderLines->push_back(border->m_SmoothLine.Clone());
        if (pieceLines && border->m_Pieces.empty()) {
            ++m_NbFailedBorders;
        } else if (pieceLines) {
            AppendClones(*pieceLines, border->m_Pieces);
            // The cut of an open line also runs along its planes, so their lines belong to the
            // pieces.
            for (const BorderEndPlane* const plane : border->GetPlanes()) AppendClones(*pieceLines, plane->Lines);
        }
        if (cleaningLines) AppendClones(*cleaningLines, border->m_CleaningLines);
        m_Status |= border->m_Status;
        if (border->m_Status != 0) ++m_NbFailedBorders;
    }
    steps.ThrowIfOneFailed();
    m_Step = Step::Borders;
    return int(m_NbFailedBorders);
}

// Called again after Final, it steps back to Optimized without computing anything, writes the dump
// once more and returns the same count.
int KylSetBordersInternal::ComputeFinalMesh(Thermometer* progress) {
    RunStepsBefore(Step::Final, progress);
    const Thermometer own(1.0, ThermoShare::OfRest, progress);
    DumpMesh("OutputMesh.msd");
    m_Step = Step::Final;
    return int(m_NbFailedBorders);
}

// ---- The front door. Small meshes are enlarged while the steps run, and all that these keep meanwhile stays so.

namespace {

BorderLines Scaled(const BorderLines& lines, double factor) {
    BorderLines scaled;
    AppendClones(scaled, lines);
    if (factor != 1.0)
        for (Multiline& line : scaled) line.Transform(Math::Utility::EnlargedBy(factor));
    return scaled;
}

}  // namespace

KylSetBorders::KylSetBorders(Mesh& mesh, double reconstructionDistance) {
    // The factor is chosen once. Distance, lines and results are all kept multiplied by it, so
    // every later call must enlarge by the same one.
    const double enlargement = mesh.IsEmpty() ? 1.0 : Data::Surface::Details::EnlargementOf(mesh.Convert());
    const Data::Surface::Details::EnlargedScope enlarged(mesh, enlargement);
    m_Internal =
        std::make_unique<KylSetBordersInternal>(&mesh.Convert(), reconstructionDistance * enlargement, enlargement);
}

// Stands here because the header only declares KylSetBordersInternal, and unique_ptr needs the
// whole type to delete it.
KylSetBorders::~KylSetBorders() = default;

// Brings the lines to the scale of the stored distance. Unlike the two computations, it lets
// exceptions through to the caller.
short KylSetBorders::AddBorders(const std::vector<Multiline>& lines) {
    return m_Internal->AddBorders(Scaled(lines, m_Internal->m_Enlargement));
}

int KylSetBorders::ComputeBorders(Thermometer* progress, LineTable* borderLines, LineTable* pieceLines,
                                  LineTable* cleaningLines, int* status) const try {
    const Data::Surface::Details::EnlargedScope enlarged(m_Internal->m_Mesh, m_Internal->m_Enlargement);
    const double scale = 1.0 / m_Internal->m_Enlargement;
    // Collected here first, so that a computation that throws leaves the caller's tables as they
    // were.
    BorderLines borders, pieces, cleaning;
    // Null is passed on rather than an unused list, since the presence of the piece list changes
    // what counts as a failure.
    const int failures =
        m_Internal->ComputeBorders(progress, borderLines ? &borders : nullptr, pieceLines ? &pieces : nullptr,
                                   cleaningLines ? &cleaning : nullptr);
    HandOver(Scaled(borders, scale), borderLines);
    HandOver(Scaled(pieces, scale), pieceLines);
    HandOver(Scaled(cleaning, scale), cleaningLines);
    if (status) *status = int(m_Internal->m_Status);
    return failures;
} catch (...) {
    HandleException();
    if (status) *status = Status::ExceptionCaught;
    return int(m_Internal->m_Borders.size());
}

int KylSetBorders::ComputeFinalMesh(Thermometer* progress, int* status, int* junctionCount,
                                    Collection::TableSimpleDOf<GPointDouble>* failedPoints) const try {
    const Data::Surface::Details::EnlargedScope enlarged(m_Internal->m_Mesh, m_Internal->m_Enlargement);
    // Joints replace a band of the mesh, and know only what is left beside it.
    const ScopeBase carried = Data::Surface::KeepCarriedData(m_Internal->m_Mesh.Convert());
    const double scale = 1.0 / m_Internal->m_Enlargement;
    const int failures = m_Internal->ComputeFinalMesh(progress);
    if (status) *status = int(m_Internal->m_Status);
    if (junctionCount) *junctionCount = int(m_Internal->m_NbJunctions);
    if (failedPoints)
        for (const GPointDouble& p : m_Internal->TakeParticularPoints()) failedPoints->Add(new GPointDouble(p * scale));
    m_Internal->m_Mesh.Convert().ResetNumberOfPieces();
    return failures;
} catch (...) {
    HandleException();
    // Which junctions would have failed is unknown after an exception, so all borders count as
    // failed, in both numbers.
    const int count = int(m_Internal->m_Borders.size());
    if (status) *status = Status::ExceptionCaught;
    if (junctionCount) *junctionCount = count;
    return count;
}

}  // namespace kyl::Algo::Deformation
