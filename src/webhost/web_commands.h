// The commands and queries of the page, apart from those that name a parameter of the scene.
//
// Names that begin alike are one family, and each family has a file of its own. The web integration manager
// finds the family in its table and hands on the rest of the name. It keeps the status that a function
// answers as the last one, and delivers the answer of a query unless that failed.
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

// "ZMultiLayers_" (multi_layer_commands.cpp). The query stores its status itself, if at all.
int ZRenderLayers(CZWebIntegrationMgr* web, const std::string& name, const std::string& value);
int ZGetLayerImage(CZWebIntegrationMgr* web, const std::string& name, std::string* answer);

// "ZMO": the properties of one macro object (macro_object_properties.cpp), and behind a further "_" what is
// done with several (macro_object_commands.cpp).
int ZSetMacroObject(CZWebIntegrationMgr* web, const std::string& name, const std::string& value);
int ZGetMacroObject(CZWebIntegrationMgr* web, const std::string& name, std::string* answer);
int ZExecMacroObjectCommand(CZWebIntegrationMgr* web, const std::string& name, const std::string& value);

// "ZGetImageStream_JPEG", "ZGetImageDataByRef_JPEG" (image_export.cpp). What follows are the options.
int ZGetImageStream(CZWebIntegrationMgr* web, const std::string& options, std::string* answer);
int ZGetImageDataByRef(CZWebIntegrationMgr* web, const std::string& options, std::string* answer);
// Without a path it goes to a temporary folder.
int ZGenerateImageFile(CZWebIntegrationMgr* web, const std::string& options, const std::string& path);
// A picture as the page gets it: Base64 text of a JPEG file. Pages count the terminator of it, too.
int ZWriteImageText(const CZImageBuffer& image, int quality, std::string* answer);
