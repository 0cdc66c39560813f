// One profile line of a scanner: its points in the order in which they were measured.
//
//     StripeData stripe(&direction, &position, false);
//     int* const run = stripe.ReAlloc(count, 1);
//     std::ranges::copy(measured, stripe.GetPoints().begin());
//     run[0] = 0, run[1] = count - 1;
//
// A StripeFilter drops wrong points; an IGridTable, which makes meshes of stripes, leaves out only the wildest.
//
// A run is a stretch of points that belong together. The run table holds the indices of the first and the last point of
// each. An end that isn't clean is stored as its complement, ~index.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "kyl/platform/Span.h"
#include "kyl/platform/table/TableSimple.h"
#include "kyl/scanner/sensor/SensorData.h"

namespace kyl::General {
class KylString;
}
namespace kyl::IO {
class ReadWrite;
}

namespace kyl::Scanner {

class StripeData : public SensorData {
public:
    StripeData() = default;
    StripeData(const GVector3* direction, const GPointDouble* position, bool withExtraValues);
    StripeData(const StripeData& other, bool copyData = true);  // unless copyData, without points, runs and edge points
    StripeData& operator=(const StripeData& other) = default;
    // The source keeps what it knows of the scanner, and nothing else.
    StripeData(StripeData&& other) noexcept;
    StripeData& operator=(StripeData&& other) noexcept;

    // ---- Size
    // Keeps at most so many points, and the runs as far as they go; a run that is cut ends clean. A greater number only
    // makes room, and drops the runs.
    void ReSize(unsigned pointCount);
    // Exactly so many points and runs, for the caller to write; the points so far stay. Returns the run table, which is
    // null without runs. "points", which may be null, gets the address of the first point.
    int* ReAlloc(unsigned pointCount, unsigned runCount, GPointDouble** points = nullptr);

    // ---- Points, and a value or two for each, which are the application's own and begin as 0
    unsigned GetPointCount() const { return unsigned(m_Content.Points.size()); }
    std::span<GPointDouble> GetPoints() { return m_Content.Points; }
    std::span<const GPointDouble> GetPoints() const { return m_Content.Points; }
    std::span<std::uint32_t> GetValues() { return m_Content.Values; }
    std::span<const std::uint32_t> GetValues() const { return m_Content.Values; }
    bool HasExtraValues() const { return m_Content.HasExtraValues; }
    std::span<std::uint32_t> GetExtraValues() { return m_Content.ExtraValues; }
    std::span<const std::uint32_t> GetExtraValues() const { return m_Content.ExtraValues; }

    // ---- Runs
    unsigned GetRunCount() const { return unsigned(m_Content.Runs.size() / 2); }
    std::span<int> GetRunTable() { return m_Content.Runs; }
    std::span<const int> GetRunTable() const { return m_Content.Runs; }
    static unsigned DecodeBound(int stored) { return unsigned(stored < 0 ? ~stored : stored); }
    std::span<const GPointDouble> GetRun(unsigned run) const;  // as far as its points exist; empty when it doesn't

    // ---- The points that the stripe filter took for edges
    std::span<const GPointDouble> GetEdgePoints() const { return m_Content.EdgePoints; }
    void SetEdgePoints(Collection::Span<const GPointDouble> points);

    // ---- Changes of the whole. Values stay with their points; the edge points stay as and where they are.
    void Transform(const Matrix3x4& matrix) override;
    // Moves the stripe by the matrix, a rigid motion or null, and keeps the points that then lie strictly in front of
    // the plane. A run that is left with one point loses that too, and the ends of all runs count as clean. A stripe
    // without points isn't moved.
    void Clip(const Matrix3x4* matrix, const GVector3& direction, const GPointDouble& point);
    // Drops each point whose successor is within the distance of the last one kept. Both ends stay. When any point is
    // dropped, so are the runs.
    void Reduce(double distance);
    int Reverse();  // 1 without points and runs, else 0. The ends of all runs count as clean afterwards

    // ---- Records: the scanner with its stored tag, the points and the runs. 0, or 1 on failure. A run that doesn't
    // lie within the points is neither written nor read. A failed read leaves points and runs as they were.
    int SaveBin(IO::ReadWrite& stream) const;
    int ReadBin(IO::ReadWrite& stream);
    // Files of such records; entries may be null. A failed save leaves an older file whole. Loading appends, and when
    // the file breaks off, the entries before the break stay in the table.
    static int SaveStripes(const General::KylString& path, const Collection::TableSimpleOf<StripeData>& stripes);
    static int LoadStripes(const General::KylString& path, Collection::TableSimpleDOf<StripeData>& stripes);

private:
    void SetPointCount(unsigned count);
    void MovePoint(unsigned from, unsigned to);

    struct Content {
        std::vector<GPointDouble> Points;
        std::vector<int> Runs;
        std::vector<std::uint32_t> Values;
        bool HasExtraValues = false;
        std::vector<std::uint32_t> ExtraValues;
        std::vector<GPointDouble> EdgePoints;
    };
    Content m_Content;
};

}  // namespace kyl::Scanner
