// Radial sections are the iso-lines of the angle about the axis: a periodic field, which is singular on the axis.
#include "kyl/algo/section/MeshRadialSection.h"

#include "kyl/algo/section/GradientLines_internal.h"
#include "kyl/algo/section/MeshSection_internal.h"
#include "kyl/data/line/MultilineTables.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Section {

namespace {

using Input = MeshRadialSection::Input;
using ExitCode = MeshRadialSection::ExitCode;

std::optional<Matrix3x4> AxisFrame(const Input& iParam) {
    const GPointDouble origin, onZ(0, 0, 1), onX(1, 0, 0);
    const GPointDouble &first = iParam.FirstPointOnAxis, &second = iParam.SecondPointOnAxis;
    const std::optional<GPointDouble>& start = iParam.PointOnTheFirstPlane;
    Matrix3x4 frame;
    if (start && frame.InitAlign(origin, onZ, onX, first, second, *start) == 0) return frame;
    if (frame.InitAlign(origin, onZ, first, second) == 0) return frame;
    return std::nullopt;
}

// Four half-planes over a full turn are 90 degrees apart, as the last would otherwise fall on the
// first; over 180 degrees they are 60 apart and include both ends. A count of 1 would divide by
// zero, and 0 is refused by Run beforehand.
double AngularStep(std::uint32_t count, double maxAngle) {
    if (count == 1) return 0.0;
    return maxAngle / (Math::Utility::EqualR(maxAngle, GradientRadial::Period) ? count : count - 1);
}

Result<MeshRadialSection::Output, ExitCode> Run(const Input& iParam) {
    DebugTool::Dump().Mesh("MeshRadialSection_Mesh", iParam.Mesh);
    const double accuracy = AccuracyOfSection(iParam.Mesh, iParam.AbsoluteAccuracy);
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (iParam.NumberOfSections == 0) return {{}, ExitCode::InvalidNumberOfSections};
    // Written as a negation so that NaN, which fails every comparison, is refused too. The
    // accuracy is tested likewise.
    if (!(iParam.MaxAngle.Value >= 0.0)) return {{}, ExitCode::InvalidMaxAngle};
    if (!(accuracy > 0.0)) return {{}, ExitCode::InvalidAccuracy};

    const std::optional<Matrix3x4> frame = AxisFrame(iParam);
    if (!frame) return {{}, ExitCode::NoSection};
    // ReferenceValue is 0 for any vertex, so a default one will do.
    const auto lines = TraceIsoLines(iParam.Mesh.Convert(), GradientRadial(*frame, accuracy), MeshVertex(),
                                     {.Count = int(iParam.NumberOfSections),
                                      .Step = AngularStep(iParam.NumberOfSections, iParam.MaxAngle.Value),
                                      .MinClosed = AsMinimum(iParam.MinClosedLine),
                                      .MinOpen = AsMinimum(iParam.MinOpenedLine),
                                      .Mode = iParam.Mode,
                                      .Offset = iParam.OffsetDistance,
                                      .Accuracy = accuracy,
                                      .Period = GradientRadial::Period,
                                      .Progress = iParam.Thermo});
    if (!lines || lines->empty()) return {{}, ExitCode::NoSection};
    return {{Data::Line::ToMultilineVector(*lines)}, ExitCode::Success};
}

}  // namespace

// atan2 gives -pi to pi, and the negative half moves up by a period: (0, -1) becomes 3/2 pi. A
// tiny negative angle can round to Period itself.
double GradientRadial::Value(const MeshVertex& vertex, const GradEdgePoint*) const {
    const GPointDouble p = m_ToAxisFrame * vertex.Position;
    const double angle = std::atan2(p.y, p.x);
    return angle < 0.0 ? angle + Period : angle;
}

double GradientRadial::AdjustToReference(double value, double reference) const {
    if (value - reference > Period / 2) return value - Period;
    return value - reference < -Period / 2 ? value + Period : value;
}

// Seen along the axis, the barycentric coordinates of the origin are the areas that it spans with the edges.
bool GradientRadial::CrossingInTriangle(const Triangle* triangle, GPointDouble& crossing) const {
    GPointDouble p[3];
    for (int i = 0; i < 3; ++i) p[i] = m_ToAxisFrame * triangle->Corner(i);
    double areas[3], slack[3];
    for (int i = 0; i < 3; ++i) {
        const GPointDouble &a = p[(i + 1) % 3], &b = p[(i + 2) % 3];
        // Twice the signed area of the origin with the edge opposite corner i.
        areas[i] = a.x * b.y - a.y * b.x;
        // Area is edge length times distance, so this bound lets the axis pass outside an edge by
        // up to the accuracy.
        slack[i] = m_Accuracy * std::hypot(b.x - a.x, b.y - a.y);
    }
    const double whole = areas[0] + areas[1] + areas[2];
    // Also keeps the division by whole below away from zero.
    if (!(std::abs(whole) > std::ranges::max(slack))) return false;  // seen edge-on
    for (int i = 0; i < 3; ++i)
        if ((whole < 0.0 ? -areas[i] : areas[i]) < -slack[i]) return false;

    const GPointDouble& first = triangle->Corner(0);
    // The weights hold in the mesh's own coordinates as well, since a rigid motion keeps them.
    // That of corner 0 is implied, as the three add up to 1.
    crossing = first + (areas[1] * (triangle->Corner(1) - first) + areas[2] * (triangle->Corner(2) - first)) / whole;
    return true;
}

bool GradientRadial::IsSingularAt(const GPointDouble& p) const {
    const GPointDouble local = m_ToAxisFrame * p;
    return local.x * local.x + local.y * local.y < m_Accuracy * m_Accuracy;
}

// The normal points to growing angles: at angle 0 it is +y of the axis frame. The full plane also
// holds the half-plane opposite, whose normal is reversed.
std::optional<std::pair<GPointDouble, GVector3>> GradientRadial::PlaneOf(double value) const {
    const Matrix3x4 fromAxisFrame = m_ToAxisFrame.Inverse();
    return std::pair(fromAxisFrame * GPointDouble(), fromAxisFrame * GVector3(-std::sin(value), std::cos(value), 0.0));
}

Result<MeshRadialSection::Output, ExitCode> MeshRadialSection::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.FirstPointOnAxis, iParam.SecondPointOnAxis, iParam.PointOnTheFirstPlane,
              iParam.NumberOfSections, iParam.MaxAngle, iParam.OffsetDistance, iParam.MinClosedLine,
              iParam.MinOpenedLine, iParam.Mode, iParam.AbsoluteAccuracy, iParam.Thermo);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Section
