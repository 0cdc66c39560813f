// Turns whatever a group holds into points. Surfaces and outlines are sampled about evenly, so that shapes fitted to
// these points aren't drawn towards corners.
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/feature/FeatureShapes_internal.h"
#include "kyl/data/feature/GFeature.h"
#include "kyl/data/feature/measured/MF_Circle.h"
#include "kyl/data/GGroup.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/primitive/GPointComp.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshOperations_internal.h"

namespace kyl::Data {

using Feature::GFeature;
using Feature::GFeatureType;

namespace {

void AddVertices(const Line::GMultiLine& line, PointCloud& cloud) {
    for (const Primitive::LineVertex* v : line.GetVertices()) cloud.AddPoint(v->Position);
}

// Every hundredth of the diagonal of its box.
void AddSamples(const Surface::GPolyhedron& mesh, PointCloud& cloud) {
    Math::Algebra::GPointDouble low, high;
    mesh.GetBoundingBox(low, high);
    AddSamples(mesh, (high - low).Length() / 100.0, cloud.Convert());
}

// Every hundredth of its length, and its vertices.
void AddSamples(const Line::Multiline& line, PointCloud& cloud) {
    const double step = line.GetLength() / 100.0;
    for (unsigned i = 1; i < line.GetPointCount(); ++i) {
        const GPointDouble start = line.GetPoint(i - 1);
        const GVector3 segment = line.GetPoint(i) - start;
        const double parts = std::max(1.0, std::ceil(segment.Length() / step));
        for (double k = i == 1 ? 0.0 : 1.0; k <= parts; ++k) cloud.AddPoint(start + k / parts * segment);
    }
}

// Of a line its ends, which say all. Else samples of the outline or the surface: the corners of a slot alone would also
// suit others. The polylines and meshes are coarse, so the samples are moved onto the feature.
void AddSamples(const GFeature& feature, PointCloud& cloud) {
    const double size = feature.GetFirstDimension();
    if (feature.Type == GFeatureType::Line) return AddVertices(FeatureToMultiline(&feature, size).Convert(), cloud);

    PointCloud samples;
    AddSamples(FeatureToMultiline(&feature, size / 360.0), samples);
    AddSamples(FeatureToMesh(&feature, size).Convert(), samples);
    for (const GPointDouble& p : std::as_const(samples)) {
        GPointDouble onFeature = p;
        feature.PointDistance(p, true, &onFeature, nullptr);
        cloud.AddPoint(onFeature);
    }
}

// False for a circle or a sphere without geometry.
bool AddPointsOfFeature(const GFeature& feature, PointCloud& cloud, bool centersOnly) {
    const bool isCircle = feature.Type == GFeatureType::Circle;
    if (!feature.IsInitialized()) return !isCircle && feature.Type != GFeatureType::Sphere;

    if (!isCircle) {
        AddSamples(feature, cloud);
    } else if (centersOnly) {
        cloud.AddPoint(feature.Center);
    } else {
        AddVertices(FeatureToMultiline(&feature, feature.GetFirstDimension() / 360.0).Convert(), cloud);
    }
    return true;
}

// False without a result.
bool AddPointsOfMeasuredCircle(const Feature::MF_Circle& circle, PointCloud& cloud, bool centerOnly) {
    if (!circle.IsInitialized(Feature::MF_ACTUAL)) return false;
    if (centerOnly) {
        cloud.AddPoint(circle.GetCenter(Feature::MF_ACTUAL));
    } else {
        AddVertices(circle.Discretize(Feature::MF_ACTUAL, 360.0).Convert(), cloud);
    }
    return true;
}

}  // namespace

int GGroup::insertPointInCloud(PointCloud& cloud, int centersOnly) const {
    int result = 0;
    for (GComp* member : Members) {
        if (const auto* const group = dynamic_cast<const GGroup*>(member)) {
            group->insertPointInCloud(cloud, centersOnly);
        } else if (auto* const part = dynamic_cast<GCloud*>(member)) {
            cloud.AddCloud(PointCloud(part, Conversion::DontTakeOwnership()));
        } else if (const auto* const mesh = dynamic_cast<const Surface::GPolyhedron*>(member)) {
            AddSamples(*mesh, cloud);
        } else if (const auto* const line = dynamic_cast<const Line::GMultiLine*>(member)) {
            AddVertices(*line, cloud);
        } else if (const auto* const feature = dynamic_cast<const GFeature*>(member)) {
            if (!AddPointsOfFeature(*feature, cloud, centersOnly != 0)) result = 1;
        } else if (const auto* const circle = dynamic_cast<const Feature::MF_Circle*>(member)) {
            if (!AddPointsOfMeasuredCircle(*circle, cloud, centersOnly != 0)) result = 1;
        } else if (const auto* const point = dynamic_cast<const Primitive::GPointComp*>(member)) {
            cloud.AddPoint(*point);
        }
    }
    return result;
}

void CollectClouds(const GGroup& group, Collection::TableSimpleOf<GCloud>& clouds) {
    for (GComp* member : group.Members) {
        if (const auto* const inner = dynamic_cast<const GGroup*>(member)) {
            CollectClouds(*inner, clouds);
        } else if (auto* const cloud = dynamic_cast<GCloud*>(member)) {
            clouds.Add(cloud);
        }
    }
}

}  // namespace kyl::Data
