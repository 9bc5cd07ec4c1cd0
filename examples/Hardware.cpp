/*
 * Holds an OfflineCamera for as long as the object lives, if one is wanted; without it there are
 * no tags and no report.
 */
#include "Hardware.h"

#include <OfflineCamera.h>

#include <cstdio>
#include <string>

Hardware::Hardware(bool isWanted) {
    if (isWanted) mCamera = std::make_unique<standin::OfflineCamera>();
}
// Defined here because the unique_ptr needs the complete OfflineCamera to delete it.
Hardware::~Hardware() = default;

KV Hardware::vendorTags() const {
    KV tags;
    if (!mCamera) return tags;
    for (const auto& [name, id] : standin::OfflineCamera::vendorTags()) tags.push_back({name, std::to_string(id)});
    return tags;
}

void Hardware::report() const {
    if (!mCamera) return;
    const bool hasEncoded = mCamera->counts().jpegs > 0;
    puts(hasEncoded ? "The camera hardware encoded the picture" : "The picture was encoded in software");
}
