/*
 * Evaluates expression trees and moves them to and from streams. Evaluation is recursive, and a
 * result of false means "no value": arithmetic passes it up, while comparisons and the not
 * operator still give a bool. Storing takes two passes: ZScriptWriteNode and ZScriptReadNode
 * handle the structure, then WriteRefs and ReadRefs handle the entities, visiting the nodes in the
 * same order. Cache nodes keep state between evaluations, so it matters which branches are
 * evaluated, and how often.
 */
#include "behavior/script_nodes.h"

#include "behavior/script_functions.h"
#include "behavior/script_values.h"
#include "entity/clock.h"
#include "entity/universe_mgr.h"

namespace {

constexpr unsigned kComponentBound = 15;
constexpr unsigned kUnitBound = 10;
constexpr int kSmallestNode = 4;    // bytes: its two tags
constexpr int kDeepestNode = 1000;  // far more levels than any formula has, but safe for the stack

template <class... TNodes>
CZJSNode::Ptr CreateNode(int tag) {
    // The fold compares the tag with that of each listed class. An unknown tag leaves the pointer
    // null, so a new node class can't be read until CreateNodeFromTag lists it.
    CZJSNode::Ptr node;
    ((TNodes::kNodeTag == tag ? void(node = std::make_unique<TNodes>()) : void()), ...);
    return node;
}

CZJSNode::Ptr CreateNodeFromTag(int tag) {
    return CreateNode<CZJSNode_SrcElements, CZJSNode_UnaryExpr, CZJSNode_MulExpr, CZJSNode_AddExpr,
                      CZJSNode_RelExpr, CZJSNode_EquExpr, CZJSNode_LogExpr, CZJSNode_CondExpr,
                      CZJSNode_Identifier, CZJSNode_Literal, CZJSNode_WorldIdentifier, CZJSNode_ValueCache,
                      CZJSNode_PredefFunc, CZJSNode_ArgumentList>(tag);
}

// Reads a tag, the node's own record, its children and an end tag. The result is set only after
// all of this has succeeded; on failure, the part read so far is freed.
int ReadNode(CZIStream& stream, int depth, CZJSNode::Ptr* result) {
    // The tag tells the class.
    int tag = 0;
    int status = stream.ReadUShortToInt(&tag);
    if (ZFailed(status)) return status;
    CZJSNode::Ptr node = CreateNodeFromTag(tag);
    if (!node) return kZBadArguments;
    // The root has depth 0, so a tree of 1000 levels passes, and one more level fails.
    if (depth >= kDeepestNode) return stream.Fail();

    int childCount = 0;
    status = node->ReadRecord(stream, &childCount);
    for (int i = 0; i < childCount && !ZFailed(status); i++) {
        CZJSNode::Ptr child;
        status = ReadNode(stream, depth + 1, &child);
        if (child) node->AddChild(std::move(child));
    }
    if (ZFailed(status)) return status;

    int endTag = 0;
    status = stream.ReadUShortToInt(&endTag);
    if (ZFailed(status)) return status;
    // Any other end tag shows that the reader and the stored record disagree about the length of
    // the node.
    if (endTag != tag + 1) return stream.Fail();
    *result = std::move(node);
    return kZDone;
}

// Extracts one component of a parameter; false when the value has no such component.
bool SelectComponent(int selector, CZParamValue* value) {
    const int type = value->GetType();
    const auto take = [value](float number) {
        value->SetFloat(number);
        return true;
    };
    const auto takeVector = [value](const CZVector3& vector) {
        value->SetVector3(vector);
        return true;
    };
    switch (selector) {
        case kZComponentAll:
            return true;
        case kZComponentFirstOfFour:
            return type == kZParamTypeVct4 && take(value->GetVector4().x);
        case kZComponentX:
        case kZComponentY:
        case kZComponentZ:
        case kZComponentX2:
        case kZComponentY2:
        case kZComponentZ2: {
            // Both triples of selectors share the indices 0 to 2, which needs consecutive
            // enumerators: an offset of 4 from kZComponentX gives 4 % 3 = 1, the second component.
            const int i = (selector - kZComponentX) % 3;
            if (type == kZParamTypeVct2)
                return i < 2 && take(i == 0 ? value->GetVector2().x : value->GetVector2().y);
            if (type == kZParamTypeVct3) return take(value->GetVector3()[i]);
            // Index 0 of a four-part vector is left to kZComponentFirstOfFour, so these selectors
            // reach the indices 1 to 3.
            if (type == kZParamTypeVct4) return take(value->GetVector4()[i + 1]);
            if (type == kZParamTypeColor) return take(value->GetColor()[i]);
            return type == kZParamTypeOri && take(value->GetOrientation().GetAngles()[i]);
        }
        case kZComponentNumber:
            return type == kZParamTypeFloat;
        case kZComponentAny:
            return type != kZParamTypeNone;
    }
    // The remaining selectors are parts of a rotation, which other types can't supply.
    if (type != kZParamTypeOri) return false;
    const CZOrientation& orientation = value->GetOrientation();
    switch (selector) {
        case kZComponentRotationAxis:
            return takeVector(orientation.GetRotationAxis());
        case kZComponentRotationAngle:
            return take(orientation.GetAngle());
        case kZComponentXAxis:
        case kZComponentYAxis:
        case kZComponentZAxis:
            return takeVector(orientation.GetAxis(selector - kZComponentXAxis));
        default:
            return false;
    }
}

void Apply(EZScriptOperation operation, CZParamValue* left, const CZParamValue& right) {
    switch (operation) {
        case kZScriptAdd:
            left->Add(right);
            break;
        case kZScriptSubtract:
            left->Subtract(right);
            break;
        case kZScriptMultiply:
            left->Multiply(right);
            break;
        case kZScriptDivide:
            left->Divide(right);
            break;
        case kZScriptModulo:
            left->Modulo(right);
            break;
    }
}

// left = left op right, in the types that the operator requires.
bool Compute(EZScriptOperation operation, CZParamValue* left, CZParamValue* right) {
    const int type = left->GetType();
    // Two floats or two longs skip the type lookup and are combined as they are.
    if (type == right->GetType() && (type == kZParamTypeFloat || type == kZParamTypeLong)) {
        Apply(operation, left, *right);
        return true;
    }
    int leftType = 0, rightType = 0;
    if (!ZScriptArithmeticTypes(operation, left->GetType(), right->GetType(), &leftType, &rightType))
        return false;
    ZScriptConvert(left, leftType);
    ZScriptConvert(right, rightType);
    // Checked before the texts are joined. A relation that appends to the text it reads could
    // otherwise make it longer with every update. A total of exactly kZLongestScriptText still
    // passes.
    if (leftType == kZParamTypeString &&
        ZStrLen(left->GetString()) + ZStrLen(right->GetString()) > kZLongestScriptText)
        return false;

    // If only one of the operands is compound, the result is compound, too: put that operand first.
    if (!ZScriptIsCompound(leftType) && ZScriptIsCompound(rightType)) {
        // Swapping the operands would change the sign of a difference, so 5 - v is computed as -v
        // + 5.
        std::swap(*left, *right);
        if (operation == kZScriptSubtract) {
            left->Scale(-1);
            operation = kZScriptAdd;
        }
    }
    Apply(operation, left, *right);
    return true;
}

// Without a common type, both operands stay as they are, and the caller has to cope with different
// types.
void ConvertForComparison(CZParamValue* left, CZParamValue* right) {
    const int type = ZScriptCompareType(left->GetType(), right->GetType());
    if (!type) return;
    ZScriptConvert(left, type);
    ZScriptConvert(right, type);
}

}  // namespace

