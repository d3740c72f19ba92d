// Tables of values that keys of animations name instead of holding values of their own.
//
//     auto palette = std::make_shared<CZFloatPalette>();
//     palette->Append(2.5f);
//     map->SetPalette(palette);
#pragma once

#include <vector>

#include "core/status.h"
#include "core/vectors.h"
#include "entity/identified_class.h"

class CZIStream;
class CZOStream;

class CZPalette : public CZKindOf<CZIdentifiedClass, kZClassPalette> {
public:
    virtual int Write(CZOStream& stream) const = 0;
    virtual int Read(CZIStream& stream) = 0;  // behind the values that are there
};

template <class T, EZClassId kClassId>
class CZValuePalette : public CZKindOf<CZPalette, kClassId> {
public:
    int Write(CZOStream& stream) const override;
    int Read(CZIStream& stream) override;

    int Append(const T& value);  // answers its index
    // From an index on; -1 when there is none.
    int Find(const T& value, int start = 0) const;
    T GetValue(int index) const;  // zero for an entry that isn't there

private:
    std::vector<T> m_values;
};

using CZFloatPalette = CZValuePalette<float, kZClassFloatPalette>;
using CZVct3Palette = CZValuePalette<CZVector3, kZClassVct3Palette>;

// Never held any shapes.
class CZGeomPalette : public CZKindOf<CZPalette, kZClassGeomPalette> {
public:
    int Write(CZOStream&) const override { return kZDone; }
    int Read(CZIStream&) override { return kZDone; }
};
