/*
 * Blends the vertex positions of two shapes into a third. Attach or ReadRefs fills the three forms
 * and links the slots; Update then takes the weights, computed from distances in automatic mode or
 * fixed by SetMixFactor, and writes the blended positions to the output's geometry. SetMixFactor
 * and UpdateWeights leave two weights that add up to 1, apart from rounding.
 */
#include "animation/shape_mixer.h"

#include <algorithm>

#include "core/param_value.h"
#include "entity/entity_refs.h"
#include "geometry/geometry.h"
#include "scene/full_ks.h"
#include "scene/shape.h"

void CZShapeMixer::Form::Set(CZShape* newShape) {
    shape.SetEntity(newShape);
    geometry = newShape ? newShape->GetGeometry() : nullptr;
    state = newShape ? newShape->GetKS() : nullptr;
}

void CZShapeMixer::Reset() {
    UnlinkSlots();
    for (Form* form : {&m_inputs[0], &m_inputs[1], &m_output}) form->Set(nullptr);
    CZGeomModifier::Reset();
}

void CZShapeMixer::Attach(CZShape* first, CZShape* second, CZShape* output) {
    MarkLoaded();
    // The slots follow from the forms, so the old links must go before the forms change.
    UnlinkSlots();
    m_inputs[0].Set(first);
    m_inputs[1].Set(second);
    m_output.Set(output);
    LinkSlots();
}

CZSlot CZShapeMixer::GetInput(int slot) const {
    if (slot < 0 || slot >= GetInputCount()) return {};
    // The order and number must fit GetInputCount. The output's state is an input because its
    // position decides the automatic weights.
    CZIOEntity* const inputs[] = {const_cast<CZShapeMixer*>(this),
                                  m_inputs[0].geometry,
                                  m_inputs[1].geometry,
                                  m_inputs[0].state,
                                  m_inputs[1].state,
                                  m_output.state};
    return {inputs[slot], kZWholeEntity};
}

int CZShapeMixer::GetParamType(int id) const {
    return kZParamTypeFloat;
}

void CZShapeMixer::SetMixFactor(float factor) {
    // Only exactly -1 disables the mixer, and the weights then stay; 1.5 is cut to 1, and -0.5 to
    // 0.
    m_enabled = factor != -1;
    if (!m_enabled) return;
    m_weights[0] = ZLimit(factor, 0, 1);
    m_weights[1] = 1 - m_weights[0];
}

// ---- Streams

int CZShapeMixer::WriteData(CZOStream& stream) {
    const int status = CZGeomModifier::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteBool(m_automatic);
    stream.WriteBool(m_enabled);
    return stream.WriteFloats(m_weights, 2);
}

int CZShapeMixer::ReadData(CZIStream& stream) {
    const int status = CZGeomModifier::ReadData(stream);
    if (ZFailed(status)) return status;
    stream.ReadBool(&m_automatic);
    stream.ReadBool(&m_enabled);
    return stream.ReadFloats(m_weights, 2);
}

int CZShapeMixer::WriteRefs(CZOStream& stream) {
    int status = CZGeomModifier::WriteRefs(stream);
    for (const Form* form : {&m_inputs[0], &m_inputs[1], &m_output})
        if (!ZFailed(status)) status = ZWriteRef(*this, stream, form->shape.GetEntity());
    return status;
}

int CZShapeMixer::ReadRefs(CZIStream& stream) {
    int status = CZGeomModifier::ReadRefs(stream);
    CZShape* shapes[3] = {};
    for (CZShape*& shape : shapes)
        if (!ZFailed(status)) status = ZReadRef(*this, stream, kZClassShape, &shape);
    // After a failed read nothing is attached, so a partly read set of shapes is never linked.
    if (!ZFailed(status)) Attach(shapes[0], shapes[1], shapes[2]);
    return status;
}

// ---- Mixing

void CZShapeMixer::UpdateWeights() {
    if (!m_inputs[0].state || !m_inputs[1].state || !m_output.state) return;
    const CZVector3& position = m_output.state->GetPosition();
    const float toFirst = (m_inputs[0].state->GetPosition() - position).Length();
    const float toSecond = (m_inputs[1].state->GetPosition() - position).Length();
    const float sum = toFirst + toSecond;
    // The weights cross over: at distance 1 from the first and 3 from the second, the first gets 3
    // / 4 and the second 1 / 4. If all three are in one place, the halves avoid a division by
    // zero.
    m_weights[0] = sum == 0 ? 0.5f : toSecond / sum;
    m_weights[1] = sum == 0 ? 0.5f : toFirst / sum;
}

int CZShapeMixer::Update() {
    CZGeometry *first = m_inputs[0].geometry, *second = m_inputs[1].geometry, *output = m_output.geometry;
    if (!m_enabled || !first || !second || !output) return kZNothingToDo;
    if (m_automatic) UpdateWeights();

    const CZGeometryAccess readFirst(first, kZGeomReadPositions);
    const CZGeometryAccess readSecond(second, kZGeomReadPositions);
    const CZGeometryAccess readOutput(output, kZGeomReadPositions);
    // With 100, 80 and 100 vertices, only the first 80 are mixed; the others of the output keep
    // their places.
    const int count = std::min({first->GetVertexCount(), second->GetVertexCount(), output->GetVertexCount()});
    const CZVector3 *a = first->GetPositions(), *b = second->GetPositions();
    const auto mix = [&](int i) { return a[i] * m_weights[0] + b[i] * m_weights[1]; };

    // Writing counts as a change, even of nothing, and each change starts a traced picture anew.
    int next = 0;
    while (next < count && CZVector3::DistanceSquared(output->GetPositions()[next], mix(next)) == 0) next++;
    if (next == count) return kZDone;
    // Opened only once a vertex differs. The vertices before next already match, so writing goes
    // on from there.
    const CZGeometryAccess write(output, kZGeomWritePositions);
    for (; next < count; next++) output->GetPositions()[next] = mix(next);
    return kZDone;
}