// ---- The tree

bool CZJSNode::IsValid() const {
    // A node without children is valid by this test, so a class that can become invalid by itself
    // has to override it.
    for (const Ptr& child : m_children)
        if (!child->IsValid()) return false;
    return true;
}

void CZJSNode::ResetCaches() {
    for (const Ptr& child : m_children) child->ResetCaches();
}

// Collects depth first. A parameter that occurs twice in the expression is listed twice. The
// pointers are valid only as long as the tree is.
void CZJSNode::CollectInputs(std::vector<const CZJSNode*>* inputs) const {
    for (const Ptr& child : m_children) child->CollectInputs(inputs);
}

CZSlot CZJSNode::GetInput(IZUniverseMgr* framework) const {
    return {};
}

// ---- Streams

int ZScriptWriteNode(CZOStream& stream, const CZJSNode& node) {
    stream.WriteUShort(node.GetTag());
    // No child count is written here. The record must hold it or, as for a vector literal, imply
    // it by a type, because ReadNode learns the count from ReadRecord.
    int status = node.WriteRecord(stream);
    for (int i = 0; i < node.GetChildCount() && !ZFailed(status); i++)
        status = ZScriptWriteNode(stream, *node.GetChild(i));
    return ZFailed(status) ? status : stream.WriteUShort(node.GetTag() + 1);
}

int ZScriptReadNode(CZIStream& stream, CZJSNode::Ptr* node) {
    // After a failed read the caller finds null here, not an earlier tree.
    node->reset();
    return ReadNode(stream, 0, node);
}

