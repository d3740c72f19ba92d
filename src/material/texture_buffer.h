// A picture shared by images: a named, reference-counted pixel buffer, with its average colour, its range of
// alpha, and the textures that graph ports have made from it.
#pragma once

#include <vector>

#include "core/color.h"
#include "core/engine_string.h"
#include "core/ref_counted.h"
#include "image/image_buffer.h"

// The index of a texture among the four of a picture, one for each kind of port and filtering.
constexpr int ZGetTextureKey(bool hardware, bool mipMapped) {
    return (hardware ? 0 : 2) + (mipMapped ? 1 : 0);
}

class CZTextureBuffer : public CZImageBuffer, public CZRefCounted {
public:
    CZTextureBuffer() = default;

    // Drops pixels, names, textures and kept bytes; also what happens at the last release.
    void Clear() override;

    // Decodes a picture: tries JPEG, then PNG, then the system's decoder. Without a path, the buffer is only
    // named, and counts as loaded.
    int LoadFile(const char* name, const char* path);
    // The same from memory; keepBytes keeps a copy of the original file.
    int LoadMemory(const char* name, const uint8_t* data, size_t size, bool keepBytes);
    void SetPixels(const char* name, CZBufferPtr pixels, int width, int height, int type, float minAlpha,
                   float maxAlpha);

    const char* GetName() const { return m_name.c_str(); }
    void SetName(const char* name);
    float GetMinAlpha() const { return m_minAlpha; }
    float GetMaxAlpha() const { return m_maxAlpha; }
    const CZColor& GetAverageColor() const { return m_averageColor; }
    const CZColor& GetBorderColor() const { return m_borderColor; }

    // The textures made from the picture, by the kind of port (hardware or software) and filtering; -1 when
    // there is none.
    int GetTextureId(bool hardware, bool mipMapped) const;
    int SetTextureId(bool hardware, bool mipMapped, int id);
    bool HasTextureId(bool hardware, bool mipMapped) const;
    // Both return how many images now use the texture. When releasing returns 0, the caller has to delete it.
    int AddTextureUse(bool hardware, bool mipMapped);
    int ReleaseTextureUse(bool hardware, bool mipMapped);

    // The original file; false if it wasn't kept.
    bool GetFileBytes(const uint8_t** data, size_t* size) const;
    int WriteFile(const char* path, int level) const;

private:
    void OnLastRelease() override { Clear(); }
    void ComputeAverageColor();
    void ComputeFirstPixelColor();  // the border colour
    void TakePicture(CZDecodedPicture* picture);
    void FinishLoading(const char* name);

    CZString m_name;
    float m_minAlpha = 1.0f;
    float m_maxAlpha = 1.0f;
    CZColor m_averageColor{1.0f, 1.0f, 1.0f, 1.0f};
    CZColor m_borderColor{1.0f, 1.0f, 1.0f, 1.0f};
    int m_textureIds[4] = {-1, -1, -1, -1};
    int m_useCounts[4] = {0, 0, 0, 0};
    std::vector<uint8_t> m_keptBytes;
};

// Smallest and largest alpha of a picture, 1 and 1 for a type without alpha.
void ZComputeAlphaRange(const uint8_t* pixels, int width, int height, int type, float* min, float* max);
