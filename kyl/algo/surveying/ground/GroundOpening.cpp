// The progressive morphological filter of Zhang et al. (2003), with thresholds as Pingel et al. (2013) choose them.
//
// An opening is an erosion (each cell takes the least height within a disk) and then a dilation (the greatest). It cuts
// off what is narrower than the disk, and keeps planes as they are, however steep. The disks grow, and each opening
// starts from the last one. So a wide hill is lowered little by little, and a roof all at once, by its whole height.
//
// A hall may be so wide that the ground could rise as high to its middle, and where roofs meet, the disks take away one
// end of a roof and leave the other. So then the surface is cut at its steps, and each piece is judged as a whole: it
// is a roof if much of it is gone already, or if there are walls on nearly all sides.
//
// The disks also take away the crests of banks, heaps and ridges. But there the slope beside leads up to them, and they
// go back in the end. Trees beside a pitched roof, or a hillside that meets its eaves, lead up to it, too, but it has
// walls around.
#include "kyl/algo/surveying/ground/GroundOpening_internal.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <optional>
#include <utility>

#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Surveying {
namespace {

constexpr double Growth = 1.2;  // of the disks

constexpr int RoofRounds = 2;              // the ground beside a roof may be a lower roof, which goes first
constexpr std::size_t SmallestRoof = 12;   // in cells
constexpr double MostRaised = 0.35;        // the share of the cells of a terrace that openings take away
constexpr double LeastRaisedSharp = 0.7;   // see LeastSharp; they do so with mesas, too, whose cliffs are less steep
constexpr double LeastStep = 0.7;          // between two pieces of the surface, in steepest rises from cell to cell
constexpr double LeastNoises = 6.0;        // or in those of the scan, if that is more
constexpr double LeastWall = 2.0;          // the height of one, in the same
constexpr double LeastWalled = 0.85;       // the share of such walls: a hill has a gentle side, or a ramp
constexpr double LeastHeight = 0.08;       // of walls, in steepest rises to the middle of the roof: kerbs are lower
constexpr int WidestDitch = 5;             // in scanned cells: water gives no points
constexpr double MostDitches = 0.5;        // the share of the walls that are banks of ditches
constexpr double DeepestDitch = 0.29;      // in its width, and a cell: a lane between two halls is deeper
constexpr double LeastGround = 0.1;        // the share of its outline with ground beside it, and not another roof
constexpr double MostBuilt = 0.7;          // the share of the ground under roofs: more may be land between streets
constexpr int LongestGap = 4;              // in cells; the scan doesn't end there yet
constexpr double LeastSharp = 0.9;         // the share of the descent beside walls that they take at once: slopes don't
constexpr int FootWidth = 3;               // of that descent, in scanned cells
constexpr double MostOpen = 0.45;          // the share of its outline, but for what stands on it, where the scan ends
constexpr double MostOpenWall = 2.0;       // and of all of it where walls are higher than that; see MostLandWall
constexpr double MostOpenInCorner = 0.55;  // a corner of the scan cuts off half of that of a hall
constexpr double MostOnCorner = 0.05;      // the share of that beside what stands on it: more may be land with houses
constexpr double MostFootWalls = 0.25;     // the share of the outline of the ground around it: more may be a terrace

// Land that the scan cuts, such as a field between sunken lanes, may have walls on all other sides. But these are less
// sharp than those of halls, and lower for its width.
constexpr double LeastCut = 0.3;        // the share of its outline where the scan ends
constexpr double MostLandWall = 2.0;    // the height of its walls, in steepest rises to its middle
constexpr double LeastCutSharp = 0.95;  // see LeastSharp
constexpr double MostBorder = 0.3;      // the share of each side of the scan; see IsLandOnAllSides
constexpr double LeastHallWall = 0.4;   // where halls fill the scan; see MostLandWall
constexpr double LeastLaneWall = 0.5;   // where the same goes on across a narrow lane

// A terrace may have houses on one side and retaining walls on the others.
constexpr double MostTerraceObjects = 0.4;  // the share of the outline of a roof that has something higher beside it
constexpr double MostTerraceWall = 1.5;     // see MostLandWall
constexpr double MostTerraceWalled = 0.95;  // see LeastWalled

// Pitched roofs fall apart at such steps, and openings leave those that the scan cuts along the ridge.
constexpr double PitchedStep = 1.8;       // so then steps are as high, in steepest rises from cell to cell
constexpr double LeastPitchedWall = 6.0;  // the mean height of the walls below, in the same
constexpr double MostPitched = 0.25;      // the share of the ground under one: more may be land on a slope
// Openings leave parts of roofs that lean on higher ones.
constexpr double MostPitchedRaised = 0.5;   // see MostRaised
constexpr double LeastPitchedWalled = 0.7;  // see LeastWalled
constexpr double MostPitchedOpen = 0.1;     // the share of the outline where the scan ends: more may be a cut terrace

constexpr double LeastClimbed = 0.4;   // the share of the slopes beside a hump that lead up to it
constexpr double LeastReached = 0.15;  // the share of its outline that they reach
constexpr double MostCliffs = 0.55;    // the share of it with walls below, times how sharp they are: roofs have more

constexpr std::pair<int, int> Sides[] = {{-1, 0}, {1, 0}, {0, -1}, {0, 1}};

// Cells of a raster in a row, a column or a diagonal.
struct Line {
    std::size_t First, Stride, Count;
};

enum Direction { AlongColumns, AlongRows, Rising, Falling };

std::vector<Line> LinesAlong(const HeightRaster& raster, Direction direction) {
    const int columns = raster.ColumnCount, rows = raster.RowCount;
    std::vector<Line> lines;
    const auto add = [&](int column, int row, int stride, int count) {
        lines.push_back({raster.Offset(column, row), std::size_t(stride), std::size_t(count)});
    };
    if (direction == AlongColumns)
        for (int column = 0; column < columns; ++column) add(column, 0, 1, rows);
    else if (direction == AlongRows)
        for (int row = 0; row < rows; ++row) add(0, row, rows, columns);
    else  // each diagonal begins in the first column, or in the row where it enters the raster
        for (int k = 1 - rows; k < columns; ++k) {
            const int column = std::max(k, 0), inset = std::max(-k, 0),
                      count = std::min(columns - column, rows - inset);
            if (direction == Rising)
                add(column, inset, rows + 1, count);
            else
                add(column, rows - 1 - inset, rows - 1, count);
        }
    return lines;
}

// Each cell takes the first, in that order, of the heights up to a reach from it. The queue holds those that may still
// come first (a monotonic queue), so the time doesn't depend on the reach.
template <class Order>
void TakeFirstAlong(Direction direction, int reach, Order comesBefore, HeightRaster& raster) {
    if (reach == 0) return;
    const std::vector<Line> lines = LinesAlong(raster, direction);
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices(lines), [&](std::size_t l) {
        const Line line = lines[l];
        struct Candidate {
            std::size_t Place;
            double Height;
        };
        std::vector<Candidate> queue;
        std::size_t first = 0;
        for (std::size_t ahead = 0, span = std::size_t(reach); ahead < line.Count + span; ++ahead) {
            if (ahead < line.Count) {
                const double height = raster.Heights[line.First + ahead * line.Stride];
                while (queue.size() > first && !comesBefore(queue.back().Height, height)) queue.pop_back();
                queue.push_back({ahead, height});
            }
            if (ahead < span) continue;
            const std::size_t place = ahead - span;
            while (queue[first].Place + span < place) ++first;
            raster.Heights[line.First + place * line.Stride] = queue[first].Height;
        }
    });
}

