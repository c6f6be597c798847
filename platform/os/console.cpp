#include <sim.h>
