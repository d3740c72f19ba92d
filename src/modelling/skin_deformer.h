// Makes the geometry of a shape follow a set of bones.
//
// Every bone is the pose of another object; every vertex has a weight for each, in percent. A vertex moves
// by the weighted motions of its bones since the time at which they were bound to the shape.
#pragma once

#include <vector>

#include "core/matrix4.h"
#include "scene/geometry_modifier.h"

class CZFullKS;
class CZShape;

constexpr int kZParamSkinBonesMove = 40504000;

class CZSkinDeform : public CZTabledClass<CZSkinDeform, CZGeomModifier, kZClassSkinDeform, kZTagSkinDeform> {
public:
    CZSkinDeform();

    void Reset() override;
    static const CZParamRow* FindParam(int id);
    bool IsParamSettable(int id) const override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    bool IsDeformer() const override { return true; }
    bool NeedsUpdate() override;
    int GetInputCount() const override { return int(m_bones.size()) + 2; }
    CZSlot GetInput(int slot) const override;
    int Update() override;
    CZGeometry* GetTargetGeometry() const override { return m_target; }

    // As many weights as the target has vertices.
    void SetBoneWeights(int bone, const float* weights);

private:
    struct Bone {
        CZFullKS* state = nullptr;
        CZMatrix4 inverseBind;       // from the world to the bone, when it was bound
        CZMatrix4 matrix;            // from the bone to the world
        CZMatrix4 skinning;          // transforms the vertices of the shape
        std::vector<float> weights;  // missing ones count as 0
    };

    CZShape* m_shape = nullptr;
    CZGeometry* m_target = nullptr;
    CZFullKS* m_objectState = nullptr;
    CZMatrix4 m_objectBind;
    std::vector<Bone> m_bones;
    bool m_bonesMove = true;
    CZMatrix4 m_lastObjectMatrix;
    int m_lastRegenerationCount = 0;
};
