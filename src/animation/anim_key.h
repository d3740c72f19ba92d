// The keys of a keyed map: a time, and the value at that time.
//
// Keys of types that can follow a curve also store two control points, one before and one after the key. The
// map computes them from the values.
#pragma once

#include <vector>

#include "core/color.h"
#include "core/orientation.h"
#include "core/vectors.h"
#include "entity/identified_class.h"

class CZIStream;
class CZOStream;

// The special values of a key's palette index; all others are entries of its map's palette. Scenes don't
// contain palettes: until the map is given one, such a key has the value zero.
enum EZKeyPaletteIndex : int { kZKeyUnset = -2, kZKeyOwnValue = -1 };

class CZAnimKey : public CZKindOf<CZIdentifiedClass, kZClassAnimKey> {
public:
    int Write(CZOStream& stream) const;
    int Read(CZIStream& stream);
    bool NamesPaletteEntry() const { return paletteIndex >= 0; }

    float time = 0;
    int paletteIndex = kZKeyUnset;
    bool selected = false;

protected:
    virtual int WriteControls(CZOStream& stream) const;
    virtual int ReadControls(CZIStream& stream);
    virtual int WriteValue(CZOStream& stream) const = 0;
    virtual int ReadValue(CZIStream& stream) = 0;
};

template <class T, EZClassId kClassId>
class CZValueAnimKey : public CZKindOf<CZAnimKey, kClassId> {
public:
    using Value = T;

    T value{};

protected:
    int WriteValue(CZOStream& stream) const override;
    int ReadValue(CZIStream& stream) override;
};

template <class T, EZClassId kClassId>
class CZCurveAnimKey : public CZValueAnimKey<T, kClassId> {
public:
    T inControl{};
    T outControl{};
};

class CZAnimKey_Float : public CZCurveAnimKey<float, kZClassAnimKey_Float> {
protected:
    // The controls are stored in streams, although the map recomputes them.
    int WriteControls(CZOStream& stream) const override;
    int ReadControls(CZIStream& stream) override;
};
using CZAnimKey_Long = CZCurveAnimKey<int, kZClassAnimKey_Long>;
using CZAnimKey_Vct2 = CZCurveAnimKey<CZVector2, kZClassAnimKey_Vct2>;
using CZAnimKey_Vct3 = CZCurveAnimKey<CZVector3, kZClassAnimKey_Vct3>;
using CZAnimKey_Bool = CZValueAnimKey<bool, kZClassAnimKey_Bool>;
using CZAnimKey_Color = CZValueAnimKey<CZColor, kZClassAnimKey_Color>;
using CZAnimKey_Geom = CZValueAnimKey<std::vector<CZVector3>, kZClassAnimKey_Geom>;  // vertex positions

// Full turns are only kept in the Euler angles of the value.
class CZAnimKey_Ori : public CZValueAnimKey<CZOrientation, kZClassAnimKey_Ori> {
public:
    CZQuat GetQuat() const;  // of unit length

    CZQuat control;
};
