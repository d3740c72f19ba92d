// Presents the active viewer of a framework to the event dispatcher.
#pragma once

#include <memory>

class CZFramework;
class IZEventView;

std::unique_ptr<IZEventView> ZMakeEventView(CZFramework* framework);
