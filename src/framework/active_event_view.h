// The active viewer of a framework, as the event dispatcher sees it.
#pragma once

#include <memory>

class CZFramework;
class IZEventView;

std::unique_ptr<IZEventView> ZMakeEventView(CZFramework* framework);
