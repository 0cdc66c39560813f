// A photograph that colours a mesh by projection: a point takes the colour of the place where the camera saw it.
//
//     KylTextureMap map(FilePath("photo.jpg"), ProjectionType::Perspective);
//     map.Width = 6000, map.Height = 4000;  // in pixels: the image itself is never read
//     map.SetInternalParams(lens);          // a focal length, and a sensor with the proportions of the image
//     map.SetExternalParams(pose);
//     double uv[2];
//     if (map.ProjectPtToImage(point, uv, 0, true)) ...
//
// Threads may project through a map together, as long as none changes it.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/platform/Memory.h"
#include "kyl/platform/table/TableSimple.h"
#include "kyl/texture/CamExternalParams.h"
#include "kyl/texture/CamInternalParams.h"
#include "kyl/texture/KylTexture.h"

namespace kyl::Texture {

// Where a pinhole would show a point, and where the image does.
struct distoUV {  // in texture coordinates
    double U = 0.0, V = 0.0;
    double TargetU = 0.0, TargetV = 0.0;
};

enum class ProjectionType : std::uint32_t {  // other values project like the fisheye
    Perspective = 0,
    Equirectangular = 1,  // longitude and latitude about the camera's axis; v runs from -1 to 0
    // Shows what lies behind the camera just as what lies ahead, with v upwards. So the camera that is estimated for a
    // photograph whose v runs downwards has its back to the scene; TextureMapping goes by the reference points. A lens
    // with distortion is described by its coefficients alone, which ComputeTransformation doesn't estimate.
    Fisheye = 3,
    Orthographic = 4,  // the size of the sensor is that of the area in the world
};

// A point of the world and its place in the image, from which a camera can be calibrated.
struct KylTexRefPoint : AllocatedObject {
    Math::Algebra::GPointDouble Point;
    Math::Algebra::GPointDouble ImagePoint;  // u, v and 0
    Math::Algebra::GVector3 Vector;          // for the users of the point
    std::string Name;
};

class KylTextureMap : public KylTexture, public AllocatedObject {
public:
    using GPointDouble = Math::Algebra::GPointDouble;
    using GVector3 = Math::Algebra::GVector3;
    using Matrix3x4 = Math::Algebra::Matrix3x4;
    using RefPointTable = Collection::TableSimpleOf<KylTexRefPoint>;

    struct Visibility {  // when a triangle of a mesh counts as seen, for GPolyhedron::TextureMapping; 3 and more: never
        enum : std::uint16_t {
            Unchecked = 0,  // also when it is hidden; for a fisheye also outside of the image
            ByAnyCorner = 1,
            ByCentroid = 2,
        };
    };

    ProjectionType Projection = ProjectionType::Perspective;
    std::uint16_t Options = 0;  // for the users of the map
    std::uint16_t VisibilityMode = Visibility::ByCentroid;
    GVector3 Offset;  // by which the reference points are shifted until a calibration

    KylTextureMap() = default;
    KylTextureMap(const IO::FilePath& path, ProjectionType projection) : KylTexture(path), Projection(projection) {}

    KylTextureMap* GetCopy() const override { return new (std::nothrow) KylTextureMap(*this); }
    bool operator==(const KylTexture& other) const override;  // the names of reference points don't count
    TextureType GetTextureType() const override { return TextureType::Map; }

    // ---- The camera. Until it has been given a pose, the world is the frame of the image: z forwards, y down.
    const CamInternalParams& GetInternalParams() const { return m_Internal; }
    CamInternalParams& GetInternalParams();  // for changes before the next projection
    const CamExternalParams& GetExternalParams() const { return m_External; }
    void SetInternalParams(const CamInternalParams& lens);
    void SetExternalParams(const CamExternalParams& pose);

    // Move the camera and its reference points with the mesh.
    KylTextureMap& operator+=(const GVector3& translation);
    KylTextureMap& operator*=(const Matrix3x4& matrix);

