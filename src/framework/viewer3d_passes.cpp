// The passes in which a frame draws the objects of the world.
//
// Most view modes use the immediate passes: opaque objects, smooth edges, transparent objects from the back.
// The flat modes with outlines sort the objects first, and draw all surfaces before any edge. Texts on the
// screen hide nothing that comes after them, so those at the back wait for all opaque objects, and those in
// front for everything.
#include "entity/entity_address.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
#include "geometry/mesh_surface.h"
#include "material/image_map.h"
#include "material/material.h"
#include "modelling/text_geometry.h"
#include "scene/auto_projection.h"
#include "scene/box_helpers.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/image_object.h"
#include "scene/shape.h"
#include "scene/shape_shader.h"
#include "scene/world.h"

namespace {

// How an object takes part.
enum EZObjectClass : int {
    // Objects of this class land in no list and are drawn by no pass: the immediate pass skips
    // them, and the switch in SortObjects has no case for them.
    kNoGeometry = 0,
    kOpaque = 1,
    kTransparent = 2,
    // Transparent throughout, so there is nothing to paint. SortObjects still keeps such objects
    // in m_invisibleList, because their tooltips are drawn.
    kTooTransparent = 3,
    // Objects that are neither shapes, images, selection info nor billboards. They are drawn along
    // with the opaque ones.
    kNotAShape = 4,
    kBackText = 5,
    kFrontText = 6,
};

// Transparency runs from 0 for solid to 1 for invisible. An object whose most transparent spot
// stays below 0.01 is treated as solid.
constexpr float kBarelyTransparent = 0.01f;
// An object whose least transparent spot is above 0.99 has no visible spot left.
constexpr float kBarelyVisible = 0.99f;
// On a memory port, an object whose most transparent spot reaches one half is left out.
constexpr float kMostOnPrints = 0.5f;

// Takes the highest and the lowest transparency found on one object. A picture with clear holes
// has most 1 and least 0: it is not below 0.01, and 0 is not above 0.99, so it is kTransparent and
// gets blended. With least 1 it would be kTooTransparent. The test for opaque comes first, so low
// values never reach the second one.
int ClassifyTransparency(float most, float least) {
    if (most < kBarelyTransparent) return kOpaque;
    return least > kBarelyVisible ? kTooTransparent : kTransparent;
}

// The cast is valid because it follows the IsShape test. Objects that are not shapes give null,
// which callers treat like a shape without geometry.
const CZGeometry* GetGeometry(const CZObject* object) {
    return object->IsShape() ? static_cast<const CZShape*>(object)->GetGeometry() : nullptr;
}

bool IsGeometry(const CZObject* object, int classId) {
    const CZGeometry* geometry = GetGeometry(object);
    return geometry && geometry->IsKindOf(classId);
}

// A selected parameter of the object or of its coordinate system is enough. The coordinate system
// may be null.
bool IsSelected(const CZObject* object) {
    return object->HasSelectedParams() || (object->GetKS() && object->GetKS()->HasSelectedParams());
}

// Only these show a tooltip while they can't be seen themselves.
bool ShowsHiddenTooltip(const CZObject* object) {
    return object->IsCompositeObject() || object->Is3DCursor();
}

}  // namespace

// ---- What is seen, and how

bool CZViewer3D::IsObjectVisible(const CZCameraOptions* options, CZObject* object, bool selected,
                                 bool internalView) {
    // Pass 0 is the one that draws the picture. In other passes an object must be pickable, unless
    // the view is internal.
    bool isMainPass = options->passIndex == 0;
    if (!object->IsVisible()) return false;
    if (!internalView && !isMainPass && !object->HasFlag(kZObjectPickable)) return false;
    if (object->IsBillboard() && m_camera->GetWorldIndex() > kZMaxWorldId) return false;
    if (options->HasDisplayFlag(kZDisplaySelectedOnly) && !selected) return false;

    // The 3D cursor is turned down here in every case, but DrawHiddenTooltip still draws its
    // tooltip.
    if (object->Is3DCursor()) return false;
    if (object->IsLight() && !options->HasDisplayFlag(kZDisplayLights)) return false;
    if (object->IsCamera() && !options->HasDisplayFlag(kZDisplayCameras)) return false;
    if ((object->IsBone() || object->IsCompositeObject()) && !internalView) return false;

    // Beside a traced picture, OpenGL draws only what the ray tracer has marked for it.
    if (isMainPass && options->noOverlay && !object->HasMark(kZMarkInShapeList)) return false;
    if (isMainPass && m_camera->GetViewMode() == kZViewRayTraced && !object->HasMark(kZMarkRayTraced))
        return false;
    // The test against the view comes last, after the cheaper tests of flags and marks.
    return m_camera->IsShapeInView(object);
}

