// The state of one best fit, and the stages that work on it.
//
// Points, triangles and search structures stay in the coordinates of their component. Its placement takes them into the
// world, where pairs are formed and measured.
#pragma once

#include <algorithm>
#include <cstddef>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "kyl/algo/registration/BestFitPreparation_internal.h"
#include "kyl/algo/registration/MotionOntoPlanes_internal.h"
#include "kyl/data/line/PolylineFeet_internal.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/LargeArray.h"

namespace kyl::Algo::Registration {

struct BestFitGroup;

struct BestFitPartner {
    GPointDouble m_Point;  // in the coordinates of its component
    std::size_t m_ComponentIndex = 0;
};

// A point of a component, with what it was paired with at the start.
struct BestFitSample {
    GPointDouble m_Point;  // in the coordinates of its component
    std::size_t m_ComponentIndex = 0;
    std::vector<BestFitPartner> m_Partners;
};

struct BestFitStatistics {
    double Rms = 0.0, Mean = 0.0, Max = 0.0, MaxIndex = 0.0;
};

class BestFitComponent {
public:
    BestFitComponent(Data::GComp& prepared, std::size_t index, const Matrix3x4& placement);

    const Matrix3x4& Placement() const { return m_Matrix; }
    const Matrix3x4& InversePlacement() const { return m_InverseMatrix; }
    void Place(const Matrix3x4& placement) { m_Matrix = placement, m_InverseMatrix = placement.Inverse(); }
    void Move(const Matrix3x4& motion) { Place(motion * m_Matrix); }
    void PrepareSearch();  // for FindPartner on a cloud
    bool IsSurface() const { return m_Type != ComponentKind::Polyline; }
    bool HasNormals() const { return IsSurface() && !(m_pSurface && m_pSurface->IsCurve()); }
    // Lines go onto surfaces: the points of a surface that lie near a line don't belong on it.
    bool MaySeekPartnersOn(const BestFitComponent& other) const { return !HasNormals() || other.HasNormals(); }

    Data::GComp* m_pComponent;
    std::size_t m_Index;
    ComponentKind m_Type;
    bool m_Oriented = false;     // its normals have a side
    GCloud* m_pCloud = nullptr;  // its points; null for a mesh that is only searched
    std::size_t m_PointCount = 0;
    Partition::Octree3D::VoxBaseMulti* m_pOctree = nullptr;  // of the points; may be null
    Data::Primitive::TriangleSearchOctree* m_pTriangleSearch = nullptr;
    std::shared_ptr<const CloudSurface> m_pSurface;  // of a cloud that is searched
    std::optional<Projection::PolylineFeet> m_Polyline;

    Matrix3x4 m_SavedMatrix;
    BestFitGroup* m_pGroup = nullptr;  // while groups are merged
    BestFitStatistics m_Statistics;

private:
    Matrix3x4 m_Matrix, m_InverseMatrix;
};

// Components that move as one.
struct BestFitGroup {
    explicit BestFitGroup(BestFitComponent& founder) : m_Members{&founder} {}
    bool HoldsFirst() const;  // component 0, which never moves

    std::vector<BestFitComponent*> m_Members;
    // Only where all components are fitted together:
    std::size_t m_GroupIndex = 0;
    std::vector<double> m_Overlaps;        // with each group, by its index
    std::vector<BestFitSample> m_Samples;  // those with a partner
    std::ptrdiff_t m_SampleCount = 0;      // those without one too
};

// The arguments of MatrixFit::BestFitCompute.
struct BestFitSettings {
    double m_MaxDistance = 0.0;
    double m_Offset = 0.0;
    int m_Mode = 0;
    int m_Precision = 0;
    Thermometer* m_pThermometer = nullptr;
    bool m_IgnoreOrientation = false;
    unsigned m_Freedoms = 0;
    const GPointDouble* m_pCenter = nullptr;
    const GVector3* m_pAxis = nullptr;

    bool MaySlide() const;  // the points, along surfaces: all motions are free
};

struct BestFitContext : BestFitSettings {
    double GoodEnoughDistance() const;

    double m_Accuracy = 0.0;  // for components of this size
    std::vector<BestFitComponent> m_Records = {};
    // The share of the samples of component i that found a partner on j; negative once the two are attached to each
    // other for good. Empty unless all components are fitted together.
    std::vector<std::vector<double>> m_OverlapRows = {};
};

// ---- Placements (BestFitRecords.cpp)
// The group that moves so that the first one comes onto the second: the second, when the first holds component 0.
const BestFitGroup& MovingSide(const BestFitGroup& iMoving, const BestFitGroup& iReference);
void SaveGroupMatrices(const BestFitGroup& iMoving, const BestFitGroup& iReference);  // of that side
void RestoreGroupMatrices(const BestFitGroup& iMoving, const BestFitGroup& iReference);
void ApplyGroupCorrection(const BestFitGroup& iMoving, const BestFitGroup& iReference, const Matrix3x4& iCorrection);

struct Partner {
    GPointDouble Point;
    std::optional<GVector3> Normal = {};  // of the surface there, of length 1; none on a polyline
};

// A point and the mean of its partners, of which there must be one.
struct BestFitPair {
    BestFitPair(const GPointDouble& point, std::span<const Partner> partners, std::size_t index,
                const GVector3& normal);