// An octagon, the sum of four lines.
struct Disk {
    int Diagonal, Straight;  // the reach of these lines

    explicit Disk(int radius)
        : Diagonal(std::min(int(std::lround((1.0 - std::sqrt(0.5)) * radius)), (radius - 1) / 2)),
          Straight(radius - 2 * Diagonal) {}
};

void Erode(Disk disk, HeightRaster& raster) {
    TakeFirstAlong(AlongColumns, disk.Straight, std::less<>(), raster);
    TakeFirstAlong(AlongRows, disk.Straight, std::less<>(), raster);
    TakeFirstAlong(Rising, disk.Diagonal, std::less<>(), raster);
    TakeFirstAlong(Falling, disk.Diagonal, std::less<>(), raster);
}

// The other way round, or heights may rise at borders.
void Dilate(Disk disk, HeightRaster& raster) {
    TakeFirstAlong(Falling, disk.Diagonal, std::greater<>(), raster);
    TakeFirstAlong(Rising, disk.Diagonal, std::greater<>(), raster);
    TakeFirstAlong(AlongRows, disk.Straight, std::greater<>(), raster);
    TakeFirstAlong(AlongColumns, disk.Straight, std::greater<>(), raster);
}

// Half of a disk may lie where nothing is scanned, be it beyond a border or in a wide gap: on a slope that rises to the
// border the highest cells then have a disk of their own, and yet few houses that the border cuts do.
HeightRaster Open(const HeightRaster& surface, int radius) {
    const int margin = (radius + 1) / 2;
    HeightRaster wide(surface.ColumnCount + 2 * margin, surface.RowCount + 2 * margin);
    for (int i = 0; i < surface.ColumnCount; ++i)
        for (int j = 0; j < surface.RowCount; ++j) wide.At(i + margin, j + margin) = surface.At(i, j);

    HeightRaster reached = wide;            // unknown where no disk may have its middle
    for (double& height : reached.Heights)  // even heights take less time
        if (height != HeightRaster::Unknown) height = 0.0;
    Erode(Disk(margin), reached);
    Erode(Disk(radius), wide);
    for (std::size_t cell = 0; cell < wide.Heights.size(); ++cell)
        if (reached.Heights[cell] == HeightRaster::Unknown) wide.Heights[cell] = -HeightRaster::Unknown;
    Dilate(Disk(radius), wide);

    HeightRaster opened = surface;
    for (int i = 0; i < surface.ColumnCount; ++i)
        for (int j = 0; j < surface.RowCount; ++j)
            if (surface.At(i, j) != HeightRaster::Unknown) opened.At(i, j) = wide.At(i + margin, j + margin);
    return opened;
}

