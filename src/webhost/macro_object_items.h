// The items of a macro object: what a page can change in it, such as the cover of a seat.
//
// The stream that brought the object names its items "Item_Seat": a material, a picture that materials show
// until the page gives them others, or an object. The page writes the item's name in brackets behind a
// property: "Mat[Seat]".
#pragma once

#include <string>

class CZMaterial;
class CZObject;
class CZWebIntegrationMgr;

// The material of an item, or the first one that came with its picture, when the object or something in it
// uses it. kZFailed for a property without an item; kZUnknownParam when the item gives no such material.
int ZFindItemMaterial(const CZWebIntegrationMgr& manager, const CZObject* object, const std::string& property,
                      CZMaterial** material);

// The MOIDs of the objects that an item lies in or colours, with blanks between them.
int ZListItemMoids(const CZWebIntegrationMgr& manager, const CZObject* object, const std::string& property,
                   std::string* moids);

void ZAppendMoid(const CZObject& object, std::string* moids);
