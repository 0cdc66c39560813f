#include "kyl/data/surface/MeshExtraDataSection.h"

#include <vector>

#include "kyl/data/extradata/ExtraDataSection_internal.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/platform/LargePages.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Surface {

using Collection::TableIndexOf;
using ExtraData::PrimitiveExtraData;

namespace {

template <class Holder, class Element>
std::vector<Holder*> ExtraDataOf(const TableIndexOf<Element>& elements) {
    std::vector<Holder*> all;
    ReserveLarge(all, elements.size());
    for (Element* const e : elements) all.push_back(e ? &e->ExtraData : nullptr);
    return all;
}

}  // namespace

template <class Element>
int SaveExtraData_Tpl(const TableIndexOf<Element>& elements, IO::ReadWrite& stream, Thermometer* progress, char*) {
    General::ThermProgress step(progress, 1.0);
    const int result = ExtraData::SaveExtraDataSection(ExtraDataOf<const PrimitiveExtraData>(elements), stream);
    step.Progress(1.0, ProgressMode::Position);
    return result;
}

template <class Element>
void LoadExtraData_Tpl(const TableIndexOf<Element>& elements, IO::ReadWrite& stream, Thermometer* progress) {
    General::ThermProgress step(progress, 1.0);
    ExtraData::LoadExtraDataSection(ExtraDataOf<PrimitiveExtraData>(elements), stream);
    step.Progress(1.0, ProgressMode::Position);
}

template int SaveExtraData_Tpl(const TableIndexOf<Triangle>&, IO::ReadWrite&, Thermometer*, char*);
template int SaveExtraData_Tpl(const TableIndexOf<MeshVertex>&, IO::ReadWrite&, Thermometer*, char*);
template void LoadExtraData_Tpl(const TableIndexOf<Triangle>&, IO::ReadWrite&, Thermometer*);
template void LoadExtraData_Tpl(const TableIndexOf<MeshVertex>&, IO::ReadWrite&, Thermometer*);

}  // namespace kyl::Data::Surface
