// An object that only marks a place; it draws as three short axes.
#pragma once

#include "core/box.h"
#include "scene/object.h"

class CZNullObject : public CZUnitObject {
public:
    bool IsKindOf(int classId) const override;
    int GetTypeId() const override { return kZClassNullObject; }
    bool IsCopyable() const override { return true; }
    void CopyFrom(CZEntity* source) override;
    int GetChunkBeginTag() const override { return kZTagNullObject; }
    int GetChunkEndTag() const override { return kZTagNullObjectEnd; }

    bool IsCamera() const override { return false; }
    bool IsLight() const override { return false; }
    bool IsShape() const override { return false; }
    bool IsBone() const override { return false; }
    const CZBox3D* GetLocalBBoxRef() override { return &m_box; }
    void Draw(const CZCameraOptions& options, IZGraphPort3D* port) override;

    void SetUnitBox();  // from -0.5 to 0.5; the box is empty before
    void SetKSAndUnitBox(CZFullKS* state);

private:
    CZBox3D m_box;
};
