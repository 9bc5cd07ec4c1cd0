// Which initialisations a stored capture can share.

#include "deferred/DeferJobEnv.h"

#include <gtest/gtest.h>

namespace {

// Asks isSameSence() whether a candidate fits the reference: keys that it lacks or leaves empty
// don't matter, nor does the zoom. Of two camera ids the last counts, so "0" fits and "1" does
// not.
TEST(Scenes, AreTheSameWhenNothingElseIsAskedFor) {
    const KV reference{{"camera_id", "1"}, {"camera_id", "0"}, {"capture_algo_list", "a"}};
    const struct {
        KV candidate;
        bool expected;
    } cases[] = {
        {{}, true},
        {{{"camera_id", "0"}, {"zoom_ratio", "2"}}, true},
        {{{"camera_id", "1"}}, false},
        {{{"camera_id", "0"}, {"capture_algo_list", "a,b"}}, false},
        {{{"capture_mode", "common"}}, false},
        {{{"capture_mode", ""}}, true},
    };
    for (const auto& [candidate, expected] : cases)
        EXPECT_EQ(DeferJobEnv::isSameSence(reference, candidate), expected) << candidate.size();
}

}  // namespace
