// Each triangle in turn may flip its worst edge. One that finds nothing to gain is settled, until a flip next to it
// wakes it up; so later passes only look where something has changed.
//
// Many triangles are cut into patches, which are flipped side by side while the separators between them are frozen. A
// band along the separators follows.
#include "kyl/algo/polish/reorganize/ReorganizeAlgo.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <functional>
#include <optional>
#include <utility>

#include "kyl/algo/polish/reorganize/BorderLinks_internal.h"
#include "kyl/algo/polish/reorganize/iS3_ReorgInfoTri.h"
#include "kyl/algo/polish/reorganize/ReorganizeWithin_internal.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/repair/CrossingSearch_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Algo::Polish {

using namespace ReorganizationHelpers;
using ExitCode = ReorganizeRecords::ExitCode;
using Data::Surface::MeshEdit;
using General::ThermProgress;
using Multithread::TBBHelper::MakeBlockedRange;
using Multithread::TBBHelper::ParallelForEach;
using Record = iS3_ReorgInfoTri;
using RecordTable = Collection::TableClusterOf<Record>;
using Triangles = Collection::Span<Triangle* const>;

namespace {

// MinimumSine is a sine, not an angle: Run converts the angle it gets, while Reorganize and
// Reorganise2 hand theirs on as it is. Flip does not read MostMoved; Measure copies it into the
// records.
struct FlipRules {
    unsigned MaximumPasses, NeighborLevel;
    double MinimumSine;
    const GVector3* Direction;
    double MostMoved = NoLimit;

    // Capped so that the cast cannot turn negative: 0xffffffff becomes 2147483647 instead of -1.
    int Budget() const { return int(std::min(NeighborLevel, 0x7fffffffu)); }
};

// Gives triangles their records, and takes them away again. Not a ScratchOf: that clears the whole mesh, while this
// runs on a few triangles after each inserted point, and within algorithms that have records of their own on the
// others.
class Records {
public:
    // A caller with a table of its own looks after the scratch pointers, also those around.
    Records(Triangles triangles, bool onlySelected, RecordTable* given) : m_IsOwn(!given) {
        RecordTable& table = given ? *given : m_Table;
        // The table gets its size before addresses of its elements go into scratch pointers.
        // Element i is meant for triangle i, and stays unused where that one is passed over below.
        table.Extend(triangles.size());
        // This comes before any record is attached: it clears the listed triangles, so a record
        // found in the loop below means that the triangle was listed before.
        if (m_IsOwn) HideScratchAround(triangles);
        for (std::size_t i = 0; i < triangles.size(); ++i) {
            Triangle* const t = triangles[i];
            if ((onlySelected && !t->IsSelected()) || (m_IsOwn && Record::Of(t))) continue;  // or listed twice
            m_Members.push_back(t);
            Record::Scratch::Attach(*t, table[i] = Record());
        }
    }
    Records(const Records&) = delete;
    Records& operator=(const Records&) = delete;
    ~Records() {
        // Hidden triangles are not members, because the listed ones were cleared before the hiding
        // started; so giving pointers back and detaching do not undo each other. Records in a
        // caller's table stay attached.
        for (const auto& [t, scratch] : m_Hidden) t->Scratch = scratch;
        if (m_IsOwn) Detach();
    }

    Triangles GetMembers() const { return m_Members; }
    void Detach() const {
        for (Triangle* const t : m_Members) Record::Scratch::Detach(*t);
    }

private:
    // What others have left in the triangles that a flip looks at would be taken for records.
    void HideScratchAround(Triangles triangles) {
        for (Triangle* const t : triangles) Record::Scratch::Detach(*t);
        const auto hide = [this](Triangle& t, int) {
            // The exchange leaves null, so a triangle reached from two sides is noted once, with
            // the pointer it really had.
            if (t.Scratch) m_Hidden.emplace_back(&t, std::exchange(t.Scratch, nullptr));
        };
        for (Triangle* const t : triangles) {
            for (int k = 0; k < 3; ++k) {
                if (t->Neighbor[k]) {
                    hide(*t->Neighbor[k], k);
                } else {  // the free edges before and behind it count too
                    WalkFan(t, t->Vertex[k], hide);
                    WalkFan(t, t->Vertex[Data::Primitive::NextCorner(k)], hide);
                }
            }
        }
    }

