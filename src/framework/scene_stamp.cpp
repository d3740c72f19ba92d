/*
 * Boils a scene seen through a camera down to one 64-bit number, so that comparing two numbers
 * stands in for comparing two scenes. One Stamp is passed by pointer through the Add functions,
 * which walk from the camera to the world, its objects, and their materials, images and geometry.
 * Change counts are mixed in where an entity keeps them, and the values themselves where it
 * doesn't. The order of the calls is part of the result.
 */
#include "framework/scene_stamp.h"

#include <bit>
#include <functional>
#include <string_view>

#include "animation/particle_system.h"
#include "core/param_value.h"
#include "entity/universe_mgr.h"
#include "geometry/surface.h"
#include "material/image.h"
#include "material/material.h"
#include "material/movie.h"
#include "modelling/text_geometry.h"
#include "scene/camera.h"
#include "scene/clip_box.h"
#include "scene/full_ks.h"
#include "scene/image_object.h"
#include "scene/lights.h"
#include "scene/selection_info.h"
#include "scene/shape.h"
#include "scene/world.h"

namespace {

// Folds numbers into a running 64-bit value. The same numbers in another order give another value,
// so callers must add them in a fixed order.
class Stamp {
public:
    void Add(uint64_t number) {
        constexpr uint64_t kOddFactor = 0x9E3779B97F4A7C15;
        // Multiplying by an odd factor and rotating can both be undone modulo 2^64, so from one
        // state two different numbers never lead to the same next state. A product only carries
        // upwards; the rotation brings the high bits down again for the next round.
        m_value = std::rotl((m_value ^ number) * kOddFactor, 29);
    }
    // Going through unsigned keeps the upper half zero: -1 is added as 0xFFFFFFFF, not as 64 set
    // bits.
    void Add(int number) { Add(uint64_t(unsigned(number))); }
    // Takes the bits instead of converting, so that 0.25 and 0.5 don't both become 0.
    void Add(float number) { Add(uint64_t(std::bit_cast<uint32_t>(number))); }
    void Add(const CZVector3& vector) {
        for (int i = 0; i < 3; ++i) Add(vector[i]);
    }
    void Add(const CZColor& color) {
        for (int i = 0; i < 4; ++i) Add(color[i]);
    }
    // Hashes the characters, not the pointer. Null counts as an empty text. std::hash only
    // promises equal results within one run of the program, so stamps must not be stored for a
    // later one.
    void AddText(const char* text) { Add(uint64_t(std::hash<std::string_view>()(text ? text : ""))); }
    // Uses the serial number because the address of a deleted entity can be taken by a new one.
    // Null counts as 0.
    void Add(const CZEntity* entity) { Add(int(entity ? entity->GetSerialNumber() : 0)); }
    uint64_t Get() const { return m_value; }

private:
    uint64_t m_value = 0;
};

// Adds the values themselves, as the change count of a pose is put back after tiny moves.
void AddPose(const CZFullKS* state, Stamp* stamp) {
    if (!state) return;
    const CZQuat& turn = state->GetQuaternion();
    for (float part : {turn.x, turn.y, turn.z, turn.w}) stamp->Add(part);
    stamp->Add(state->GetPosition());
    stamp->Add(state->GetScale());
}

// For entities without a change count. Each value is read as every type, since one of them holds it.
void AddParams(CZEntity* entity, int first, int last, Stamp* stamp) {
    // Both ends are included, so first and last may be the same id. The ids between them must all
    // make sense for the entity.
    for (int id = first; id <= last; ++id) {
        // A new value for each id, so that nothing read for the previous one is carried over.
        CZParamValue value;
        entity->GetParam(id, &value);
        stamp->Add(int(value.GetBool()) + value.GetLong());
        stamp->Add(value.GetFloat());
        stamp->Add(value.GetVector2().x);
        stamp->Add(value.GetVector2().y);
        stamp->Add(value.GetColor());
        stamp->AddText(value.GetString());
    }
}

void AddGeometry(CZGeometry* geometry, Stamp* stamp) {
    // Goes in before the null check, so that removing or exchanging the geometry changes the stamp
    // too.
    stamp->Add(geometry);
    if (!geometry) return;
    for (int count : {geometry->GetPositionChangeCount(), geometry->GetNormalChangeCount(),
                      geometry->GetTopologyChangeCount(), geometry->GetBuildInputChangeCount(),
                      geometry->GetColorChangeCount(), geometry->GetUVChangeCount(),
                      geometry->GetRenderModeChangeCount()}) {
        stamp->Add(count);
    }
    if (const auto* surface = ZCastTo<CZSurface>(geometry)) stamp->Add(int(surface->IsSingleSided()));
    if (geometry->IsBillboard()) AddParams(geometry, kZParamTextFont, kZParamTextAlignment, stamp);
    if (geometry->GetTypeId() == kZClassParticleSystem)
        AddParams(geometry, kZParamParticleSize, kZParamParticleShape, stamp);
}

void AddImage(const CZImageMap* image, Stamp* stamp) {
    stamp->Add(image);
    if (!image) return;
    stamp->Add(int(image->GetChangeCounter()));
    stamp->Add(int(image->NeedsPictureUpdate()));  // drawing loads the picture
    if (image->GetTypeId() != kZClassMovie) return;
    const IZMovieBuffer* movie = static_cast<const CZMovie*>(image)->GetBuffer();
    // The -1 tells a movie without a buffer from one that stands at time 0. While a movie plays,
    // its time alone makes the stamp change.
    stamp->Add(movie ? movie->GetTime() : -1);
}

void AddMaterial(CZMaterial* material, Stamp* stamp) {
    stamp->Add(material);
    if (!material) return;
    stamp->Add(int(material->GetRevision()));
    // The revision doesn't count these.
    stamp->Add(material->DrawsSilhouette() + 2 * material->DrawsJointPoints());
    AddImage(material->GetImageMap(), stamp);
    AddImage(material->GetEnvironmentImage(), stamp);
}

void AddTooltip(const CZObject* object, Stamp* stamp) {
    // Without a text the colors are left out, so changing them then doesn't make a picture
    // outdated. The text itself must not be null.
    if (!*object->GetTooltip()) return;
    stamp->AddText(object->GetTooltip());
    stamp->Add(object->GetTooltipTextColor());
    stamp->Add(object->GetTooltipBackgroundColor());
}

void AddSelection(CZObject* object, Stamp* stamp) {
    stamp->AddText(object->GetParamString(kZParamSelectionMoids, 0));
    AddParams(object, kZParamSelectionDrawBox, kZParamSelectionDrawObjectBoxes, stamp);
    AddParams(object, kZParamSelectionColor, kZParamSelectionColor, stamp);
    // The box is added by value, so a selection that grows or moves with its objects is noticed
    // even if its parameters stay the same.
    const CZBox3D& box = *object->GetLocalBBoxRef();
    stamp->Add(box.min);
    stamp->Add(box.max);
}

void AddObject(CZObject* object, Stamp* stamp) {
    stamp->Add(object);
    stamp->Add(int(object->GetFlags()));
    stamp->Add(object->GetInheritedTransparency());
    stamp->Add(int(object->HasSelectedParams()));
    AddPose(object->GetKS(), stamp);
    AddMaterial(object->GetMaterial(), stamp);
    // The cast relies on the check before it, as do the casts for lights and image objects below.
    if (object->IsShape()) AddGeometry(static_cast<CZShape*>(object)->GetGeometry(), stamp);
    AddTooltip(object, stamp);
    if (object->IsSelectionInfo()) AddSelection(object, stamp);
    if (object->IsLight()) stamp->Add(static_cast<CZLight*>(object)->GetChangeCount());
    if (object->IsImageObject()) {
        AddImage(static_cast<CZImageObject*>(object)->GetImage(), stamp);
        AddParams(object, kZParamImageWorldAnchored, kZParamImageTrueDepth, stamp);
    }
}

}  // namespace

