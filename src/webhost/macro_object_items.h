// The items of a macro object: parts that a page can change, such as the cover of a seat.
//
// The object's stream names its items "Item_Seat". An item is a material, a picture that materials show until
// the page replaces it, or an object. The page writes the item's name in brackets after a property:
// "Mat[Seat]".
#pragma once

#include <string>

class CZMaterial;
class CZObject;
class CZWebIntegrationMgr;

// Finds the material of an item, or the first one that came with its picture, if the object or anything in it
// uses the material. Returns kZFailed for a property without an item, and kZUnknownParam when there is no
// such material.
int ZFindItemMaterial(const CZWebIntegrationMgr& manager, const CZObject* object, const std::string& property,
                      CZMaterial** material);

// Lists MOIDs, separated by blanks: that of an item which is an object, or those of the objects that use the
// item's materials.
int ZListItemMoids(const CZWebIntegrationMgr& manager, const CZObject* object, const std::string& property,
                   std::string* moids);

void ZAppendMoid(const CZObject& object, std::string* moids);
