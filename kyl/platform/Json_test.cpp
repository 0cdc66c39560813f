/*
 * Checks that values are found by path and that unreadable input gives a null value instead of an
 * exception or half a document. Load sends each text through a real file, so reading and parsing
 * are tested together.
 */
#include "kyl/platform/Json.h"

#include <gtest/gtest.h>
#include <json/json.h>

#include <fstream>
#include <string>

#include "kyl/platform/File.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::IO {
namespace {

Json::Value Load(const std::string& text) {
    const Testing::TempFolder folder;
    // The unnamed stream is closed at the end of this statement, so the whole text is in the file
    // before it is read.
    std::ofstream(folder / "document.json", std::ios::binary) << text;
    return JSON::LoadFromFile(FilePath::FromUtf8(folder / "document.json"));
}

TEST(Json, ValuesAreFoundByPath) {
    const Json::Value document = Load(R"({"SDK": {"Log": {"Level": 3, "Nothing": null}}} // the end)");
    const Json::Value* const log = JSON::Get(document, "/SDK/Log");
    ASSERT_TRUE(log);
    EXPECT_EQ(JSON::Get(*log, "/Level")->asInt(), 3);
    EXPECT_TRUE(JSON::Get(*log, "/Nothing")->isNull());
    EXPECT_EQ(JSON::Get(document, ""), &document);
    // Level is a number and has no members, "Lo" is only part of a name, and "/" asks for a member
    // with an empty name, unlike "".
    for (const char* absent : {"/SDK/Dump", "/SDK/Log/Level/3", "/SDK/Log/Nothing/x", "/Log", "/SDK/Lo", "/"})
        EXPECT_FALSE(JSON::Get(document, absent)) << absent;
}

TEST(Json, WhatCannotBeReadIsNull) {
    const struct {
        const char* name;
        std::string text;
    } cases[] = {
        {"empty", ""},
        {"cut off", R"({"SDK": {"Log": )"},
        {"nested without end", std::string(1'000'000, '[')},
        {"objects without end",
         [] {
             std::string s;
             for (int i = 0; i < 100'000; ++i) s += "{\"a\":";
             return s;
         }()},
        {"zeros", std::string(1000, '\0')},
    };
    for (const auto& [name, text] : cases) EXPECT_TRUE(Load(text).isNull()) << name;
    EXPECT_TRUE(JSON::LoadFromFile(FilePath::FromUtf8("/no/such/file")).isNull());
    EXPECT_TRUE(JSON::LoadFromFile(FilePath::FromUtf8("/dev/zero")).isNull());
}

}  // namespace
}  // namespace kyl::IO
