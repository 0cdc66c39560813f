// The first line names the columns, which may come in any order and among others. Each further line is a pose, as a
// position and a quaternion, with its time. A line that can't be read ends the loading.
#include "kyl/io/scanner/TrajectoryCSV.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <array>
#include <cmath>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/io/cloud/TextFile_internal.h"

namespace kyl::IO::Scanner {

using General::TextScanner;
using kyl::Scanner::Trajectory;

namespace {

constexpr std::array<std::string_view, 8> ColumnNames = {"x", "y", "z", "qw", "qx", "qy", "qz", "time"};
using Row = std::array<double, ColumnNames.size()>;  // in that order
using Quaternion = std::array<double, 4>;            // w, x, y, z

// ---- Reading

// Knows in which field of a line each value of a row stands.
class Columns {
public:
    bool ReadHeader(std::string_view line) {
        constexpr std::string_view ByteOrderMark = "\xEF\xBB\xBF";
        Split(line.substr(line.starts_with(ByteOrderMark) ? ByteOrderMark.size() : 0));
        m_Width = m_Fields.size();
        for (std::size_t i = 0; i < ColumnNames.size(); ++i) {
            if (std::ranges::count(m_Fields, ColumnNames[i]) != 1) return false;
            m_Places[i] = std::size_t(std::ranges::find(m_Fields, ColumnNames[i]) - m_Fields.begin());
        }
        return true;
    }

    bool ReadRow(std::string_view line, Row& row) {
        Split(line);
        if (m_Fields.size() != m_Width) return false;
        for (std::size_t i = 0; i < row.size(); ++i) {
            TextScanner field(m_Fields[m_Places[i]]);
            if (!field.Take(row[i]) || !field.GetRest().empty() || !std::isfinite(row[i])) return false;
        }
        return true;
    }

private:
    void Split(std::string_view line) {
        m_Fields.clear();
        for (std::size_t first = 0, comma = 0; comma != line.npos; first = comma + 1) {
            comma = line.find(',', first);
            m_Fields.push_back(TextScanner(line.substr(first, comma - first)).TakeRest());
        }
    }

    std::vector<std::string_view> m_Fields;  // of the last line
    std::array<std::size_t, ColumnNames.size()> m_Places{};
    std::size_t m_Width = 0;
};

bool AddPose(const Row& row, Trajectory& trajectory) {
    const auto [x, y, z, qw, qx, qy, qz, time] = row;
    const double length = std::sqrt(qw * qw + qx * qx + qy * qy + qz * qz);
    if (!std::isnormal(length)) return false;
    const Quaternion unit = {qw / length, qx / length, qy / length, qz / length};  // else the pose would scale
    Matrix3x4 pose(Matrix3x3(), {x, y, z});
    pose.InitQuaternion(unit.data());
    trajectory.AddDataPose(pose, time);
    return true;
}

// ---- Writing

// Shepperd's method: a component that is sure to be large comes from the diagonal and is positive, the others follow
// from it. Matrix3x3::GetQuaternion iterates, and leaves the sign open.
Quaternion QuaternionOf(const Matrix3x3& rotation) {
    const auto& r = rotation.m;
    if (const double trace = r[0][0] + r[1][1] + r[2][2]; trace > 0.0) {
        const double w = std::sqrt(trace + 1.0) / 2.0;
        return {w, (r[2][1] - r[1][2]) / (4.0 * w), (r[0][2] - r[2][0]) / (4.0 * w), (r[1][0] - r[0][1]) / (4.0 * w)};
    }
    std::size_t i = r[1][1] > r[0][0] ? 1 : 0;
    if (r[2][2] > r[i][i]) i = 2;
    const std::size_t j = (i + 1) % 3, k = (i + 2) % 3;
    const double largest = std::sqrt(r[i][i] - r[j][j] - r[k][k] + 1.0) / 2.0;
    Quaternion q;
    q[0] = (r[k][j] - r[j][k]) / (4.0 * largest);
    q[1 + i] = largest;
    q[1 + j] = (r[j][i] + r[i][j]) / (4.0 * largest);
    q[1 + k] = (r[k][i] + r[i][k]) / (4.0 * largest);
    return q;
}

}  // namespace

Container::Result<Trajectory, TrajectoryCSV::ExitCodeLoad> TrajectoryCSV::Load(const LoadInput& iParam) try {
    Cloud::LineReader lines(iParam.filePath, nullptr);
    if (!lines.IsOpen()) return {{}, ExitCodeLoad::ImpossibleToOpenFile};
    const auto require = [&](bool isSound) {
        if (!isSound) throw Exception::EFileError::E_SyntaxError(iParam.filePath.ToUtf8(), lines.GetLineNumber());
    };

    Container::Result<Trajectory, ExitCodeLoad> result{{}, ExitCodeLoad::Success};
    Columns columns;
    std::string_view line;
    require(lines.Next(line) && columns.ReadHeader(line));
    for (Row row; lines.Next(line);) require(columns.ReadRow(line, row) && AddPose(row, result.Output));
    result.Output.Initialize();
    return result;
} catch (...) {
    HandleException();
    return {{}, ExitCodeLoad::Failure};
}

TrajectoryCSV::ExitCodeSave TrajectoryCSV::Save(const SaveInput& iParam) {
    const int result = Cloud::WriteTextFile(iParam.filePath, false, [&](Cloud::LineWriter& out) {
        out.Put(fmt::format("{}\n", fmt::join(ColumnNames, ", ")));
        for (const Trajectory::ExtendedNode& node : iParam.trajectory.GetNodes()) {
            const GVector3& p = node.pose.t;
            const auto [w, x, y, z] = QuaternionOf(node.pose);
            out.Put(fmt::format("{},{},{},{},{},{},{},{}\n", p.x, p.y, p.z, w, x, y, z, node.time));
        }
    });
    if (result == GCloud::SaveResult::NotOpened) return ExitCodeSave::ImpossibleToOpenFile;
    return result == GCloud::SaveResult::Done ? ExitCodeSave::Success : ExitCodeSave::Failure;
}

}  // namespace kyl::IO::Scanner
