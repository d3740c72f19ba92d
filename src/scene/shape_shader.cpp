#include "scene/shape_shader.h"

bool CZShader::IsKindOf(int classId) const {
    return classId == kZClassShader || CZIdentifiedClass::IsKindOf(classId);
}