    const bool m_IsOwn;
    RecordTable m_Table;
    std::vector<Triangle*> m_Members;
    std::vector<std::pair<Triangle*, void*>> m_Hidden;
};

// Of triangles with records. The pointers may be null. The progress only tells of a stop.
void Measure(Triangles triangles, BorderLinks* borders, FlipChain* chain, double mostMoved, Thermometer* progress) {
    StopGauge onlyForStop(progress);
    const auto measure = [&](Triangle* t) {
        Record::Of(t)->RecomputeFromTriangle(*t, true);
        Record::Of(t)->IsSettled = false;
        Record::Of(t)->Borders = borders;
        Record::Of(t)->Chain = chain;
        Record::Of(t)->MostMoved = mostMoved;
    };
    ParallelForEach(MakeBlockedRange(triangles), measure, &onlyForStop);
    // Edge values wait for the end of the first loop, which sets them to 0. After it, the records
    // on both sides of an edge have their normals and directions.
    const auto value = [](const Triangle* t) {
        for (int k = 0; k < 3; ++k) Record::Of(t)->EdgeValues[k] = Record::EdgeValue(*t, k);
    };
    ParallelForEach(MakeBlockedRange(triangles), value, &onlyForStop);
}

// Progress is the square root of the visits, since most passes are never made.
void Flip(Triangles triangles, const FlipRules& rules, ThermProgress* progress) {
    std::uint64_t visits = 0, step = 0;
    bool hasChanged = true;
    // The exchange clears the mark before a pass and tells whether the one before flipped
    // anything. So a pass without a flip is the last, and with MaximumPasses of 0 there is none.
    for (unsigned pass = 0; pass < rules.MaximumPasses && std::exchange(hasChanged, false); ++pass) {
        for (Triangle* const t : triangles) {
            // Visits count from 0, and step n is reported at visit n * n + 1: steps 0, 1, 2 and 3
            // at visits 1, 2, 5 and 10.
            if (progress && visits++ > step * step) progress->Progress(double(step++), ProgressMode::Position);
            Record& record = *Record::Of(t);
            if (record.IsSettled) continue;
            // A negative result stands for a change. The triangle then stays unsettled, and the
            // next pass tries it again.
            if (Record::FlipBestEdge(*t, rules.Budget(), rules.MinimumSine, rules.Direction) < 0.0)
                hasChanged = true;
            else
                record.IsSettled = true;
        }
    }
}

void FlipByIndex(std::vector<Triangle*>& triangles, const FlipRules& rules, Thermometer* progress) {
    // The result depends on the order of the flips. Sorting by index makes that order follow from
    // the mesh and not from the way the patches were filled.
    std::sort(triangles.begin(), triangles.end(), CompareTriangleIndex);
    // With 1000 triangles and 10 passes there are 100 steps, the root of 10000 visits.
    ThermProgress steps(progress, std::floor(std::sqrt(double(triangles.size()) * rules.MaximumPasses)));
    Flip(triangles, rules, &steps);
}

void AppendFlipped(Triangles triangles, std::vector<Triangle*>& out) {
    std::copy_if(triangles.begin(), triangles.end(), std::back_inserter(out),
                 [](const Triangle* t) { return Record::Of(t)->IsFlipped; });
}

bool AnyFacesAway(Triangles triangles, const GVector3& direction) {
    return std::any_of(triangles.begin(), triangles.end(),
                       [&](const Triangle* t) { return Dot(t->GetNormal(0), direction) < 0.0; });
}

bool HasNoRecord(const Triangle* t) { return !Record::Of(t); }

void FlipPatches(Patches& patches, const TriangleGroups& groups, const FlipRules& rules, Thermometer* progress) {
    // The freeze lasts until the function returns, after the last patch is done. Without it, two
    // threads could flip edges of the same triangles where their patches meet.
    const FrozenEdges frozen(patches[PatchCount]);
    ParallelForEach(Multithread::Indices<int>(0, PatchCount, 1), [&](int p) {
        // Flip uses the record of a triangle without a test for null, so those that got none
        // because they are not selected must go first.
        std::erase_if(patches[p],
                      [&](const Triangle* t) { return groups[t->TableIndex].IsSeparator || HasNoRecord(t); });
        Thermometer share(1.0 / PatchCount, progress);
        FlipByIndex(patches[p], rules, progress ? &share : nullptr);
    });
}

// Appends to "updated", which may be null, and leaves each triangle there once.
ExitCode ReorganiseByPatches(Triangles triangles, const FlipRules& rules, std::vector<Triangle*>* updated,
                             Thermometer* progress) {
    // The first triangle speaks for the whole list; the others must be of the same mesh.
    if (triangles.empty() || !triangles.front()->Owner) return ExitCode::NothingDone;
    GPolyhedron& mesh = *triangles.front()->Owner;
    // Looked at before the flips: a list in which nothing faced away at the start is not reported
    // as DirectionNotMet.
    const bool startsAgainst = rules.Direction && AnyFacesAway(triangles, *rules.Direction);

    // Of 10 parts, the patches get 6 and the band 2; the search for a seed gets one, and so does
    // the cutting together with the measuring.
    ProgressStages stages(progress, {1, 1, 6, 2});
    ThrowIfStopped(stages.Next());
    const std::vector<Triangle*> list(triangles.begin(), triangles.end());
    Triangle* const seed = Record::FindFarthestTriangle(mesh, list);
    stages.Next();
    TriangleGroups groups;
    Patches patches;
    if (Record::CreatePatchesFromMesh(list, seed, groups, patches) != 0) return ExitCode::NothingDone;

    std::vector<Triangle*> flipped;
    ThrowIfStopped(progress);
    // The records of both rounds point to it, so it must outlive them.
    BorderLinks borders(mesh);
    {
        const Records records(list, true, nullptr);
        // One edit covers both rounds. Being declared after "records", it ends before the hidden
        // scratch pointers are given back.
        const MeshEdit edit(mesh, records.GetMembers());
        Measure(records.GetMembers(), &borders, nullptr, rules.MostMoved, progress);
        FlipPatches(patches, groups, rules, stages.Next());
        if (updated) AppendFlipped(records.GetMembers(), flipped);
        // The flips are noted in the records, so they had to be collected first. Patch records
        // that stayed would be taken for foreign pointers around the band, hidden and put back.
        // What "records" itself has hidden stays hidden until the block ends.
        records.Detach();

        std::vector<Triangle*>& band = patches[PatchCount];
        Record::ExpandSeparators(band, rules.Budget(), groups);
        const Records bandRecords(band, true, nullptr);
        // Triangles of the band that are not selected got no record, which Measure and Flip need.
        std::erase_if(band, HasNoRecord);
        Measure(band, &borders, nullptr, rules.MostMoved, progress);
        FlipByIndex(band, rules, stages.Next());
        if (updated) AppendFlipped(band, flipped);
    }
    assert(borders.AreCurrent(mesh));
    if (updated) {
        // The caller's list is touched only here, so a stop or an exception in the work above
        // leaves it as it was. A triangle flipped in a patch and again in the band is in "flipped"
        // twice; sorting brings equal pointers together for std::unique.
        updated->insert(updated->end(), flipped.begin(), flipped.end());
        std::sort(updated->begin(), updated->end(), std::less<>());
        updated->erase(std::unique(updated->begin(), updated->end()), updated->end());
    }
    return startsAgainst && AnyFacesAway(list, *rules.Direction) ? ExitCode::DirectionNotMet : ExitCode::Success;
}

ExitCode Run(const ReorganizeRecords::Input& in, Triangles triangles, double mostMoved,
             std::vector<Triangle*>* updated) {
    // A zero Direction means none. Otherwise the pointer leads into the caller's input, which
    // lives until the call returns.
    const FlipRules rules{in.MaxIteration, in.NeighborLevel, std::sin(in.MinTriangleAngle.Value),
                          in.Direction.equals({}) ? nullptr : &in.Direction, mostMoved};
    return RunAlgorithm(ExitCode::Interrupted, ReorganiseByPatches, triangles, rules, updated, in.Thermo);
}

}  // namespace