// What hangs together without a step: a roof, a terrace, or all the land between the houses.
struct Piece {
    std::vector<std::size_t> Cells;
    std::size_t RaisedCount = 0;           // of its cells
    double Outline = 0.0, OpenEnds = 0.0;  // the number of its sides, and of those where the scan ends; gaps count half
    double ObjectSides = 0.0;              // those with something higher beside them that isn't ground
    double GroundSides = 0.0, Walls = 0.0;  // those with ground or a lower roof beside them; where it goes down
    double WallHeights = 0.0;               // their sum
    double Descents = 0.0;                  // the sum of those from their tops to the lowest ground near their feet
    std::vector<std::size_t> Feet;          // of the walls, where these are ground
    double Ditches = 0.0, Canals = 0.0;     // walls that have their like across a narrow gap, and deep gaps among them
    double Unclear = 0.0;                   // walls with a narrow gap beside them in which the scan ends
};

class RoofSearch {
public:
    enum class Kind { Level, Pitched };

    // What is raised has been made unknown in the second surface. Noise hides the steps below it; without, it is 0.
    RoofSearch(const HeightRaster& scanned, const HeightRaster& ground, double step, double steepestRise, double noise,
               Kind kind = Kind::Level)
        : m_Scanned(scanned),
          m_Ground(ground),
          m_Step(step),
          m_SteepestRise(steepestRise),
          m_Kind(kind),
          m_LeastStep(std::max((kind == Kind::Pitched ? PitchedStep : LeastStep) * steepestRise, LeastNoises * noise)),
          m_LeastWall(LeastWall * steepestRise),
          m_IsNoisy(m_LeastStep > LeastStep * steepestRise),
          m_GroundCount(std::ranges::count_if(ground.Heights, [](double z) { return z != HeightRaster::Unknown; })),
          m_PieceOf(scanned.Heights.size(), None),
          m_Columns(std::size_t(scanned.ColumnCount)),
          m_Rows(std::size_t(scanned.RowCount)) {
        for (int i = 0; i < scanned.ColumnCount; ++i)
            for (int j = 0; j < scanned.RowCount; ++j)
                if (scanned.At(i, j) != HeightRaster::Unknown)
                    m_Columns[std::size_t(i)].Add(j), m_Rows[std::size_t(j)].Add(i);
    }

    std::vector<std::size_t> Find() {
        for (std::size_t seed = 0; seed < m_PieceOf.size(); ++seed)
            if (m_PieceOf[seed] == None && IsGround(seed)) Gather(seed);

        std::vector<std::size_t> cells, doubtful;
        std::size_t builtCount = 0;
        for (const Piece& piece : m_Pieces) {
            if (!IsRoof(piece)) continue;
            std::vector<std::size_t>& kind = IsFreestanding(piece) ? cells : doubtful;
            kind.insert(kind.end(), piece.Cells.begin(), piece.Cells.end());
            builtCount += piece.Cells.size() - piece.RaisedCount;
        }
        if (double(builtCount) <= MostBuilt * double(m_GroundCount))
            cells.insert(cells.end(), doubtful.begin(), doubtful.end());
        return cells;
    }

private:
    static constexpr std::size_t None = std::numeric_limits<std::size_t>::max();
    struct Range {  // of the scanned cells in a column or a row
        int First = std::numeric_limits<int>::max(), Last = -1;
        void Add(int place) { First = std::min(First, place), Last = std::max(Last, place); }
    };

