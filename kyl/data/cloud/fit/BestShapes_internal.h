// The fits of GCloud as the library itself calls them: what isn't usual stands by name. They give 0 when they worked.
//
//     if (BestCircleOf(rim, centre, normal, radius, {.Flags = GCloud::CircleFit::KeepNormal, .InPlane = true}) != 0)
//     ...
#pragma once

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"

namespace kyl::Data::Cloud {

struct FitRequest {
    unsigned Flags = 0;    // of GCloud::PlaneFit, CircleFit or SphereFit
    bool InPlane = false;  // projects the points first; for circles
    Line::Multiline* Drawing = nullptr;
    // Null isn't computed.
    double* MaxDeviation = nullptr;
    double* RmsDeviation = nullptr;
    General::Thermometer* Progress = nullptr;
};

// Sets so many of the farthest points aside. The clouds receive the two kinds, with their deviations; null: not wanted.
struct Rejection {
    unsigned Count = 0;
    PointCloud* Rejected = nullptr;
    PointCloud* Kept = nullptr;

    GCloud* RejectedCloud() const { return Rejected ? &Rejected->Convert() : nullptr; }
    GCloud* KeptCloud() const { return Kept ? &Kept->Convert() : nullptr; }
};

inline int BestPlaneOf(const GCloud& cloud, GPointDouble& point, GVector3& normal, const FitRequest& how = {}) {
    if (!how.MaxDeviation && !how.RmsDeviation)
        return cloud.BestPlane(point, normal, how.Drawing != nullptr, how.Drawing, how.Flags, how.Progress);
    double most = 0.0, rms = 0.0;
    return cloud.BestPlane(point, normal, how.Drawing != nullptr, how.Drawing,
                           how.MaxDeviation ? *how.MaxDeviation : most, how.RmsDeviation ? *how.RmsDeviation : rms,
                           how.Flags, how.Progress);
}

inline int BestCircleOf(const GCloud& cloud, GPointDouble& centre, GVector3& normal, double& radius,
                        const FitRequest& how = {}) {
    return cloud.BestCircle(centre, normal, radius, how.Flags, how.InPlane, how.Drawing, how.MaxDeviation,
                            how.RmsDeviation, how.Progress);
}

inline int BestCircleOf(const GCloud& cloud, GPointDouble& centre, GVector3& normal, double& radius,
                        const FitRequest& how, const Rejection& rejection) {
    double most = 0.0, rms = 0.0;
    return cloud.BestCircle(rejection.Count, centre, normal, radius, how.Flags, how.InPlane,
                            how.MaxDeviation ? *how.MaxDeviation : most, how.RmsDeviation ? *how.RmsDeviation : rms,
                            how.Drawing, rejection.Rejected, rejection.Kept, how.Progress);
}

inline int BestSphereOf(const GCloud& cloud, GPointDouble& centre, double& radius, const FitRequest& how = {}) {
    double most = 0.0, rms = 0.0;
    return cloud.BestSphere(centre, radius, how.Flags, how.Drawing, how.MaxDeviation ? *how.MaxDeviation : most,
                            how.RmsDeviation ? *how.RmsDeviation : rms, how.Progress, nullptr);
}
inline int BestSphereOf(const GCloud& cloud, GPointDouble& centre, double& radius, const FitRequest& how,
                        const Rejection& rejection) {
    double most = 0.0, rms = 0.0;
    return cloud.BestSphere(rejection.Count, centre, radius, how.Flags, how.MaxDeviation ? *how.MaxDeviation : most,
                            how.RmsDeviation ? *how.RmsDeviation : rms, how.Drawing, rejection.RejectedCloud(),
                            rejection.KeptCloud(), how.Progress, /*range=*/nullptr);
}

// The two points are the ends of the axis.
inline int BestCylinderOf(const GCloud& cloud, GPointDouble& first, GPointDouble& second, double& radius,
                          const FitRequest& how, const Rejection& rejection) {
    double most = 0.0, rms = 0.0;
    return cloud.BestCylinder(rejection.Count, how.Flags, first, second, radius,
                              how.MaxDeviation ? *how.MaxDeviation : most, how.RmsDeviation ? *how.RmsDeviation : rms,
                              how.Drawing, rejection.RejectedCloud(), rejection.KeptCloud(), how.Progress);
}

struct BestCone {  // on entry, what the fit starts from; see GCloud::BestCone
    GPointDouble NarrowEnd = {};
    GVector3 Axis = {};  // towards the wide end
    double Radius = 0.0;
    double HalfAngle = 0.0;  // in degrees
    double Length = 0.0;
    double SquareMaxDeviation = 0.0;
    double Deviation = 0.0;
};
struct ConeRequest {
    unsigned Flags = 0;  // of GCloud::ConeFit
    General::Thermometer* Progress = nullptr;
};
inline int FitCone(const GCloud& cloud, BestCone& cone, const ConeRequest& how, const Rejection& rejection = {}) {
    return cloud.BestCone(how.Flags, cone.NarrowEnd, cone.Axis, cone.Radius, cone.HalfAngle, cone.Length,
                          cone.SquareMaxDeviation, cone.Deviation, how.Progress, rejection.Count,
                          rejection.RejectedCloud(), rejection.KeptCloud());
}

}  // namespace kyl::Data::Cloud
