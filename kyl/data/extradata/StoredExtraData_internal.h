// The extra data of elements that files hold. All others are records of algorithms, which mean nothing elsewhere.
#pragma once

#include "kyl/data/extradata/PrimitiveExtraData.h"

namespace kyl::Data::ExtraData {

bool HasStoredData(const PrimitiveExtraData& data);

// Copies them, each in the place of what the other has of its type.
void CopyStoredData(const PrimitiveExtraData& from, PrimitiveExtraData& to);
void MoveStoredData(PrimitiveExtraData& from, PrimitiveExtraData& to);  // the same, but the former holder loses them
void DeleteStoredData(PrimitiveExtraData& data);

}  // namespace kyl::Data::ExtraData