    bool IsGround(std::size_t cell) const { return m_Ground.Heights[cell] != HeightRaster::Unknown; }

    std::optional<std::size_t> FirstScanned(int i, int j, int di, int dj) const {
        for (int step = 0; step < LongestGap; ++step) {
            i += di, j += dj;
            if (i < 0 || i >= m_Scanned.ColumnCount || j < 0 || j >= m_Scanned.RowCount) break;
            if (m_Scanned.At(i, j) != HeightRaster::Unknown) return m_Scanned.Offset(i, j);
        }
        return std::nullopt;
    }

    // Whether anything is scanned on that side, however far away.
    bool GoesOn(int i, int j, int di, int dj) const {
        const Range& range = di ? m_Rows[std::size_t(j)] : m_Columns[std::size_t(i)];
        const int place = di ? i : j;
        return di + dj > 0 ? place < range.Last : place > range.First;
    }

    bool IsLevel(std::size_t a, std::size_t b) const {
        return std::abs(m_Scanned.Heights[a] - m_Scanned.Heights[b]) < m_LeastStep;
    }

    // The land goes on beyond a ditch at the same height.
    void LookAcross(std::size_t bank, std::size_t bottom, int di, int dj, Piece& piece) const {
        const double top = m_Scanned.Heights[bank];
        double low = m_Scanned.Heights[bottom];
        const std::size_t rows = std::size_t(m_Scanned.RowCount);
        std::size_t cell = bottom;
        for (int scanned = 1; scanned <= WidestDitch; ++scanned) {
            const std::optional<std::size_t> next = FirstScanned(int(cell / rows), int(cell % rows), di, dj);
            if (!next) {
                ++piece.Unclear;
                return;
            }
            cell = *next;
            const double height = m_Scanned.Heights[cell];
            if (top - height > m_LeastWall) {
                low = std::min(low, height);
                continue;
            }
            if (std::abs(top - height) > m_LeastWall / 2.0) return;
            ++piece.Ditches;
            const std::size_t cellsAcross = (std::max(cell, bank) - std::min(cell, bank)) / (di ? rows : 1);
            // Limited, or a wide lane between halls that is sparsely scanned would pass for a shallow ditch.
            piece.Canals += top - low > DeepestDitch * m_Step * std::min(double(cellsAcross), WidestDitch + 1.0);
            return;
        }
    }

    double DescentTo(std::size_t foot, std::size_t top, int di, int dj) const {
        const std::size_t rows = std::size_t(m_Scanned.RowCount);
        double low = m_Scanned.Heights[foot];
        std::optional<std::size_t> next = foot;
        for (int scanned = 1; scanned < FootWidth; ++scanned) {
            next = FirstScanned(int(*next / rows), int(*next % rows), di, dj);
            if (!next) break;
            if (IsGround(*next)) low = std::min(low, m_Scanned.Heights[*next]);
        }
        return m_Scanned.Heights[top] - low;
    }

    void Gather(std::size_t seed) {
        const std::size_t p = m_Pieces.size();
        Piece& piece = m_Pieces.emplace_back();
        piece.Cells.push_back(seed);
        m_PieceOf[seed] = p;
        for (std::size_t n = 0; n < piece.Cells.size(); ++n) {
            const std::size_t cell = piece.Cells[n], rows = std::size_t(m_Scanned.RowCount);
            piece.RaisedCount += !IsGround(cell);
            for (const auto& [di, dj] : Sides) {
                const std::optional<std::size_t> next = FirstScanned(int(cell / rows), int(cell % rows), di, dj);
                if (!next || m_PieceOf[*next] != None || !IsLevel(cell, *next)) continue;
                piece.Cells.push_back(*next);
                m_PieceOf[*next] = p;
            }
        }
        for (const std::size_t cell : piece.Cells) CountSides(cell, piece);
    }

