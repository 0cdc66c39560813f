/*
 * Loads and saves a cloud through the native methods of GCloud and turns their exceptions and
 * return numbers into exit codes. A third function reads a file with a group and counts the
 * clouds, points and extra data in it. Unexpected exceptions go to HandleException and don't reach
 * the caller.
 */
#include "kyl/io/cloud/NSD.h"

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/GCompFactory.h"
#include "kyl/data/GGroup.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/File.h"
#include "kyl/platform/Stream.h"

namespace kyl::IO::Cloud {

Container::Result<PointCloud, NSD::ExitCodeLoad> NSD::Load(const LoadInput& iParam) {
    try {
        PointCloud cloud;
        cloud.Convert().LoadCloudNSD(iParam.FilePath.ToUtf8(), iParam.ProgressBar);
        return {cloud, ExitCodeLoad::Success};
    } catch (const Exception::EFileError::E_ImpossibleToOpenFile&) {
        // Has a handler of its own, ahead of the general one, so a file that doesn't open isn't
        // passed to HandleException.
        return {{}, ExitCodeLoad::ImpossibleToOpenFile};
    } catch (...) {
        HandleException();
        // A new, empty cloud is returned, not the one that may be half filled.
        return {{}, ExitCodeLoad::Failure};
    }
}

NSD::ExitCodeSave NSD::Save(const SaveInput& iParam) {
    try {
        const GCloud& cloud = iParam.Cloud.Convert();
        // The numbers differ from those of the enum (1 here is 2 there), so they can't simply be
        // cast.
        switch (cloud.SaveNSD(iParam.FilePath.ToUtf8(), iParam.ProgressBar)) {
            case 0:
                return ExitCodeSave::Success;
            case 1:
                return ExitCodeSave::ImpossibleToOpenFile;
            default:
                return ExitCodeSave::Failure;
        }
    } catch (...) {
        HandleException();
        return ExitCodeSave::Failure;
    }
}

short CloudDataFromGGroupFileTest(bool, const wchar_t* fileName, unsigned& cloudCount, std::uint64_t& pointCount,
                                  unsigned& extraDataCount) {
    try {
        FileContainer file(KylString(fileName), EFileOpenMode::BinaryRead);
        ReadWrite stream;
        if (!stream.InitReadFrom(file)) return 1;
        if (FileBlocRead(stream).GetType() != Data::StoredType::Group) return 0;
        Data::GGroup group(1);
        // A failed read doesn't end the function: what did arrive is counted, and the result
        // decides the return value below.
        const int result = group.BinRead(stream, nullptr, nullptr);
        // Lets the group release what BinRead made. The pointers collected next are valid only as
        // long as the group is.
        group.setRecursiveM_Del(Data::GGroup::Deletes::All);

        Collection::TableSimpleOf<GCloud> clouds;
        Data::CollectClouds(group, clouds);
        // The first write to the caller's counts; returns before this point leave them alone.
        cloudCount = unsigned(clouds.size());
        pointCount = 0;
        extraDataCount = 0;
        for (const GCloud* const cloud : clouds) {
            pointCount += cloud->GetNumber();
            extraDataCount += cloud->GetExtraDataCount();
        }
        return result == 0 ? 0 : 1;
    } catch (...) {
        HandleException();
        return 1;
    }
}

}  // namespace kyl::IO::Cloud
