/*
 * Exercises a queue of untyped pointers that is filled and emptied at either end, its elements
 * carrying an optional sequence id. The fixture stores addresses of plain ints, so a pointer that
 * comes back turns into its index and a drained queue into a list of indices. Tests look at the
 * result of a call and then at what it left behind.
 */
#include <pictral/VYNQueue.h>

#include <pictral/VYNMemTrace.h>

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

struct Queue : testing::Test {
    VYNQueue queue;
    int items[8]{};

    int index(void* data) const { return data ? static_cast<int>(static_cast<int*>(data) - items) : -1; }
    // Items 0, 1, ... from head to tail with these sequence ids.
    void fill(std::initializer_list<uint64_t> ids) {
        int next = 0;
        for (const uint64_t id : ids) ASSERT_TRUE(queue.enqueueTail(&items[next++], id));
    }
    std::vector<int> drain() {
        // Null is a legal element, so the end shows in isEmpty() and not in a null result.
        std::vector<int> order;
        while (!queue.isEmpty()) order.push_back(index(queue.dequeue(true)));
        return order;
    }
    // The elements point into an array of this fixture, not to blocks that could be freed, so none
    // may stay queued.
    ~Queue() override { drain(); }
};

TEST_F(Queue, KeepsItsEndsApart) {
    queue.enqueueTail(&items[1]);
    queue.enqueueTail(&items[2]);
    queue.enqueueHead(&items[0]);
    queue.enqueueTail(nullptr);
    EXPECT_EQ(queue.getCurrentSize(), 4);
    EXPECT_EQ(index(queue.peek(0)), 0);
    // Index 3 lies inside and holds the null element, while -1 and 4 lie outside. The caller can't
    // tell them apart.
    for (const int outside : {-1, 3, 4}) EXPECT_EQ(queue.peek(outside), nullptr);
    EXPECT_EQ(queue.dequeue(false), nullptr);
    EXPECT_EQ(index(queue.dequeue(false)), 2);
    EXPECT_EQ(index(queue.fetch(1)), 1);
    EXPECT_EQ(queue.fetch(1), nullptr);
    EXPECT_EQ(drain(), (std::vector<int>{0}));
    EXPECT_EQ(queue.dequeue(true), nullptr);
}

TEST_F(Queue, RemovesEveryElementWithTheData) {
    fill({1, 2});
    queue.enqueueTail(&items[0]);
    queue.enqueueTail(nullptr);
    // The result is 0 here as well as after a real removal, so the size and the order have to show
    // the difference.
    EXPECT_EQ(queue.remove(nullptr), 0);
    EXPECT_EQ(queue.getCurrentSize(), 4);
    EXPECT_EQ(queue.remove(&items[0]), 0);
    EXPECT_EQ(drain(), (std::vector<int>{1, -1}));
}

TEST_F(Queue, TakesTheLastOfTheFirstRunOfASequence) {
    // In 5, 7, 5, 7 the search ends with the first run: item 1 is taken and the later 7 stays.
    const struct {
        std::initializer_list<uint64_t> ids;
        int taken;
    } cases[] = {{{5, 7, 7, 9}, 2}, {{7, 7}, 1}, {{5, 9}, -1}, {{5, 7, 5, 7}, 1}, {{}, -1}};
    for (const auto& c : cases) {
        fill(c.ids);
        EXPECT_EQ(index(queue.popBackSq(7)), c.taken);
        EXPECT_EQ(drain().size(), c.ids.size() - (c.taken >= 0));
    }
}

TEST_F(Queue, SearchesFromTheTailByPredicate) {
    const auto withId = [this](int wanted) {
        return
            [this, wanted](void* data, const std::string& key) { return key == "k" && items[index(data)] == wanted; };
    };
    fill({0, 0, 0, 0});
    items[0] = items[2] = 1;
    items[3] = 2;
    queue.enqueueTail(nullptr);  // never offered to a predicate
    EXPECT_EQ(queue.getLastBurstCmd(withId(3), "k"), nullptr);
    EXPECT_EQ(index(queue.getLastBurstCmd(withId(1), "k")), 2);
    // The first predicate is tried on the whole queue before the second, so item 0 wins although
    // item 3 is nearer to the tail. With no 1 left, the next call falls back to item 3.
    EXPECT_EQ(index(queue.getMultiBurstCaptureQuickCmd(withId(1), withId(2), "k")), 0);
    EXPECT_EQ(index(queue.getMultiBurstCaptureQuickCmd(withId(1), withId(2), "k")), 3);
    EXPECT_EQ(queue.getCurrentSize(), 2);
}

TEST_F(Queue, FlushFreesAndDisables) {
    VYNMemTrace::s_dumpEnable = true;
    queue.enqueueTail(VYN_MALLOC(100));
    queue.enqueueHead(nullptr);
    EXPECT_GE(VYNMemTrace::s_nativeUsingSize, 100u);
    queue.flush();
    EXPECT_EQ(VYNMemTrace::s_nativeUsingSize, 0u);
    // After flush() the queue refuses elements until init() opens it again.
    EXPECT_FALSE(queue.enqueueTail(&items[0]));
    EXPECT_EQ(VYNMemTrace::s_nativeUsingSize, 0u);
    EXPECT_TRUE(queue.isEmpty());
    queue.flush();
    queue.init();
    EXPECT_TRUE(queue.enqueueTail(&items[0]));
}

}  // namespace