    // Once the whole piece is gathered: a step between two of its own cells is no edge.
    void CountSides(std::size_t cell, Piece& piece) const {
        const std::size_t rows = std::size_t(m_Scanned.RowCount);
        const int i = int(cell / rows), j = int(cell % rows);
        for (const auto& [di, dj] : Sides) {
            const std::optional<std::size_t> next = FirstScanned(i, j, di, dj);
            if (next && m_PieceOf[*next] == m_PieceOf[cell]) continue;
            // A single cell that sticks out is no edge, but a ditch may be as narrow.
            if (next && m_Scanned.Heights[*next] > m_Scanned.Heights[cell]) {
                const auto beyond = FirstScanned(int(*next / rows), int(*next % rows), di, dj);
                if (beyond && IsLevel(cell, *beyond)) continue;
            }
            ++piece.Outline;
            if (!next) {
                piece.OpenEnds += GoesOn(i, j, di, dj) ? 0.5 : 1.0;
                continue;
            }
            const double height = m_Scanned.Heights[cell] - m_Scanned.Heights[*next];
            const bool isWall = height > m_LeastWall;
            piece.ObjectSides += !IsGround(*next) && height < 0.0;
            piece.GroundSides += IsGround(*next) || isWall;
            if (!isWall) continue;
            ++piece.Walls;
            piece.WallHeights += height;
            piece.Descents += IsGround(*next) ? DescentTo(*next, cell, di, dj) : height;
            if (!IsGround(*next)) continue;
            piece.Feet.push_back(*next);
            LookAcross(cell, *next, di, dj, piece);
        }
    }

    bool IsRoof(const Piece& piece) const {
        if (piece.Cells.size() < SmallestRoof) return false;
        return IsMostlyRaised(piece) || IsWalled(piece);
    }

    // What openings have left of a roof goes with the rest.
    bool IsMostlyRaised(const Piece& piece) const {
        if (piece.Walls == 0.0 || piece.WallHeights < LeastRaisedSharp * piece.Descents) return false;
        const double cellCount = double(piece.Cells.size()), raisedCount = double(piece.RaisedCount);
        if (m_Kind == Kind::Pitched)
            return raisedCount >= MostPitchedRaised * cellCount &&
                   piece.Walls >= LeastPitchedWalled * piece.GroundSides &&
                   piece.OpenEnds <= MostPitchedOpen * piece.Outline;
        const bool isMainLand = 2.0 * (cellCount - raisedCount) > double(m_GroundCount);
        return !m_IsNoisy && !isMainLand && raisedCount >= MostRaised * cellCount;
    }

    bool MayBePitched(const Piece& piece) const {
        return piece.WallHeights >= LeastPitchedWall * m_SteepestRise * piece.Walls &&
               piece.Ditches <= MostDitches * piece.Walls &&
               double(piece.Cells.size() - piece.RaisedCount) <= MostPitched * double(m_GroundCount);
    }

    double RiseToMiddle(const Piece& piece) const {
        return m_SteepestRise * 0.5 * std::sqrt(double(piece.Cells.size()));
    }

    bool MayBeCutLand(const Piece& piece) const {
        return piece.OpenEnds > LeastCut * piece.Outline && piece.WallHeights < LeastCutSharp * piece.Descents &&
               piece.WallHeights < MostLandWall * RiseToMiddle(piece) * piece.Walls;
    }

    // Around pits and moats. A block with courtyards that fills the scan is higher for its width.
    bool IsLandOnAllSides(const Piece& piece) const {
        if (HasWallsOf(LeastHallWall, piece)) return false;
        std::size_t left = 0, right = 0, below = 0, above = 0;
        for (const std::size_t cell : piece.Cells) {
            const int i = int(cell / std::size_t(m_Scanned.RowCount)), j = int(cell % std::size_t(m_Scanned.RowCount));
            const Range &row = m_Rows[std::size_t(j)], &column = m_Columns[std::size_t(i)];
            left += i == row.First, right += i == row.Last;
            below += j == column.First, above += j == column.Last;
        }
        return double(std::min(left, right)) > MostBorder * double(m_Rows.size()) &&
               double(std::min(below, above)) > MostBorder * double(m_Columns.size());
    }

    bool MayBeTerrace(const Piece& piece) const {
        return piece.ObjectSides > MostTerraceObjects * piece.Outline && !HasWallsOf(MostTerraceWall, piece) &&
               piece.Walls < MostTerraceWalled * piece.GroundSides;
    }

