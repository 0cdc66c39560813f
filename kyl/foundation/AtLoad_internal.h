// What the library does when it is loaded, before any of its functions can be called.
//
// Static objects do it, each in the source that it belongs to. The linker chooses their order from source to source.
// Where that order shows, the object names its step, and steps follow one another as listed here:
//
//     KYL_AT_LOAD(StoredTypes) const auto Registrations = RegisterAll();
//
// Such objects are built before all other static objects of the library and destroyed after them. So they may use
// constants and function-local statics, and nothing else that is built at load.
#pragma once

namespace kyl {

enum class LoadStep {
    StoredTypes,  // classes whose data stand in files, in the order of the classes' ids
};

}  // namespace kyl

// Numbers up to 100 belong to the compiler.
#define KYL_AT_LOAD(step) [[gnu::init_priority(101 + int(::kyl::LoadStep::step))]]
