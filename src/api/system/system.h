#pragma once

#include "api/integration/core.h"

namespace ork2 {

// What Security has been told for the whole player.
struct SecuritySettings : ApiService {
    using ApiService::ApiService;

    bool refusesOrk1Movies = false;  // in Loaders
};

}  // namespace ork2
