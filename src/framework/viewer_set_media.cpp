// The viewer set's lists of materials, images, texts and shared pictures.
#include <algorithm>
#include <cstring>

#include "core/status.h"
#include "entity/growing_list.h"
#include "framework/viewer_set.h"
#include "material/image.h"
#include "material/material.h"
#include "material/texture_buffer.h"

// Keeps lists of materials, images and texts, and lets images share texture buffers by name.
// Objects are added and removed by their callers, and the lists don't own them. A texture buffer
// is first looked up by name and loaded only when that fails; each lookup hands out a reference,
// which the caller gives back through ReleaseTextureBuffer(). That call also takes the buffer out
// of the two name maps when the last reference goes.
void CZViewerSet::AddMaterial(CZMaterial* material) {
    m_materials.Append(material);
    if (material->IsDefaultMaterial()) m_defaultMaterial = material;
}

void CZViewerSet::RemoveMaterial(CZMaterial* material) {
    m_materials.RemoveAt(m_materials.Find(material));
    if (m_defaultMaterial == material) m_defaultMaterial = nullptr;
}

void CZViewerSet::AddImage(CZImage* image) {
    m_images.push_back(image);
}

void CZViewerSet::RemoveImage(CZImage* image) {
    ZEraseFromEnd(&m_images, image);
}

void CZViewerSet::Add2DText(CZ2DText* text) {
    m_texts.push_back(text);
}

void CZViewerSet::Remove2DText(CZ2DText* text) {
    ZEraseFromEnd(&m_texts, text);
}

CZImage* CZViewerSet::FindImageByMapName(const char* name) const {
    if (!name || !*name) return nullptr;
    for (CZImage* image : m_images) {
        // A file name never matches an image that came from an address, even if the strings are
        // equal; FindImageByName() is the counterpart.
        if (!image->IsBySource() && strcmp(image->GetFileName(), name) == 0) return image;
    }
    return nullptr;
}

CZImage* CZViewerSet::FindImageByName(const char* source) const {
    if (!source || !*source) return nullptr;
    for (CZImage* image : m_images) {
        if (image->IsBySource() && strcmp(image->GetSource(), source) == 0) return image;
    }
    return nullptr;
}

// ---- Pictures shared by images. The list itself holds no reference

CZTextureBuffer* CZViewerSet::RegisterTextureBuffer(CZTextureBuffer* buffer) {
    // Several buffers can share a name, so each name has a list. The second map leads back from a
    // buffer to the name it was listed under.
    m_textureBuffers[buffer->GetName()].push_back(buffer);
    m_textureBufferNames[buffer] = buffer->GetName();
    return buffer;
}

CZTextureBuffer* CZViewerSet::FindTextureBuffer(const char* name) {
    auto found = m_textureBuffers.find(name ? name : "");
    if (found == m_textureBuffers.end()) return nullptr;
    // A listed name has at least one buffer, since ReleaseTextureBuffer() removes emptied lists.
    // The oldest one is chosen, and the new reference belongs to the caller.
    CZTextureBuffer* buffer = found->second.front();
    buffer->AddRef();
    return buffer;
}

CZTextureBuffer* CZViewerSet::GetTextureBufferFromFile(const char* name, const char* path) {
    // The name alone decides: when it is known, the path isn't looked at.
    if (CZTextureBuffer* buffer = FindTextureBuffer(name)) return buffer;
    auto buffer = new CZTextureBuffer;
    buffer->LoadFile(name, path ? path : name);
    return RegisterTextureBuffer(buffer);
}

CZTextureBuffer* CZViewerSet::GetTextureBufferFromMemory(const char* name, const uint8_t* data, size_t size,
                                                         bool keepBytes) {
    if (CZTextureBuffer* buffer = FindTextureBuffer(name)) return buffer;
    auto buffer = new CZTextureBuffer;
    buffer->LoadMemory(name, data, size, keepBytes);
    return RegisterTextureBuffer(buffer);
}

CZTextureBuffer* CZViewerSet::CreateTextureBuffer(const char* name, CZBufferPtr pixels, int width, int height,
                                                  int pixelType, float minAlpha, float maxAlpha) {
    // Unlike the two functions above, this makes a new buffer even if the name is taken.
    auto buffer = new CZTextureBuffer;
    buffer->SetPixels(name, std::move(pixels), width, height, pixelType, minAlpha, maxAlpha);
    return RegisterTextureBuffer(buffer);
}

int CZViewerSet::ReleaseTextureBuffer(CZTextureBuffer* buffer) {
    // This is the last reference, so the entries must go before Release(), or the maps would keep
    // a dangling pointer.
    if (buffer->GetRefCount() == 1) {
        auto named = m_textureBufferNames.find(buffer);
        if (named != m_textureBufferNames.end()) {
            auto& sameName = m_textureBuffers[named->second];
            std::erase(sameName, buffer);
            if (sameName.empty()) m_textureBuffers.erase(named->second);
            // Goes last, because named->second is the key used just above.
            m_textureBufferNames.erase(named);
        }
    }
    return buffer->Release();
}
