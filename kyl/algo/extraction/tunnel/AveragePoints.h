// The average points of a slice, or of one angular section of it, and the one among them that stands for the wall.
// All are polar points, see AveragePoint.h.
//
// An object is filled, averaged, grouped and rid of its small groups, in this order. Then come any number of rounds:
// select a point, which leaves only its group; read it; UnselectPoint and RestoreAllGroups.
//
// Average points never move in memory and are never removed. One thread at a time uses the objects of a slice.
#pragma once

#include <cstddef>
#include <cstdint>
#include <list>
#include <memory>
#include <ranges>
#include <span>
#include <vector>

#include "kyl/algo/extraction/tunnel/AveragePoint.h"

namespace kyl::Algo::Extraction::TunnelExtractorInternal {

class AveragePoints;

// A view of sections, the oldest first, that are held by std::unique_ptr. It also takes those of
// TunnelExtractor_V1::AveragePoints.
class PreviousSections {
public:
    PreviousSections() = default;
    template <std::ranges::contiguous_range Sections>
    PreviousSections(const Sections& sections)
        : m_Sections(std::ranges::data(sections)), m_Count(std::ranges::size(sections)), m_At(At<Sections>) {}

    std::size_t size() const { return m_Count; }
    const AveragePoints* operator[](std::size_t i) const { return m_At(m_Sections, i); }  // may be null

private:
    template <class Sections>
    static const AveragePoints* At(const void* sections, std::size_t i) {
        return static_cast<const std::ranges::range_value_t<Sections>*>(sections)[i].get();
    }

    const void* m_Sections = nullptr;
    std::size_t m_Count = 0;
    const AveragePoints* (*m_At)(const void*, std::size_t) = nullptr;
};

class AveragePoints {
public:
    // The parameters are borrowed.
    AveragePoints(const AveragePointParameters* parameters, const Matrix3x4& matrixWorld2Local,
                  bool needToConvertToPolarCoordinates, AveragePoint_ComputationMethod method);
    AveragePoints(const AveragePoints&) = delete;
    AveragePoints& operator=(const AveragePoints&) = delete;

    void AddPointInGrid(const GPointDouble& point);
    void ComputeAveragePointsFromGrid();  // appends one for each cell, and drops the grid

    // ---- Groups and sections
    // Points whose grouping cells touch, if only at a corner, make a group. The points of the two lists, which may be
    // null, bridge gaps without becoming members.
    void GatherAveragePointsInGroup(const std::list<AveragePoint>* previous, const std::list<AveragePoint>* next);
    // Grouped copies of the points whose angles lie from index * width - pi up to, not including, one width more.
    std::unique_ptr<AveragePoints> GetAngularSection(double width, std::uint32_t index, bool onTop) const;
    void RemoveNotEnoughRepresentedGroup();  // by the two thresholds; that of the selected point stays
    void RestoreAllGroups() { m_AverageGroups = m_SavedGroups; }
    // On top, all angles are a full turn higher: so they keep rising on a walk that passes pi. The groups' circles
    // stay.
    void SetOnTop(bool onTop);

    // ---- Selection
    // The point that best carries on the wall of the sections before, see AveragePointParameters::Selection. Without a
    // group nothing changes.
    void SelectMostRepresentativePoint(PreviousSections previous);
    bool SetSelectedPoint(const GPointDouble& polar);  // false, and no selection, when no average point lies there
    void UnselectPoint() { m_SelectedPoint = nullptr; }
    bool HasSelectedPoint() const { return m_SelectedPoint != nullptr; }
    // Both give the origin without a selection.
    GPointDouble GetSelectedPoint() const;                        // with its angle as if not on top
    GPointDouble GetSelectedPointInEuclideanCoordinates() const;  // in the frame of the slice
    // The first member of the only group, or of one that stands for more than two thirds of all points; else null.
    const GPointDouble* GetBestSeed() const;
    // Whether the radii of the selections, or of any two members of groups, differ by less than so many CloseTolerance.
    bool IsCloseTo(const std::unique_ptr<AveragePoints>& other, double factor) const;

    // ---- For inspection
    // The points beyond that share of the greatest radius, and then the farthest once more; with a negative ratio, all.
    GCloud GetAvgPts(double ratio) const;
    GCloud GetFarthestAvgPts() const;
    std::uint64_t GetNbAveragePoints() const { return m_AveragePointList.size(); }
    std::uint64_t GetNbGroups() const { return m_AverageGroups.size(); }

protected:
    void TakeAngularSection(const AveragePoints& whole, double width, std::uint32_t index, bool onTop);
    bool HasRadiusNear(const AveragePoints& other, double tolerance) const;  // see IsCloseTo
    void SaveAllGroups() { m_SavedGroups = m_AverageGroups; }
    void ComputeNbPointsInGroupAndBoundingCircle();
    void EmptyGroupOtherThan(const AveragePointGroup* kept);  // nothing with null
    AveragePointGroup* GetFirstGroup() { return m_AverageGroups.empty() ? nullptr : &m_AverageGroups.front(); }
    AveragePointGroup* GetGroupContainingPoint(const AveragePoint* point);
    auto GetAverageGroupBegin() const { return m_AverageGroups.begin(); }
    auto GetAveragePointsBegin() const { return m_AveragePointList.begin(); }

    // The ways to a selection (AveragePointsSelection.cpp). Each gives a point of this object, or null.
    AveragePoint* GetMostRepresentativeAveragePoint(PreviousSections previous);
    AveragePoint* GetClosestAveragePointToPrevious(PreviousSections previous);
    AveragePoint* GetMostPossiblePointUsingExtrapolation(PreviousSections previous);
    AveragePoint* GetMostPossiblePointUsingLinearExtrapolation(PreviousSections previous);
    AveragePoint* GetClosestAveragePoint(PreviousSections previous) const;  // to the radius of the last selection
    AveragePoint* GetClosestAveragePoint(const GPointDouble& point) const;  // to its radius
    AveragePoint* GetClosestAveragePoint(const GPointDouble& from, const GPointDouble& through);  // to that line
    AveragePoint* GetFarthestAveragePoint() const;
    AveragePoint* GetPointInGroup(AveragePointGroup* group);
    // Walks on backwards to the next selection. "count" sections lie behind; null sections end the walk.
    static const AveragePoint* GetPreviousSelectedPoint(PreviousSections previous, std::uint32_t maxCount,
                                                        std::uint32_t& count);

private:
    struct PointInList {
        const AveragePoint* Point;
        std::size_t Place;
    };
    static double AngleOf(const PointInList& each) { return each.Point->GetPoint().y; }
    std::span<const PointInList> GetPointsByAngle() const;

    const AveragePointParameters* m_Parameters;
    std::unique_ptr<AveragePointGridComputation> m_PointGridComputation;  // while points come in
    const AveragePoint* m_SelectedPoint = nullptr;
    std::list<AveragePoint> m_AveragePointList;        // all finalised
    mutable std::vector<PointInList> m_PointsByAngle;  // sorted when a section is first taken
    std::list<AveragePointGroup> m_AverageGroups;
    std::list<AveragePointGroup> m_SavedGroups;
    Matrix3x4 m_MatrixWorld2Local;
    bool m_NeedToConvertToPolarCoordinates;
    bool m_OnTop = false;
    AveragePoint_ComputationMethod m_ComputationMethod;
};

}  // namespace kyl::Algo::Extraction::TunnelExtractorInternal
