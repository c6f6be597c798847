// Which registers the driver writes on each chip family.
#pragma once

#include <cstdint>

namespace Card {

bool RegisterExists(int chipFamily, uint32_t address);

}  // namespace Card
