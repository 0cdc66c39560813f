#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/feature/GFeature.h"
#include "kyl/data/GCompFactory.h"
#include "kyl/data/GGroup.h"
#include "kyl/data/GGroup_internal.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/primitive/GPointComp.h"

namespace kyl::Data {

using Cloud::GCloud;
using Feature::GFeature;
using Feature::GFeatureType;

int GGroup::insertPointInCloud(Cloud::PointCloud& cloud, int centersOnly) const {
    int result = 0;
    for (GComp* member : Members) {
        const std::int16_t type = GetStoredType(*member);
        if (const auto* const group = dynamic_cast<const GGroup*>(member)) {
            group->insertPointInCloud(cloud, centersOnly);
        } else if (auto* const part = dynamic_cast<GCloud*>(member)) {
            cloud.AddCloud(Cloud::PointCloud(part, Conversion::DontTakeOwnership()));
        } else if (type == StoredType::Polyhedron) {
            Details::AddPointsOfMesh(*member, cloud);
        } else if (const auto* const line = dynamic_cast<const Line::GMultiLine*>(member)) {
            for (const Primitive::LineVertex* v : line->GetVertices()) cloud.AddPoint(v->Position);
        } else if (const auto* const feature = dynamic_cast<const GFeature*>(member)) {
            const bool isCircle = feature->Type == GFeatureType::Circle;
            if (!feature->IsInitialized()) {
                if (isCircle || feature->Type == GFeatureType::Sphere) result = 1;
            } else if (isCircle && centersOnly) {
                cloud.AddPoint(feature->Center);
            } else if (isCircle) {
                Details::AddPointsOfCircle(*feature, cloud);
            } else {
                Details::AddPointsOfFeature(*feature, cloud);
            }
        } else if (type == StoredType::MeasuredCircle) {
            if (Details::AddPointsOfMeasuredCircle(*member, cloud, centersOnly != 0) != 0) result = 1;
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
