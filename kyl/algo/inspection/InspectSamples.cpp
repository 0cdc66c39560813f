// A mesh against a mesh. The triangles are sampled batch after batch; the samples of a batch find their feet on all
// cores, and are then entered in their order. So the result doesn't depend on the threads.
//
// The step is a share of the reference, so a much larger mesh would get samples without bound. There the step grows
// with the distance from the reference, and a sample weighs as much as the area that it stands for.
#include <algorithm>
#include <cmath>
#include <vector>

#include "kyl/algo/analysis/CompareInspectStruct.h"
#include "kyl/algo/analysis/MeasuredSurface_internal.h"
#include "kyl/algo/analysis/PointDeviations_internal.h"
#include "kyl/algo/inspection/GCompHelper_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/CloudValues_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/TriangleUtils.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshOperations_internal.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/partition/KnownPlaces_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Inspection {

using namespace Analysis::Inspection_internal;
using Data::GCompHelper;
using Data::Primitive::PointOnMesh;
using Data::Primitive::TriangleUtils;
using Data::Surface::BoxOfTriangles;

namespace {

constexpr double StepsAcross = 200.0;       // the reference
constexpr double MuchLarger = 3.0;          // times the reference: up to some million even samples
constexpr double StepPerDistance = 0.02;    // farther from the reference, samples tell less
constexpr std::size_t BatchSize = 1 << 15;  // samples: work for all cores, and little memory
constexpr float NoSampleValue = 1e37f;      // from which on callers take a value for none

struct Sample {
    GPointDouble Position;
    const Triangle* Source;
    int Corner = -1;        // of the source, if it is one
    bool IsRepeat = false;  // a corner gets another try, in case its vertex has no value by then
    std::optional<PointOnMesh> Foot = {};
};

void Append(GCloud* cloud, const GPointDouble& place, float value) {
    if (!cloud) return;
    Data::Primitive::ColorValue stored;
    stored.SetValueFloat(value);
    Math::Algebra::GPointDoubleCol point(place);
    point.colour = stored.Word;
    cloud->AddPointInMemory(point);
}

// Empty when the step is the same everywhere. Along a direction, whatever lies before or behind the reference is near.
TriangleUtils::StepWithin GrowingStep(const GPolyhedron& reference, const GPolyhedron& compared,
                                      const GVector3* direction, double step) {
    const GBBox box = BoxOfTriangles(reference);
    if (!(step > 0.0 && compared.GetMaxDimension() > MuchLarger * box.GetMaxDimension())) return {};
    const GVector3 along = direction ? direction->Normalized() : GVector3();
    return [=, middle = box.GetCenter(), reach = box.GetDiagonal().Length() / 2.0](const GPointDouble& centre,
                                                                                   double radius) {
        const GVector3 away = centre - middle;
        return std::max(step, StepPerDistance * ((away - Dot(away, along) * along).Length() - reach - radius));
    };
}

class SampleInspection {
public:
    SampleInspection(CompareInspectStructBase& engine, const GPolyhedron& compared, int mode, GCloud* feet,
                     GCloud* shifted)
        : m_Engine(engine),
          m_Step(BoxOfTriangles(*engine.Polyhedron).GetMaxDimension() / StepsAcross),
          m_StepWithin(GrowingStep(*engine.Polyhedron, compared, engine.Direction, m_Step)),
          m_IsOnCompared(mode == GCompHelper::CompareMode_OnCompared),
          m_HasAngleLimit(engine.ProjMask & GCompHelper::ProjMask_UseMaxCos && engine.MaxCosVal > -1.0),
          m_Feet(feet),
          m_Shifted(shifted),
          m_IsVertexSampled(compared.Vertices.size()) {
        for (GCloud* const cloud : {feet, shifted})
            if (cloud) SetValueType(*cloud, GCloud::FloatValue);
    }

    void Add(const Triangle& t) {
        for (int corner = 0; corner < 3; ++corner) {
            // Another try at a vertex is of use only when its triangle makes a difference.
            const std::uint32_t vertex = t.Vertex[corner]->TableIndex;
            const bool isKnown = m_IsVertexSampled[vertex], isNew = !isKnown && IsNew(t.Corner(corner));
            m_IsVertexSampled[vertex] = true;
            if (isNew || (m_IsOnCompared && (!isKnown || m_HasAngleLimit)))
                m_Batch.push_back({t.Corner(corner), &t, corner, !isNew});
        }
        if (t.LongestEdge() > m_Step) AddSamplesWithin(t);
        if (m_Batch.size() >= BatchSize) Flush();
    }

    void Finish() {
        Flush();
        if (m_Feet) ValueRange{0.0f, Location::Refused}.GiveTo(*m_Feet);
        if (m_Shifted) m_Range.OrZero().GiveTo(*m_Shifted);
    }

private:
    bool IsNew(const GPointDouble& p) { return m_Places.Add(p); }

    void AddSamplesWithin(const Triangle& t) {
        const bool isSmooth = TriangleUtils::HasExactNormals(t);
        if (m_Scratch.GetPointCount() > BatchSize) m_Scratch = {};
        const std::size_t first = m_Scratch.GetPointCount();
        TriangleUtils::Sample(t, m_Step, m_StepWithin, m_Scratch, isSmooth ? TriangleUtils::OnSmoothPatch : 0, 0.0);
        m_Within.clear();
        for (const GPointDouble& p : Data::Cloud::CloudRange(m_Scratch, first, m_Scratch.GetPointCount(),
                                                             Data::Cloud::Component::Coordinate())) {
            m_Places.Expect(p);
            m_Within.push_back(p);
        }
        for (const GPointDouble& p : m_Within)
            if (IsNew(p)) m_Batch.push_back({p, &t});
    }

