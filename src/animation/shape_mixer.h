// Gives a shape a form between those of two others: each vertex lies between the vertices of the same number.
//
// The weights are fixed, or follow from where the shape is: the closer it comes to one of the two, the more
// it looks like that one.
#pragma once

#include "entity/entity_addr.h"
#include "scene/geometry_modifier.h"

class CZFullKS;
class CZShape;

class CZShapeMixer : public CZClassOf<CZGeomModifier, kZClassShapeMixer, kZTagShapeMixer> {
public:
    void Reset() override;
    // Every parameter is the weight of the first form.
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
    // The weight of the first form, from 0 to 1; -1 switches the mixer off. The weights that it works out by
    // itself replace it.
    void SetMixFactor(float factor);
    void SetAutomatic(bool on) { m_automatic = on; }

private:
    // A shape can go while others still use its geometry and its place. The mixer goes with those.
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
