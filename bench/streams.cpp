// A record moved value by value: through a stream, through stdio, and merely copied in memory.
// The file lies in the system's cache; each value has the size given, and each run moves 16 MB.
#include <benchmark/benchmark.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

#include "kyl/platform/File.h"
#include "kyl/platform/Stream.h"

namespace {

using namespace kyl::IO;

constexpr std::size_t Total = 16'000'000;

// A file of that many bytes, removed at the end.
const std::string& File() {
    struct Owner {
        std::string path = (GetTempDir() / ("kyl_bench_streams" + std::to_string(getpid()))).ToUtf8();
        Owner() { kyl::General::Buffer::SaveToFile(std::vector<std::uint8_t>(Total), path); }
        ~Owner() { RemoveFile(path); }
    };
    static const Owner owner;
    return owner.path;
}

template <std::size_t Size>
struct Value {
    char bytes[Size] = {};
};

template <std::size_t Size>
void Finish(benchmark::State& state) {
    state.SetItemsProcessed(state.iterations() * (Total / Size));
    state.SetBytesProcessed(state.iterations() * Total);
}

template <std::size_t Size>
void ReadStream(benchmark::State& state) {
    for (auto _ : state) {
        FileContainer file(File(), EFileOpenMode::BinaryRead);
        ReadWrite stream;
        stream.InitReadFrom(file);
        Value<Size> value;
        for (std::size_t i = 0; i < Total / Size; ++i) {
            if (stream.ReadNext(&value, Size) != 0) return state.SkipWithError("short read");
            benchmark::DoNotOptimize(value);
        }
    }
    Finish<Size>(state);
}

template <std::size_t Size>
void ReadStdio(benchmark::State& state) {
    for (auto _ : state) {
        std::FILE* file = std::fopen(File().c_str(), "rb");
        Value<Size> value;
        for (std::size_t i = 0; i < Total / Size; ++i) {
            if (std::fread(&value, Size, 1, file) != 1) return state.SkipWithError("short read");
            benchmark::DoNotOptimize(value);
        }
        std::fclose(file);
    }
    Finish<Size>(state);
}

template <std::size_t Size>
void ReadMemory(benchmark::State& state) {
    const std::vector<char> bytes(Total);
    for (auto _ : state) {
        Value<Size> value;
        for (std::size_t i = 0; i < Total / Size; ++i) {
            std::memcpy(&value, bytes.data() + i * Size, Size);
            benchmark::DoNotOptimize(value);
        }
    }
    Finish<Size>(state);
}

template <std::size_t Size>
void WriteStream(benchmark::State& state) {
    for (auto _ : state) {
        FileContainer file(File(), EFileOpenMode::BinaryUpdate);
        ReadWrite stream;
        stream.InitWriteTo(file);
        Value<Size> value;
        for (std::size_t i = 0; i < Total / Size; ++i) {
            benchmark::DoNotOptimize(value);
            if (stream.WriteNext(&value, Size) != 0) return state.SkipWithError("failed write");
        }
    }
    Finish<Size>(state);
}

template <std::size_t Size>
void WriteStdio(benchmark::State& state) {
    for (auto _ : state) {
        std::FILE* file = std::fopen(File().c_str(), "r+b");
        Value<Size> value;
        for (std::size_t i = 0; i < Total / Size; ++i) {
            benchmark::DoNotOptimize(value);
            if (std::fwrite(&value, Size, 1, file) != 1) return state.SkipWithError("failed write");
        }
        std::fclose(file);
    }
    Finish<Size>(state);
}

BENCHMARK(ReadStream<4>);
BENCHMARK(ReadStdio<4>);
BENCHMARK(ReadMemory<4>);
BENCHMARK(ReadStream<24>);
BENCHMARK(ReadStdio<24>);
BENCHMARK(ReadMemory<24>);
BENCHMARK(WriteStream<4>);
BENCHMARK(WriteStdio<4>);
BENCHMARK(WriteStream<24>);
BENCHMARK(WriteStdio<24>);

// Lines of a text file, as all readers of text formats take them.
template <bool Stdio>
void ReadLines(benchmark::State& state) {
    const std::string path = File() + ".txt";
    std::string text;
    while (text.size() < Total) text += "12.345678 -23.456789 0.123456\n";
    kyl::General::Buffer::SaveToFile({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()}, path);
    char line[256];
    for (auto _ : state) {
        if constexpr (Stdio) {
            std::FILE* file = std::fopen(path.c_str(), "rb");
            while (std::fgets(line, sizeof line, file)) benchmark::DoNotOptimize(line);
            std::fclose(file);
        } else {
            FileContainer file(path, EFileOpenMode::TextRead);
            while (file.GetString(line, sizeof line)) benchmark::DoNotOptimize(line);
        }
    }
    RemoveFile(path);
    state.SetBytesProcessed(state.iterations() * text.size());
}
BENCHMARK(ReadLines<false>);
BENCHMARK(ReadLines<true>);

}  // namespace
