// Interpolates a shape between two others: each vertex lies between the vertices with the same number.
//
// The weights are either fixed or computed from the shape's position: the nearer it is to one of the two, the
// more it resembles that one.
#pragma once

#include "entity/entity_addr.h"
#include "scene/geometry_modifier.h"

class CZFullKS;
class CZShape;

class CZShapeMixer : public CZClassOf<CZGeomModifier, kZClassShapeMixer, kZTagShapeMixer> {
public:
    void Reset() override;
    // All parameters are the weight of the first shape.
    int GetParamType(int id) const override;
    float GetParamFloat(int id, int qualifier) override { return m_weights[0]; }
    void SetParamFloat(int id, int qualifier, float value) override { SetMixFactor(value); }
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    int GetInputCount() const override { return 6; }
    CZSlot GetInput(int slot) const override;
    int Update() override;
    CZGeometry* GetTargetGeometry() const override { return m_output.geometry; }

    void Attach(CZShape* first, CZShape* second, CZShape* output);
    // The weight of the first shape, from 0 to 1; -1 disables the mixer. In automatic mode it is overwritten.
    void SetMixFactor(float factor);
    void SetAutomatic(bool on) { m_automatic = on; }

private:
    // A shape may be deleted while others still use its geometry and pose. The mixer is only deleted with
    // those.
    struct Form {
        CZEntityAddr shape;
        CZGeometry* geometry = nullptr;
        CZFullKS* state = nullptr;

        void Set(CZShape* newShape);
    };
    void UpdateWeights();

    Form m_inputs[2];
    Form m_output;
    bool m_automatic = true;
    bool m_enabled = true;
    float m_weights[2] = {0.5f, 0.5f};
};