// Keeps the answer in kZMarkDrawn. DrawEdges, DrawTransparent and the list passes read that mark
// instead of testing again, so this must run for an object before any of them in the same frame.
bool CZViewer3D::TestVisibility(const CZCameraOptions* options, CZObject* object, bool selected) {
    bool visible = IsObjectVisible(options, object, selected, IsInternalView(options));
    object->SetMark(kZMarkDrawn, visible);
    return visible;
}

// Falls back to the viewer set's default, so that objects without a material are classified and
// drawn like the others.
CZMaterial* CZViewer3D::GetObjectMaterial(CZObject* object) const {
    CZMaterial* material = object->GetMaterial();
    return material ? material : m_viewerSet->GetDefaultMaterial();
}

// The contrast material can't change an object's class: it is used in kZViewDefault alone, where
// ClassifyObject answers before it looks at the material.
CZMaterial* CZViewer3D::ChooseMaterial(CZObject* object, bool selected, bool internalView) const {
    if (internalView && selected && m_camera->GetViewMode() == kZViewDefault)
        return m_viewerSet->GetContrastMaterial();
    return GetObjectMaterial(object);
}

// The order of the tests matters. Billboards come first, so they go to a text list in every view
// mode, and kZViewDefault comes next, so nothing is blended in that mode. The test for geometry
// follows the one for shapes, since GetGeometry gives null for both cases.
int CZViewer3D::ClassifyObject(CZObject* object, const CZMaterial* material) const {
    if (object->IsBillboard()) {
        // The cast relies on billboards being shapes that have a geometry; neither is tested here.
        CZGeometry* text = static_cast<CZShape*>(object)->GetGeometry();
        // Any layer other than the back one, including a missing parameter, counts as front.
        return text->GetParamLong(kZParamTextLayer, 0) == kZTextLayerBack ? kBackText : kFrontText;
    }
    if (m_camera->GetViewMode() == kZViewDefault) return kOpaque;
    if (object->IsImageObject()) {
        const CZImageMap* image = static_cast<CZImageObject*>(object)->GetImage();
        // Alpha is opacity, so the smallest alpha gives the greatest transparency. Alphas from
        // 0.25 to 1 give most 0.75 and least 0, which is kTransparent. Without an image the object
        // counts as opaque.
        return image ? ClassifyTransparency(1 - image->GetMinAlpha(), 1 - image->GetMaxAlpha())
                     : int(kOpaque);
    }
    if (object->IsSelectionInfo()) {
        if (!material) return kOpaque;
        // Selection info takes the material's own transmission as its base, where shapes further
        // down use the transparency of the object.
        float transmission = material->GetTransmission();
        return ClassifyTransparency(material->GetMaxTransparency(transmission),
                                    material->GetMinTransparency(transmission));
    }
    if (!object->IsShape()) return kNotAShape;

    if (!GetGeometry(object)) return kNoGeometry;
    // Clip boxes are opaque whatever their material says, which keeps them out of the sorted,
    // blended pass.
    if (IsGeometry(object, kZClassClipBox)) return kOpaque;
    // The material turns the object's single value into a range, because a texture can vary it
    // from spot to spot. Without a material both ends are that value.
    float transparency = object->GetEffectiveTransparency();
    float most = material ? material->GetMaxTransparency(transparency) : transparency;
    float least = material ? material->GetMinTransparency(transparency) : transparency;
    int result = ClassifyTransparency(most, least);
    // Prints leave out what is hardly there.
    bool isPrint = m_port->GetKind() == kZPortMemory;
    // With most 0.6 and least 0.2 an object is blended on the screen, but left out on a memory
    // port. With most 0.4 it is blended on both.
    return result == kTransparent && isPrint && most >= kMostOnPrints ? int(kTooTransparent) : result;
}