    // ---- Projecting (KylTextureMapProjection.cpp)
    // Whether the point falls into the image; one behind the camera may do so too. uv, which may be null, gets its
    // texture coordinates, unless it has none. In an equirectangular image, the branches -1 and 1 reach across the
    // left and the right seam.
    bool ProjectPtToImage(const GPointDouble& point, double* uv, signed char branch, bool distort) const;
    // Whether all corners fall into the image. The point isn't used.
    bool ProjectTriToImage(const Data::Primitive::Triangle* triangle, GPointDouble& point) const;
    // The places of the corners, and whether they lie within the image's width. An equirectangular image takes every
    // triangle: one across the seam gets values of u above 1.
    bool ProjectTriToImage(const Data::Primitive::Triangle* triangle, std::array<std::array<double, 2>, 3>& uv) const;

    // ---- Reference points. The map deletes those that it is given.
    const RefPointTable& GetRefPointTable() const { return m_RefPoints; }
    void AddRefPoint(KylTexRefPoint* point);
    void AddRefPointTable(const RefPointTable& points);
    void ClearRefPoints() { m_RefPoints.DeleteAll(); }
    // For each of them, where a pinhole would show it and where the image does.
    void GetSimpleUVTableFromUserPoints(std::vector<distoUV>& table) const;
    // Text with a point in each line: x, y, z, u, v, the vector, which may be missing, and the name, with tabs between
    // them. Reading appends, and skips other lines. False when the file can't be read or written.
    bool ReadRefPoints(const IO::FilePath& path);
    bool SaveRefPoints(const IO::FilePath& path) const;

    // ---- Calibration (ProjectionModel.cpp). Calibration.h refines one part of a perspective camera.
    struct Keep {  // added up
        enum : std::uint16_t {
            Position = 1,
            Orientation = 2,
            Focal = 4,  // then only a camera of the map's present kind is estimated
            All = 7,
        };
    };
    struct Estimate {  // the kind that the map is to become; with none of them, whichever suits the points best
        enum : std::uint16_t {
            Perspective = 1,  // nothing is estimated
            Fisheye = 2,
            Equirectangular = 4,
        };
        static constexpr int CoverageShift = 3;  // a CoverageMode may be added, shifted by so many bits
    };
    struct CameraResult {
        enum : int {
            Done = 0,
            Missing = 1,       // too much of the lens; or the reference points don't suffice for an estimate
            Inconsistent = 2,  // sensor and image; or there is no sensor or focal length to keep
        };
    };
    // Tells where the camera stands and where it looks. Flags are of Keep, options of Estimate.
    // With Keep::All or without reference points, the lens is only completed and checked against the size of the image.
    // If that fails, both results are null, and the map projects as if it had no pose.
    // Otherwise the camera is estimated from the reference points, and Offset is taken off them and cleared. If that
    // fails, nothing changes. A photograph or fisheye wants a pose whose position is about right; a panorama doesn't.
    // Done doesn't say how near to the points the camera shows them: project them to see. A perspective map that has a
    // lens may stay one; its focal length then only changes where the points contradict it.
    int ComputeTransformation(GPointDouble& position, GVector3& direction, unsigned short flags,
                              unsigned short options);

    // ---- Streams (KylTextureMapStream.cpp). Reading appends reference points, and after an exception leaves the map
    // partly filled. Streams of a global version below 18 hold less of the lens, and only as floats.
    int BinSave(IO::ReadWrite& stream, General::Thermometer* progress, char* message) const override;
    int BinRead(IO::ReadWrite& stream, General::Thermometer* progress, char* message) override;
    int SaveInExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message,
                           short withVersion) const override;
    int LoadFromExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message) override;

private:
    struct OwnedPoints : Collection::TableSimpleDOf<KylTexRefPoint> {  // copies have points of their own
        OwnedPoints() = default;
        OwnedPoints(const OwnedPoints& other);
        OwnedPoints(OwnedPoints&&) = default;
        OwnedPoints& operator=(OwnedPoints other) noexcept { return Swap(other), *this; }
    };

    void WriteLegacyCamera(IO::ReadWrite& stream, General::Thermometer* progress) const;
    void ReadLegacyCamera(IO::ReadWrite& stream, General::Thermometer* progress);

    CamInternalParams m_Internal;
    CamExternalParams m_External;
    Matrix3x4 m_ProjectionMatrix;  // the pose's, but stored apart from it
    OwnedPoints m_RefPoints;
};

}  // namespace kyl::Texture
