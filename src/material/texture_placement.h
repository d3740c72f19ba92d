// The placement of a material's picture on a surface: repeated or clamped, moved, turned and scaled.
#pragma once

#include "core/matrix3.h"
#include "core/vectors.h"

class CZIStream;
class CZOStream;
class IZGraphPort3D;
struct CZHitAttributes;

// Parameters of a material that belong to its placement.
constexpr int kZParamTextureEnabled = 20001500;
constexpr int kZParamTextureMode = 20001501;
constexpr int kZParamTextureTileHorizontally = 20001502;
constexpr int kZParamTextureTileVertically = 20001503;
constexpr int kZParamTextureSphereMapping = 20001504;
constexpr int kZParamTexturePosition = 20001505;
constexpr int kZParamTextureOrientation = 20001506;
constexpr int kZParamTextureScale = 20001507;
constexpr int kZParamTextureSmooth = 20001508;
constexpr int kZParamTextureMipMap = 20001509;
constexpr int kZParamTextureUVProjection = 20001510;
constexpr int kZParamTextureProjectionAxis = 20001511;

enum EZTextureMode : int { kZPictureMultiplies = 0, kZPictureReplaces = 1, kZPictureBlends = 2 };

enum EZTextureProjection : int {
    kZUVOfMesh = 0,
    kZUVDominantAxis = 1,
    kZUVBoxByExtents = 2,
    kZUVPlanar = 3,
    kZUVSphereMapping = 4,
};

class CZTexturePlacement {
public:
    bool IsEnabled() const { return m_enabled; }
    void SetEnabled(bool on);
    int GetTextureMode() const { return m_textureMode; }
    void SetTextureMode(int mode);
    bool IsTiledHorizontally() const { return m_tileHorizontally; }
    void SetTileHorizontally(bool on);
    bool IsTiledVertically() const { return m_tileVertically; }
    void SetTileVertically(bool on);
    bool IsSmooth() const { return m_smooth; }
    void SetSmooth(bool on);
    int GetUVProjection() const { return m_uvProjection; }
    void SetUVProjection(int projection);
    // Switching it off brings back the projection that was there before.
    void SetSphereMapping(bool on);
    int GetProjectionAxis() const { return m_projectionAxis; }
    void SetProjectionAxis(int axis);
    bool IsMipMapped() const { return m_mipMap; }
    void SetMipMapped(bool on);
    const CZVector2& GetPosition() const { return m_position; }
    void SetPosition(const CZVector2& position);
    float GetOrientation() const { return m_orientation; }
    void SetOrientation(float radians);
    const CZVector2& GetScale() const { return m_scale; }
    void SetScale(const CZVector2& scale);  // no component gets nearer to 0 than 0.01

    unsigned GetChangeCounter() const { return m_changeCounter; }

    // Copies the values of another placement. The change counter isn't copied, but counts this as a change.
    void CopyFrom(const CZTexturePlacement& other);

    // Applies mode, wrap, filters and the texture matrix to the texture that the port bound last.
    void Apply(IZGraphPort3D* port, bool mipMapped) const;

    // Maps a hit's surface coordinate, and its change to the next pixel to the right and below. May be called
    // from several threads.
    void MapTexCoord(const CZHitAttributes& hit, CZVector2* mapped, CZVector2* alongX,
                     CZVector2* alongY) const;

    int Read(CZIStream& stream);
    int Write(CZOStream& stream) const;

private:
    // Sets a value and counts the change; false if the value is the old one.
    template <class T>
    bool Change(T* value, const T& newValue) {
        if (*value == newValue) return false;
        *value = newValue;
        ++m_changeCounter;
        return true;
    }
    void UpdateMatrix();

    bool m_enabled = true;
    int m_textureMode = kZPictureMultiplies;
    bool m_tileHorizontally = true;
    bool m_tileVertically = true;
    bool m_smooth = true;
    int m_uvProjection = kZUVOfMesh;
    int m_projectionBeforeSphere = kZUVOfMesh;
    int m_projectionAxis = 0;
    bool m_mipMap = false;
    CZVector2 m_position{0.0f, 0.0f};
    float m_orientation = 0.0f;
    CZVector2 m_scale{1.0f, 1.0f};
    CZMatrix3 m_matrix;  // of position, orientation and scale
    unsigned m_changeCounter = 0;
};
