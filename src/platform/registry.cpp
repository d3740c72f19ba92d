/*
 * Stores a tree of keys in one static object and gives out numbers as handles to them. Find turns
 * a handle into its key, Walk follows a path from there, and Open registers the result under a new
 * handle. Values are read and written directly on the key behind a handle.
 */
#include "platform/registry.h"

#include <cstring>
#include <map>
#include <memory>
#include <string>

#include "platform/text.h"
#include "platform/url.h"

namespace {

// Both maps of a key use this order, so finding, inserting and erasing agree on which names are
// equal.
struct WithoutCase {
    bool operator()(const std::string& a, const std::string& b) const { return IsNameBefore(a, b); }
};

// An open handle keeps its key alive after the key was deleted from the tree.
struct Key {
    std::map<std::string, std::shared_ptr<Key>, WithoutCase> keys;
    std::map<std::string, std::string, WithoutCase> values;
};

struct Registry {
    std::map<HKEY, std::shared_ptr<Key>> open = {{HKEY_CLASSES_ROOT, std::make_shared<Key>()},
                                                 {HKEY_LOCAL_MACHINE, std::make_shared<Key>()}};
    // 1 and 2 are the fixed root handles, so the first opened key gets 3. Closing a key doesn't
    // free its number for the next one.
    uintptr_t lastHandle = 2;

    std::shared_ptr<Key> Find(HKEY handle) const {
        auto found = open.find(handle);
        return found == open.end() ? nullptr : found->second;
    }
};

Registry& GetRegistry() {
    static Registry registry;
    return registry;
}

// Splits the first name off a path.
std::string TakeName(const char*& path) {
    const char* end = strchr(path, '\\');
    std::string name = end ? std::string(path, end) : path;
    // From "A\B" this returns "A" and leaves "B"; after the last name, the path points at its
    // terminator, which ends Walk.
    path = end ? end + 1 : path + name.size();
    return name;
}

// Follows a path from a key, optionally creating missing parts; null when one is missing.
std::shared_ptr<Key> Walk(std::shared_ptr<Key> key, const char* path, bool create) {
    // A null or empty path yields the starting key itself.
    while (key && path && *path) {
        std::string name = TakeName(path);
        // Leading, doubled and trailing backslashes are skipped, so no key gets an empty name
        // here.
        if (name.empty()) continue;
        auto found = key->keys.find(name);
        if (found != key->keys.end()) {
            key = found->second;
        } else {
            key = create ? (key->keys[name] = std::make_shared<Key>()) : nullptr;
        }
    }
    return key;
}

// Each success makes a separate handle, even for a key that is already open, and each needs its
// own close. On failure, out isn't written.
LONG Open(HKEY handle, const char* path, bool create, HKEY* out) {
    Registry& registry = GetRegistry();
    std::shared_ptr<Key> key = registry.Find(handle);
    if (!key) return ERROR_INVALID_HANDLE;
    key = Walk(key, path, create);
    if (!key) return ERROR_FILE_NOT_FOUND;
    *out = reinterpret_cast<HKEY>(++registry.lastHandle);
    registry.open[*out] = key;
    return ERROR_SUCCESS;
}

}  // namespace

LONG RegOpenKeyExA(HKEY key, const char* path, HKEY* out) {
    return Open(key, path, false, out);
}

LONG RegCreateKeyExA(HKEY key, const char* path, HKEY* out) {
    return Open(key, path, true, out);
}

LONG RegCloseKey(HKEY key) {
    // The roots stay open for good, so closing them succeeds without effect.
    if (key == HKEY_CLASSES_ROOT || key == HKEY_LOCAL_MACHINE) return ERROR_SUCCESS;
    return GetRegistry().open.erase(key) ? ERROR_SUCCESS : ERROR_INVALID_HANDLE;
}

LONG RegQueryValueExA(HKEY handle, const char* name, char* out, DWORD* size) {
    std::shared_ptr<Key> key = GetRegistry().Find(handle);
    if (!key) return ERROR_INVALID_HANDLE;
    auto found = key->values.find(name ? name : "");
    if (found == key->values.end()) return ERROR_FILE_NOT_FOUND;

    // The buffer's size must be saved before the needed size replaces it. For "abc" the caller
    // gets 4, also when the buffer is too small.
    DWORD room = *size;
    *size = DWORD(found->second.size() + 1);
    if (!out) return ERROR_SUCCESS;
    if (room < *size) return ERROR_MORE_DATA;
    memcpy(out, found->second.c_str(), *size);
    return ERROR_SUCCESS;
}

LONG RegSetValueExA(HKEY handle, const char* name, const char* text) {
    std::shared_ptr<Key> key = GetRegistry().Find(handle);
    if (!key) return ERROR_INVALID_HANDLE;
    key->values[name ? name : ""] = text ? text : "";
    return ERROR_SUCCESS;
}

LONG RegDeleteTreeA(HKEY handle, const char* path) {
    std::shared_ptr<Key> key = GetRegistry().Find(handle);
    if (!key) return ERROR_INVALID_HANDLE;
    // Deletion works on the parent's map, so a handle's own key can't be deleted through an empty
    // path.
    if (!path || !*path) return ERROR_INVALID_PARAMETER;

    // Find the key above the last name.
    const char* last = strrchr(path, '\\');
    // "A\B\C" walks to "A\B" and erases "C" there. Without a backslash, the handle's key is
    // already the parent.
    if (last) key = Walk(key, std::string(path, last).c_str(), false);
    return key && key->keys.erase(last ? last + 1 : path) ? ERROR_SUCCESS : ERROR_FILE_NOT_FOUND;
}
