/*
 * An empty message type, which gives notify its parameter but carries no content.
 */
#pragma once

namespace aidl::android::hardware::camera::device {

struct NotifyMsg {};

}  // namespace aidl::android::hardware::camera::device
