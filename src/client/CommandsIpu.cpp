/*
 * Passes the single-image commands on to the ipuVyn functions through one template. It turns the
 * request's entries into a parameter holder, swaps image arrays for copies, calls the function,
 * and answers with its result and chosen parameters. The holder is new for each command, so
 * nothing is kept here from create to destroy.
 */
#include "client/Commands.h"

#include "base/VYNText.h"
#include "client/IpuInstances.h"
#include "client/ResultDelivery.h"

#include <pictral/IpuApi.h>
#include <pictral/VYNDataUtils.h>

#include <initializer_list>

namespace android {
namespace {

// The first key gets the result, the others what the call has left in the parameters.
template <class F>
void executeWithParams(const TransactMap& in, TransactMap& out, const char* name,
                       std::initializer_list<const char*> keys, F call) {
    if (in.empty()) return;
    VYNDataUtils::printfParams(in, name);
    const IpuParams params = std::make_shared<VYNParamsHolderImpl>();
    for (const auto& [key, values] : in) VYNDataUtils::convertToKeyVal(key, values, params);
    // An entry is replaced when getImgBuff returns something other than 0; otherwise it stays as
    // it was.
    for (const auto& [key, value] : params->getParamsMap())
        if (containsSubStr(key, "BYTE_BASIC_ARRAY"))
            if (const int64_t copy = getImgBuff(params, value)) params->set(key, copy);
    // keys must not be empty: its first entry is used unchecked.
    out[*keys.begin()] = {std::to_string(call(params))};
    // Read after the call, which may have set them. A key that is absent is left out of the
    // answer.
    for (const char* const* key = keys.begin() + 1; key != keys.end(); ++key)
        if (params->contains(*key)) out[*key] = {params->get(*key)};
}

}  // namespace

void ipu_cmd_create(TransactMap& in, TransactMap& out) {
    // The lambda adds the data callback, so that create fits the template's call with one
    // argument.
    executeWithParams(in, out, __func__, {"create_result_INT_BASIC_", "create_unitptr_LONG_BASIC_"},
                      [](const IpuParams& params) { return ipuVynCreate(params, custom_data_callback); });
}

void ipu_cmd_algoInit(TransactMap& in, TransactMap& out) {
    executeWithParams(in, out, __func__, {"algoinit_result_INT_BASIC_"}, ipuVynInit);
}

void ipu_cmd_processImage(TransactMap& in, TransactMap& out) {
    executeWithParams(
        in, out, __func__,
        {"processImage_result_INT_BASIC_", "processImage_has_face_INT_BASIC_", "refBitmap_BITMAP_OBJECT_",
         "back_blur_process_linear_mask_result_BITMAP_OBJECT_", "front_blur_process_linear_mask_result_BITMAP_OBJECT_"},
        ipuVynProcess);
}

void ipu_cmd_algoUninit(TransactMap& in, TransactMap& out) {
    executeWithParams(in, out, __func__, {"uninit_result_INT_BASIC_"}, ipuVynDeinit);
}

void ipu_cmd_destroy(TransactMap& in, TransactMap& out) {
    executeWithParams(in, out, __func__, {"destroy_result_INT_BASIC_"}, ipuVynDestroy);
}

}  // namespace android