// Decides the lighting state for one object. Callers set it before each DrawObject, since
// neighbours in a list can differ in geometry and material.
bool CZViewer3D::UsesLighting(CZObject* object, const CZMaterial* material, int worldViewMode) const {
    if (!GetGeometry(object) || IsGeometry(object, kZClassParticleSystem)) return false;
    // Emitting shapes and portals count as light sources too. With none of the three, lighting
    // would turn everything dark, so the object is drawn unlit.
    if (m_viewerSet->GetLights().empty() && m_viewerSet->GetEmitterShapes().empty() &&
        m_viewerSet->GetPortalShapes().empty()) {
        return false;
    }
    // The view mode and the world's mode can overrule the lighting model of the material. Without
    // a material the shaded model is assumed.
    int model = ZResolveDrawStyle(m_camera->GetViewMode(), worldViewMode,
                                  material ? material->GetLightingModel() : int(kZModelShaded));
    // Toon shading is lit when the port runs shader programs; otherwise it is drawn unlit.
    return model == kZModelShaded || (model == kZModelToon && m_port->UsesShaderPipeline());
}

// The camera asks for smooth edges either on all objects or on those that carry the flag.
bool CZViewer3D::WantsSmoothEdges(const CZObject* object) const {
    int mode = m_camera->GetAntialiasingMode();
    return mode == kZCameraSmoothEdges ||
           (mode == kZCameraSmoothMarkedEdges && object->HasFlag(kZObjectSmoothEdges));
}

// Used by the list passes. Modes that draw no edges never smooth, whatever the camera asks for.
bool CZViewer3D::UsesEdgeSmoothing(CZObject* object, EZListMode mode) const {
    if (!WantsSmoothEdges(object) || (mode != kWhole && mode != kEdgesOnly)) return false;
    if (object->IsSelectionInfo() || IsGeometry(object, kZClassCurve)) return true;
    return IsGeometry(object, kZClassSurface) && !IsGeometry(object, kZClassClipBox);
}

// ---- One object

void CZViewer3D::BeginObject(CZObject* object) {
    // The placement of an image object depends on the camera, so it is brought up to date before
    // its transform is pushed.
    if (object->IsImageObject()) static_cast<CZImageObject*>(object)->UpdatePlacement(m_camera, m_port);
    if (!object->GetKS()) {
        // Without a coordinate system a plain copy is pushed, so that EndObject can pop in every
        // case.
        m_port->PushMatrix();
    } else if (object->IsCamera()) {
        static_cast<CZCamera*>(object)->PushCameraTransform(m_port);
    } else {
        object->GetKS()->PushTransform(m_port);
    }
    if (!object->IsBillboard()) return;

    // It is drawn straight onto the screen.
    m_camera->RestoreProjection(m_port);
    // A second matrix on top of the object's own. The identity replaces the transform of the
    // object as well as that of the camera.
    m_port->PushMatrix();
    m_port->LoadIdentity();
}

void CZViewer3D::EndObject(CZObject* object) {
    // Undoes BeginObject in reverse: the projection of the camera comes back, then the extra
    // matrix goes, then the object's own.
    if (object->IsBillboard()) {
        m_camera->ApplyProjection(m_port, true);
        m_port->PopMatrix();
    }
    m_port->PopMatrix();
}

void CZViewer3D::DrawObject(const CZCameraOptions& options, CZObject* object, CZMaterial* material,
                            float transparency) {
    BeginObject(object);
    // The material is set up inside the object's transform and before the projection of its
    // texture, which depends on both object and material.
    if (material) material->SetupGL(m_port, transparency);
    ZApplyAutoProjection(object, material);
    object->Draw(options, m_port);
    if (HasLinePass(options, object, material)) {
        // The options are copied because the caller's are constant and serve the next object too.
        // Sub-pass 1 draws the lines over the faces drawn just before.
        CZCameraOptions lineOptions;
        lineOptions.CopyFrom(options);
        lineOptions.edgeSubPass = 1;
        object->Draw(lineOptions, m_port);
    }
    EndObject(object);
}

// Programs draw the outlines of flat surfaces together with the faces. Without them they are drawn apart,
// which the batched passes do for all objects.
bool CZViewer3D::HasLinePass(const CZCameraOptions& options, CZObject* object,
                             const CZMaterial* material) const {
    // Passes other than 0 don't make the picture, so they get no extra lines.
    if (m_port->UsesShaderPipeline() || options.passIndex != 0 || !material) return false;
    if (!IsGeometry(object, kZClassMeshSurface) || IsGeometry(object, kZClassClipBox) ||
        object->IsBillboard())
        return false;
    int viewMode = m_camera->GetViewMode();
    // A ray-traced view is drawn by OpenGL in the mode that the world sets for such views, so that
    // mode decides here.
    if (viewMode == kZViewRayTraced) viewMode = options.worldViewMode;
    int model = material->GetLightingModel();
    // Other view modes overrule the material's model, so the model matters in kZViewByMaterial
    // alone.
    return viewMode == kZViewByMaterial && (model == kZModelFlat || model == kZModelHiddenLine);
}

