// Patches, stripes and tiles are runs of stored points. One walk sorts the runs into groups, and each group becomes a
// clone of the cloud with the bits of its runs: no point is copied.
#include <array>
#include <cmath>
#include <map>
#include <vector>

#include "kyl/data/cloud/attribute/CloudAttributeCursor.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Data::Cloud {

using Attribute::CloudPatch;
using Attribute::CloudStripe;
using Attribute::CloudTile;
using Collection::LightTableOfBit;

namespace {

using Clouds = Collection::TableSimpleOf<GCloud>;

// Numbers scanner positions in the order in which they come. A moving scanner has one for each stripe, so they are
// looked up in a grid: its cells are as wide as the tolerance, and hold one position at most.
class ScanPositionMap {
public:
    std::size_t NumberOf(const GPointDouble& position) {
        const Cell cell{std::floor(position.x / m_Tolerance), std::floor(position.y / m_Tolerance),
                        std::floor(position.z / m_Tolerance)};
        if (const auto own = m_Numbers.find(cell); own != m_Numbers.end()) return own->second;
        for (int i = 0; i < 27; ++i) {
            const auto near = m_Numbers.find({cell[0] + (i % 3 - 1), cell[1] + (i / 3 % 3 - 1), cell[2] + (i / 9 - 1)});
            if (near != m_Numbers.end() && (m_Positions[near->second] - position).MaxAbs() <= m_Tolerance)
                return near->second;
        }
        m_Positions.push_back(position);
        return m_Numbers[cell] = m_Positions.size() - 1;
    }
    template <class Kind>
    void AddThoseOf(const GCloud& cloud) {
        for (const Kind& attribute : CloudAttributeRange<Kind>(cloud)) {
            if (attribute.Position.IsValid()) NumberOf(attribute.Position);
        }
    }
    const std::vector<GPointDouble>& GetPositions() const { return m_Positions; }

private:
    using Cell = std::array<double, 3>;

    const double m_Tolerance = Math::Utility::s_AbsoluteAccuracy;
    std::map<Cell, std::size_t> m_Numbers;
    std::vector<GPointDouble> m_Positions;
};

struct Run {
    unsigned Subset = 0;
    std::size_t First = 0, Last = 0;  // storage positions, both included
};
using Groups = std::vector<std::vector<Run>>;

Run RunOf(const GCloud& cloud, const Attribute::RangeAttribute& attribute) {
    Run run;
    cloud.GetGlobalSubsetIndexFromLocalIndex(attribute.First, run.First, run.Subset);
    cloud.GetGlobalSubsetIndexFromLocalIndex(attribute.Last, run.Last, run.Subset);
    return run;
}

// These two give nothing for a cloud without that kind.
template <class Kind>
std::optional<Groups> EachAlone(const GCloud& cloud) {
    Groups groups;
    for (const Kind& attribute : CloudAttributeRange<Kind>(cloud)) groups.push_back({RunOf(cloud, attribute)});
    return groups.empty() ? std::nullopt : std::optional(std::move(groups));
}

template <class Kind>
std::optional<Groups> ByPosition(const GCloud& cloud) {
    std::optional<Groups> groups;
    ScanPositionMap positions;
    for (const Kind& attribute : CloudAttributeRange<Kind>(cloud)) {
        if (!groups) groups.emplace();
        if (!attribute.Position.IsValid()) continue;
        const std::size_t number = positions.NumberOf(attribute.Position);
        if (number == groups->size()) groups->emplace_back();
        (*groups)[number].push_back(RunOf(cloud, attribute));
    }
    return groups;
}

std::optional<Groups> ByPositionOfFirstKind(const GCloud& cloud) {
    std::optional<Groups> groups = ByPosition<CloudPatch>(cloud);
    if (!groups) groups = ByPosition<CloudStripe>(cloud);
    if (!groups) groups = ByPosition<CloudTile>(cloud);
    return groups;
}

// The runs come subset by subset.
std::unique_ptr<GCloud> CloneWith(const GCloud& cloud, const std::vector<Run>& runs) {
    std::unique_ptr<GCloud> clone(cloud.GetClone());
    for (auto run = runs.begin(); run != runs.end();) {
        const unsigned subset = run->Subset;
        const LightTableOfBit& present = cloud.GetSubsets()[subset]->GetBitTableConst();
        Collection::QuickTableOfBit bits(present.size());
        for (; run != runs.end() && run->Subset == subset; ++run) bits.SetBit(run->First, run->Last, true);
        bits &= present;
        clone->GetSubsets()[subset]->ApplyBooleanSet(bits);
    }
    return clone;
}

void Append(Clouds& clouds, std::unique_ptr<GCloud> cloud) {
    clouds.Add(cloud.get());
    cloud.release();
}

int Explode(const GCloud& cloud, std::optional<Groups> (*group)(const GCloud&), Clouds& clouds, int options,
            Thermometer* progress) try {
    const GCloud source(cloud);  // the cloud may be one of the table
    clouds.DeleteAllAndClear();
    const std::optional<Groups> groups = group(source);
    auto rest = options & GCloud::ScanSplitOption::WithRest ? std::make_unique<GCloud>(source) : nullptr;
    if (groups) {
        General::ThermProgress steps(progress, double(groups->size()));
        for (const std::vector<Run>& runs : *groups) {
            steps.Progress(steps.GetStep(), ProgressMode::Increment);
            std::unique_ptr<GCloud> part = CloneWith(source, runs);
            if (rest) *rest -= *part;
            Append(clouds, std::move(part));
        }
    }
    if (rest) Append(clouds, std::move(rest));
    return groups ? GCloud::ScanSplitResult::Done : GCloud::ScanSplitResult::NoAttribute;
} catch (...) {
    HandleException();
    return GCloud::ScanSplitResult::Exception;
}

}  // namespace

int GCloud::ExplodeByPatch(Clouds& clouds, int options, Thermometer* progress) const {
    return Explode(*this, EachAlone<CloudPatch>, clouds, options, progress);
}

int GCloud::ExplodeByTile(Clouds& clouds, int options, Thermometer* progress) const {
    return Explode(*this, EachAlone<CloudTile>, clouds, options, progress);
}

int GCloud::ExplodeWithScanPos(Clouds& clouds, int options, Thermometer* progress) const {
    return Explode(*this, ByPositionOfFirstKind, clouds, GetNumber() == 0 ? 0 : options, progress);
}

unsigned GCloud::ScanningPositions(Collection::TableSimpleDOf<GPointDouble>* positions) const {
    ScanPositionMap found;
    found.AddThoseOf<CloudPatch>(*this);
    found.AddThoseOf<CloudStripe>(*this);
    found.AddThoseOf<CloudTile>(*this);
    const auto count = unsigned(found.GetPositions().size());
    if (positions) {
        positions->DeleteAll();
        positions->Reserve(count);
        for (const GPointDouble& position : found.GetPositions()) positions->Add(new GPointDouble(position));
    }
    return count;
}

}  // namespace kyl::Data::Cloud
