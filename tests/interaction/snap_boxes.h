// Boxes that can snap to each other, in a stub framework.
#pragma once

#include <string>
#include <vector>

#include "core/flex_array.h"
#include "scene/full_ks.h"
#include "scene/macro_object_info.h"
#include "scene/null_object.h"
#include "support/framework_stub.h"

// Fixtures inherit from this, or use just the static AddEntry on objects of their own.
class SnapBoxes {
public:
    SnapBoxes() { m_world = framework.AddWorld(); }

    CZFrameworkStub framework;
    CZObjectPtrFArray candidates;  // the boxes added by AddCandidate

    // Entries have the form that pages use, such as "Nature=Face_SingleFace&BBoxFace=+X".
    CZObject* AddMoving(const CZVector3& position, const CZVector3& size,
                        const std::vector<std::string>& sources) {
        CZObject* box = AddBox(position, size);
        for (const std::string& text : sources) AddEntry(box, false, text);
        // Unlike a candidate, this box isn't added to the list, so it is never offered to itself
        // as a target.
        return box;
    }
    CZObject* AddCandidate(const CZVector3& position, const CZVector3& size,
                           const std::vector<std::string>& targets) {
        CZObject* box = AddBox(position, size);
        for (const std::string& text : targets) AddEntry(box, true, text);
        candidates.Add(box);
        return box;
    }
    static void AddEntry(CZObject* box, bool target, const std::string& text) {
        CZStringPtrFArray texts;
        // All the parts between the ampersands go into one new definition, so an object with
        // several features needs one call for each of them.
        texts.Split(text.c_str(), "&");
        ZParseSnapKeyValues(box->GetMacroObjectInfo()->AddSnapDefinition(target), &texts);
    }

private:
    CZObject* AddBox(const CZVector3& position, const CZVector3& size) {
        auto* box = framework.Make<CZNullObject>();
        box->SetKSAndUnitBox(framework.Make<CZFullKS>());
        box->GetKS()->SetPosition(position);
        // The box is a unit cube, so its scale is its size, and a negative component mirrors it.
        box->GetKS()->SetScale(size);
        framework.AddObjectToWorld(box, m_world);
        box->SetMacroObject(true);
        return box;
    }

    int m_world;
};