void CZViewer3D::DrawHiddenTooltip(const CZCameraOptions& options, CZObject* object) {
    if (ShowsHiddenTooltip(object) && !IsInternalView(&options)) object->DrawTooltip(options, m_port);
}

// ---- Immediate passes

void CZViewer3D::DrawObjectsImmediate(CZCameraOptions* options, bool* hasTransparent) {
    bool internalView = IsInternalView(options);
    m_backTextList.RemoveAll();
    m_frontTextList.RemoveAll();
    for (CZObject* object : GetCurrentWorld()->GetObjects()) {
        bool selected = IsSelected(object);
        if (!TestVisibility(options, object, selected)) {
            DrawHiddenTooltip(*options, object);
            continue;
        }
        CZMaterial* material = ChooseMaterial(object, selected, internalView);
        int objectClass = ClassifyObject(object, material);
        // Set to true but never cleared here, so the caller must start it at false.
        if (objectClass == kTransparent) *hasTransparent = true;
        if (objectClass == kBackText) m_backTextList.Add(object);
        if (objectClass == kFrontText) m_frontTextList.Add(object);
        if (objectClass != kOpaque && objectClass != kNotAShape) continue;
        // Set anew for each object, because the last one may have needed the opposite.
        m_port->SetLighting(UsesLighting(object, material, options->worldViewMode));
        // These objects were classified as opaque, hence the transparency of 0.
        DrawObject(*options, object, material, 0);
        if (!internalView) object->DrawTooltip(*options, m_port);
    }
    m_port->SetLighting(false);
    m_port->UnbindAllTextures();
}

// Draws the edges once more, smoothed, over the opaque objects. It relies on the marks that
// DrawObjectsImmediate has set. With multisampling the edges are smooth already, so it does
// nothing.
void CZViewer3D::DrawEdges(CZCameraOptions* options) {
    int antialiasing = m_camera->GetAntialiasingMode();
    if (m_port->SupportsMultisample() ||
        (antialiasing != kZCameraSmoothEdges && antialiasing != kZCameraSmoothMarkedEdges))
        return;

    CZCameraOptions edgeOptions;
    edgeOptions.CopyFrom(*options);
    edgeOptions.edgeOnly = true;
    // OpenGL smooths lines by putting their coverage into alpha, which shows up when blending is
    // on.
    m_port->SetTransparency(true);
    m_port->EnableLineSmooth(false);
    // The half-covered pixels beside a line must not hide what is drawn after it.
    m_port->DisableDepthWrite();
    for (CZObject* object : GetCurrentWorld()->GetObjects()) {
        if (!object->HasMark(kZMarkDrawn)) continue;
        CZMaterial* material = GetObjectMaterial(object);
        if (!IsInEdgePass(object, material)) continue;
        m_port->SetLighting(UsesLighting(object, material, options->worldViewMode));
        DrawObject(edgeOptions, object, material, object->GetEffectiveTransparency());
    }
    // The state is set to fixed values rather than to what it was: unlit, writing depth, not
    // blending.
    m_port->SetLighting(false);
    m_port->EnableDepthWrite();
    m_port->DisableLineSmooth();
    m_port->SetTransparency(false);
}

// Picks the objects whose edges may be drawn a second time. Billboards and objects without a
// visible spot are left out first.
bool CZViewer3D::IsInEdgePass(CZObject* object, const CZMaterial* material) const {
    if (object->IsBillboard() || !WantsSmoothEdges(object)) return false;
    float transparency = object->GetEffectiveTransparency();
    if (material && material->GetMinTransparency(transparency) > kBarelyVisible) return false;
    if (object->IsSelectionInfo() || IsGeometry(object, kZClassSubdivCurve)) return true;
    if (!IsGeometry(object, kZClassSurface)) return false;

    // Shaded transparent surfaces would get a second layer along their edges.
    int viewMode = m_camera->GetViewMode();
    bool isShaded = viewMode == kZViewShaded || (viewMode == kZViewByMaterial && material &&
                                                 material->GetLightingModel() == kZModelShaded);
    // Shaded surfaces take part when they are opaque, or when they have no material. A shaded one
    // with a greatest transparency of 0.3 is left out; in another view mode it would be included.
    return !isShaded || !material || material->GetMaxTransparency(transparency) < kBarelyTransparent;
}

