// Vertices that follow each other in a list, stored as the chip takes them.
#pragma once

#include "dlist/records.h"

// The bytes of a list's records once its vertices are packed.
uint64_t PackedSize(const ListRecord* first, const ListRecord* end);
// Copies the records so.
void PackRecords(GLContext* context, const ListRecord* first, const ListRecord* end, void* out);