int CZJSNode::ReadChildCount(CZIStream& stream, int* count) {
    return stream.ReadCount(kSmallestNode, count);
}

int CZJSNode::WriteRefs(CZOStream& stream, IZUniverseMgr* framework) const {
    // The references carry no node tags, so they can only be read into a tree of the same shape. A
    // node without children reports kZNothingToDo.
    int status = kZNothingToDo;
    for (size_t i = 0; i < m_children.size() && !ZFailed(status); i++)
        status = m_children[i]->WriteRefs(stream, framework);
    return status;
}

int CZJSNode::ReadRefs(CZIStream& stream, IZUniverseMgr* framework) {
    int status = kZNothingToDo;
    for (size_t i = 0; i < m_children.size() && !ZFailed(status); i++)
        status = m_children[i]->ReadRefs(stream, framework);
    return status;
}

// ---- Operators

bool CZJSNode_SrcElements::Evaluate(const CZScriptContext& context, CZParamValue* value) {
    // Both parts are evaluated, even if the first value is then discarded, so caches in the first
    // part stay up to date. The second value wins; the first is used only if the second part has
    // none.
    CZParamValue first;
    const bool hasFirst = EvaluateChild(0, context, &first);
    if (EvaluateChild(1, context, value)) return true;
    if (hasFirst) std::swap(*value, first);
    return hasFirst;
}

bool CZJSNode_UnaryExpr::Evaluate(const CZScriptContext& context, CZParamValue* value) {
    const bool hasValue = EvaluateChild(0, context, value);
    if (m_operator == kZScriptNot) {
        // A missing value counts as false, so its negation is true.
        value->SetBool(!(hasValue && ZScriptIsTrue(*value)));
        return true;
    }
    const int type = hasValue ? ZScriptSignType(value->GetType()) : int(kZParamTypeNone);
    // A missing value, or a type for which ZScriptSignType returns none, gives no value.
    if (!type || (m_operator != kZScriptPlus && m_operator != kZScriptMinus)) return false;
    ZScriptConvert(value, type);
    if (m_operator == kZScriptMinus) value->Scale(-1);
    return true;
}

bool CZJSNode_MulExpr::Evaluate(const CZScriptContext& context, CZParamValue* value) {
    CZParamValue right;
    const bool hasLeft = EvaluateChild(0, context, value);
    // The right side is evaluated first in this test, so that its caches advance even when the
    // left side has no value.
    if (!EvaluateChild(1, context, &right) || !hasLeft || m_operator > kZScriptRemainder) return false;
    // The operators of the node have to be in the same order as the operations: kZScriptRemainder
    // must be as far from zero as kZScriptModulo is from kZScriptMultiply.
    return Compute(EZScriptOperation(kZScriptMultiply + m_operator), value, &right);
}

bool CZJSNode_AddExpr::Evaluate(const CZScriptContext& context, CZParamValue* value) {
    CZParamValue right;
    const bool hasLeft = EvaluateChild(0, context, value);
    if (!EvaluateChild(1, context, &right) || !hasLeft || m_operator > kZScriptDifference) return false;
    // The same offset scheme as for products, here counted from kZScriptAdd.
    return Compute(EZScriptOperation(kZScriptAdd + m_operator), value, &right);
}

// There is always a result. With a missing operand or without a common type it is false, so both a
// < b and a >= b can be false. An operator other than the three named ones works as "greater or
// equal".
bool CZJSNode_RelExpr::Evaluate(const CZScriptContext& context, CZParamValue* value) {
    CZParamValue right;
    const bool hasLeft = EvaluateChild(0, context, value);
    bool holds = false;
    if (EvaluateChild(1, context, &right) && hasLeft) {
        ConvertForComparison(value, &right);
        if (value->GetType() == right.GetType()) {
            const int order = value->Compare(right);
            holds = m_operator == kZScriptLess          ? order < 0
                    : m_operator == kZScriptGreater     ? order > 0
                    : m_operator == kZScriptLessOrEqual ? order <= 0
                                                        : order >= 0;
        }
    }
    value->SetBool(holds);
    return true;
}

bool CZJSNode_EquExpr::Evaluate(const CZScriptContext& context, CZParamValue* value) {
    CZParamValue right;
    const bool hasLeft = EvaluateChild(0, context, value);
    bool equal = true;
    if (EvaluateChild(1, context, &right) && hasLeft) {
        ConvertForComparison(value, &right);
        equal = value->Equals(right);
    }
    // For "not equal" the second comparison is false, which inverts the result: unequal values
    // give false == false, so true. A missing operand leaves equal at true.
    value->SetBool(equal == (m_operator == kZScriptEqual));
    return true;
}