void CZViewer3D::DrawTransparent(CZCameraOptions* options) {
    // Needs the marks of an earlier visibility test. The class is worked out again, since the
    // immediate pass reports that there are transparent objects but not which.
    const CZObjectPtrFArray& objects = GetCurrentWorld()->GetObjects();
    m_transparentList.RemoveAll();
    m_transparentList.Reserve(objects.GetCount());
    for (CZObject* object : objects) {
        if (object->HasMark(kZMarkDrawn) && ClassifyObject(object, GetObjectMaterial(object)) == kTransparent)
            m_transparentList.Add(object);
    }
    // Blending gives the right colours when far objects are painted before near ones.
    ZSortObjectsByCameraDistance(&m_transparentList, m_camera);

    m_port->SetTransparency(true);
    // Transparent objects are still hidden by opaque ones, but must not hide each other.
    m_port->DisableDepthWrite();
    DrawObjectList(*options, m_transparentList);
    m_port->SetTransparency(false);
    m_port->EnableDepthWrite();
}

// Draws the list in the order given, without looking at marks, so the caller must have sorted and
// filtered it. Blending and depth writing are also the caller's task. Lighting is off afterwards.
void CZViewer3D::DrawObjectList(const CZCameraOptions& options, const CZObjectPtrFArray& list) {
    for (CZObject* object : list) {
        CZMaterial* material = GetObjectMaterial(object);
        m_port->SetLighting(UsesLighting(object, material, options.worldViewMode));
        DrawObject(options, object, material, object->GetEffectiveTransparency());
        if (!IsInternalView(&options)) object->DrawTooltip(options, m_port);
    }
    m_port->SetLighting(false);
    m_port->UnbindAllTextures();
}

// ---- Batched passes

void CZViewer3D::SortObjects(CZCameraOptions* options, const CZObjectPtrFArray* source) {
    int count = source ? source->GetCount() : GetObjectCount();
    for (CZObjectPtrFArray* list : {&m_opaqueMeshList, &m_transparentList, &m_invisibleList, &m_otherList}) {
        list->RemoveAll();
        list->Reserve(count);
    }
    m_backTextList.RemoveAll();
    m_frontTextList.RemoveAll();

    for (int i = 0; i < count; ++i) {
        CZObject* object = source ? source->GetAt(i) : GetObject(i);
        if (!TestVisibility(options, object, IsSelected(object))) {
            // Hidden objects join m_otherList without the mark. DrawListSolid sees that and draws
            // their tooltip alone.
            if (ShowsHiddenTooltip(object) && !IsInternalView(options)) m_otherList.Add(object);
            continue;
        }
        switch (ClassifyObject(object, GetObjectMaterial(object))) {
            case kOpaque: {
                // Surfaces and edges of opaque meshes are drawn in separate passes. Other opaque
                // objects are drawn in one go.
                bool isMesh = IsGeometry(object, kZClassMeshSurface) && !IsGeometry(object, kZClassClipBox);
                (isMesh ? m_opaqueMeshList : m_otherList).Add(object);
                break;
            }
            case kTransparent:
                m_transparentList.Add(object);
                break;
            case kTooTransparent:
                m_invisibleList.Add(object);
                break;
            case kNotAShape:
                m_otherList.Add(object);
                break;
            case kBackText:
                m_backTextList.Add(object);
                break;
            case kFrontText:
                m_frontTextList.Add(object);
                break;
        }
    }
    // The other lists keep the order of the objects; blending makes the order matter for this one.
    ZSortObjectsByCameraDistance(&m_transparentList, m_camera);
}