    bool IsWalled(const Piece& piece) const {
        if (IsLandOnAllSides(piece) || MayBeCutLand(piece) || MayBeTerrace(piece) ||
            (m_Kind == Kind::Pitched && !MayBePitched(piece)))
            return false;
        const double countedOutline = piece.Outline - (HasWallsOf(MostOpenWall, piece) ? 0.0 : piece.ObjectSides);
        return piece.Walls > 0.0 && piece.Walls >= LeastWalled * piece.GroundSides &&
               piece.WallHeights >= LeastSharp * piece.Descents &&
               piece.WallHeights >= LeastHeight * RiseToMiddle(piece) * piece.Walls &&
               piece.Ditches - piece.Canals <= MostDitches * (piece.Walls - piece.Unclear) &&
               piece.GroundSides >= LeastGround * (piece.Outline - piece.OpenEnds) &&
               (piece.OpenEnds <= MostOpen * countedOutline || IsCutByCorner(piece));
    }

    // The least height is in steepest rises to the middle.
    bool HasWallsOf(double leastHeight, const Piece& piece) const {
        return piece.WallHeights >= leastHeight * RiseToMiddle(piece) * piece.Walls;
    }

    bool IsCutByCorner(const Piece& piece) const {
        const auto isOnTerrace = [&](std::size_t foot) {
            const Piece& ground = m_Pieces[m_PieceOf[foot]];
            return ground.Walls > MostFootWalls * ground.Outline;
        };
        return piece.OpenEnds <= MostOpenInCorner * piece.Outline &&
               (piece.Ditches <= MostDitches * piece.Walls || HasWallsOf(LeastLaneWall, piece)) &&
               piece.ObjectSides <= MostOnCorner * piece.Outline &&
               2.0 * double(std::ranges::count_if(piece.Feet, isOnTerrace)) < piece.Walls;
    }

    // Land between streets or canals isn't: it ends with the scan between low walls, or goes on across them.
    bool IsFreestanding(const Piece& piece) const {
        const bool isCutHall = piece.WallHeights >= LeastCutSharp * piece.Descents && HasWallsOf(LeastHallWall, piece);
        // Beside a low field the scan may end in a ditch. Beside a hall it does so in a lane, and halls stay halls.
        const double clearWalls = piece.Walls - (HasWallsOf(LeastHallWall, piece) ? 0.0 : piece.Unclear);
        return piece.Ditches <= MostDitches * clearWalls && (piece.OpenEnds == 0.0 || isCutHall);
    }

    const HeightRaster &m_Scanned, &m_Ground;
    const double m_Step, m_SteepestRise;
    const Kind m_Kind;
    const double m_LeastStep, m_LeastWall;
    const bool m_IsNoisy;  // then rugged ground has no steps either, and its raised cells say nothing about the others
    const std::size_t m_GroundCount;
    std::vector<Piece> m_Pieces;
    std::vector<std::size_t> m_PieceOf;  // by cells
    std::vector<Range> m_Columns, m_Rows;
};

// Finds the humps among what has been made unknown: pieces without a step that the slopes beside them, if they go on as
// steeply, lead up to. From the side of a bank the search comes to its crest, and from there to the next.
class HumpSearch {
public:
    HumpSearch(const HeightRaster& scanned, double steepestRise, double noise, HeightRaster& ground)
        : m_Scanned(scanned),
          m_Ground(ground),
          m_Slack(steepestRise + 2.0 * noise),
          m_LeastStep(LeastStep * steepestRise),
          m_LeastWall(LeastWall * steepestRise),
          m_HumpOf(scanned.Heights.size(), None),
          m_IsGround(scanned.Heights.size()),
          m_IsBack(scanned.Heights.size()) {
        for (std::size_t seed = 0; seed < m_HumpOf.size(); ++seed)
            if (IsFree(seed)) Gather(seed);
        for (std::size_t h = 0; h < m_Humps.size(); ++h)
            for (const std::size_t cell : m_Humps[h].Cells)
                for (const auto& [di, dj] : Around)
                    if (const std::size_t next = Beside(cell, di, dj); next != None)
                        m_Humps[h].Outline += m_HumpOf[next] != h && m_Scanned.Heights[next] != HeightRaster::Unknown;
    }

    void GiveBack() {
        for (std::size_t cell = 0; cell < m_IsGround.size(); ++cell)
            if (m_Ground.Heights[cell] != HeightRaster::Unknown) AddGround(cell);
        while (!m_Reached.empty()) {
            Hump& hump = m_Humps[m_Reached.back()];
            m_Reached.pop_back();
            if (hump.Climbed < LeastClimbed * hump.Slopes || hump.Climbed < LeastReached * hump.Outline) continue;
            for (const std::size_t cell : std::exchange(hump.Cells, {})) {
                m_HumpOf[cell] = None;
                m_IsBack[cell] = true;
                m_Ground.Heights[cell] = m_Scanned.Heights[cell];
                AddGround(cell);
            }
        }
        RemoveWalled();
    }

private:
    static constexpr std::size_t None = std::numeric_limits<std::size_t>::max();
    static constexpr std::pair<int, int> Around[] = {{-1, -1}, {-1, 0}, {-1, 1}, {0, -1},
                                                     {0, 1},   {1, -1}, {1, 0},  {1, 1}};
    struct Hump {
        std::vector<std::size_t> Cells;
        double Outline = 0.0;                // the number of pairs of its cells with others
        double Slopes = 0.0, Climbed = 0.0;  // of two ground cells in a row with one of its cells; that lead up to it
    };

