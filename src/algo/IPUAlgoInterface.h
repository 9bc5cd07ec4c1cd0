#pragma once

#include <pictral/VYNParamsHolder.h>
#include <pictral/companion/quillalgos.h>

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

namespace android {

// Runs algorithms on a single image of the application. The parameters name them ("capture_algo_list") and the image.
// One call at a time.
class IPUAlgoInterface {
public:
    using Params = std::shared_ptr<VYNParamsHolder>;

    explicit IPUAlgoInterface(void* library);

    void init(Params params);
    void uninit(Params params);
    // False: none ran, so that there is no output, or one failed. Its error also reaches the client with the next
    // result.
    bool process(Params params);

private:
    template <class F>
    void forEachAlgo(const Params& params, uint32_t timerType, F run);
    const IPUAlgoInterfaceFunc* entryOf(AlgoType type) const;  // null: the library can't do it

    std::vector<IPUAlgoInterfaceFunc> m_entries;
    std::array<uint32_t, 94> m_initFlag{};  // users of each algorithm
};

}  // namespace android
using android::IPUAlgoInterface;
