// Expressions: small trees that compute a value from parameters of the scene, the clock, the date and
// constants.
//
// An expression comes as a tree of nodes out of a stream; there is no source text to parse. A script map
// holds the tree. Evaluating it never fails loudly: a node that can't compute gives no value, and whoever
// uses the expression leaves out that time.
//
//     CZParamValue value;
//     if (root->Evaluate({framework, userUnits}, &value)) ...
//
// Each class of node has a fixed number of children, argument lists aside; code that puts a tree together
// adds as many.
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

// What a value cache makes of the values that its child gives from one evaluation to the next. Speed is
// the magnitude of the velocity, both per second of the clock.
enum EZValueCacheKind : int {
    kZCachePreviousValue = 0,
    kZCacheDelta = 1,
    kZCacheSpeed = 2,
    kZCacheVelocity = 3,
};

// Which part of a parameter an expression reads. x, y and z are those of vectors (of a vector of four its
// second to fourth number), of Euler angles, and of red, green and blue.
enum EZComponentSelector : int {
    kZComponentAll = 0,
    kZComponentFirstOfFour = 1,
    kZComponentX = 2,
    kZComponentY = 3,
    kZComponentZ = 4,
    kZComponentX2 = 5,  // the same once more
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

// Texts don't grow beyond this: what would be longer gives no value.
constexpr int kZLongestScriptText = 1 << 20;

struct CZScriptContext {
    IZUniverseMgr* framework = nullptr;
    bool userUnits = false;  // as people read them: degrees, percent
};

class CZJSNode : public CZKindOf<CZIdentifiedClass, kZClassJSNode> {
public:
    using Ptr = std::unique_ptr<CZJSNode>;

    // Answers whether there is a value.
    virtual bool Evaluate(const CZScriptContext& context, CZParamValue* value) { return false; }
    // Whether every parameter that it reads is there.
    virtual bool IsValid() const;
    // Forgets what value caches remember.
    virtual void ResetCaches();

    // The nodes in the tree that read a parameter, and what each of them reads.
    virtual void CollectInputs(std::vector<const CZJSNode*>* inputs) const;
    virtual CZSlot GetInput(IZUniverseMgr* framework) const;
    // Of a parameter that is a list, an input reads one element.
    virtual bool ReadsElement(int element) const { return true; }

    void AddChild(Ptr child) { m_children.push_back(std::move(child)); }
    int GetChildCount() const { return int(m_children.size()); }
    CZJSNode* GetChild(int index) const { return m_children[size_t(index)].get(); }

    // The record of the node alone, without its children. Reading answers how many of them follow.
    virtual int GetTag() const = 0;
    virtual int WriteRecord(CZOStream& stream) const { return kZDone; }
    virtual int ReadRecord(CZIStream& stream, int* childCount) { return kZDone; }
    // The references of the whole tree; kZNothingToDo without any node that could have some.
    virtual int WriteRefs(CZOStream& stream, IZUniverseMgr* framework) const;
    virtual int ReadRefs(CZIStream& stream, IZUniverseMgr* framework);

protected:
    // No value for a child that isn't there.
    bool EvaluateChild(int index, const CZScriptContext& context, CZParamValue* value) const {
        return index < GetChildCount() && GetChild(index)->Evaluate(context, value);
    }

    static int ReadChildCount(CZIStream& stream, int* count);

private:
    std::vector<Ptr> m_children;
};

// A node with everything below it. Reading leaves none behind when it fails.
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

// Adds an operator, which is a byte in streams.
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

// What stands in two parts gives the value of the second, or of the first without one.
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

// Comparisons always give a bool: without a value on one side == is true, and the others are false.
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

// Gives the side that decided, as it is. The right one isn't evaluated when the left one decides.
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

// A name that stands for nothing in the scene. It has no value.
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

    // Where the author's source text names the parameter; only kept. An empty range becomes 0 and -1.
    void SetSourceRange(int start, int end);

private:
    CZEntityAddr m_target;
    int m_component = kZComponentAll;
    int m_unit = kZUnitNone;
    int m_sourceStart = 0;
    int m_sourceEnd = -1;
};

// Remembers what its child gave before.
class CZJSNode_ValueCache
    : public CZOperatorJSNode<EZValueCacheKind, kZClassJSNode_ValueCache, kZTagJSNode_ValueCache, 1> {
public:
    using CZOperatorJSNode::CZOperatorJSNode;
    bool Evaluate(const CZScriptContext& context, CZParamValue* value) override;
    void ResetCaches() override { m_cached.SetType(kZParamTypeNone); }

private:
    CZParamValue m_cached;  // none at first
    float m_cachedTime = 0;
    CZParamValue m_rate;  // as it was found then
};

// The arguments of a function that takes any number of them. It has no value of its own.
class CZJSNode_ArgumentList : public CZTypedJSNode<kZClassJSNode_ArgumentList, kZTagJSNode_ArgumentList> {
public:
    int WriteRecord(CZOStream& stream) const override { return stream.WriteLong(GetChildCount()); }
    int ReadRecord(CZIStream& stream, int* childCount) override { return ReadChildCount(stream, childCount); }
};
