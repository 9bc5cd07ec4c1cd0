/*
 * Collects error codes by type and checks the key and value pairs that one call hands out and
 * clears.
 */
#include "base/VYNErrorCode.h"

#include <gtest/gtest.h>

namespace {

TEST(ErrorCode, IsCollectedOnceAndDeliveredOnce) {
    VYNErrorCode::setErrorCode(ERROR_MAP_FRAMEWORK, 10000, 5, false);
    VYNErrorCode::setErrorCode(ERROR_MAP_CAPTURE, 82, -3, false);
    VYNErrorCode::setErrorCode(ERROR_MAP_CAPTURE, 7, 2, true);
    VYNErrorCode::setErrorCode(ERROR_MAP_CAPTURE, 7, 1, false);
    VYNErrorCode::setErrorCode(ERROR_MAP_CAPTURE, 7, 2, false);
    VYNErrorCode::setErrorCode(3, 1, 1, true);
    VYNErrorCode::setErrorCode(-1, 1, 1, true);

    std::vector<params_key_value_t> list = {{"earlier", "pair"}};
    bool trigger = false;
    VYNErrorCode::getErrorCodeList(list, trigger);
    EXPECT_TRUE(trigger);
    ASSERT_EQ(list.size(), 3u);
    EXPECT_EQ(list[1].key, "capture_error_code");
    // Codes are sorted, so 7 comes before 82, while the values of a code keep their order of
    // arrival. The repeated 7:2 is dropped, and types 3 and -1 add no pair.
    EXPECT_EQ(list[1].value, "7:2,1;82:-3");
    EXPECT_EQ(list[2].key, "framework_error_code");
    EXPECT_EQ(list[2].value, "10000:5");

    VYNErrorCode::getErrorCodeList(list, trigger);
    EXPECT_FALSE(trigger);
    EXPECT_EQ(list.size(), 3u);
}

}  // namespace
