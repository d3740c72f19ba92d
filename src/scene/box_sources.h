// The values that determine the box of an object. Processors that read its place or size, with the object as
// their input, depend on them.
//
// They are the object's state and geometry, and for a group also those of its members and whether these are
// visible.
#pragma once

#include <functional>

class CZIOEntity;
class CZObject;
struct CZSlot;

// Whether a parameter of an object tells the place or size of its box.
bool ZIsBoxParam(int paramId);

void ZForEachBoxSource(const CZObject& object, const std::function<void(const CZSlot&)>& visit);
// The reverse: visits the objects whose box depends on a parameter of an entity.
void ZForEachBoxOwner(const CZIOEntity& source, int paramId,
                      const std::function<void(const CZObject*)>& visit);