bool CZJSNode_LogExpr::Evaluate(const CZScriptContext& context, CZParamValue* value) {
    const bool hasLeft = EvaluateChild(0, context, value);
    const bool isTrue = hasLeft && ZScriptIsTrue(*value);
    // As in JavaScript, the result is the value of an operand, not a bool: with a true left side,
    // "or" returns that value, and "and" returns the right one. Once the left side decides, the
    // right side isn't evaluated, and caches in it keep their old state. "Or" with a missing left
    // value goes on to the right side.
    if (m_operator == kZScriptOr ? isTrue : m_operator != kZScriptAnd || !isTrue) return hasLeft;
    return EvaluateChild(1, context, value);
}

bool CZJSNode_CondExpr::Evaluate(const CZScriptContext& context, CZParamValue* value) {
    // A missing condition selects the second alternative. The branch that isn't chosen isn't
    // evaluated, so its caches don't advance.
    const bool isTrue = EvaluateChild(0, context, value) && ZScriptIsTrue(*value);
    return EvaluateChild(isTrue ? 1 : 2, context, value);
}

// ---- Literals

bool CZJSNode_Literal::Evaluate(const CZScriptContext& context, CZParamValue* value) {
    const int type = m_value.GetType();
    int count = 0;
    switch (type) {
        case kZParamTypeFloat:
            value->SetFloat(m_value.GetFloat());
            return true;
        case kZParamTypeLong:
            value->SetLong(m_value.GetLong());
            return true;
        case kZParamTypeBool:
        case kZParamTypeString:
            *value = m_value;
            return true;
        case kZParamTypeVct2:
        case kZParamTypeVct3:
        case kZParamTypeVct4:
            // The vector types have to be consecutive: kZParamTypeVct3 lies 1 after
            // kZParamTypeVct2, which gives 1 + 2 = 3 components.
            count = type - kZParamTypeVct2 + 2;
            break;
        default:
            return false;
    }

    CZVector4 numbers;
    for (int i = 0; i < count; i++) {
        // The components are expressions of their own, and *value serves as scratch space for
        // them. One component without a number leaves the whole vector without a value.
        if (!EvaluateChild(i, context, value) || !ZScriptCanConvert(value->GetType(), kZParamTypeFloat))
            return false;
        numbers[i] = ZScriptGetFloat(*value);
    }
    if (type == kZParamTypeVct2)
        value->SetVector2({numbers.x, numbers.y});
    else if (type == kZParamTypeVct3)
        value->SetVector3({numbers.x, numbers.y, numbers.z});
    else
        value->SetVector4(numbers);
    return true;
}

int CZJSNode_Literal::ReadRecord(CZIStream& stream, int* childCount) {
    const int status = m_value.Read(stream);
    const int type = m_value.GetType();
    // The count isn't stored but follows from the type, by the same formula as in Evaluate. Other
    // types keep the 0 that ReadNode passes in.
    if (type >= kZParamTypeVct2 && type <= kZParamTypeVct4) *childCount = type - kZParamTypeVct2 + 2;
    return status;
}

// ---- Parameters of the scene

CZJSNode_WorldIdentifier::CZJSNode_WorldIdentifier(CZEntity* entity, int paramId, int element,
                                                   EZComponentSelector component, EZUnitKind unit)
    : m_component(component), m_unit(unit) {
    m_target.Set(entity, paramId, element);
}

bool CZJSNode_WorldIdentifier::Evaluate(const CZScriptContext& context, CZParamValue* value) {
    CZEntity* entity = m_target.GetEntity();
    // The entity may still exist while the parameter is gone, so both are tested.
    if (!entity || entity->GetParamType(m_target.GetParamId()) == kZParamTypeNone) return false;
    // If GetParamAt sets nothing, the selectors that test the type then find none, rather than
    // what the caller left in *value.
    value->SetType(kZParamTypeNone);
    entity->GetParamAt(m_target.GetParamId(), m_target.GetElement(), value);
    if (!SelectComponent(m_component, value)) return false;
    // The axis of a rotation is a direction, so the unit of the parameter doesn't apply to it.
    if (context.userUnits && m_component != kZComponentRotationAxis) ZParamValueToUserUnits(value, m_unit);
    return true;
}

void CZJSNode_WorldIdentifier::CollectInputs(std::vector<const CZJSNode*>* inputs) const {
    // A node whose entity is gone isn't listed, so no holder tries to link to it.
    if (m_target.GetEntity()) inputs->push_back(this);
}

