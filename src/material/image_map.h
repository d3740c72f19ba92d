// A data map that can be shown as a picture: a still image, a movie or a line of text.
//
// Materials link one as their colour image, image objects draw one as pixels. The base keeps the file name,
// the textures that ports made from the picture, and whether the picture must be loaded before its next use;
// derived classes hold the contents of the picture.
#pragma once

#include "core/engine_string.h"
#include "entity/data_map.h"

class IZGraphPort3D;
class CZImageBuffer;
class CZCameraOptions;

enum EZLoadState : int { kZNoPicture = 0, kZPictureLoaded = 1, kZPicturePending = 2 };

class CZImageMap : public CZKindOf<CZDataMap, kZClassImageMap> {
public:
    void Reset() override;

    // The picture.
    virtual bool IsLoaded() const = 0;
    virtual bool IsDownloadPending() const = 0;
    virtual int GetLoadState() const = 0;  // an EZLoadState
    // Loads, renders or starts a download when the picture is out of date.
    virtual void EnsureLoaded() = 0;
    virtual bool HasPixels() const = 0;
    virtual int GetWidth() const = 0;
    virtual int GetHeight() const = 0;
    virtual int GetOriginX() const { return 0; }
    virtual int GetOriginY() const { return 0; }
    virtual int GetPixelType() const = 0;
    virtual float GetMinAlpha() const = 0;
    virtual float GetMaxAlpha() const = 0;
    virtual void GetColor(bool loadFirst, CZColor* color) = 0;  // the average

    // Drawing. BindTexture returns whether a texture is bound.
    virtual bool BindTexture(int key, IZGraphPort3D* port, bool mipMapped) = 0;
    void ReleaseHardwareTextures() { ReleaseTextures(true); }
    void ReleaseSoftwareTextures() { ReleaseTextures(false); }
    virtual CZImageBuffer* GetImageBuffer() { return nullptr; }
    virtual void ApplyColor(IZGraphPort3D* port) {}
    virtual void DrawPixels(const CZCameraOptions& options, IZGraphPort3D* port, const CZVector3& position) {}
    virtual void Unload();

    // Textures by the kind of port and filtering; -1 when there is none.
    int GetTextureId(bool hardware, bool mipMapped) const;
    int SetTextureId(bool hardware, bool mipMapped, int id);

    // The file name. SetImageFile makes the next use load the new file.
    const char* GetFileName() const { return m_fileName.c_str(); }
    void SetFileNameText(const char* name);
    void SetFileNameAndMarkLoaded(const char* name);
    void CopyFileNameFrom(const CZImageMap& other) { SetFileNameText(other.GetFileName()); }
    void SetImageFile(const char* name);

    bool NeedsPictureUpdate() const { return m_needsUpdate; }
    unsigned GetChangeCounter() const { return m_changeCounter; }

    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;

protected:
    // Called when the picture stops using a texture. Returns true when there are no other users.
    virtual bool DropTextureUse(bool hardware, bool mipMapped) { return true; }

    int m_textureIds[4] = {-1, -1, -1, -1};
    bool m_needsUpdate = true;
    unsigned m_changeCounter = 0;
    CZString m_fileName;

private:
    void ReleaseTextures(bool hardware);
};
