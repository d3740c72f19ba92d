#include "framework/scene_stamp.h"

#include <bit>

#include "animation/full_ks.h"
#include "geometry/geometry.h"
#include "interaction/camera.h"
#include "material/image_map.h"
#include "material/material.h"
#include "scene/image_object.h"
#include "scene/lights.h"
#include "scene/shape.h"
#include "scene/world.h"

namespace {

class Stamp {
public:
    void Add(uint64_t number) {
        constexpr uint64_t kOddFactor = 0x9E3779B97F4A7C15;
        m_value = std::rotl((m_value ^ number) * kOddFactor, 29);
    }
    void Add(int number) { Add(uint64_t(unsigned(number))); }
    void Add(float number) { Add(uint64_t(std::bit_cast<uint32_t>(number))); }
    void Add(const void* address) { Add(uint64_t(reinterpret_cast<uintptr_t>(address))); }
    uint64_t Get() const { return m_value; }

private:
    uint64_t m_value = 0;
};

void AddGeometry(const CZGeometry* geometry, Stamp* stamp) {
    stamp->Add(geometry);
    if (!geometry) return;
    for (int count : {geometry->GetPositionChangeCount(), geometry->GetNormalChangeCount(),
                      geometry->GetTopologyChangeCount(), geometry->GetBuildInputChangeCount(),
                      geometry->GetColorChangeCount(), geometry->GetUVChangeCount()}) {
        stamp->Add(count);
    }
}

void AddObject(CZObject* object, Stamp* stamp) {
    stamp->Add(object);
    stamp->Add(int(object->GetFlags()));
    stamp->Add(object->GetInheritedTransparency());
    stamp->Add(int(object->HasSelectedParams()));
    if (object->GetKS()) stamp->Add(object->GetKS()->GetChangeCount());
    if (CZMaterial* material = object->GetMaterial()) {
        stamp->Add(material);
        stamp->Add(int(material->GetRevision()));
    }
    if (object->IsShape()) AddGeometry(static_cast<CZShape*>(object)->GetGeometry(), stamp);
    if (object->IsLight()) stamp->Add(static_cast<CZLight*>(object)->GetChangeCount());
    if (object->IsImageObject()) {
        const CZImageMap* image = static_cast<CZImageObject*>(object)->GetImage();
        stamp->Add(image);
        if (image) stamp->Add(int(image->GetChangeCounter()));
    }
}

}  // namespace

uint64_t ZGetSceneStamp(const CZWorld* world, const CZCamera& camera) {
    Stamp stamp;
    stamp.Add(&camera);
    if (camera.GetKS()) stamp.Add(camera.GetKS()->GetChangeCount());
    stamp.Add(int(camera.GetProjectionChangeCount()));
    stamp.Add(camera.GetViewMode());
    stamp.Add(int(camera.GetDisplayOptions().displayFlags));
    for (int i = 0; i < 3; ++i) stamp.Add(camera.GetBackgroundColor()[i]);
    if (!world) return stamp.Get();
    for (CZObject* object : world->GetObjects()) AddObject(object, &stamp);
    return stamp.Get();
}
