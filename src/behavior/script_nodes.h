// Expressions: small trees that compute a value from parameters of the scene, the clock, the date and
// constants.
//
// Expressions are read from streams as trees of nodes; there is no source text to parse. A script map holds
// the tree. Evaluation reports no errors: a node that can't be computed has no value, and the user of the
// expression skips that update.
//
//     CZParamValue value;
//     if (root->Evaluate({framework, userUnits}, &value)) ...
//
// Each class of node has a fixed number of children, except for argument lists. Code that builds a tree must
// add exactly as many.
#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "core/param_value.h"
#include "core/persist_context.h"
#include "entity/entity_addr.h"
#include "entity/identified_class.h"

struct CZSlot;

enum EZScriptUnaryOperator : int { kZScriptPlus = 5, kZScriptMinus = 6, kZScriptNot = 8 };
enum EZScriptMulOperator : int { kZScriptTimes = 0, kZScriptOver = 1, kZScriptRemainder = 2 };
enum EZScriptAddOperator : int { kZScriptSum = 0, kZScriptDifference = 1 };
enum EZScriptRelOperator : int {
    kZScriptLess = 0,
    kZScriptGreater = 1,
    kZScriptLessOrEqual = 2,
    kZScriptGreaterOrEqual = 3,
};
enum EZScriptEquOperator : int { kZScriptEqual = 0, kZScriptNotEqual = 1 };
enum EZScriptLogOperator : int { kZScriptOr = 0, kZScriptAnd = 1 };

// The result of a value cache for the values of its child in successive evaluations. Speed is the magnitude
// of the velocity; both are per second of the clock.
enum EZValueCacheKind : int {
    kZCachePreviousValue = 0,
    kZCacheDelta = 1,
    kZCacheSpeed = 2,
    kZCacheVelocity = 3,
};

// The component of a parameter that an expression reads. x, y and z are those of vectors, of Euler angles, or
// red, green and blue. For vectors with four components, they are the second to the fourth.
enum EZComponentSelector : int {
    kZComponentAll = 0,
    kZComponentFirstOfFour = 1,
    kZComponentX = 2,
    kZComponentY = 3,
    kZComponentZ = 4,
    kZComponentX2 = 5,  // the same as x
    kZComponentY2 = 6,
    kZComponentZ2 = 7,
    kZComponentRotationAxis = 8,
    kZComponentRotationAngle = 9,
    kZComponentNumber = 10,
    kZComponentAny = 11,
    kZComponentXAxis = 12,
    kZComponentYAxis = 13,
    kZComponentZAxis = 14,
};

// The greatest length of texts; longer results have no value.
constexpr int kZLongestScriptText = 1 << 20;

struct CZScriptContext {
    IZUniverseMgr* framework = nullptr;
    bool userUnits = false;  // use degrees and percent
};

class CZJSNode : public CZKindOf<CZIdentifiedClass, kZClassJSNode> {
public:
    using Ptr = std::unique_ptr<CZJSNode>;

    // Returns false when the node has no value.
    virtual bool Evaluate(const CZScriptContext& context, CZParamValue* value) { return false; }
    // Whether all parameters that it reads exist.
    virtual bool IsValid() const;
    // Clears all value caches.
    virtual void ResetCaches();

    // The nodes that read a parameter, and the input of each.
    virtual void CollectInputs(std::vector<const CZJSNode*>* inputs) const;
    virtual CZSlot GetInput(IZUniverseMgr* framework) const;
    // For list parameters, whether the input reads the element.
    virtual bool ReadsElement(int element) const { return true; }

    void AddChild(Ptr child) { m_children.push_back(std::move(child)); }
    int GetChildCount() const { return int(m_children.size()); }
    CZJSNode* GetChild(int index) const { return m_children[size_t(index)].get(); }