CZSlot CZJSNode_WorldIdentifier::GetInput(IZUniverseMgr* framework) const {
    return {ZCastTo<CZIOEntity>(m_target.GetEntity()), m_target.GetParamId()};
}

int CZJSNode_WorldIdentifier::WriteRefs(CZOStream& stream, IZUniverseMgr* framework) const {
    int status = m_target.Write(stream, framework);
    if (ZFailed(status)) return status;
    // ReadRefs has to read the fields in this order and with the same bounds.
    stream.WriteBoundedValue(kComponentBound, unsigned(m_component));
    status = stream.WriteBoundedValue(kUnitBound, unsigned(m_unit));
    if (stream.GetMode() != kZStreamOfNames) return status;
    stream.WriteLong(m_sourceStart);
    return stream.WriteLong(m_sourceEnd);
}

int CZJSNode_WorldIdentifier::ReadRefs(CZIStream& stream, IZUniverseMgr* framework) {
    const int status = m_target.Read(stream, framework);
    if (ZFailed(status)) return status;
    // Fields that an older stream lacks are skipped and keep the values that the node already has.
    if (stream.IsVersionAtLeast(1, 5, 105)) stream.ReadBoundedValue(kComponentBound, &m_component);
    if (stream.IsVersionAtLeast(1, 0, 813)) stream.ReadBoundedValue(kUnitBound, &m_unit);
    if (stream.GetMode() == kZStreamOfNames && stream.IsVersionAtLeast(1, 5, 109)) {
        int start = 0, end = 0;
        stream.ReadLong(&start);
        stream.ReadLong(&end);
        SetSourceRange(start, end);
    }
    return stream.GetStatus();
}

void CZJSNode_WorldIdentifier::SetSourceRange(int start, int end) {
    // The end is inclusive: 3 to 3 is one character. Empty or negative ranges are all stored as 0
    // to -1, so 5 to 3 becomes 0 to -1.
    const bool isEmpty = start < 0 || end < start;
    m_sourceStart = isEmpty ? 0 : start;
    m_sourceEnd = isEmpty ? -1 : end;
}

// ---- Values of earlier evaluations

bool CZJSNode_ValueCache::Evaluate(const CZScriptContext& context, CZParamValue* value) {
    CZParamValue present;
    const bool hasValue = EvaluateChild(0, context, &present);
    const bool isCached = m_cached.GetType() != kZParamTypeNone;
    if (m_operator == kZCachePreviousValue) {
        // The first evaluation has no earlier value and returns the present one: inputs of 3, 5
        // and 8 give 3, 3 and 5. If the child has no value, the cached one is returned and kept.
        // It must be copied out before the next line replaces it.
        if (isCached || hasValue) *value = isCached ? m_cached : present;
        if (hasValue) m_cached = std::move(present);
        return isCached || hasValue;
    }
    if (!hasValue || m_operator > kZCacheVelocity) return false;

    // Compute the difference to the last value and, for rates, divide by the time.
    ZScriptToNumber(&present, m_operator == kZCacheDelta);
    *value = present;
    if (m_operator == kZCacheDelta) {
        // Without an earlier value the present one is subtracted from itself, which gives a zero
        // of the right type: inputs of 3, 5 and 8 give 0, 2 and 3.
        value->Subtract(isCached ? m_cached : present);
    } else {
        // When evaluated again at the same time, return the same rate. A change since then counts in the next
        // tick.
        const CZClock* clock = context.framework->GetClock();
        const float time = clock->GetTime();
        // Returning here leaves m_cached alone, so the next tick still measures from the value at
        // the start of this one. With a stopped clock this path isn't taken, and the rate below
        // becomes 0.
        if (isCached && clock->IsRunning() && time == m_cachedTime) {
            *value = m_rate;
            return true;
        }
        // There is no rate for the first value, or if the time stands still or went back; this
        // also prevents a division by zero. A step from 2 at time 1.0 to 5 at 1.5 gives 3 * (1 /
        // 0.5) = 6.
        const bool hasRate = isCached && time > m_cachedTime;
        value->Subtract(hasRate ? m_cached : present);
        if (hasRate) value->Scale(1 / (time - m_cachedTime));
        // Speed is the size of the velocity, always a float: a velocity of -6 gives a speed of 6.
        if (m_operator == kZCacheSpeed) value->SetFloat(hasRate ? value->Magnitude() : 0);
        m_rate = *value;
        m_cachedTime = time;
    }
    // Stored last, because the subtraction above needs the earlier value.
    m_cached = std::move(present);
    return true;
}
