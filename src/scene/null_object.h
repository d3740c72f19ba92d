// An object that only marks a place, drawn as three short axes.
#pragma once

#include "core/box.h"
#include "scene/object.h"

class CZNullObject : public CZClassOf<CZUnitObject, kZClassNullObject, kZTagNullObject> {
public:
    bool IsCopyable() const override { return true; }
    void CopyFrom(CZEntity* source) override;

    const CZBox3D* GetLocalBBoxRef() override { return &m_box; }
    void Draw(const CZCameraOptions& options, IZGraphPort3D* port) override;

    void SetUnitBox();  // from -0.5 to 0.5; the box is empty before
    void SetKSAndUnitBox(CZFullKS* state);

private:
    CZBox3D m_box;
};
