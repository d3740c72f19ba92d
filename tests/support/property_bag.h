// A property bag that stores its values as texts, like the param elements of a page.
#pragma once

#include <map>
#include <string>

#include "platform/com/control_interfaces.h"
#include "platform/com/object.h"

class PropertyBag : public IPropertyBag, public CZComObject {
public:
    HRESULT Read(const OLECHAR* name, VARIANT* value) override {
        const auto found = texts.find(name);
        if (found == texts.end()) return E_INVALIDARG;
        const std::u16string wide(found->second.begin(), found->second.end());
        VARIANT text;
        text.vt = VT_BSTR;
        text.bstrVal = SysAllocStringLen(wide.data(), UINT(wide.size()));
        const VARTYPE type = value->vt;
        *value = VARIANT();
        const HRESULT result = VariantChangeType(value, &text, type);
        VariantClear(&text);
        return result;
    }
    HRESULT Write(const OLECHAR* name, const VARIANT* value) override {
        VARIANT text;
        VariantChangeType(&text, value, VT_BSTR);
        texts[name] = std::string(text.bstrVal, text.bstrVal + SysStringLen(text.bstrVal));
        VariantClear(&text);
        return S_OK;
    }

    std::map<std::u16string, std::string> texts;

private:
    void* FindInterface(const GUID& id) override { return FindAmong<IPropertyBag>(this, id); }
};
