/*
 * Deforms a shape's geometry by the weighted motion of its bones. Reading takes two steps in a
 * fixed order: ReadData creates the bones with their matrices and weights, then ReadRefs attaches
 * a pose to each and links the slots. NeedsUpdate compares the regeneration count and the matrices
 * with those that the last Update recorded. Update builds one matrix per bone and moves the
 * target's positions in place, taking the positions it finds as the rest shape.
 */
#include "modelling/skin_deformer.h"

#include <algorithm>

#include "core/persist_context.h"
#include "core/status.h"
#include "entity/entity_refs.h"
#include "entity/universe_mgr.h"
#include "geometry/geometry.h"
#include "scene/full_ks.h"
#include "scene/shape.h"

// Weights are percentages. Below the first limit, a bone doesn't affect a vertex; from the second on, it
// alone determines the vertex.
constexpr float kNoWeight = 0.001f;
// Slightly under 100, so that a weight a rounding error short of it still counts as full.
constexpr float kFullWeight = 99.999f;

constexpr float kMatrixTolerance = 1e-5f;

CZSkinDeform::CZSkinDeform() {
    m_objectBind.SetZero();
}

void CZSkinDeform::Reset() {
    // GetInput and GetInputCount work from the bones and pointers cleared below, so the slots are
    // unlinked while these are intact.
    UnlinkSlots();
    m_bones.clear();
    m_shape = nullptr;
    m_target = nullptr;
    m_objectState = nullptr;
    CZGeomModifier::Reset();
}

// ---- Parameters

const CZParamRow* CZSkinDeform::FindParam(int id) {
    static constexpr CZParamRow kRows[] = {ZParam<&CZSkinDeform::m_bonesMove>(kZParamSkinBonesMove)};
    return ZFindParam<kRows>(id);
}

// Without a framework there is nothing to ask for permission, and the parameter can't be set.
bool CZSkinDeform::IsParamSettable(int id) const {
    return GetFramework() && GetFramework()->AllowsJointEditing() && CZTabledParams::IsParamSettable(id);
}

// ---- Stream. Matrices are stored row by row.

namespace {

int WriteMatrix(const CZMatrix4& matrix, CZOStream& stream) {
    CZMatrix4 rows;
    rows.Transpose(matrix);
    return stream.WriteFloats(rows.e, 16);
}

// Undoes WriteMatrix. The matrix is transposed even when the read fails, so the caller must go by
// the status and not by its contents.
int ReadMatrix(CZMatrix4* matrix, CZIStream& stream) {
    const int status = stream.ReadFloats(matrix->e, 16);
    matrix->TransposeInPlace();
    return status;
}

}  // namespace

int CZSkinDeform::WriteData(CZOStream& stream) {
    const int status = CZGeomModifier::WriteData(stream);
    if (ZFailed(status)) return status;
    WriteMatrix(m_objectBind, stream);
    stream.WriteBool(m_bonesMove);
    stream.WriteLong(int(m_bones.size()));
    for (const Bone& bone : m_bones) {
        WriteMatrix(bone.inverseBind, stream);
        // Bones that move take this matrix from their poses in Update, so it is stored only for
        // bones that don't.
        if (!m_bonesMove) WriteMatrix(bone.matrix, stream);
    }

    // The target may have to be built before its vertices are counted.
    int vertexCount = 0;
    if (m_target) {
        CZGeometryAccess access(m_target, kZGeomReadTopology);
        vertexCount = m_target->GetVertexCount();
    }
    stream.WriteLong(vertexCount);
    std::vector<float> weights;
    for (const Bone& bone : m_bones) {
        weights = bone.weights;
        // Every bone gets the same number of weights in the stream: 100 weights for 120 vertices
        // are padded with 20 zeros, and surplus ones are cut off.
        weights.resize(size_t(vertexCount), 0);
        stream.WriteFloats(weights.data(), vertexCount);
    }
    return stream.GetStatus();
}

int CZSkinDeform::ReadData(CZIStream& stream) {
    int status = CZGeomModifier::ReadData(stream);
    if (!ZFailed(status)) status = ReadMatrix(&m_objectBind, stream);
    // Streams before 3.0.1 have no such flag; their bones move.
    m_bonesMove = true;
    if (!ZFailed(status) && stream.IsVersionAtLeast(3, 0, 1)) status = stream.ReadBool(&m_bonesMove);
    int boneCount = 0;
    // The smallest size of a bone in bytes: a matrix of 16 floats takes 64, and a second one
    // follows when the bones don't move.
    if (!ZFailed(status)) status = stream.ReadCount(m_bonesMove ? 64 : 128, &boneCount);
    if (ZFailed(status)) return status;
    // Cleared first so that resizing creates new bones, without weights or poses from an earlier
    // read.
    m_bones.clear();
    m_bones.resize(size_t(boneCount));
    for (Bone& bone : m_bones) {
        ReadMatrix(&bone.inverseBind, stream);
        if (!m_bonesMove) ReadMatrix(&bone.matrix, stream);
    }

    int vertexCount = 0;
    status = stream.ReadLong(&vertexCount);
    if (ZFailed(status) || boneCount == 0 || vertexCount == 0) return status;
    // The product is formed in 64 bits because it can exceed an int: 70000 bones with 70000
    // vertices make 4.9 billion weights.
    if (vertexCount < 0 || ZFailed(stream.CheckCount(int64_t(boneCount) * vertexCount, 4)))
        return stream.Fail();
    for (Bone& bone : m_bones) {
        bone.weights.resize(size_t(vertexCount));
        stream.ReadFloats(bone.weights.data(), vertexCount);
    }
    return stream.GetStatus();
}