template <class Range>
Result<ReorganizeRecords::Output, ExitCode> ReorganizeAlgo<Range>::Compute(const Input& iParam, const InOut& ioParam) {
    KYL_TRACE(iParam.MaxIteration, iParam.NeighborLevel, iParam.MinTriangleAngle, iParam.Direction,
              iParam.FillUpdatedTriangles, iParam.Thermo);
    Output output;
    const ExitCode exitCode = Run(iParam, Triangles(ioParam.Triangles), NoLimit,
                                  iParam.FillUpdatedTriangles ? &output.UpdatedTriangles : nullptr);
    return {std::move(output), exitCode};
}

// Compute is defined here and not in the header, so another range needs a line of its own to link.
template class ReorganizeAlgo<Data::Surface::IteratorDetails::MeshRangeImpl<Triangle, 0>>;
template class ReorganizeAlgo<Collection::Span<Triangle*>>;
template class ReorganizeAlgo<Collection::Span<Triangle* const>>;

ExitCode ReorganizeWithin(double distance, const ReorganizeRecords::Input& in, Triangles triangles) {
    return Run(in, triangles, distance, nullptr);
}

short Reorganize(Triangles triangles, unsigned maximumPasses, unsigned neighbourLevel, double minimumAngle,
                 std::vector<Triangle*>* updated, Thermometer* progress, const GVector3* direction) {
    const FlipRules rules{maximumPasses, neighbourLevel, minimumAngle, direction};
    const ExitCode exitCode =
        RunAlgorithm(ExitCode::Interrupted, ReorganiseByPatches, triangles, rules, updated, progress);
    // The numbers differ between the two enums: DirectionNotMet is 2 there and 1 here, and an
    // interruption is reported as NothingDone.
    return exitCode == ExitCode::Success           ? ReorganizeResult::Done
           : exitCode == ExitCode::DirectionNotMet ? ReorganizeResult::DirectionNotMet
                                                   : ReorganizeResult::NothingDone;
}

