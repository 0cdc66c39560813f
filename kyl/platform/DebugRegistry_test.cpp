/*
 * Exercises the way from a compiler signature to the name that a trace shows, the stack of calls
 * of each thread, the slots that hold the managers, and the switch by configuration file. The
 * registry is one object for the whole process, so what a test leaves in it stays for later ones.
 * The tests therefore rely on a slot that nobody else fills, and on EnableDebugTools not having
 * been called.
 */
#include "kyl/platform/DebugRegistry.h"

#include <gtest/gtest.h>

#include <fstream>
#include <thread>

#include "kyl/platform/Process.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::DebugTool {
namespace {

// The closing bracket is searched backwards from " [with ", so the one in "T = void(int)" is not
// taken for the end of the arguments. Its partner ends the name, which is why "operator()(int)"
// keeps its first pair. Blanks inside brackets, as in "Box<T, N>", do not start a name. A text
// without a closing bracket is returned whole, while a lone ")" leaves an empty name.
TEST(DebugRegistry, NamesOfCalls) {
    const struct {
        const char *signature, *name, *function;
    } cases[] = {
        {"int main()", "main", "main"},
        {"static kyl::Container::Result<kyl::Out, kyl::Exit> kyl::Algo::Fill::Compute(const Input&)",
         "kyl::Algo::Fill::Compute", "Compute"},
        {"std::map<int, void (*)(int)> ns::{anonymous}::Get(std::function<void(int)>, int) const",
         "ns::{anonymous}::Get", "Get"},
        {"T* ns::Box<T, N>::Find(int) [with T = void(int); int N = 3]", "ns::Box<T, N>::Find", "Find"},
        {"void (anonymous namespace)::Run()", "(anonymous namespace)::Run", "Run"},
        {"void ns::F::operator()(int)", "ns::F::operator()", "operator()"},
        {"no call", "no call", "no call"},
        {")", "", ""},
        {"", "", ""},
    };
    for (const auto& [signature, name, function] : cases) {
        // Starting at 6 shows that the count is raised first and then printed: this call is number
        // 7.
        int counter = 6;
        const auto frame = DebugToolsStackFrame::Create(signature, counter);
        EXPECT_EQ(frame.Name, name);
        EXPECT_EQ(frame.Function, function);
        EXPECT_EQ(frame.Call, name + std::string(" #7"));
        EXPECT_EQ(counter, 7);
    }
}

TEST(DebugRegistry, EachThreadHasItsStack) {
    const DebugToolsStackContainer& stack = DebugToolsMemoryManager::GetInstance().Stack();
    int counter = 0;
    const DebugToolsStack outer(DebugToolsStackFrame::Create("void Outer()", counter));
    {
        DebugToolsStack inner(DebugToolsStackFrame::Create("void Inner()", counter));
        // Replaces the top entry of the thread's stack, so it must come while inner is the
        // innermost call.
        inner.SetParameters("Inner ( a=1 )");
        EXPECT_EQ(stack.GetNames(), (std::vector<std::string>{"Outer", "Inner ( a=1 )"}));
        // The temporary thread is joined at the end of this statement, while both calls are still
        // on this thread's stack.
        std::jthread([&] { EXPECT_TRUE(stack.GetNames().empty()); });
    }
    EXPECT_EQ(stack.GetNames(), std::vector<std::string>{"Outer"});
}

struct Manager : DebugToolsManagerBase {
    explicit Manager(int& alive) : Alive(alive) { ++Alive; }
    ~Manager() override { --Alive; }
    bool GetStackInclusionFilterInformation(unsigned&, std::string&, std::string&) override { return false; }
    bool GetStackExclusionFilterInformation(std::string&) override { return false; }
    int& Alive;
};

TEST(DebugRegistry, ATypeKeepsItsFirstManager) {
    // Static, because the manager that is kept holds a reference to it until the process ends.
    static int alive = 0;
    // The highest type, hence the last of the 256 slots.
    constexpr DebugToolType type = 255;
    auto first = std::make_unique<Manager>(alive);
    const DebugToolsManagerBase* const address = first.get();
    EXPECT_EQ(DebugToolsMemoryManager::_GetSubInstance(type), nullptr);
    DebugToolsMemoryManager::GetInstance().AddInstance(type, std::move(first));
    // The exchange fails on the filled slot, so the unique_ptr still owns this manager and deletes
    // it, which brings the count back to 1.
    DebugToolsMemoryManager::GetInstance().AddInstance(type, std::make_unique<Manager>(alive));
    EXPECT_EQ(DebugToolsMemoryManager::_GetSubInstance(type), address);
    EXPECT_EQ(alive, 1);
}

TEST(DebugRegistry, AConfigurationFileEnablesTheTools) {
    const Testing::TempFolder folder;
    const std::string oldPath = GetSourcePathAsString();
    const DebugToolsMemoryManager& registry = DebugToolsMemoryManager::GetInstance();

    // The file name is appended without a separator, so the path has to end in a slash.
    SetSourcePath(folder.Path() + "/");
    EXPECT_FALSE(registry.AreDebugToolsEnabled());
    std::ofstream(folder / "other.json") << "{}";
    SetCmdLineArgs({"program", "--DebugToolsConfig", folder / "other.json"});
    EXPECT_TRUE(registry.AreDebugToolsEnabled());
    SetCmdLineArgs({"program", "--DebugToolsConfig=" + folder.Path()});
    EXPECT_FALSE(registry.AreDebugToolsEnabled());  // a folder is no file
    std::ofstream(folder / "DebugToolsConfig.json") << "{}";
    // The option still names the folder; the file beside the program is now enough.
    EXPECT_TRUE(registry.AreDebugToolsEnabled());

    // Later tests should find neither the option nor the temporary folder.
    SetCmdLineArgs({"program"});
    SetSourcePath(oldPath);
}

}  // namespace
}  // namespace kyl::DebugTool