    // The record of the node itself, without its children. Reading returns how many children follow.
    virtual int GetTag() const = 0;
    virtual int WriteRecord(CZOStream& stream) const { return kZDone; }
    virtual int ReadRecord(CZIStream& stream, int* childCount) { return kZDone; }
    // The references of the whole tree; kZNothingToDo if no node can have any.
    virtual int WriteRefs(CZOStream& stream, IZUniverseMgr* framework) const;
    virtual int ReadRefs(CZIStream& stream, IZUniverseMgr* framework);

protected:
    // A missing child has no value.
    bool EvaluateChild(int index, const CZScriptContext& context, CZParamValue* value) const {
        return index < GetChildCount() && GetChild(index)->Evaluate(context, value);
    }

    static int ReadChildCount(CZIStream& stream, int* count);

private:
    std::vector<Ptr> m_children;
};

// A node with all of its children. When reading fails, no nodes are left over.
int ZScriptWriteNode(CZOStream& stream, const CZJSNode& node);
int ZScriptReadNode(CZIStream& stream, CZJSNode::Ptr* node);

template <EZClassId kClassId, EZStreamTag kTag, int kChildCount = 0>
class CZTypedJSNode : public CZKindOf<CZJSNode, kClassId> {
public:
    static constexpr EZStreamTag kNodeTag = kTag;
    int GetTag() const override { return kTag; }
    int ReadRecord(CZIStream& stream, int* childCount) override {
        *childCount = kChildCount;
        return kZDone;
    }
};

// Adds an operator, stored as one byte.
template <class TOperator, EZClassId kClassId, EZStreamTag kTag, int kChildCount>
class CZOperatorJSNode : public CZTypedJSNode<kClassId, kTag, kChildCount> {
public:
    CZOperatorJSNode() = default;
    explicit CZOperatorJSNode(TOperator op) : m_operator(op) {}
    int WriteRecord(CZOStream& stream) const override { return stream.WriteByte(m_operator); }
    int ReadRecord(CZIStream& stream, int* childCount) override {
        *childCount = kChildCount;
        return stream.ReadLow(&m_operator, 1);
    }

protected:
    int m_operator = 0;
};

// A sequence of two parts. Its value is that of the second part or, without one, of the first.
class CZJSNode_SrcElements : public CZTypedJSNode<kZClassJSNode_SrcElements, kZTagJSNode_SrcElements, 2> {
public:
    bool Evaluate(const CZScriptContext& context, CZParamValue* value) override;
};

class CZJSNode_UnaryExpr
    : public CZOperatorJSNode<EZScriptUnaryOperator, kZClassJSNode_UnaryExpr, kZTagJSNode_UnaryExpr, 1> {
public:
    using CZOperatorJSNode::CZOperatorJSNode;
    bool Evaluate(const CZScriptContext& context, CZParamValue* value) override;
};

class CZJSNode_MulExpr
    : public CZOperatorJSNode<EZScriptMulOperator, kZClassJSNode_MulExpr, kZTagJSNode_MulExpr, 2> {
public:
    using CZOperatorJSNode::CZOperatorJSNode;
    bool Evaluate(const CZScriptContext& context, CZParamValue* value) override;
};

class CZJSNode_AddExpr
    : public CZOperatorJSNode<EZScriptAddOperator, kZClassJSNode_AddExpr, kZTagJSNode_AddExpr, 2> {
public:
    using CZOperatorJSNode::CZOperatorJSNode;
    bool Evaluate(const CZScriptContext& context, CZParamValue* value) override;
};

// Comparisons always have a bool as value: if either side has none, == is true and all others are false.
class CZJSNode_RelExpr
    : public CZOperatorJSNode<EZScriptRelOperator, kZClassJSNode_RelExpr, kZTagJSNode_RelExpr, 2> {
public:
    using CZOperatorJSNode::CZOperatorJSNode;
    bool Evaluate(const CZScriptContext& context, CZParamValue* value) override;
};

class CZJSNode_EquExpr
    : public CZOperatorJSNode<EZScriptEquOperator, kZClassJSNode_EquExpr, kZTagJSNode_EquExpr, 2> {
public:
    using CZOperatorJSNode::CZOperatorJSNode;
    bool Evaluate(const CZScriptContext& context, CZParamValue* value) override;
};

