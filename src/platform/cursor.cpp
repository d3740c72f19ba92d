/*
 * Manages cursor handles and the images that modules register for them. RegisterCursorImages has
 * to run before LoadImage can find a module's cursor; system cursors have no module and need no
 * registration. All functions work on one shared set of tables. SetCursor only records which
 * handle is shown.
 */
#include "platform/cursor.h"

#include <map>
#include <utility>

#include "platform/handle_table.h"

namespace {

struct Cursor {
    HINSTANCE module;
    int number;
    // Points into the array given to RegisterCursorImages, which must therefore outlive the
    // cursor.
    const CursorImage* image;  // null for a system cursor
    bool isShared;
};

struct Cursors {
    CZHandleTable<Cursor, HCURSOR> table;
    std::map<std::pair<HINSTANCE, int>, const CursorImage*> images;
    std::map<std::pair<HINSTANCE, int>, HCURSOR> shared;
    HCURSOR shown = nullptr;
};

// Never destroyed: cursors may be closed during static destruction.
Cursors& TheCursors() {
    static Cursors& cursors = *new Cursors;
    return cursors;
}

bool IsSystemCursor(int number) {
    switch (number) {
        case IDC_ARROW:
        case IDC_CROSS:
        case IDC_SIZEWE:
        case IDC_SIZENS:
        case IDC_SIZEALL:
        case IDC_HAND:
        case IDC_HELP:
            return true;
        default:
            return false;
    }
}

}  // namespace

HCURSOR LoadImage(HINSTANCE module, int number, UINT type, int /*width*/, int /*height*/, UINT flags) {
    if (type != IMAGE_CURSOR) return nullptr;
    Cursors& cursors = TheCursors();
    const std::pair key(module, number);
    const bool isShared = flags & LR_SHARED;
    // Loading a shared cursor again returns the same handle.
    if (isShared && cursors.shared.contains(key)) return cursors.shared[key];

    auto image = cursors.images.find(key);
    // With a module the number must be registered; without one it must be a system cursor.
    if (module ? image == cursors.images.end() : !IsSystemCursor(number)) return nullptr;
    HCURSOR handle = cursors.table.Add(
        std::make_shared<Cursor>(Cursor{module, number, module ? image->second : nullptr, isShared}));
    if (isShared) cursors.shared[key] = handle;
    return handle;
}

BOOL DestroyCursor(HCURSOR cursor) {
    auto found = TheCursors().table.Find(cursor);
    if (!found) return 0;
    // A shared handle stays valid, since LoadImage will return it again; the call still reports
    // success.
    if (!found->isShared) TheCursors().table.Remove(cursor);
    return 1;
}

HCURSOR SetCursor(HCURSOR cursor) {
    return std::exchange(TheCursors().shown, cursor);
}
HCURSOR GetCursor() {
    return TheCursors().shown;
}

int GetCursorNumber(HCURSOR cursor) {
    auto found = TheCursors().table.Find(cursor);
    return found ? found->number : 0;
}

// Null can mean an unknown handle or a system cursor; GetCursorNumber tells them apart, as it
// gives 0 for an unknown handle.
const CursorImage* GetCursorImage(HCURSOR cursor) {
    auto found = TheCursors().table.Find(cursor);
    return found ? found->image : nullptr;
}

void RegisterCursorImages(HINSTANCE module, const CursorImage* images, int count) {
    // Replaces the module's whole set, so a count of 0 just removes it. Cursors loaded earlier
    // keep their pointers to the old images.
    std::erase_if(TheCursors().images, [module](const auto& entry) { return entry.first.first == module; });
    for (int i = 0; i < count; i++) TheCursors().images[{module, images[i].number}] = &images[i];
}