    bool IsFree(std::size_t cell) const {
        return m_HumpOf[cell] == None && m_Ground.Heights[cell] == HeightRaster::Unknown &&
               m_Scanned.Heights[cell] != HeightRaster::Unknown;
    }

    std::size_t Beside(std::size_t cell, int di, int dj) const {
        const int i = int(cell / std::size_t(m_Scanned.RowCount)) + di,
                  j = int(cell % std::size_t(m_Scanned.RowCount)) + dj;
        const bool isInside = i >= 0 && i < m_Scanned.ColumnCount && j >= 0 && j < m_Scanned.RowCount;
        return isInside ? m_Scanned.Offset(i, j) : None;
    }

    void Gather(std::size_t seed) {
        const std::size_t h = m_Humps.size();
        std::vector<std::size_t>& cells = m_Humps.emplace_back().Cells;
        cells.push_back(seed);
        m_HumpOf[seed] = h;
        for (std::size_t n = 0; n < cells.size(); ++n) {
            const std::size_t cell = cells[n];
            for (const auto& [di, dj] : Sides) {
                const std::size_t next = Beside(cell, di, dj);
                if (next == None || !IsFree(next)) continue;
                if (std::abs(m_Scanned.Heights[cell] - m_Scanned.Heights[next]) >= m_LeastStep) continue;
                cells.push_back(next);
                m_HumpOf[next] = h;
            }
        }
    }

    // Each slope is met once, with the later one of its two cells.
    void AddGround(std::size_t cell) {
        m_IsGround[cell] = true;
        for (const auto& [di, dj] : Around) {
            Climb(Beside(cell, -di, -dj), cell, Beside(cell, di, dj));
            Climb(cell, Beside(cell, di, dj), Beside(cell, 2 * di, 2 * dj));
        }
    }

    void Climb(std::size_t from, std::size_t over, std::size_t to) {
        if (from == None || over == None || to == None || m_HumpOf[to] == None) return;
        if (!m_IsGround[from] || !m_IsGround[over]) return;
        const double height = m_Scanned.Heights[over], rise = std::max(height - m_Scanned.Heights[from], 0.0);
        Hump& hump = m_Humps[m_HumpOf[to]];
        ++hump.Slopes;
        hump.Climbed += m_Scanned.Heights[to] <= height + rise + m_Slack;
        m_Reached.push_back(m_HumpOf[to]);
    }

    // Judges all that has gone back and hangs together as a whole.
    void RemoveWalled() {
        std::vector<bool> isGathered(m_IsBack.size());
        std::vector<std::size_t> cells;
        for (std::size_t seed = 0; seed < m_IsBack.size(); ++seed) {
            if (!m_IsBack[seed] || isGathered[seed]) continue;
            cells.assign(1, seed);
            isGathered[seed] = true;
            for (std::size_t n = 0; n < cells.size(); ++n) {
                for (const auto& [di, dj] : Sides) {
                    const std::size_t next = Beside(cells[n], di, dj);
                    if (next == None || !m_IsBack[next] || isGathered[next]) continue;
                    cells.push_back(next);
                    isGathered[next] = true;
                }
            }
            if (!IsWalled(cells)) continue;
            for (const std::size_t cell : cells) m_Ground.Heights[cell] = HeightRaster::Unknown;
        }
    }

    bool IsWalled(const std::vector<std::size_t>& cells) const {
        const auto isFoot = [&](std::size_t cell) { return cell != None && m_IsGround[cell] && !m_IsBack[cell]; };
        double sides = 0.0, walls = 0.0, wallHeights = 0.0, descents = 0.0;
        for (const std::size_t cell : cells) {
            for (const auto& [di, dj] : Sides) {
                std::size_t foot = Beside(cell, di, dj);
                if (!isFoot(foot)) continue;
                ++sides;
                const double top = m_Scanned.Heights[cell], height = top - m_Scanned.Heights[foot];
                if (height < m_LeastWall) continue;
                double low = m_Scanned.Heights[foot];
                for (int n = 1; n < FootWidth && isFoot(foot = Beside(foot, di, dj)); ++n)
                    low = std::min(low, m_Scanned.Heights[foot]);
                ++walls, wallHeights += height, descents += top - low;
            }
        }
        return walls * wallHeights > MostCliffs * sides * descents;
    }

