/*
 * Ends the handling of extra data of cloud points in NotBuiltYet, from construction and growth to
 * copying, compaction and comparison. As no constructor gets past that call, there is no finished
 * object on which the other members could run.
 */
#include "kyl/data/cloud/GCloudExtraDataContainer.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Cloud {

using Other = const GCloudExtraDataContainer&;
// One text for the whole class: it tells that extra data was needed, but not which member was
// called.
constexpr const char* Name = "extra data of cloud points";

// m_Elements is initialised with 1 before the body runs, so it is already built when NotBuiltYet
// is called.
GCloudExtraDataContainer::GCloudExtraDataContainer() : m_Elements(1) { NotBuiltYet(Name); }
GCloudExtraDataContainer::GCloudExtraDataContainer(int, std::size_t) : m_Elements(1) { NotBuiltYet(Name); }
GCloudExtraDataContainer::GCloudExtraDataContainer(Other) : m_Elements(1) { NotBuiltYet(Name); }
// Defaulted rather than sent to NotBuiltYet: destructors are noexcept by default, so an exception
// leaving one would end the program.
GCloudExtraDataContainer::~GCloudExtraDataContainer() = default;
std::uint64_t GCloudExtraDataContainer::GetMemorySize() const { NotBuiltYet(Name); }
std::size_t GCloudExtraDataContainer::NewElement(bool) { NotBuiltYet(Name); }
void* GCloudExtraDataContainer::SetElement(std::size_t, const void*) { NotBuiltYet(Name); }
void* GCloudExtraDataContainer::SetLastElement(const void*, const Matrix3x4&) { NotBuiltYet(Name); }
std::size_t GCloudExtraDataContainer::DeleteLastElement() { NotBuiltYet(Name); }
bool GCloudExtraDataContainer::Resize(std::size_t) { NotBuiltYet(Name); }
bool GCloudExtraDataContainer::CopyBlock(std::size_t, std::size_t, std::size_t) { NotBuiltYet(Name); }
void GCloudExtraDataContainer::CompactTables(const LightTableOfBit&) { NotBuiltYet(Name); }
int GCloudExtraDataContainer::CopyDataFrom(Other, const LightTableOfBit&) { NotBuiltYet(Name); }
void GCloudExtraDataContainer::TransformExtraData(const Matrix3x4&, const Matrix3x4&) { NotBuiltYet(Name); }
bool GCloudExtraDataContainer::IsCompatible(Other) const { NotBuiltYet(Name); }
bool GCloudExtraDataContainer::IsEqual(Other, Other) { NotBuiltYet(Name); }

}  // namespace kyl::Data::Cloud
