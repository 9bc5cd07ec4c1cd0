#pragma once

#include "client/ClientState.h"

#include <pictral/VYNMemTrace.h>

// What a process never does: its governor and the manager live as long as it.
inline void endGoverner() {
    if (!g_pGoverner) return;
    g_pGoverner->stop();
    VYN_DELETE(g_manager);
    VYN_DELETE(g_pGoverner);
}
