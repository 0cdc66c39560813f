// A version byte, the number of features, and for each one a block with its stored type and its own record.
#include "kyl/io/feature/FSD.h"

#include <algorithm>

#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FCone.h"
#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/feature/fitted/FLine.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/feature/fitted/FRegularPolygon.h"
#include "kyl/data/feature/fitted/FRoundSlot.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/data/feature/fitted/FSquareSlot.h"
#include "kyl/data/feature/fitted/FSurfacePoint.h"
#include "kyl/data/feature/section/FContour.h"
#include "kyl/data/GCompFactory.h"
#include "kyl/platform/Exception.h"
#include "kyl/platform/File.h"
#include "kyl/platform/Stream.h"

namespace kyl::IO::Feature {

using namespace Data::Feature;
using Data::StoredType;

namespace {

constexpr std::uint8_t Version = 0;

template <class F>
std::unique_ptr<GFeature> Make() {
    return std::make_unique<F>();
}

struct Kind {
    std::int16_t Stored;
    GFeatureType Type;
    std::unique_ptr<GFeature> (*Create)();
};
constexpr Kind Kinds[] = {
    {StoredType::Circle, GFeatureType::Circle, Make<FCircle>},
    {StoredType::RoundSlot, GFeatureType::RoundSlot, Make<FRoundSlot>},
    {StoredType::Cylinder, GFeatureType::Cylinder, Make<FCylinder>},
    {StoredType::SquareSlot, GFeatureType::SquareSlot, Make<FSquareSlot>},
    {StoredType::Plane, GFeatureType::Plane, Make<FPlane>},
    {StoredType::Sphere, GFeatureType::Sphere, Make<FSphere>},
    {StoredType::Cone, GFeatureType::Cone, Make<FCone>},
    {StoredType::Line, GFeatureType::Line, Make<FLine>},
    {StoredType::SurfacePoint, GFeatureType::SurfacePoint, Make<FSurfacePoint>},
    {StoredType::RegularPolygon, GFeatureType::RegularPolygon, Make<FRegularPolygon>},
    {StoredType::Contour, GFeatureType::Contour, Make<FContour>},
};

}  // namespace

Container::Result<FSD::Features, FSD::ExitCodeLoad> FSD::Load(const LoadInput& iParam) try {
    FileContainer file(iParam.FilePath, EFileOpenMode::BinaryRead);
    ReadWrite stream;
    if (!stream.InitReadFrom(file)) return {{}, ExitCodeLoad::ImpossibleToOpenFile};
    std::uint8_t version = 0;
    std::uint32_t count = 0;
    if (stream.ReadNext(&version, sizeof version) != 0 || version != Version ||
        stream.ReadNext(&count, sizeof count) != 0)
        return {{}, ExitCodeLoad::Failure};

    Features features;  // grows as they come in: a damaged count must not decide how much memory is taken
    while (features.size() < count) {
        const std::int16_t type = FileBlocRead(stream).GetType();
        if (type == FileBlocWrite::EndMarker) return {{}, ExitCodeLoad::Failure};
        const Kind* const kind = std::ranges::find(Kinds, type, &Kind::Stored);
        if (kind == std::end(Kinds)) return {{}, ExitCodeLoad::UnknownFeature};
        if (features.emplace_back(kind->Create())->LoadFromExternalFile(stream, iParam.ProgressBar, nullptr) != 0)
            return {{}, ExitCodeLoad::Failure};
    }
    return {std::move(features), ExitCodeLoad::Success};
} catch (...) {
    HandleException();
    return {{}, ExitCodeLoad::Failure};
}

FSD::ExitCodeSave FSD::Save(const SaveInput& iParam) try {
    Replacement replacement(iParam.FilePath);
    FileContainer file(replacement.Written(), EFileOpenMode::BinaryWrite);
    ReadWrite stream;
    if (!stream.InitWriteTo(file)) return ExitCodeSave::ImpossibleToOpenFile;
    const auto& features = iParam.Features;
    const auto count = std::uint32_t(std::count_if(features.begin(), features.end(), std::identity()));
    if (stream.WriteNext(&Version, sizeof Version) != 0 || stream.WriteNext(&count, sizeof count) != 0)
        return ExitCodeSave::Failure;

    for (const GFeature* const feature : features) {
        if (!feature) continue;
        const Kind* const kind = std::ranges::find(Kinds, feature->Type, &Kind::Type);
        if (kind == std::end(Kinds)) return ExitCodeSave::Failure;
        FileBlocWrite block(stream, kind->Stored);
        const int result = feature->SaveInExternalFile(stream, nullptr, nullptr);
        if (result == Data::BinCode::Ended) return ExitCodeSave::Ended;
        if (result != Data::BinCode::Done || block.Complete() != 0) return ExitCodeSave::Failure;
    }
    return file.Close() && replacement.Finish() ? ExitCodeSave::Success : ExitCodeSave::Failure;
} catch (...) {
    HandleException();
    return ExitCodeSave::Failure;
}

}  // namespace kyl::IO::Feature
