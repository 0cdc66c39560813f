// A measured feature owns its nominal and its actual element, but only refers to the components on which it was
// measured. It moves by rigid motions and even scales: uneven ones are evened out, as circles and spheres must stay
// what they are.
#include "kyl/data/feature/measured/MFeature.h"

#include <limits>
#include <stdexcept>

#include "kyl/data/feature/FeatureShapes_internal.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/math/Matrix3x4.h"

namespace kyl::Data::Feature {

namespace {

// An empty table gives an empty copy. The copy gets the table's own m_Del, whereas SetTable asks
// for its copies with 0.
std::unique_ptr<GGroup> CopyOf(const std::unique_ptr<GGroup>& table) {
    return std::unique_ptr<GGroup>(table ? table->GetCopy(table->m_Del) : nullptr);
}

int SetTable(std::unique_ptr<GGroup>& table, const GGroup& group, unsigned acceptedKinds) {
    // A group that is empty or has a wrong member also clears the table that was there before. The
    // group may be that table itself, so it must not be read after the reset.
    if (group.Members.size() == 0 || group.checkValidGComp(acceptedKinds) != 0) {
        table.reset();
        return 1;
    }
    if (&group != table.get()) table.reset(group.GetCopy(0));  // the table itself may own what a copy would refer to
    return 0;
}

// False for a matrix that flattens an axis: no scale brings it back.
bool EvenOutScales(Matrix3x4& matrix) {
    // A determinant of exactly 1 leaves the matrix as it is.
    if (matrix.Determinant() == 1.0) return true;
    const GVector3 scales = matrix.GetScaleXYZ();
    // Written as a negated comparison, so that a scale that is not a number fails as well.
    if (!(scales.x > 0.0 && scales.y > 0.0 && scales.z > 0.0)) return false;
    const double mean = (scales.x + scales.y + scales.z) / 3.0;
    // Each column is brought to the mean scale: scales of 1, 2 and 3 have the mean 2, so the
    // columns are multiplied by 2, 1 and 2/3. The fourth column, the translation, is left alone.
    for (auto& row : matrix.m) row[0] *= mean / scales.x, row[1] *= mean / scales.y, row[2] *= mean / scales.z;
    return true;
}

template <class Map>
const typename Map::mapped_type& Find(const Map& map, const typename Map::key_type& key) {
    // A missing key throws; the map's own operator[] would add an entry and cannot be used on a
    // const map.
    const auto entry = map.find(key);
    if (entry == map.end()) throw std::out_of_range("invalid map<K, T> key");
    return entry->second;
}

// The deduced type lets it serve both the const reader and the writer of comments.
auto& At(auto& comments, unsigned index) {
    if (index >= comments.size()) throw std::out_of_range("invalid vector subscript");
    return comments[index];
}

}  // namespace

MFeature& MFeature::operator=(const MFeature& other) {
    // Without this check, Reset would wipe the very values that are to be copied.
    if (this == &other) return *this;
    // Reset is virtual, so flags that a derived class clears there are lost on assignment as well.
    // The actual and the nominal element are empty afterwards and are not copied in this operator.
    Reset(true);
    if (!other.MeasuredCloud.IsEmpty()) MeasuredCloud = other.MeasuredCloud.Clone();
    MeasuredOnTable = CopyOf(other.MeasuredOnTable);
    NominalTable = CopyOf(other.NominalTable);
    MFeatureValues::operator=(other);
    m_Notes = other.m_Notes;
    return *this;
}

void MFeature::Reset(bool release) {
    // With release false the pointers are given up without deleting the objects, so someone else
    // must own them by then. With true they are deleted.
    const auto letGo = [release](auto&... owners) { ((release ? owners.reset() : void(owners.release())), ...); };
    letGo(ActualFeature, NominalFeature, NominalTable, MeasuredOnTable);
    MeasuredCloud = PointCloud();
    // The values return to their defaults, but m_Notes is not touched.
    MFeatureValues::operator=({});
}

// ---- Elements

void MFeature::DeleteFeature(MF_ELEMENT element) {
    if (element == MF_ACTUAL) ActualFeature.reset();
    if (element == MF_NOMINAL) NominalFeature.reset();
}

void MFeature::SetNormalDir(MF_ELEMENT element, const GVector3& normal) {
    // A missing element is passed over silently.
    if (GFeature* const feature = Select(element)) feature->SetNormalDir(normal);
}

void MFeature::SetNormals(MF_ELEMENT element, const GVector3& normal, const GVector3& xDir) {
    // The code that SetNormals returns is dropped, so a caller does not learn of a refused pair.
    if (GFeature* const feature = Select(element)) feature->SetNormals(normal, xDir);
}

Line::Multiline MFeature::Discretize(MF_ELEMENT element, double deviation) const {
    return FeatureToMultiline(GetElm(element), deviation);
}

int MFeature::GetBoundingBox(GPointDouble& low, GPointDouble& high) const {
    // Without elements, low and high keep what the caller had in them.
    if (!ActualFeature && !NominalFeature) return 1;
    constexpr double Far = std::numeric_limits<double>::max();
    // The box starts inside out, so the first corner replaces both limits.
    low = {Far, Far, Far}, high = {-Far, -Far, -Far};
    for (const GFeature* const element : {ActualFeature.get(), NominalFeature.get()}) {
        GPointDouble corners[2];
        if (!element) continue;
        element->GetBoundingBox(corners[0], corners[1]);
        // Both corners go into the common box, which thus spans the actual and the nominal
        // element. The cloud does not count.
        for (const GPointDouble& corner : corners) corner.BoundingBox_Update(low, high);
    }
    return 0;
}

// ---- Tables

int MFeature::SetMeasuredOn(const GGroup& group) { return SetTable(MeasuredOnTable, group, GetAcceptedKinds(1)); }
// The selector 2 asks the derived class for the kinds it accepts as nominal members; 1 asks for
// those it is measured on.
int MFeature::SetNominal(const GGroup& group) { return SetTable(NominalTable, group, GetAcceptedKinds(2)); }

int MFeature::SetMeasuredOn(GComp* component) {
    if (!component) return 1;
    // A group is taken as the table itself and not wrapped into another one.
    if (const auto* const group = dynamic_cast<const GGroup*>(component)) return SetMeasuredOn(*group);
    // A single component gets a group for the length of this call; SetTable keeps a copy, not this
    // local object.
    GGroup alone(0);
    alone.Members.Add(component);
    return SetMeasuredOn(alone);
}

// ---- Notes

General::KylString MFeature::GetComments(unsigned index) const { return At(m_Notes.Comments, index); }
void MFeature::UpdateComments(unsigned index, const KylString& comment) { At(m_Notes.Comments, index) = comment; }

const MFeature::SettingValue& MFeature::FindSetting(SettingKey key) const { return Find(m_Notes.Settings, key); }
const MFeature::StrategyValue& MFeature::FindStrategy(const KylString& name) const {
    return Find(m_Notes.Strategies, name);
}

MFeature::StrategyType MFeature::GetStrategyType(const KylString& name) const {
    // An unknown name throws here, so None does not mean that the strategy is missing.
    const StrategyValue& value = FindStrategy(name);
    // A variant loses its value when an assignment to it throws; only then is the answer None.
    if (value.valueless_by_exception()) return StrategyType::None;
    return std::holds_alternative<double>(value) ? StrategyType::Number : StrategyType::Text;
}

void MFeature::GetAllStrategyNames(std::vector<KylString>& names) const {
    names.clear();
    for (const auto& strategy : m_Notes.Strategies) names.push_back(strategy.first);
}

// ---- As a component

void MFeature::operator+=(const GVector3& translation) {
    // A translation moves the actual element and the cloud, while the nominal side stays in place,
    // unlike under a matrix.
    if (ActualFeature) *ActualFeature += translation;
    if (!MeasuredCloud.IsEmpty()) MeasuredCloud.Translate(translation);
}

bool MFeature::operator*=(const Matrix3x4& matrix) {
    // The scales are evened out in a copy, so the caller's matrix stays unchanged.
    Matrix3x4 even = matrix;
    // A part that is not there counts as moved.
    const auto move = [&](auto& part) { return !part || (*part *= even); };
    // The chain ends at the first failure, and parts moved before it stay moved. A flattening
    // matrix is refused before anything moves. MeasuredOnTable is left out, as its components are
    // only referred to.
    return EvenOutScales(even) && move(ActualFeature) && (MeasuredCloud.IsEmpty() || MeasuredCloud.Transform(even)) &&
           move(NominalFeature) && move(NominalTable);
}

}  // namespace kyl::Data::Feature