uint64_t ZGetSceneStamp(CZWorld* world, const CZCamera& camera) {
    Stamp stamp;
    stamp.Add(&camera);
    AddPose(camera.GetKS(), &stamp);
    stamp.Add(int(camera.GetProjectionChangeCount()));
    stamp.Add(camera.GetLensTilt().x);
    stamp.Add(camera.GetLensTilt().y);
    stamp.Add(int(camera.IsTwoPointPerspective()));
    stamp.Add(int(camera.IsDoubleSided()));
    stamp.Add(camera.GetViewMode());
    stamp.Add(camera.GetAntialiasingMode());
    stamp.Add(camera.GetAccumulationLevel());
    stamp.Add(int(camera.GetDisplayOptions().displayFlags));
    // Only the first three components count; the fourth doesn't affect the stamp.
    for (int i = 0; i < 3; ++i) stamp.Add(camera.GetBackgroundColor()[i]);
    // Switched-off clipping is stamped like a missing clip box, as 0.
    stamp.Add(camera.IsClipOn() ? camera.GetClipBox() : nullptr);
    // Without a world the stamp covers the camera alone.
    if (!world) return stamp.Get();
    stamp.Add(int(world->GetEnvironmentSettings().m_changeCount));
    stamp.Add(int(world->GetRenderSettings().m_viewMode));
    // AddObject stamps only the material that an object has itself, so the default one is added
    // here, once for the world.
    AddMaterial(world->GetFramework()->GetDefaultMaterial(), &stamp);
    // Adding, removing or reordering objects changes the stamp, as each one is folded in at its
    // place in the list.
    for (CZObject* object : world->GetObjects()) AddObject(object, &stamp);
    return stamp.Get();
}
