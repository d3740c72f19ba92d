// A still picture of a scene. Its pixels live in a texture buffer that images with the same picture share;
// they come from a local file, from an address, or from the stream itself.
#pragma once

#include <string>

#include "entity/download_request.h"
#include "entity/param_table.h"
#include "material/image_map.h"

class CZTextureBuffer;

constexpr int kZParamImageFileName = 10200000;
constexpr int kZParamImageWidth = 10200002;
constexpr int kZParamImageHeight = 10200003;
constexpr int kZParamImageSeparate = 10200012;
constexpr int kZParamImageStreamGroup = 10200014;
constexpr int kZParamImagePixelType = 10200015;
constexpr int kZParamImageBySource = 10200016;
constexpr int kZParamImageSource = 10200017;
constexpr int kZParamImageAverageColor = 10200018;
constexpr int kZParamImageTransparencyRange = 10200019;
constexpr int kZParamImageRayTrace = 10200020;

class CZImage : public CZTabledClass<CZImage, CZImageMap, kZClassImage, kZTagImage>,
                public IZDownloadRequester {
public:
    CZImage() = default;
    ~CZImage() override;

    void Reset() override;
    bool IsCopyable() const override { return true; }
    void CopyFrom(CZEntity* source) override;
    bool SupportsStreamMode(int mode) const override;

    bool MatchParamId(int a, int b) const override;
    static const CZParamRow* FindParam(int id);

    bool IsLoaded() const override;
    bool IsDownloadPending() const override;
    int GetLoadState() const override;
    void EnsureLoaded() override;
    bool HasPixels() const override;
    int GetWidth() const override;
    int GetHeight() const override;
    int GetPixelType() const override;
    float GetMinAlpha() const override;
    float GetMaxAlpha() const override;
    void GetColor(bool loadFirst, CZColor* color) override;
    bool BindTexture(int key, IZGraphPort3D* port, bool mipMapped) override;
    CZImageBuffer* GetImageBuffer() override;
    void DrawPixels(const CZCameraOptions& options, IZGraphPort3D* port, const CZVector3& position) override;
    void Unload() override;

    // Creates a cube texture from six faces stacked in the picture; false when its size doesn't fit.
    bool EnsureCubeMapTexture(IZGraphPort3D* port, bool mipMapped);

    int SetFileName(const char* name);
    // Whether the picture is loaded from an address rather than a file.
    bool IsBySource() const { return m_bySource; }
    void SetNameFromSource(bool bySource);
    void SetBySource(bool bySource);
    const char* GetSource() const { return m_source.c_str(); }
    void SetSource(const char* address);
    void Reload();
    void SetSourcePath(const char* address);
    bool GetRayTraceFlag() const { return m_rayTrace; }
    void SetRayTraceFlag(bool on);
    CZTextureBuffer* GetTextureBuffer() const { return m_buffer; }
    // Whether this image can replace a loaded one with the same name. If the stream contains pixels for that
    // one, they must be the same.
    bool CanReplace(const CZImage& loaded) const;

    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteModeData(CZOStream& stream, int mode, bool* keepUncompressed) override;
    int ReadModeData(CZIStream& stream, int mode) override;

    // IZDownloadRequester
    void OnStart(float value) override {}
    void OnDataInMemory(const uint8_t* data, size_t size) override;
    void OnDataInFile(const char* path) override;
    void OnStatus(int status) override;
    void GetAttachTarget(CZEntityAddr* target) override;
    void OnAttached(CZObject* root) override {}

protected:
    bool DropTextureUse(bool hardware, bool mipMapped) override;

private:
    void LoadFromFile();
    // Pixels from the stream exist nowhere else. They are kept, so that their name can bring them back after
    // another picture was shown. TakeStored takes over a reference, and shows them unless a page has replaced
    // them while they were loading.
    void TakeStored(CZTextureBuffer* buffer);
    void ReleaseStored();
    bool ShowsStored() const;
    int Download();
    // Takes over a reference. If loading the buffer has failed, the reference is released.
    void TakeBuffer(CZTextureBuffer* buffer);
    void ReleaseBuffer();
    // The name under which pixels from the stream are shared: different pictures can have one file name.
    std::string GetBufferName(size_t contentMark) const;
    // Uses the buffer's shared texture of that kind; false when there is none yet.
    bool ShareTexture(bool hardware, bool mipMapped);
    // Gives a new texture to the buffer and to this image; false for -1.
    bool AddTexture(bool hardware, bool mipMapped, int id);

    int WriteEmbedded(CZOStream& stream);
    int WriteSample(CZOStream& stream);
    int WritePixelRecord(CZOStream& stream);
    void SamplePixels(int columns, int rows, uint8_t* block) const;
    int ReadEmbedded(CZIStream& stream);
    int ReadSample(CZIStream& stream, const char* namePrefix, int pixelType, float minAlpha, float maxAlpha);
    int ReadPixelRecord(CZIStream& stream, int pixelType, float minAlpha, float maxAlpha);

    CZTextureBuffer* m_buffer = nullptr;  // one reference
    CZTextureBuffer* m_stored = nullptr;  // likewise, to the pixels from the stream, or their sample
    CZString m_storedName;
    bool m_bySource = false;
    CZString m_source;
    bool m_rayTrace = true;
    int m_downloadState = 0;
    CZString m_resolvedAddress;
};
