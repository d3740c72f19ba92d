/*
 * Keeps one program object per library text and switches OpenGL between them only when something
 * has changed. BuildLibrary fills the map, InitForPort tries the programs with the driver, and
 * SelectProgram binds the one for the next draw and returns it for setting uniforms. What is bound
 * is remembered in m_current and m_currentLocked.
 */
#include "render_gl/shader_program_mgr.h"

#include "render_gl/glsl_library.h"
#include "render_gl/graph_port_ogl.h"
#include "render_gl/shader_entry_points.h"
#include "render_gl/shader_program_ogl.h"

CZShaderProgramMgr::CZShaderProgramMgr() : m_gl(std::make_unique<CZShaderEntryPoints>()) {}

CZShaderProgramMgr::~CZShaderProgramMgr() = default;

void CZShaderProgramMgr::BuildLibrary() {
    // Without entry points the map stays empty, so InitForPort returns false and SelectProgram
    // finds no program for any id.
    if (!m_gl->Load()) return;
    for (const CZProgramText& text : ZGetProgramLibrary()) {
        m_programs[text.id] = std::make_unique<CZShaderProgram_OGL>(text, *m_gl);
    }
}

bool CZShaderProgramMgr::InitForPort(CZGraphPort_OGL* port) {
    if (!port->HasCapability(kZPortGlslPrograms) || m_programs.empty()) return false;

    // A light of each kind, so that everything in the programs is compiled.
    port->SetLightCount(3);
    CZPortLight directional, point, spot;
    directional.directional = true;
    point.point = true;
    spot.spot = true;
    spot.spotAngle = 1.57f;
    port->SetLight(0, directional);
    port->SetLight(1, point);
    port->SetLight(2, spot);
    port->EnableLights();
    InvalidateLights();

    // The programs are built again when they are used, for the lights that there are then.
    bool works = true;
    for (auto& [id, program] : m_programs) {
        if (program->Prepare(port, false)) {
            program->Release();
        } else {
            works = false;
        }
    }
    // OpenGL keeps a deleted program alive while it is bound, so unbinding lets the last one go.
    m_gl->useProgram(0);
    port->DisableLights();
    port->SetLightCount(0);
    return works;
}

CZShaderProgram_OGL* CZShaderProgramMgr::SelectProgram(int id, CZGraphPort_OGL* port, bool locked,
                                                       const CZColor& color) {
    if (id == kZProgramNone) {
        if (m_current) m_gl->useProgram(0);
        m_current = nullptr;
        return nullptr;
    }
    auto found = m_programs.find(id);
    if (found == m_programs.end()) return nullptr;
    CZShaderProgram_OGL* program = found->second.get();

    // Lights change with the camera, so they may need an update even if the program stays the same.
    if (program != m_current || locked != m_currentLocked || program->NeedsLights()) {
        program->Prepare(port, locked);
        m_current = program;
        m_currentLocked = locked;
    }
    // This comes after Prepare because a uniform is sent to the bound program. It is outside the
    // condition above so that objects picked one after another get their own colours without a new
    // binding.
    if (locked && id == kZProgramFlat) program->SetPickColor(color);
    return program;
}

void CZShaderProgramMgr::InvalidateLights() {
    // Uniforms belong to a single program, so each one has to upload the lights for itself when it
    // is next selected.
    for (auto& [id, program] : m_programs) program->InvalidateLights();
}

void CZShaderProgramMgr::ReleaseAll() {
    if (m_current) m_gl->useProgram(0);
    m_current = nullptr;
    for (auto& [id, program] : m_programs) program->Release();
    m_programs.clear();
}
