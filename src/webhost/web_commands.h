// The page's commands and queries, except those that name a parameter of the scene.
//
// Names with the same prefix form a family, which has its own source file. The web integration manager finds
// the family by its prefix and passes on the rest of the name. It stores the returned status as the last one,
// and delivers the answer of a query unless that failed.
#pragma once

#include <string>

class CZImageBuffer;
class CZWebIntegrationMgr;

// "ZFunction": the frame loop, drawing and the ray tracer (function_commands.cpp).
int ZExecFunction(CZWebIntegrationMgr* web, const std::string& name, const std::string& value);

// "ZDownloadTKS_", "ZDownload_" (download_commands.cpp).
int ZSetStreamDownload(CZWebIntegrationMgr* web, const std::string& name, const std::string& value);
int ZSetDownloads(CZWebIntegrationMgr* web, const std::string& name, const std::string& value);

// "ZMeasurements_" (measurement_commands.cpp; the print is a picture).
int ZSetMeasurements(CZWebIntegrationMgr* web, const std::string& name, const std::string& value);
int ZGetMeasurementPrint(CZWebIntegrationMgr* web, const std::string& name, std::string* answer);

// "ZMultiLayers_" (multi_layer_commands.cpp). The query stores its own status, if any.
int ZRenderLayers(CZWebIntegrationMgr* web, const std::string& name, const std::string& value);
int ZGetLayerImage(CZWebIntegrationMgr* web, const std::string& name, std::string* answer);

// "ZMO": the properties of one macro object (macro_object_properties.cpp) or, followed by "_", commands for
// several (macro_object_commands.cpp).
int ZSetMacroObject(CZWebIntegrationMgr* web, const std::string& name, const std::string& value);
int ZGetMacroObject(CZWebIntegrationMgr* web, const std::string& name, std::string* answer);
int ZExecMacroObjectCommand(CZWebIntegrationMgr* web, const std::string& name, const std::string& value);

// "ZGetImageStream_JPEG", "ZGetImageDataByRef_JPEG" (image_export.cpp). The options follow the prefix.
int ZGetImageStream(CZWebIntegrationMgr* web, const std::string& options, std::string* answer);
int ZGetImageDataByRef(CZWebIntegrationMgr* web, const std::string& options, std::string* answer);
// Without a path, the file is created in a temporary folder.
int ZGenerateImageFile(CZWebIntegrationMgr* web, const std::string& options, const std::string& path);
// Encodes a picture for the page, as the Base64 text of a JPEG file. Pages expect a NUL at its end.
int ZWriteImageText(const CZImageBuffer& image, int quality, std::string* answer);