// The value is that of the deciding side, unconverted. The right side is only evaluated if the left one
// doesn't decide.
class CZJSNode_LogExpr
    : public CZOperatorJSNode<EZScriptLogOperator, kZClassJSNode_LogExpr, kZTagJSNode_LogExpr, 2> {
public:
    using CZOperatorJSNode::CZOperatorJSNode;
    bool Evaluate(const CZScriptContext& context, CZParamValue* value) override;
};

// Condition, then, else.
class CZJSNode_CondExpr : public CZTypedJSNode<kZClassJSNode_CondExpr, kZTagJSNode_CondExpr, 3> {
public:
    bool Evaluate(const CZScriptContext& context, CZParamValue* value) override;
};

// A name that doesn't exist in the scene. It has no value.
class CZJSNode_Identifier : public CZTypedJSNode<kZClassJSNode_Identifier, kZTagJSNode_Identifier> {};

// A bool, a number, a text, or a vector whose numbers are its children.
class CZJSNode_Literal : public CZTypedJSNode<kZClassJSNode_Literal, kZTagJSNode_Literal> {
public:
    CZJSNode_Literal() = default;
    explicit CZJSNode_Literal(const CZParamValue& value) : m_value(value) {}
    bool Evaluate(const CZScriptContext& context, CZParamValue* value) override;
    int WriteRecord(CZOStream& stream) const override { return m_value.Write(stream); }
    int ReadRecord(CZIStream& stream, int* childCount) override;

private:
    CZParamValue m_value;
};

// Reads a parameter of the scene.
class CZJSNode_WorldIdentifier
    : public CZTypedJSNode<kZClassJSNode_WorldIdentifier, kZTagJSNode_WorldIdentifier> {
public:
    CZJSNode_WorldIdentifier() = default;
    CZJSNode_WorldIdentifier(CZEntity* entity, int paramId, int element = 0,
                             EZComponentSelector component = kZComponentAll, EZUnitKind unit = kZUnitNone);
    bool Evaluate(const CZScriptContext& context, CZParamValue* value) override;
    bool IsValid() const override { return m_target.GetEntity(); }
    void CollectInputs(std::vector<const CZJSNode*>* inputs) const override;
    CZSlot GetInput(IZUniverseMgr* framework) const override;
    bool ReadsElement(int element) const override { return element == m_target.GetElement(); }
    int WriteRefs(CZOStream& stream, IZUniverseMgr* framework) const override;
    int ReadRefs(CZIStream& stream, IZUniverseMgr* framework) override;

    // The position of the parameter in the author's source text; only stored. An empty range becomes 0 and
    // -1.
    void SetSourceRange(int start, int end);

private:
    CZEntityAddr m_target;
    int m_component = kZComponentAll;
    int m_unit = kZUnitNone;
    int m_sourceStart = 0;
    int m_sourceEnd = -1;
};

// Remembers the previous value of its child.
class CZJSNode_ValueCache
    : public CZOperatorJSNode<EZValueCacheKind, kZClassJSNode_ValueCache, kZTagJSNode_ValueCache, 1> {
public:
    using CZOperatorJSNode::CZOperatorJSNode;
    bool Evaluate(const CZScriptContext& context, CZParamValue* value) override;
    void ResetCaches() override { m_cached.SetType(kZParamTypeNone); }

private:
    CZParamValue m_cached;  // no type until the first evaluation
    float m_cachedTime = 0;
    CZParamValue m_rate;  // at m_cachedTime
};

// The arguments of a function that takes any number of them. The list itself has no value.
class CZJSNode_ArgumentList : public CZTypedJSNode<kZClassJSNode_ArgumentList, kZTagJSNode_ArgumentList> {
public:
    int WriteRecord(CZOStream& stream) const override { return stream.WriteLong(GetChildCount()); }
    int ReadRecord(CZIStream& stream, int* childCount) override { return ReadChildCount(stream, childCount); }
};
