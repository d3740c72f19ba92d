#pragma once

class CZEntityFactory;

// Makes this room's entity classes known to the factory that creates the entities of streams.
void RegisterGeometryClasses(CZEntityFactory& factory);
