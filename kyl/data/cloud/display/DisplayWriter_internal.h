// Writes points of a cloud into the arrays of a viewer, see GCloud::GetDisplayArray: it knows which arrays this cloud
// can fill, and with what. Threads may write together, each its own slots and points.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/CloudExtraDataPolicies.h"
#include "kyl/data/primitive/PointInfo.h"

namespace kyl::Data::Cloud {

// The arguments of GetDisplayArray that matter for a single point.
struct DisplayRequest {
    float* Points;
    short* Normals;
    unsigned char* Colors;
    float* Values;
    unsigned* ExtraValues;
    std::uint64_t* Indices;
    short* ScanDirections;
    double ValueOffset;
    const Graphics::Camera* Camera;
    int ExtraDataId;
    const unsigned char* UniformColor;
    bool UseNormalExtraData;
    bool OrientByScanDirection;
};

class DisplayWriter {
public:
    using VoxBaseMulti = Partition::Octree3D::VoxBaseMulti;

    // The octree may be null, unless the points are chosen for the camera.
    DisplayWriter(const GCloud& cloud, const DisplayRequest& request, const VoxBaseMulti* octree, bool isForCamera);

    unsigned short GetResult() const { return m_Result; }  // GCloud::DisplayResult

    bool HidesPoints() const { return m_HidesPoints; }
    bool IsHidden(const GCloudSubset& subset, std::size_t position) const;

    // Whether leaves have to stand in for normals: for some points, and for this one.
    bool UsesLeafNormals() const { return m_UsesLeafNormals; }
    bool NeedsLeafNormal(const PointInfo& point) const { return m_UsesLeafNormals && !StoredNormal(point).IsValid(); }
    // The leaf is the point's own, where it needs one; else it may be null.
    void Write(std::size_t slot, const PointInfo& point, const Partition::Octree3D::VoxOctree3D* leaf) const;

private:
    template <class V>
    using Conversion = const ExtraData::Details::ICloudExtraDataConversionPolicy<V>*;

    // What is read of a subset. Containers that it lacks, or that aren't needed, are null.
    struct Source {
        std::uint64_t FirstIndex;
        GCloud::Container Colors, Parts, Normals, Extra;
        bool MayKeepNormals;
        ScanFeatureStorage Positions, Directions;  // of the scanner
    };

    void ChooseArrays();
    void FindSources();
    const Source& SourceOf(const GCloudSubset& subset) const { return m_Sources[subset.GetIndexInCloud()]; }
    std::uint32_t PartColor(const GCloudSubset& subset, std::size_t position) const;
    GVector3 StoredNormal(const PointInfo& point) const;
    GVector3 MakeNormal(const PointInfo& point) const;
    GVector3 NormalOf(const PointInfo& point, const Partition::Octree3D::VoxOctree3D* leaf) const;
    bool WriteNormal(std::size_t slot, const PointInfo& point, const GPointDouble& place,
                     const Partition::Octree3D::VoxOctree3D* leaf) const;
    std::uint32_t ColorOf(const PointInfo& point, std::uint32_t partColor, bool showsBack) const;
    float ValueOf(const PointInfo& point, std::uint32_t partColor) const;
    GVector3 ScanDirectionOf(const PointInfo& point) const;

    const GCloud& m_Cloud;
    DisplayRequest m_Request;  // without the arrays that the cloud has nothing for
    const VoxBaseMulti* m_Octree;
    bool m_IsForCamera;
    GPointDouble m_Centre;
    float m_ValueMin, m_ValueMax;
    std::vector<Source> m_Sources;
    const SplitEDataTable* m_Parts = nullptr;
    Conversion<double> m_ToDouble = nullptr;
    Conversion<float> m_ToFloat = nullptr;
    Conversion<ExtraData::Details::ToColor> m_ToColor = nullptr;
    Conversion<ExtraData::Details::ToIndex> m_ToIndex = nullptr;
    bool m_HidesPoints = false;
    bool m_KnowsScanDirections = false;
    bool m_ColorsBySide = false;  // the uniform colour where the scanned side is seen, else its complement
    bool m_UsesStoredNormals = false, m_UsesLeafNormals = false;
    unsigned short m_Result = 0;
};

}  // namespace kyl::Data::Cloud
