// Components as bytes, and back through the factory.
//
//     const ReadBack read(Stored(plane));
//     ASSERT_EQ(read.Result, BinCode::Done);
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <typeindex>

#include "kyl/data/GCompFactory.h"
#include "kyl/data/GGroup.h"
#include "kyl/testing/MemoryStream.h"

namespace kyl::Testing {

inline std::string Stored(const Data::GComp& component) {
    MemoryStream stream;
    EXPECT_EQ(component.BinSave(stream, nullptr, nullptr), Data::BinCode::Done);
    return stream.Bytes;
}

// What reading a block gives; an exception counts as Failed. A group owns its members.
struct ReadBack {
    int Result = Data::BinCode::Failed;
    std::type_index Thrown = typeid(void);
    int Type = 0;
    std::unique_ptr<Data::GComp> Component;
    std::size_t Position = 0;  // of the stream, afterwards

    explicit ReadBack(std::string bytes) {
        MemoryStream stream(std::move(bytes));
        Data::GComp* component = nullptr;
        try {
            Result = Data::IGCompFactory::GetInstance()->ReadComponent(stream, Type, component, nullptr);
        } catch (const std::exception& e) {
            Thrown = typeid(e);
            EXPECT_EQ(component, nullptr);
        }
        Position = stream.Position;
        Component.reset(component);
        if (auto* const group = As<Data::GGroup>()) group->setRecursiveM_Del(1);
    }
    template <class T>
    T* As() const {
        return dynamic_cast<T*>(Component.get());
    }
};

}  // namespace kyl::Testing