    GPointDouble Source, Target;
    GVector3 SourceNormal;  // of its own surface; null if not known
    GVector3 Normal;        // of the surfaces that the partners lie on
    bool HasNormal = true;  // unless one lies on a line
    std::size_t Index;
    double SquareLength;
};

// The pairs of one pass, in the world.
class BestFitPairs {
public:
    BestFitPairs() = default;
    // Asks for the pair of each point, on all cores, and keeps those found in the order of the points. Their partners
    // all lie on surfaces, or none does.
    BestFitPairs(std::size_t pointCount, const std::function<std::optional<BestFitPair>(std::size_t)>& find,
                 Thermometer* progress);

    // Pairs a point with the mean of its partners, if it has any. The normal is that of its own surface, if known.
    void Add(const GPointDouble& point, std::span<const Partner> partners, std::size_t index,
             const GVector3& normal = {});
    std::size_t Count() const { return m_Sources.size(); }
    BestFitStatistics Statistics() const;
    Matrix3x4 BestMotion(const BestFitContext& context) const;  // of the points towards their partners
    // The same, but the points may slide along the surfaces that all partners must lie on; see MotionsOntoPlanes, also
    // for what it does with the motion since the start.
    Matrix3x4 MotionOntoSurfaces(const Matrix3x4& sinceStart, Reach& reach) const;

private:
    Matrix3x4 BestMotionAbout(const GPointDouble& centre, unsigned freedoms, const GVector3* axis, bool scales) const;
    void Measure(double squareLength, std::size_t index);

    LargeArray<GPointDouble> m_Targets, m_Sources;
    LargeArray<GVector3> m_Normals, m_SourceNormals;
    double m_Sum = 0.0, m_SquareSum = 0.0, m_LargestSquare = -1.0;
    std::size_t m_LargestIndex = 0;
};

// How far a motion takes the farthest corner of the box between two points.
double LargestMove(const Matrix3x4& motion, const GPointDouble& a, const GPointDouble& b);

// ---- Samples and partners, in the world (BestFitPairing.cpp)
struct SamplePoint {
    GPointDouble Point;
    std::optional<GVector3> Normal;  // of length 1
    std::size_t Index = 0;           // the step times the number of samples before it
};
std::size_t SamplingStep(const BestFitComponent& component, std::size_t divisor);
struct OwnSamples {  // in the coordinates of their component
    std::vector<SamplePoint> Points;
    bool IsComplete = false;     // a greater divisor would give no more
    double CompleteCount = 0.0;  // about as many there will be then
};
// About as many points as the divisor says, spread over the component. A large cloud gives no more than its octree has
// leaves, or to who wants many, than 20,000 or four times the leaves; so many lie evenly among all its points.
OwnSamples TakeSamples(const BestFitComponent& component, const BestFitContext& context, std::size_t divisor,
                       bool wantsMany = false);
// Of the work that is left, for the progress: most fits need few passes once their samples are complete.
double ShareOfPass(const std::vector<OwnSamples>& samples, bool slides);
SamplePoint InWorld(SamplePoint sample, const BestFitComponent& component);
// Visits them in the world, and tells whether they are complete.
bool ForEachSamplePoint(const BestFitComponent& component, const BestFitContext& context, std::size_t divisor,
                        const std::function<void(const SamplePoint&)>& visit);
// The closest point of the target, unless that would be a poor partner. iQueryOriented: the normal has a side. Many
// threads may search at once.
std::optional<Partner> FindPartner(const BestFitComponent& iTarget, const BestFitContext& iContext,
                                   const GPointDouble& iPoint, bool iQueryOriented,
                                   const std::optional<GVector3>& iNormal);

// Calls f(i) for each sample, on all cores.
template <class F>
void ForEachSample(std::size_t count, const F& f, Thermometer* progress = nullptr) {
    constexpr std::size_t Grain = 256;  // samples for each task
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices<std::size_t>(0, count, Grain), f, progress);
}

// ---- The iterations. Both are false when they find no pair at all; then nothing has moved.
constexpr std::size_t FirstDivisor = 400;  // so many samples tell the way while the steps are large
constexpr std::size_t FirstSlidingDivisor = 1600, SlidingGrowth = 8;  // along surfaces the steps are few
constexpr int PassLimit = 800;                                        // ends fits that creep on
bool IterateGroupOnGroup(const BestFitContext& iContext, const BestFitGroup& iMoving, const BestFitGroup& iReference,
                         Thermometer* iThermometer);
bool IterateAllComponents(BestFitContext& ioContext);

// ---- The whole, on input that is checked (BestFitCompute.cpp)
struct BestFitOutcome {
    bool IsPaired = true;
    std::vector<BestFitStatistics> Statistics;
};
// Changes the placements only when it comes to its end.
BestFitOutcome FitComponents(ComponentTable components, std::vector<Matrix3x4>& placements, BestFitSettings settings,
                             bool arePrepared);

}  // namespace kyl::Algo::Registration