// Expects the lists of a SortObjects call for the same frame. Everything that fills the depth
// buffer comes first, then edges, texts and blended objects are drawn against it.
void CZViewer3D::DrawSortedObjects(CZCameraOptions* options) {
    bool wasLit = m_port->IsLighting(), hadColorMaterial = m_port->IsColorMaterial();
    bool wroteDepth = m_port->IsDepthWrite(), wasBlending = m_port->IsTransparency();
    // These modes use plain colours, so lighting and interpolation between corners are turned off
    // for all lists.
    m_port->SetLighting(false);
    m_port->SetColorMaterial(false);
    m_port->SetSmoothShading(false);

    DrawListSolid(*options, m_opaqueMeshList, kSurfacesOnly);
    // Tooltips of transparent and invisible objects are drawn here, while depth is still written.
    // The transparent objects themselves follow further down.
    DrawListSolid(*options, m_transparentList, kTooltipsOnly);
    DrawListSolid(*options, m_invisibleList, kTooltipsOnly);
    DrawListSolid(*options, m_otherList, kWhole);

    // Changed only if it was on. A caller that has turned depth writing off, as DrawOverRTImage
    // does, finds it off afterwards too.
    if (wroteDepth) m_port->DisableDepthWrite();
    // By now the surfaces of all meshes are in the depth buffer, so an edge behind another
    // object's surface stays hidden.
    DrawListSurfacesAndEdges(*options, m_opaqueMeshList, kEdgesOnly);
    DrawListSolid(*options, m_backTextList, kWhole);
    if (m_transparentList.GetCount() > 0) {
        m_port->SetTransparency(true);
        DrawListSurfacesAndEdges(*options, m_transparentList, kWhole);
        m_port->SetTransparency(wasBlending);
    }
    DrawListSolid(*options, m_frontTextList, kWhole);
    if (wroteDepth) m_port->EnableDepthWrite();

    m_port->UnbindAllTextures();
    m_port->SetLighting(wasLit);
    m_port->SetColorMaterial(hadColorMaterial);
    // Smooth shading and culling are set to fixed values; the four states read at the start get
    // their old ones back.
    m_port->SetSmoothShading(true);
    m_port->SetCulling(false);
}

// Draws each object as a whole through DrawObject. The mode decides whether objects are drawn at
// all and whether their edges may be smoothed, not which parts are drawn. Lighting is not set per
// object: the caller's setting applies, and it is off afterwards.
void CZViewer3D::DrawListSolid(const CZCameraOptions& options, const CZObjectPtrFArray& list,
                               EZListMode mode) {
    bool internalView = IsInternalView(&options), wasBlending = m_port->IsTransparency();
    for (CZObject* object : list) {
        if (!object->HasMark(kZMarkDrawn)) {
            DrawHiddenTooltip(options, object);
            continue;
        }
        if (mode != kTooltipsOnly) {
            // Multisampling makes line smoothing needless, so the state is left alone then.
            bool isSmooth = !m_port->SupportsMultisample() && UsesEdgeSmoothing(object, mode);
            if (isSmooth) {
                m_port->SetTransparency(true);
                m_port->EnableLineSmooth(false);
                m_port->EnablePointSmooth(false);
            }
            DrawObject(options, object, ChooseMaterial(object, IsSelected(object), internalView),
                       object->GetEffectiveTransparency());
            if (isSmooth) {
                // Reset after each object, so that smoothing doesn't spread to its tooltip or to
                // the next object.
                m_port->SetTransparency(wasBlending);
                m_port->DisableLineSmooth();
                m_port->DisablePointSmooth();
            }
        }
        if (!internalView) object->DrawTooltip(options, m_port);
    }
    m_port->SetLighting(false);
    m_port->UnbindAllTextures();
}

// Draws surfaces and edges as two sub-passes of each object. No material is set up, and no tooltip
// is drawn.
void CZViewer3D::DrawListSurfacesAndEdges(const CZCameraOptions& options, const CZObjectPtrFArray& list,
                                          EZListMode mode) {
    CZCameraOptions passOptions;
    passOptions.CopyFrom(options);
    bool wasBlending = m_port->IsTransparency();
    auto setSmooth = [&](bool on) {
        // Turning smoothing off must not end the blending that the caller has turned on for
        // transparent objects.
        m_port->SetTransparency(on || wasBlending);
        on ? m_port->EnableLineSmooth(false) : m_port->DisableLineSmooth();
        on ? m_port->EnablePointSmooth(false) : m_port->DisablePointSmooth();
    };

    for (CZObject* object : list) {
        if (!object->HasMark(kZMarkDrawn)) continue;
        BeginObject(object);
        // Curves and other objects without surfaces skip this sub-pass and are drawn by the edge
        // sub-pass alone.
        if ((mode == kWhole || mode == kSurfacesOnly) && IsGeometry(object, kZClassSurface)) {
            passOptions.edgeSubPass = 0;
            object->Draw(passOptions, m_port);
        }
        if (mode == kWhole || mode == kEdgesOnly) {
            setSmooth(!m_port->SupportsMultisample() && UsesEdgeSmoothing(object, mode));
            passOptions.edgeSubPass = 1;
            object->Draw(passOptions, m_port);
        }
        EndObject(object);
    }
    // The last object may have left smoothing on; for an empty list this changes nothing that
    // matters.
    setSmooth(false);
    m_port->UnbindAllTextures();
}
