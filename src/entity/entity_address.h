// The addresses by which entities refer to each other in a stream.
//
// An address is 32 bits: the index that the entity's world had when the stream was written (12 bits),
// the entity's kind (4 bits) and its place among the written entities of that kind (16 bits). Writers
// give each entity its address just before they write it; the loader finds the entity through the
// load tables of CZInterfacePersister.
#pragma once

#include <cstdint>

enum EZEntityKind : int {
    kZKindObject = 0,
    kZKindProperty = 1,
    kZKindProcessor = 2,
    kZKindDataMap = 3,
    kZKindBehavior = 5,
    kZKindAction = 7,
    kZKindSensor = 8,
    kZKindWorld = 14,
};

constexpr int kZMaxWorldId = 4092;
constexpr int kZClockWorldId = 4093;  // the world id of the framework's clock
constexpr int kZNoWorldId = 4095;
constexpr int kZMaxEntitySerial = 0xFFFF;

constexpr int ZEntityAddress(int worldId, EZEntityKind kind, int serial) {
    return int(uint32_t(worldId) << 20 | uint32_t(kind) << 16 | uint32_t(serial));
}
constexpr int ZWorldAddress(int worldId) {
    return ZEntityAddress(worldId, kZKindWorld, 0xFFFE);
}
constexpr int kZClockAddress = ZEntityAddress(kZClockWorldId, kZKindProcessor, 0);

constexpr int ZAddressWorldId(int address) {
    return int(uint32_t(address) >> 20);
}
constexpr int ZAddressKind(int address) {
    return int(uint32_t(address) >> 16 & 15);
}
constexpr int ZAddressSerial(int address) {
    return int(uint32_t(address) & 0xFFFF);
}
