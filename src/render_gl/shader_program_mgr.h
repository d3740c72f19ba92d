// The GLSL programs of one graph port, by id.
//
// They are created if the port supports GLSL, compiled on first use, and only bound when the program or the
// picking state changes.
#pragma once

#include <map>
#include <memory>

struct CZColor;
class CZGraphPort_OGL;
class CZShaderProgram_OGL;
struct CZShaderEntryPoints;

class CZShaderProgramMgr {
public:
    CZShaderProgramMgr();
    CZShaderProgramMgr(const CZShaderProgramMgr&) = delete;
    virtual ~CZShaderProgramMgr();
    virtual void ReleaseAll();

    void BuildLibrary();
    // Compiles every program once, with a light of each kind; true when the driver accepts them all.
    bool InitForPort(CZGraphPort_OGL* port);
    // Id 0 selects none. A locked program draws in the given (pick) colour.
    CZShaderProgram_OGL* SelectProgram(int id, CZGraphPort_OGL* port, bool locked, const CZColor& color);
    CZShaderProgram_OGL* GetCurrent() const { return m_current; }
    void InvalidateLights();

private:
    std::unique_ptr<CZShaderEntryPoints> m_gl;
    std::map<int, std::unique_ptr<CZShaderProgram_OGL>> m_programs;
    CZShaderProgram_OGL* m_current = nullptr;
    bool m_currentLocked = false;
};
