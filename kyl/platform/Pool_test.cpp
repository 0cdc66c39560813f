/*
 * Fills pooled objects with a number of their own and checks it again later, so that memory handed
 * out twice or overwritten by a neighbour shows up as a wrong value. The check sits in the
 * destructor of the test object, so deleting one is a test too. On that base, objects outlive
 * their reserves, pass between threads, and come and go in bulk while the reserved memory is
 * measured.
 */
#include "kyl/platform/Pool.h"

#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <memory>
#include <thread>
#include <vector>

#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/LinkedObject.h"
#include "kyl/platform/PoolReserve.h"
#include "kyl/testing/Random.h"

namespace kyl {
namespace {

template <std::size_t Words>
struct Numbers : PooledObject {
    std::array<std::uint64_t, Words> values;
    explicit Numbers(std::uint64_t value) { values.fill(value); }
    ~Numbers() {
        for (std::uint64_t v : values) EXPECT_EQ(v, values[0]);
    }
};

// Reserves within each other, one of them for far more than is made.
TEST(Pool, ObjectsOutliveTheReserveThatTheyCameFrom) {
    constexpr std::size_t Count = 150'000;
    std::vector<std::unique_ptr<Numbers<15>>> made;
    {
        PoolReserve outer;
        outer.TopUp(std::size_t(1) << 50);
        {
            PoolReserve inner;
            while (made.size() < Count) {
                inner.TopUp((Count - made.size()) * sizeof(Numbers<15>));
                // The argument is evaluated before push_back grows the vector, so object i holds
                // i, which the last loop relies on.
                made.push_back(std::make_unique<Numbers<15>>(made.size()));
            }
        }
        while (made.size() < 2 * Count) made.push_back(std::make_unique<Numbers<15>>(made.size()));
    }
    EXPECT_EQ(PoolReserve::TakeChunk(), nullptr);
    for (std::size_t i = 0; i < made.size(); ++i) ASSERT_EQ(made[i]->values[0], i);
}

// Threads make and delete objects of several sizes, also those of each other.
TEST(Pool, ObjectsOfManyThreadsStayApart) {
    std::array<std::atomic<Numbers<11>*>, 64> shared{};
    std::vector<std::thread> threads;
    for (unsigned seed = 1; seed <= 4; ++seed) {
        threads.emplace_back([&shared, seed] {
            Testing::Random random(seed);
            std::vector<std::unique_ptr<Numbers<8>>> own;
            for (std::uint64_t i = 0; i < 50'000; ++i) {
                // The exchange hands an old pointer to just one thread, so none is deleted twice,
                // and often that isn't the thread that made it.
                delete shared[random() % shared.size()].exchange(new Numbers<11>(i * seed));
                if (random() % 3) own.push_back(std::make_unique<Numbers<8>>(~i * seed));
                // Swapped to the end first, an object from the middle goes without moving the
                // others.
                if (random() % 2 && !own.empty()) std::swap(own[random() % own.size()], own.back()), own.pop_back();
            }
        });
    }
    for (std::thread& t : threads) t.join();
    for (auto& object : shared) delete object.exchange(nullptr);
}

TEST(Pool, GivesMemoryBack) {
    const std::size_t before = PooledObject::GetReservedMemory();
    // Memory that is neither given back nor used again would add up over the rounds.
    for (int round = 0; round < 3; ++round) {
        std::vector<std::unique_ptr<Numbers<5>>> objects;
        for (std::uint64_t i = 0; i < 500'000; ++i) objects.push_back(std::make_unique<Numbers<5>>(i));
        // Zero while the objects live means that their memory isn't counted by any pool.
        if (PooledObject::GetReservedMemory() == 0) GTEST_SKIP() << "no pools in this build";
        // 500,000 times five numbers of 8 bytes are 20 MB; the upper limit leaves 10 bytes of
        // overhead for each object.
        EXPECT_GE(PooledObject::GetReservedMemory() - before, 20'000'000u);
        EXPECT_LE(PooledObject::GetReservedMemory() - before, 25'000'000u);
        objects.clear();
        EXPECT_LE(PooledObject::GetReservedMemory() - before, 5'000'000u);
    }
}

TEST(Pool, LargeObjects) {
    struct Linked : LinkedObject {
        std::array<std::uint64_t, 17> values;
    };
    std::make_unique<Numbers<1000>>(7u);
    EXPECT_THROW(std::make_unique<Linked>(), Exception::E_InconsistentValue);
}

}  // namespace
}  // namespace kyl