int CZSkinDeform::WriteRefs(CZOStream& stream) {
    int status = ZWriteRef(*this, stream, m_shape);
    // The number of bones is repeated here so that ReadRefs can compare it with the bones that
    // ReadData made.
    if (!ZFailed(status)) status = stream.WriteLong(int(m_bones.size()));
    for (size_t i = 0; i < m_bones.size() && !ZFailed(status); i++)
        status = ZWriteRef(*this, stream, m_bones[i].state);
    return status;
}

int CZSkinDeform::ReadRefs(CZIStream& stream) {
    int count = 0;
    int status = ZReadRef(*this, stream, kZClassShape, &m_shape);
    if (!ZFailed(status)) status = stream.ReadCount(4, &count);
    if (ZFailed(status)) return status;

    // One for each bone in the data.
    if (size_t(count) != m_bones.size()) return stream.Fail();
    for (Bone& bone : m_bones) {
        status = ZReadRef(*this, stream, kZClassFullKS, &bone.state);
        if (ZFailed(status)) return status;
    }

    m_target = m_shape->GetGeometry();
    m_objectState = m_shape->GetKS();
    // Needs the target, the shape's pose and all bone poses in place, since GetInput returns them.
    LinkSlots();
    return status;
}

// Copies one weight per vertex, so the array must be at least as long as the target's vertex
// count. Calls without a target or with an unknown bone are ignored.
void CZSkinDeform::SetBoneWeights(int bone, const float* weights) {
    if (!m_target || bone < 0 || size_t(bone) >= m_bones.size()) return;
    CZGeometryAccess access(m_target, kZGeomReadTopology);
    m_bones[bone].weights.assign(weights, weights + m_target->GetVertexCount());
}

// ---- Deforming

CZSlot CZSkinDeform::GetInput(int slot) const {
    if (slot < 0 || slot >= GetInputCount()) return {};
    if (slot == 0) return {m_target, kZWholeEntity};
    // Bones follow the target and the shape's pose, so slot 5 is bone 3.
    return {slot == 1 ? m_objectState : m_bones[slot - 2].state, kZWholeEntity};
}

bool CZSkinDeform::NeedsUpdate() {
    if (!m_target || !m_objectState) return false;
    // Regenerated geometry has lost the deformation, so it is applied again even if nothing has
    // moved.
    if (m_target->NeedsRegeneration() || m_target->GetRegenerationCount() != m_lastRegenerationCount)
        return true;
    if (!m_objectState->GetMatrix().NearlyEquals(m_lastObjectMatrix, kMatrixTolerance)) return true;
    return m_bonesMove && std::any_of(m_bones.begin(), m_bones.end(), [](const Bone& bone) {
               return bone.state && !bone.state->GetMatrix().NearlyEquals(bone.matrix, kMatrixTolerance);
           });
}

int CZSkinDeform::Update() {
    if (!m_target || !m_objectState) return kZDone;

    // Combine the transforms: from the shape to the bone, as of the time of binding; from the bone to the
    // world, as of now; and from there back into the shape.
    m_lastObjectMatrix = m_objectState->GetMatrix();
    const CZMatrix4& toObject = m_objectState->GetInverseMatrix();
    for (Bone& bone : m_bones) {
        // A bone without a pose, or one that doesn't move, keeps the matrix it has.
        if (m_bonesMove && bone.state) bone.matrix = bone.state->GetMatrix();
        // If neither the shape nor the bone has moved since binding, the four factors cancel to
        // the identity and the vertices stay where they are.
        bone.skinning.SetProduct(m_objectBind, bone.inverseBind);
        bone.skinning.PreMultiply(bone.matrix);
        bone.skinning.PreMultiply(toObject);
    }

    CZGeometryAccess access(m_target, kZGeomReadPositions | kZGeomWritePositions);
    CZVector3* positions = m_target->GetPositions();
    for (size_t i = 0; i < size_t(m_target->GetVertexCount()); i++) {
        // Each bone transforms this untouched position; using the partly moved one would make the
        // result depend on the order of the bones.
        const CZVector3 rest = positions[i];
        CZVector3 moved = rest;
        for (const Bone& bone : m_bones) {
            const float weight = i < bone.weights.size() ? bone.weights[i] : 0;
            if (!(weight >= kNoWeight)) continue;
            CZVector3 byBone;
            byBone.SetTransformedPoint(bone.skinning, rest);
            // A full weight discards what earlier bones contributed and skips the later ones.
            if (weight >= kFullWeight) {
                moved = byBone;
                break;
            }
            // Adds displacements rather than positions, so weights that sum to less than 100 leave
            // the vertex partly at rest. Two bones at 50 percent that would move it by 2 and by 4
            // along x move it by 1 + 2 = 3; one bone at 25 percent that would move it by 4 moves
            // it by 1.
            moved += (byBone - rest) * (weight * 0.01f);
        }
        positions[i] = moved;
    }
    // Read after the access above, which may have regenerated the target; an older count would
    // make NeedsUpdate ask for another update.
    m_lastRegenerationCount = m_target->GetRegenerationCount();
    return kZDone;
}
