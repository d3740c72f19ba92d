/*
 * Keeps the file name of a picture and its texture ids, one for each combination of hardware or
 * software with mipmaps or without. The derived class loads the picture and counts the users of
 * its textures through DropTextureUse. Unload gives up the textures of both kinds, and a texture
 * goes to the framework for release only when its last user is gone.
 */
#include "material/image_map.h"

#include "core/paths.h"
#include "core/persist_context.h"
#include "entity/universe_mgr.h"
#include "material/material.h"
#include "material/texture_buffer.h"

void CZImageMap::Reset() {
    // Materials drop their links; the list is shortened here, once for each.
    while (GetOwnerCount() > 0) {
        const int last = GetOwnerCount() - 1;
        CZEntity* owner = GetOwner(last);
        if (auto* material = ZCastTo<CZMaterial>(owner)) material->DetachImageMap(this, true);
        // Done for owners that aren't materials too, or the loop would never end.
        RemoveOwner(last);
    }
    m_fileName.Free();
    CZDataMap::Reset();
    ++m_changeCounter;
}

// ---- The file name

void CZImageMap::SetFileNameText(const char* name) {
    if (!name) name = "";
    if (ZCompareStrings(name, m_fileName.c_str()) == 0) return;
    m_fileName = name;
    ++m_changeCounter;
}

void CZImageMap::SetFileNameAndMarkLoaded(const char* name) {
    MarkLoaded();
    SetFileNameText(name);
}

void CZImageMap::SetImageFile(const char* name) {
    SetFileNameText(name);
    Unload();
    // Nothing is loaded here; the flag leaves that to a later EnsureLoaded.
    m_needsUpdate = true;
}

// ---- Textures

int CZImageMap::GetTextureId(bool hardware, bool mipMapped) const {
    return m_textureIds[ZGetTextureKey(hardware, mipMapped)];
}

int CZImageMap::SetTextureId(bool hardware, bool mipMapped, int id) {
    return m_textureIds[ZGetTextureKey(hardware, mipMapped)] = id;
}

void CZImageMap::ReleaseTextures(bool hardware) {
    for (const bool mipMapped : {false, true}) {
        const int id = GetTextureId(hardware, mipMapped);
        // -1 means that this image has no texture of that kind.
        if (id == -1) continue;
        if (DropTextureUse(hardware, mipMapped)) {
            if (hardware)
                GetFramework()->ReleaseTextureLater(id);
            else
                GetFramework()->ReleaseOffscreenTextureLater(id);
        }
        // The id is forgotten even if other images still use the texture, so this image can't give
        // back its use twice.
        SetTextureId(hardware, mipMapped, -1);
    }
}

void CZImageMap::Unload() {
    ReleaseHardwareTextures();
    ReleaseSoftwareTextures();
}

// ---- The stream

int CZImageMap::WriteData(CZOStream& stream) {
    const int status = CZDataMap::WriteData(stream);
    return ZFailed(status) ? status : stream.WriteString(m_fileName.c_str());
}

int CZImageMap::ReadData(CZIStream& stream) {
    // Raised before reading, since a read that fails halfway may already have changed something.
    ++m_changeCounter;
    int status = CZDataMap::ReadData(stream);
    // Old stream files don't contain the name.
    if (ZFailed(status) || (stream.IsVersionAtMost(1, 5, 115) && stream.GetMode() != kZStreamOfNames))
        return status;
    const char* path = nullptr;
    status = stream.ReadString(&path);
    if (ZFailed(status)) return status;
    CZString name;
    // Only the name is kept, without folders: maps/wood.png becomes wood.png. The folders of the
    // computer that wrote the stream needn't exist here.
    ZGetFileName(path, &name);
    SetFileNameText(name.c_str());
    return status;
}
