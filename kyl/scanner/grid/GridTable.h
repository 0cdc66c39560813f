// The one implementation of IGridTable, for those who need the grids themselves.
#pragma once

#include <array>
#include <optional>

#include "kyl/platform/table/TableSimple.h"
#include "kyl/scanner/grid/IGridObject.h"
#include "kyl/scanner/grid/IGridTable.h"
#include "kyl/scanner/sensor/StripeData.h"

namespace kyl::Scanner {

class StripeGridObject;

// Stripes or tiles go into the last grid until it is validated and merged; the next element then
// begins another. A table holds one kind of element at a time: m_AcquisitionType remembers which,
// and Refuses turns the other away.
class GridTable final : public IGridTable {
public:
    explicit GridTable(double cellSize = 1.0, GridOptions options = {}) : m_CellSize(cellSize), m_Options(options) {}
    // Takes the grids over, as validated ones. The cell size is that of the last, or 1.
    GridTable(Collection::TableSimpleDOf<GridHex>& grids, GridOptions options, IGridObject::AcquisitionType type);
    // m_Grids owns its entries and m_Receiver points at one of them, so a copied table would aim
    // at a grid of the other. Transfer hands grids from one table to another instead.
    GridTable(const GridTable&) = delete;
    GridTable& operator=(const GridTable&) = delete;

    // Returns a copy, so changing it leaves the table as it is.
    GridOptions GetOptions() const { return m_Options; }
    // Null when i is past the end. The table keeps ownership: the pointer lasts only while the
    // grid stays in m_Grids, and a load replaces the grids.
    GridHex* GetGrid(unsigned i) { return i < m_Grids.size() ? m_Grids[i]->grid.get() : nullptr; }

    GridElementInsertion IsCompatible(const TileData* tile, double minCos) override;
    GridElementInsertion IsCompatible(const StripeData* stripe, double minCos) override;
    bool AddStripe(const StripeData* stripe) override;
    bool AddTile(const TileData* tile) override;
    unsigned GetNumberOfGrids() const override { return unsigned(m_Grids.size()); }
    double GetGridCellSize() const override { return m_CellSize; }
    int GetSmoothingFactor() const override { return m_Options.SmoothingFactor; }
    double GetMaxMergingDist() const override { return m_Options.MaxMergingDist; }
    std::vector<StripeData*> GetLastStripes() override;
    void ValidateCurrentGrid(PointCloud* cloud, Thermometer* progress) override;
    void MergeCurrentGrid() override;
    unsigned GetAllValidPolys(std::vector<Mesh>& out, bool withScores, Thermometer* progress) override;
    unsigned GetAllPolys(std::vector<Mesh>& out, bool onlyChanged, bool withScores, Thermometer* progress) override;
    unsigned GetAllValidClouds(std::vector<PointCloud>& out, Thermometer* progress) override;
    bool AreGridsValid() const override;
    void Transfer(IGridTable&& other) override;
    Mesh FinalizeMesh(const PointCloud& cloud, FinalizeOptions options, Thermometer* progress) override;
    void Transform(const Matrix3x4& motion) override;

    // ---- GridTableMisalignment.cpp
    IsMisaligned::ExitCode IsMisaligned(const TileData* tile, double iMaxDist, double minCos,
                                        double& distance) override;
    Misalignment IsMisaligned(const TileData* tile, double iMaxDist, double minCos) override;
    IsMisaligned::ExitCode IsMisaligned(const StripeData* stripe, double iMaxDist, double minCos,
                                        double& distance) override;
    Misalignment IsMisaligned(const StripeData* stripe, double iMaxDist, double minCos) override;

    // ---- GridTableFile.cpp. 0; or 1, and then nothing has changed.
    int SaveToFile(const IO::FilePath& path) override;
    // Sets m_Options from the file as well, so a table that was built with other options goes on
    // with the saved ones.
    int LoadFromFile(const IO::FilePath& path) override;
    int SaveToBuffer(IMemoryBuffer* buffer) override;
    int LoadFromBuffer(IMemoryBuffer* buffer) override;
    // Appends the grids.
    static int LoadFromFile(const IO::FilePath& path, Collection::TableSimpleDOf<GridHex>& grids, GridOptions& options);
    static int SaveGridOptions(IO::ReadWrite& stream, const GridOptions& options);
    static int LoadGridOptions(IO::ReadWrite& stream, GridOptions& options);

private:
    static constexpr unsigned RingSize = 10;

    // An empty table takes either kind. So does one whose type is unset, because value_or then
    // returns the type asked about.
    bool Refuses(IGridObject::AcquisitionType type) const {
        return !m_Grids.empty() && type != m_AcquisitionType.value_or(type);
    }
    // Age 0 is the newest stripe, which lies just before m_WritePosition. RingSize is added first
    // so that the unsigned difference can't wrap: at write position 0, age 0 gives (0 + 10 - 1 -
    // 0) % 10 = 9. Age must stay below RingSize.
    StripeData& LastStripe(unsigned age) { return m_LastStripes[(m_WritePosition + RingSize - 1 - age) % RingSize]; }
    void ReplaceGrids(Collection::TableSimpleDOf<GridHex>& grids);
    std::vector<std::uint32_t> MergeFrom(std::size_t first);  // see GridMergeTable::updatedGrids
    unsigned MeshGrids(const std::vector<IGridObject*>& objects, bool withScores, std::vector<Mesh>& out,
                       Thermometer* progress);

    std::vector<std::unique_ptr<IGridObject>> m_Grids;              // the last is the current one
    std::optional<IGridObject::AcquisitionType> m_AcquisitionType;  // of the elements so far; not stored in files
    // The ten slots are used in turn, so the eleventh stripe overwrites the first.
    std::array<StripeData, RingSize> m_LastStripes;
    unsigned m_WritePosition = 0;
    unsigned m_StripeCount = 0;
    // Not owned. It must be cleared or redirected whenever its entry leaves m_Grids, or the next
    // stripe would go into a grid that is gone.
    StripeGridObject* m_Receiver = nullptr;  // the current grid, if the last stripe went into it
    double m_CellSize = 1.0;
    GridOptions m_Options;
};

}  // namespace kyl::Scanner
