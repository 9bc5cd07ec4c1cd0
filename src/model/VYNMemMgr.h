#pragma once

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>

namespace android {

class VYNMemMgr {
public:
    // Deletes a traced object and nulls its pointer; 0 also for null.
    template <class T>
    static int deleteMem(T*& object) {
        VYN_DELETE(object);
        return 0;
    }

    // Logs what the tracer knows, with the totals.
    static void displayMemInfo(const char* owner, bool) {
        VYN_LOGI(LOGIC, "memory of %s", owner ? owner : "");
        VYNMemTrace::mapPrint(0);
        VYNMemTrace::mapPrint(1);
    }
};

}  // namespace android
using android::VYNMemMgr;
