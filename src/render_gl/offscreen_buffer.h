// A framebuffer object with colour and depth, on request with several samples a pixel.
//
// A port draws whole frames into it and copies them to its surface, or reads them back. The port must be
// current for every call. Call Release before the context is destroyed: the destructor doesn't use OpenGL.
#pragma once

#include <cstddef>
#include <memory>

class IZGraphPort3D;

class CZOffscreenBuffer {
public:
    CZOffscreenBuffer();
    CZOffscreenBuffer(const CZOffscreenBuffer&) = delete;
    virtual ~CZOffscreenBuffer();
    virtual void Release();
    virtual void ReadPixels(int x, int y, int width, int height, int pixelType, int componentType,
                            void* destination, size_t destinationSize);

    // True when the driver has framebuffer objects that the buffer can use.
    bool LoadEntryPoints(IZGraphPort3D* port);
    bool IsMultisampleUsable() const { return m_complete; }

    // Creates the buffer with the most samples between the limits that the driver accepts; one sample when
    // it accepts none. pixelType is RGB or RGBA.
    bool Begin(IZGraphPort3D* port, int width, int height, int pixelType, int minSamples, int maxSamples);
    void Bind();
    void Unbind(unsigned returnFramebuffer);
    int Resize(IZGraphPort3D* port, int width, int height);
    void Destroy();

    // Copies the picture into another framebuffer; the second function does so through a buffer with one
    // sample.
    bool Resolve(unsigned targetFramebuffer);
    bool ResolveMultisample(unsigned targetFramebuffer);

private:
    struct EntryPoints;

    bool IsLoaded() const { return m_base || m_complete; }
    bool CreateObjects(int width, int height, int minSamples, int maxSamples);
    bool CreateResolveTarget(int width, int height);
    bool AllocateSamples(int samples, int width, int height);
    void AllocateSingle(int width, int height);
    void Blit(unsigned from, unsigned to);

    std::unique_ptr<EntryPoints> m_gl;
    int m_lastError = 0;
    int m_samples = 0;
    int m_width = -1;
    int m_height = -1;
    int m_pixelType = 0;
    unsigned m_framebuffer = 0;
    unsigned m_colorBuffer = 0;
    unsigned m_depthBuffer = 0;
    unsigned m_resolveFramebuffer = 0;
    unsigned m_resolveBuffer = 0;
    bool m_bound = false;
    bool m_complete = false;  // all functions were found, also those for several samples
    bool m_base = false;      // the EXT functions for one sample were found
};
