// The way of a moving scanner: its poses over time.
//
//     Trajectory trajectory;
//     for (const auto& [pose, time] : recorded) trajectory.AddDataPose(pose, time);
//     trajectory.Initialize();
//     const GPointDouble scanner = trajectory.EstimatePosition(timeOfPoint);
//
// Threads may ask one trajectory together, as long as none changes it.
#pragma once

#include <limits>
#include <span>
#include <vector>

#include "kyl/data/ISerializeBase.h"
#include "kyl/Fwd.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/platform/Memory.h"

namespace kyl::Scanner {

class Trajectory : public AllocatedObject, public Data::ISerializeBase {
public:
    static constexpr double Unset = std::numeric_limits<double>::max();

    struct ExtendedNode {
        Matrix3x4 pose;              // the scanner's axes as columns, and its position
        double time = -Unset;        // in the unit of the timestamps of points
        double altitude = Unset;     // above the ground
        double surrounding = Unset;  // how far the space around is free
    };

    // ---- Building. Add all poses, in any order, and then initialize; later ones cost more, as they are sorted in.
    void AddDataPoint(const GPointDouble& position, double time);  // without a rotation
    void AddDataPose(const Matrix3x4& pose, double time);
    void Initialize();  // sorts by time; poses of the same time keep their order

    // ---- At a time: between the two poses around it, and beyond the ends as at these. With fewer than two poses, and
    // before Initialize, they answer the identity, the origin and 0.
    bool CanBeAsked() const { return m_IsInitialized && m_Nodes.size() >= 2; }
    Matrix3x4 EstimatePose(double time) const;  // turns evenly about one axis
    GPointDouble EstimatePosition(double time) const;
    double GetClosestTimestamp(double time) const;  // the earlier one of two
    // These answer 0 with fewer than three poses.
    double EstimateAltitude(double time) const;
    double EstimateSurrounding(double time) const;  // between two poses, a tenth of Unset at most

    // ---- The scene around the scanner, in metres (TrajectorySurrounding.cpp). Probe each cloud that was scanned from
    // the initialized trajectory, and then consolidate.
    // Probes both ends, and a pose whenever the way since the last one is as long as the step. Values only ever fall.
    // The altitude is the distance to the nearest point in a rod along the pose's -y, 15 long and 0.5 in radius. Only
    // where there is one, the surrounding is the distance to the nearest point in three cones, along -z, x and -x, that
    // widen to 0.5 less than the altitude; it is 10 at most.
    void ComputeAltituteAndSurrounding(const PointCloud& cloud, double step);
    // Interpolates, by time, the poses between those that have values. The ends stay: near an unset one, values are
    // huge.
    void ConsolidateAltitudeAndSurroundingData();
    // Unset values count. Without poses, a minimum is Unset, and a maximum the smallest positive normal number.
    double ComputeMinimumAltitude() const;
    double ComputeMaximumAltitude() const;
    double ComputeMinimumSurrounding() const;
    double ComputeMaximumSurrounding() const;

    // ---- The whole. Steps lead from each pose to the next one, as they are stored.
    std::span<const ExtendedNode> GetNodes() const { return m_Nodes; }
    unsigned GetNumberOfDataPoint() const;                        // of poses
    bool IsValid() const;                                         // has two poses at least, and times
    double GetDuration() const;                                   // 0 without poses
    void GetTimeStampBoundaries(double& min, double& max) const;  // Unset and -Unset without poses
    double GetDistance() const;                                   // the length of all steps
    // No length, but the sum of the squared lengths of the steps that touch the time between from and to.
    double GetDistance(double from, double to) const;
    void GetTrajectoryInfo(double& minStep, double& meanStep, double& maxStep) const;  // Unset, 0 and 0 without a step

    // ---- Poses, times and whether it is initialized; altitudes and surroundings aren't stored. When the stream breaks
    // off, the poses read so far stay, not initialized.
    ExitCodeWrite BinaryWrite(IO::ReadWrite& stream, Thermometer* unused) const override;
    ExitCodeRead BinaryRead(IO::ReadWrite& stream, Thermometer* unused) override;

private:
    bool HasTimes() const { return m_MinTime != Unset && m_MaxTime != -Unset; }

    std::vector<ExtendedNode> m_Nodes;
    bool m_IsInitialized = false;  // then the nodes are sorted
    double m_MinTime = Unset, m_MaxTime = -Unset;
};

}  // namespace kyl::Scanner