void Reorganise2(const GPolyhedron& mesh, Triangles triangles, unsigned maximumPasses, unsigned neighbourLevel,
                 double minimumAngle, std::vector<Triangle*>* updated, bool onlySelected, ThermProgress* progress,
                 const GVector3* direction, RecordTable* records, Data::Surface::Details::CrossingSearch* crossings) {
    try {
        const Records attached(triangles, onlySelected, records);
        const MeshEdit edit(const_cast<GPolyhedron&>(mesh), attached.GetMembers());
        if (progress) progress->Progress(0.0, ProgressMode::Increment);  // a stop may wait since before
        // The records keep a pointer to the chain, so it must last until Flip is done.
        std::optional<FlipChain> chain;
        if (crossings) chain.emplace([crossings](const auto& changed) { return crossings->Accept(changed); });
        Measure(attached.GetMembers(), nullptr, chain ? &*chain : nullptr, NoLimit, nullptr);
        if (progress) progress->Progress(0.0, ProgressMode::Increment);
        Flip(attached.GetMembers(), {maximumPasses, neighbourLevel, minimumAngle, direction}, progress);
        if (updated) AppendFlipped(attached.GetMembers(), *updated);
    } catch (...) {
        // Unwinding has already destroyed "attached", but its destructor leaves the records of a
        // caller's table in place. They are detached here, so a failed run leaves none behind.
        for (Triangle* const t : triangles) Record::Scratch::Detach(*t);
        HandleException();
    }
}

}  // namespace kyl::Algo::Polish
