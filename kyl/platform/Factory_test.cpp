/*
 * Registers small product classes and checks the ids, labels and objects that the factory gives
 * for them. Each number N makes a class of its own, and RegisterProduct ties it to a label and to
 * its two creating functions. Registrations last as long as the process, so the tests use separate
 * numbers and labels. Created products belong to the caller, hence the unique_ptr around them.
 */
#include "kyl/platform/Factory.h"

#include <gtest/gtest.h>

#include <limits>
#include <memory>
#include <set>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "kyl/platform/table/TableCluster.h"

namespace kyl::General {
namespace {

template <int N>
struct Product : IFactoryProduct {
    int GetPID() const override { return GetFactoryTypeId<Product>(); }
};

template <int N>
IFactoryProduct* CreateOne() {
    return new Product<N>;
}

template <int N>
bool CreateMany(unsigned count, ProductTable& table) {
    // The table needs its full size before the loop, which writes by index.
    table.Resize(count);
    for (unsigned i = 0; i < count; ++i) table[i] = CreateOne<N>();
    return table.size() == count;
}

template <int N>
int RegisterProduct(const char* label) {
    return IFactory::GetInstance().Register(typeid(Product<N>), label, {CreateOne<N>, CreateMany<N>});
}

TEST(Factory, AClassKeepsItsFirstIdAndLabel) {
    IFactory& factory = IFactory::GetInstance();
    // This reserves an id without marking the class as registered, so lookups by id still return
    // null.
    const int early = factory.GetTypeId(typeid(Product<1>));  // asked for before it is registered
    EXPECT_FALSE(factory.IsKnown(early));
    EXPECT_EQ(factory.Create(early), nullptr);

    EXPECT_EQ(RegisterProduct<1>("Product one"), early);
    EXPECT_EQ(RegisterProduct<1>("another name"), early);
    EXPECT_EQ(*factory.GetLabel(early), "Product one");
    // The second registration was ignored as a whole, so its label never reached the label map.
    EXPECT_EQ(factory.GetTypeId("another name"), -1);

    const std::unique_ptr<IFactoryProduct> product(factory.Create(early));
    EXPECT_EQ(product->GetPID(), early);
}

TEST(Factory, OfTwoClassesWithOneLabelTheFirstAnswers) {
    const int first = RegisterProduct<2>("shared label");
    const int second = RegisterProduct<3>("shared label");
    EXPECT_NE(first, second);
    EXPECT_EQ(IFactory::GetInstance().GetTypeId("shared label"), first);
    // The label map keeps the first class, but the second still carries the label in its own
    // entry.
    EXPECT_EQ(*IFactory::GetInstance().GetLabel(second), "shared label");
}

TEST(Factory, IdsThatWereNeverGivenAreUnknown) {
    // Negative ids have the top bit set and fall into block 32, which stays empty. The other two
    // fall into blocks 17 and 31, which are not allocated until ids reach 65536 and 2^30.
    for (const int id : {-1, std::numeric_limits<int>::min(), 100000, std::numeric_limits<int>::max()}) {
        EXPECT_FALSE(IFactory::GetInstance().IsKnown(id)) << id;
        EXPECT_EQ(IFactory::GetInstance().Create(id), nullptr) << id;
    }
}

TEST(Factory, ManyProductsAreMadeByLabel) {
    const int id = RegisterProduct<4>("by the dozen");
    ProductTable table;
    // The unknown label becomes id -1, for which no class is found, so the table is not touched.
    EXPECT_FALSE(IFactory::GetInstance().Create("nobody's label", 12, table));
    EXPECT_TRUE(IFactory::GetInstance().Create("by the dozen", 12, table));
    ASSERT_EQ(table.size(), 12u);
    for (std::size_t i = 0; i < table.size(); ++i) {
        const std::unique_ptr<IFactoryProduct> product(table[i]);
        EXPECT_EQ(product->GetPID(), id);
    }
}

template <int... N>
std::vector<int> RegisterMany(std::integer_sequence<int, N...>) {
    // The offset of 100 keeps these classes apart from those of the other tests.
    return {RegisterProduct<100 + N>(("many " + std::to_string(N)).c_str())...};
}

TEST(Factory, ThreadsThatRegisterTheSameClassesAgree) {
    std::vector<std::vector<int>> ids(4);
    {
        // The threads are joined when this vector goes out of scope, before the ids are compared
        // below. Each thread writes only its own element of ids.
        std::vector<std::jthread> threads;
        for (auto& own : ids) {
            threads.emplace_back([&own] {
                own = RegisterMany(std::make_integer_sequence<int, 100>());
                for (const int id : own) {
                    const std::unique_ptr<IFactoryProduct> product(IFactory::GetInstance().Create(id));
                    ASSERT_TRUE(product);
                    EXPECT_EQ(product->GetPID(), id);
                }
            });
        }
    }
    EXPECT_EQ(std::set<int>(ids[0].begin(), ids[0].end()).size(), 100u);
    // Threads may interleave, so the ids need not be consecutive, but each class must have the
    // same one everywhere.
    for (const auto& other : ids) EXPECT_EQ(other, ids[0]);
}

}  // namespace
}  // namespace kyl::General