    void Project(Sample& sample) const {
        const GVector3 normal = m_HasAngleLimit ? sample.Source->GetNormal(1) : GVector3();
        sample.Foot = m_Engine.Project(sample.Position, normal.IsValid() ? &normal : nullptr);
    }

    bool LiesOnReference(const PointOnMesh& foot) const { return m_Engine.DeviationOf(foot) == -m_Engine.Offset; }

    // Whether a sample lies on the same triangle of the reference as the one before it, or on the next triangle. Where
    // both meshes are alike, nearly all do, and needn't be searched for.
    bool FindOnSameFace(const Sample& before, Sample& sample) const {
        if (m_Engine.Direction || m_HasAngleLimit || !before.Foot || !LiesOnReference(*before.Foot)) return false;
        const Triangle* face = before.Foot->Face;
        for (int attempt = 0; attempt < 2 && face; ++attempt) {
            signed char where = Triangle::Location::Inside;
            GVector3 normal;
            face->SquareDistPtTri(sample.Position, where, normal, NoLimit);
            if (where == Triangle::Location::Inside) {
                const PointOnMesh foot = PointOnMesh::Below(sample.Position, *face, where);
                if (!LiesOnReference(foot)) return false;
                sample.Foot = foot;
                return true;
            }
            face = where < Triangle::Location::FirstCorner ? face->Neighbor[where] : nullptr;
        }
        return false;
    }

    void Flush() {
        constexpr std::size_t Row = 64;  // samples that lie beside each other, mostly
        const std::size_t rows = (m_Batch.size() + Row - 1) / Row;
        Multithread::TBBHelper::ParallelForEach(Multithread::Indices<std::size_t>(0, rows, 4), [&](std::size_t row) {
            const std::size_t first = row * Row, end = std::min(first + Row, m_Batch.size());
            for (std::size_t i = first; i < end; ++i) {
                Sample& sample = m_Batch[i];
                if (!sample.IsRepeat && (i == first || !FindOnSameFace(m_Batch[i - 1], sample))) Project(sample);
            }
        });
        for (Sample& sample : m_Batch) {
            if (sample.IsRepeat) {
                if (m_Engine.TouchedVertices.GetBit(sample.Source->Vertex[sample.Corner]->TableIndex)) continue;
                Project(sample);
            }
            Enter(sample);
        }
        m_Batch.clear();
    }

    void Enter(const Sample& sample) {
        if (!sample.Foot) {
            Append(m_Feet, sample.Position, Location::Refused);
            Append(m_Shifted, sample.Position, NoSampleValue);
            return;
        }
        const PointOnMesh& foot = *sample.Foot;
        const double value = m_Engine.DeviationOf(foot);
        const bool isInRange = std::abs(value) <= m_Engine.DistMax;
        m_Range.Add(float(value));
        Append(m_Shifted, m_Engine.ShiftedByOffset(foot), float(value));
        Append(m_Feet, foot.Foot, isInRange ? Location::Of(foot) : Location::Refused);
        if (!isInRange) return;
        if (!m_IsOnCompared) {
            if (m_Engine.Surface) m_Engine.Surface->Add(foot, value);
            return Spread(sample, value, *foot.Face, foot.Weights());
        }

        std::array<double, 3> weights{};
        if (sample.Corner >= 0) {
            weights[sample.Corner] = 1.0;
        } else {
            GPointDouble same;
            sample.Source->ProjPtTri(sample.Position, nullptr, same, weights.data());
        }
        Spread(sample, value, *sample.Source, weights);
    }

    void Spread(const Sample& sample, double value, const Triangle& t, std::array<double, 3> weights) {
        if (m_StepWithin) {  // the samples of small triangles are their corners
            const double steps =
                std::max(1.0, std::min(m_StepWithin(sample.Position, 0.0), sample.Source->LongestEdge()) / m_Step);
            for (double& weight : weights) weight *= steps * steps;
        }
        m_Engine.Spread(value, t, weights);
    }

    CompareInspectStructBase& m_Engine;
    const double m_Step;
    const TriangleUtils::StepWithin m_StepWithin;
    const bool m_IsOnCompared, m_HasAngleLimit;
    GCloud *const m_Feet, *const m_Shifted;
    std::vector<bool> m_IsVertexSampled;
    Partition::KnownPlaces m_Places;  // of all samples so far
    Data::Cloud::PointCloud m_Scratch;
    std::vector<GPointDouble> m_Within;  // the samples of one triangle
    std::vector<Sample> m_Batch;
    ValueRange m_Range;
};

}  // namespace

void InspectSamples(CompareInspectStructBase& engine, const GPolyhedron& compared, int mode, GCloud* projectionCloud,
                    GCloud* deviationCloud) {
    SampleInspection inspection(engine, compared, mode, projectionCloud, deviationCloud);
    General::ThermProgress progress(engine.Thermo, double(compared.Triangles.size()));
    for (const Triangle* const t : compared.Triangles) {
        inspection.Add(*t);
        progress.Progress(1.0, ProgressMode::Increment);
    }
    inspection.Finish();
}

}  // namespace kyl::Algo::Inspection
