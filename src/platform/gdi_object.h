// The objects that can be selected into a device context. For the platform itself: each kind of object
// derives from CZGdiObject and gets its handle here.
#pragma once

#include <memory>

#include "platform/types.h"

enum EZGdiObjectKind : int {
    kZGdiBitmap,
    kZGdiPen,
    kZGdiBrush,
    kZGdiFont,
    kZGdiObjectKinds,
};

class CZGdiObject {
public:
    explicit CZGdiObject(EZGdiObjectKind kind) : m_kind(kind) {}
    virtual ~CZGdiObject() = default;
    CZGdiObject(const CZGdiObject&) = delete;
    CZGdiObject& operator=(const CZGdiObject&) = delete;

    EZGdiObjectKind GetKind() const { return m_kind; }

private:
    EZGdiObjectKind m_kind;
};

// Gives the object a unique handle, which is valid until DeleteObject:
//
//     return HFONT(AddGdiObject(std::move(font)));
HGDIOBJ AddGdiObject(std::shared_ptr<CZGdiObject> object);
// Null for invalid handles and those of deleted objects.
std::shared_ptr<CZGdiObject> FindGdiObject(HGDIOBJ handle);

// The object of that kind that the context holds. A context without a selected
// font holds a plain CZGdiObject of the font kind: cast with dynamic_pointer_cast.
std::shared_ptr<CZGdiObject> GetSelectedObject(HDC context, EZGdiObjectKind kind);

// Objects with a handle and device contexts: a test compares before and after.
int CountGdiObjects();
int CountDeviceContexts();
