// An image that a camera projects onto a mesh: the lens, the pose, and pairs of points in space and in the image that
// were used to find them. The file of these pairs has a line for each, with tabs between the numbers.
#include "kyl/texture/KylTextureMap.h"

#include <algorithm>
#include <memory>

#include "kyl/platform/TextNumbers.h"
#include "kyl/texture/DistortionFit.h"

namespace kyl::Texture {

using IO::EFileOpenMode;

namespace {

// Without its end. False when there is no further one.
bool ReadLine(IO::FileContainer& file, std::string& line) {
    // A line longer than the buffer is put together from several pieces, until one ends with a
    // line feed or the file ends.
    line.clear();
    char piece[1000];
    while (!line.ends_with('\n') && file.GetString(piece, sizeof piece)) line += piece;
    // An empty line still holds its line feed here, so only the end of the file leaves nothing. A
    // last line without a line feed counts as well.
    if (line.empty()) return false;
    // If the line consists of line ends alone, the search gives npos, and npos + 1 is 0:
    // everything is erased.
    line.erase(line.find_last_not_of("\r\n") + 1);
    return true;
}

// Null for a line that holds no point.
std::unique_ptr<KylTexRefPoint> ParseRefPoint(const std::string& line) {
    // Five tabs mean five numbers and a name, eight mean that the vector stands between them. With
    // six the vector isn't read and keeps its default; seven are refused.
    const auto tabs = std::ranges::count(line, '\t');
    if (tabs < 5 || tabs == 7) return nullptr;
    auto point = std::make_unique<KylTexRefPoint>();
    General::TextScanner numbers(line);
    const auto take = [&](auto&... values) { return (numbers.Take(values) && ...); };
    if (!take(point->Point.x, point->Point.y, point->Point.z, point->ImagePoint.x, point->ImagePoint.y)) return nullptr;
    if (tabs >= 8 && !take(point->Vector.x, point->Vector.y, point->Vector.z)) return nullptr;
    point->Name = line.substr(line.rfind('\t') + 1);
    return point;
}

// Each of the eight numbers is followed by a tab, which makes the eight tabs by which
// ParseRefPoint recognises a line with a vector.
std::string FormatRefPoint(const KylTexRefPoint& p) {
    std::string line;
    for (const double value :
         {p.Point.x, p.Point.y, p.Point.z, p.ImagePoint.x, p.ImagePoint.y, p.Vector.x, p.Vector.y, p.Vector.z}) {
        General::AppendFixed(line, value, 15);
        line += '\t';
    }
    // A tab in the name would upset the count of tabs and cut the name at its last one, and a line
    // end would split the point over two lines. They are dropped, so "a\tb" is saved as "ab".
    for (const char c : p.Name)
        if (c != '\t' && c != '\r' && c != '\n') line += c;
    return line + "\r\n";
}

}  // namespace

bool KylTextureMap::operator==(const KylTexture& other) const {
    // Must come first: it also makes sure that the other texture is of the same kind, without
    // which the cast below would be invalid.
    if (!KylTexture::operator==(other)) return false;
    const auto& map = static_cast<const KylTextureMap&>(other);
    const auto isSame = [](const KylTexRefPoint* a, const KylTexRefPoint* b) {
        return a->Point == b->Point && a->ImagePoint == b->ImagePoint && a->Vector == b->Vector;
    };
    // Reference points are compared pair by pair, so the same points in another order make the
    // maps differ.
    return Projection == map.Projection && Options == map.Options && VisibilityMode == map.VisibilityMode &&
           Offset == map.Offset && std::ranges::equal(m_RefPoints, map.m_RefPoints, isSame) &&
           m_Internal == map.m_Internal && m_External.GetOrientation() == map.m_External.GetOrientation() &&
           m_External.GetPosition() == map.m_External.GetPosition() &&
           m_ProjectionMatrix.Linear() == map.m_ProjectionMatrix.Linear() &&
           m_ProjectionMatrix.t == map.m_ProjectionMatrix.t;
}

// ---- The camera

CamInternalParams& KylTextureMap::GetInternalParams() {
    // The radius is forgotten when the reference is handed out, not when something is written
    // through it. Changes after a further projection need a fresh call.
    m_Internal.ForgetExtensionRadius();
    return m_Internal;
}

void KylTextureMap::SetInternalParams(const CamInternalParams& lens) {
    m_Internal = lens;
    m_Internal.ForgetExtensionRadius();
}

void KylTextureMap::SetExternalParams(const CamExternalParams& pose) {
    m_External = pose;
    // The matrix is a copy derived from the pose, and projections would go wrong if one were
    // changed without the other.
    m_ProjectionMatrix = pose.GetProjectionMatrix();
}

KylTextureMap& KylTextureMap::operator+=(const GVector3& translation) { return *this *= Matrix3x4({}, translation); }

KylTextureMap& KylTextureMap::operator*=(const Matrix3x4& matrix) {
    for (KylTexRefPoint* const point : m_RefPoints) point->Point *= matrix;
    // The orientation is turned by the linear part alone, while the position is also shifted.
    // Going through SetExternalParams renews the projection matrix as well.
    SetExternalParams({matrix.Linear() * m_External.GetOrientation(), matrix * m_External.GetPosition()});
    return *this;
}

// ---- Reference points

KylTextureMap::OwnedPoints::OwnedPoints(const OwnedPoints& other) : OwnedPoints() {
    // The default constructor has already finished by now, so if a copy fails halfway the
    // destructor still runs for the points added so far.
    Reserve(other.size());
    for (const KylTexRefPoint* const point : other) Add(new KylTexRefPoint(*point));
}

void KylTextureMap::AddRefPoint(KylTexRefPoint* point) {
    // ReadRefPoints counts on this, as it passes null for each line that holds no point.
    if (!point) return;
    // The map owns the point from the moment of the call: if adding it throws, it is deleted here,
    // and the caller must not do so again.
    std::unique_ptr<KylTexRefPoint> owned(point);
    m_RefPoints.Add(point);
    (void)owned.release();
}

void KylTextureMap::AddRefPointTable(const RefPointTable& points) {
    // Adding the map's own table would extend it during the loop, and enter points twice that are
    // deleted by their owner. From another table the points themselves are taken over, not copies,
    // so that table must no longer delete them.
    if (&points == &m_RefPoints) return;
    for (KylTexRefPoint* const point : points) AddRefPoint(point);
}

void KylTextureMap::GetSimpleUVTableFromUserPoints(std::vector<distoUV>& table) const {
    table.clear();
    for (const KylTexRefPoint* const point : m_RefPoints) {
        // A point without texture coordinates stays at 0, 0. It still gets its entry, so the table
        // has the same order and length as the reference points.
        double uv[2] = {};
        ProjectPtToImage(point->Point, uv, 0, false);
        table.push_back({uv[0], uv[1], point->ImagePoint.x, point->ImagePoint.y});
    }
}

bool KylTextureMap::ReadRefPoints(const IO::FilePath& path) {
    IO::FileContainer file(path, EFileOpenMode::TextRead);
    if (!file.IsOpen()) return false;
    // Points are added as they are read, so those before a read error stay in the map although the
    // result is false.
    for (std::string line; ReadLine(file, line);) AddRefPoint(ParseRefPoint(line).release());
    return !file.HasErrors();
}

bool KylTextureMap::SaveRefPoints(const IO::FilePath& path) const {
    IO::Replacement replacement(path);
    IO::FileContainer file(replacement.Written(), EFileOpenMode::TextWrite);
    if (!file.IsOpen()) return false;
    for (const KylTexRefPoint* const point : m_RefPoints) {
        const std::string line = FormatRefPoint(*point);
        if (file.Write(line.data(), line.size(), 1) != line.size()) return false;
    }
    // The file must be closed before the replacement is finished, and if closing fails, Finish is
    // not called at all.
    return file.Close() && replacement.Finish();
}

}  // namespace kyl::Texture
