#pragma once

#include <pictral/AppRequests.h>
#include <pictral/VYNRecords.h>

namespace android {

// The watermark that the application describes in its reply to the question for one. Pixels and blocks are copies that
// the description owns.
void getSloganInfoFromApp(const TransactMap& reply, slogan_info_v& watermark);

}  // namespace android
using android::getSloganInfoFromApp;
