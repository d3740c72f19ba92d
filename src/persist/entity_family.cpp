/*
 * Lets the loader create and free entities of different kinds through one set of plain function
 * pointers. The templates adapt the typed member functions of the load host to these signatures,
 * and each table below pairs a creating function with the freeing one for the same type.
 */
#include "persist/entity_family.h"

#include "core/status.h"
#include "entity/action.h"
#include "entity/behavior.h"
#include "entity/data_map.h"
#include "entity/processor.h"
#include "entity/property.h"
#include "entity/sensor.h"
#include "scene/object.h"

namespace {
// The member function is a template argument, so each instance is an ordinary function that needs
// no stored state.
template <class T, int (IZLoadHost::*create)(int, T**)>
int Create(IZLoadHost* framework, int tag, CZEntity** entity) {
    // A CZEntity** can't be passed as a T**, so the result goes through a typed pointer and is
    // converted afterwards.
    T* created = nullptr;
    const int status = (framework->*create)(tag, &created);
    *entity = created;
    return status;
}

// The cast is unchecked: pass only entities of the family's own type.
template <class T, void (IZLoadHost::*free)(T*)>
void Free(IZLoadHost* framework, CZEntity* entity) {
    (framework->*free)(static_cast<T*>(entity));
}

// All behaviours have the same class, whatever the tag.
int CreateBehavior(IZLoadHost* framework, int tag, CZEntity** entity) {
    *entity = framework->CreateBehavior();
    // The host reports no status here, so a null result becomes an error.
    return *entity ? kZDone : kZBadArguments;
}
}  // namespace

const CZEntityFamily CZEntityFamily::kObjects = {Create<CZObject, &IZLoadHost::CreateObjectFromTag>,
                                                 Free<CZObject, &IZLoadHost::FreeObject>, true};
const CZEntityFamily CZEntityFamily::kProperties = {Create<CZProperty, &IZLoadHost::CreatePropertyFromTag>,
                                                    Free<CZProperty, &IZLoadHost::FreeProperty>, true};
const CZEntityFamily CZEntityFamily::kDataMaps = {Create<CZDataMap, &IZLoadHost::CreateDataMapFromTag>,
                                                  Free<CZDataMap, &IZLoadHost::FreeDataMap>, true};
const CZEntityFamily CZEntityFamily::kProcessors = {Create<CZProcessor, &IZLoadHost::CreateProcessorFromTag>,
                                                    Free<CZProcessor, &IZLoadHost::FreeProcessor>, true};
// The tag check is off from here on; behaviours ignore the tag altogether.
const CZEntityFamily CZEntityFamily::kActions = {Create<CZAction, &IZLoadHost::CreateActionFromTag>,
                                                 Free<CZAction, &IZLoadHost::FreeAction>, false};
const CZEntityFamily CZEntityFamily::kSensors = {Create<CZSensor, &IZLoadHost::CreateSensorFromTag>,
                                                 Free<CZSensor, &IZLoadHost::FreeSensor>, false};
const CZEntityFamily CZEntityFamily::kBehaviors = {CreateBehavior,
                                                   Free<CZBehavior, &IZLoadHost::FreeBehavior>, false};