    const HeightRaster& m_Scanned;
    HeightRaster& m_Ground;
    const double m_Slack, m_LeastStep, m_LeastWall;
    std::vector<Hump> m_Humps;
    std::vector<std::size_t> m_HumpOf;  // by cells
    std::vector<bool> m_IsGround, m_IsBack;
    std::vector<std::size_t> m_Reached;  // humps to judge anew
};

}  // namespace

void RemoveRaised(HeightRaster& surface, double step, double steepestRise, double noise, Thermometer* progress) {
    double lowest = HeightRaster::Unknown, highest = -HeightRaster::Unknown;
    for (const double height : surface.Heights)
        if (height != HeightRaster::Unknown) lowest = std::min(lowest, height), highest = std::max(highest, height);

    const HeightRaster scanned = surface;
    HeightRaster last = surface;
    const int widest = std::max(surface.ColumnCount, surface.RowCount);
    std::vector<int> radii;
    for (int radius = 1; radius < widest && steepestRise * radius < highest - lowest;
         radius = std::max(radius + 1, int(radius * Growth)))
        radii.push_back(radius);
    General::ThermProgress steps(progress, double(radii.size()));
    for (const int radius : radii) {
        HeightRaster opened = Open(last, radius);
        for (std::size_t i = 0; i < surface.Heights.size(); ++i)
            if (last.Heights[i] - opened.Heights[i] > steepestRise * radius) surface.Heights[i] = HeightRaster::Unknown;
        last = std::move(opened);
        steps.Progress(1.0, ProgressMode::Increment);
    }
    bool hasFound = true;
    for (int round = 0; round < RoofRounds && hasFound; ++round) {
        hasFound = false;
        const auto remove = [&](double leastNoise, RoofSearch::Kind kind) {
            ThrowIfStopped(progress);
            for (const std::size_t cell : RoofSearch(scanned, surface, step, steepestRise, leastNoise, kind).Find()) {
                surface.Heights[cell] = HeightRaster::Unknown;
                hasFound = true;
            }
        };
        remove(0.0, RoofSearch::Kind::Level);
        remove(noise, RoofSearch::Kind::Level);
        remove(0.0, RoofSearch::Kind::Pitched);
    }
    HumpSearch(scanned, steepestRise, noise, surface).GiveBack();
}

// Pull and push: the gaps are filled from a raster of half the size, whose own gaps have been filled before.
void FillGaps(HeightRaster& surface) {
    const auto isUnknown = [](double height) { return height == HeightRaster::Unknown; };
    if (surface.Heights.size() < 2 || std::ranges::none_of(surface.Heights, isUnknown)) return;

    HeightRaster half((surface.ColumnCount + 1) / 2, (surface.RowCount + 1) / 2);
    std::vector<int> counts(half.Heights.size());
    for (int i = 0; i < surface.ColumnCount; ++i) {
        for (int j = 0; j < surface.RowCount; ++j) {
            if (isUnknown(surface.At(i, j))) continue;
            double& mean = half.At(i / 2, j / 2);
            if (isUnknown(mean)) mean = 0.0;
            mean += (surface.At(i, j) - mean) / ++counts[half.Offset(i / 2, j / 2)];
        }
    }
    FillGaps(half);

    for (int i = 0; i < surface.ColumnCount; ++i) {
        for (int j = 0; j < surface.RowCount; ++j) {
            if (!isUnknown(surface.At(i, j))) continue;
            // Bilinear: the centre of a cell lies a quarter of the way to the next one of twice its size.
            const int besideI = std::clamp(i / 2 + (i % 2 ? 1 : -1), 0, half.ColumnCount - 1);
            const int besideJ = std::clamp(j / 2 + (j % 2 ? 1 : -1), 0, half.RowCount - 1);
            surface.At(i, j) = 0.75 * (0.75 * half.At(i / 2, j / 2) + 0.25 * half.At(i / 2, besideJ)) +
                               0.25 * (0.75 * half.At(besideI, j / 2) + 0.25 * half.At(besideI, besideJ));
        }
    }
}

}  // namespace kyl::Algo::Surveying
