#pragma once

#include <pictral/PictralApi.h>

// The preview side of the interface, which isn't built yet: each call answers -1, and nothing is initialised by it.
int camVynPreviewCreate(VYNNotifyCallback notify, VYNDataCallback data, VYNBoostCallback event, const KV& params,
                        int gamma);
int camVynPreviewInit(const KV& params, const VYNPipelineConfig& config, const KV& vendorTags,
                      camera_metadata* staticMetadata, const KV& extra);
int camVynPreviewStop();
int camVynPreviewDeinit();
int camVynPreviewDestroy();
int camVynReleaseBuffer(const KV& params, const object_info_t& objects, KV& answer);
int camVynSetEnableVYNPipeline(const KV& params);
int camVynSetEnableVYNAlgoNode(const KV& params);
