#include "persist/stream_reader.h"

#include <deque>
#include <string_view>
#include <unordered_map>

#include "core/byte_streams.h"
#include "core/engine_string.h"
#include "core/message_box.h"
#include "entity/entity_address.h"
#include "entity/load_host.h"
#include "geometry/mesh_surface.h"
#include "modelling/geometry_modelling_manager.h"
#include "persist/interface_persister.h"
#include "scene/universe.h"
#include "scene/world.h"

namespace {
// Entities store their supported modes in one byte.
constexpr int kMaxStreamMode = 7;

constexpr int kAddressSize = 4;
constexpr int kLengthSize = 4;

// Reports failed substitutions to the author of a scene. Controls show nothing.
class SubstitutionReport {
public:
    explicit SubstitutionReport(IZLoadHost* framework) : m_framework(framework) {}

    void AddClash(const char* name) {
        if (!m_framework->HasTimelineFrameworks() || m_clashCount++ > 0) return;
        CZString text;
        text.Printf(
            "%s in the downloaded stream has the same name as a different type of element in the current "
            "world.&&%s",
            name, kAdvice);
        Show(text);
    }

    void Finish(bool substituted) {
        if (!m_framework->HasTimelineFrameworks()) return;
        CZString text;
        if (m_clashCount > 1) {
            text.Printf(
                "%d other element(s) in the downloaded stream have the same name as different types of "
                "elements in the current world.&&%s",
                m_clashCount - 1, kAdvice);
            Show(text);
        }
        if (!substituted) {
            text.Printf(
                "Element names in the downloaded stream do not match any names in the current world.&&%s",
                kAdvice);
            Show(text);
        }
    }

private:
    static constexpr char kAdvice[] = "Please verify names or change the reaction mode, then try again.";

    void Show(const CZString& text) {
        m_framework->PauseTimer();
        ZMessageBox(kZMessageInfo, text.c_str(), "Orlyn 3D Viewer - Download Reaction [Substitution Mode]");
        m_framework->ResumeTimer();
    }

    IZLoadHost* m_framework;
    int m_clashCount = 0;
};

// Copies the content of a loaded data map into an old one. Both must have the same class, unless they are
// meshes.
bool CopyInto(CZDataMap* old, CZDataMap* loaded) {
    if (!loaded->IsCopyable()) return false;
    if (old->GetTypeId() == loaded->GetTypeId()) {
        old->CopyFrom(loaded);
        return true;
    }
    if (!old->IsKindOf(kZClassMeshSurface) || !loaded->IsKindOf(kZClassMeshSurface)) return false;

    // Copy only the mesh, and keep the parameters that the old one was generated from. Freezing prevents it
    // from being generated from them again.
    auto* mesh = static_cast<CZMeshSurface*>(old);
    static_cast<CZMeshSurface*>(loaded)->Regenerate();
    mesh->CZMeshSurface::CopyFrom(loaded);
    mesh->SetFrozen(true);
    return true;
}

// Makes the processors that deform or follow a mesh run again.
void TellProcessors(CZDataMap* changed, IZLoadHost* framework) {
    if (changed->IsKindOf(kZClassGeometry))
        framework->GetGeomModelingMgr()->MarkLinkedProcessorsDirty(changed);
}

// Finds the data map that reads the bulk data of a loaded one: the last substitute with the same format or,
// failing that, the loaded one itself. Null when both were deleted.
CZDataMap* FindReader(const CZLoadedDataMap& dataMap, int mode) {
    auto* reader = static_cast<CZDataMap*>(dataMap.loaded.GetEntity());
    for (const auto& entry : dataMap.substitutes) {
        auto* substitute = static_cast<CZDataMap*>(entry->GetEntity());
        if (substitute && substitute->GetTypeId() == dataMap.classId && substitute->SupportsStreamMode(mode))
            reader = substitute;
    }
    return reader;
}
}  // namespace

int CZReaderZWS::ReadAll(CZIStream& stream, IZLoadHost* framework, bool bannerForm,
                         CZStreamVersion* version) {
    if (bannerForm) stream.SetBannerFormI();
    int status = ReadTag(stream);
    if (!ZFailed(status)) status = ReadBannerAndVersion(stream);
    *version = GetVersion();
    if (ZFailed(status)) return status;
    if (GetVersionLevel() != kZVersionSupported) return kZBadStream;

    const int64_t headerStart = stream.Tell();
    status = ReadHeader(stream);
    if (!ZFailed(status)) status = stream.Seek(headerStart + GetHeaderSize());
    if (!ZFailed(status)) status = ReadBlockTable(stream);

    // While a block is loaded, the next ones are unpacked.
    const uint32_t count = uint32_t(GetBlockTable().size());
    std::deque<CZBlockContents> ahead;
    uint32_t loaded = 0;
    while (loaded < count && !ZFailed(status)) {
        int readStatus = kZDone;
        for (uint32_t i = loaded + uint32_t(ahead.size()); i < count && !CZBlockContents::IsEnough(ahead);
             ++i) {
            CZByteBlock bytes;
            readStatus = ReadStoredBytes(stream, i, &bytes);
            if (ZFailed(readStatus)) break;
            ahead.push_back(Unpack(i, std::move(bytes)));
        }
        if (ahead.empty()) return readStatus;
        CZBlockContents contents = std::move(ahead.front());
        ahead.pop_front();
        status = LoadBlock(loaded++, std::move(contents), framework, bannerForm, nullptr);
    }
    return status;
}

int CZReaderZWS::ReadStoredBytes(CZIStream& stream, uint32_t index, CZByteBlock* bytes) const {
    const uint32_t size = GetBlockSize(index);
    if (size > stream.GetBytesLeft()) return stream.Fail();
    bytes->Reserve(size);
    bytes->SetSize(size);
    return stream.ReadBytes(bytes->GetData(), size);
}

int CZReaderZWS::LoadBlock(uint32_t index, CZBlockContents contents, IZLoadHost* framework, bool bannerForm,
                           CZDownloadRequest* request) {
    m_failurePlace = {{}, 0, -1};
    if (index >= GetBlockTable().size()) return kZFailed;
    if (!framework) return kZNoScene;
    const CZStreamBlockInfo info = GetBlockTable()[index];
    if (info.m_storedSize == 0) return kZDone;
    CZByteBlock bytes;
    const int unpacked = contents.Take(&bytes);
    if (ZFailed(unpacked)) return unpacked;

    CZIMemoryStream stream;
    stream.SetView(bytes.GetData(), int64_t(bytes.GetSize()));
    stream.SetStreamVersion(&GetVersion());
    stream.SetMode(kZStreamFile);
    if (bannerForm) stream.SetBannerFormI();
    const int status = info.m_kind == kZInterfaceBlock ? LoadInterfaceBlock(stream, framework, request)
                                                       : ReadEntityRecords(stream, info.m_kind, framework);
    if (ZFailed(status)) m_failurePlace = stream.GetFailurePlace();
    return status;
}

int CZReaderZWS::LoadInterfaceBlock(CZIStream& stream, IZLoadHost* framework, CZDownloadRequest* request) {
    CZInterfacePersister* persister = framework->GetInterfacePersister();
    // Objects that join a scene are placed relative to others, which the page may just have moved.
    if (m_mode != kZReaderModeReplace) framework->FinishUpdate();
    switch (m_mode) {
        case kZReaderModeReplace: {
            const int status = persister->LoadReplace(stream, &m_dataMaps, request);
            if (!framework->HasTimeline()) persister->ClearTables();
            return status;
        }
        case kZReaderModeMerge:
            return persister->LoadMerge(stream, false, false, &m_dataMaps, request);
        case kZReaderModeMergeAndConnect:
            return persister->LoadMerge(stream, false, true, &m_dataMaps, request);
        case kZReaderModeAttach:
            return persister->LoadAttach(stream, false, &m_dataMaps, request);
        case kZReaderModeSubstitute: {
            const CZWorld* world = framework->GetUniverse()->GetCurrentWorld();
            const int oldCount = world ? world->GetDataMaps().GetCount() : 0;
            const int status = persister->LoadSubstitute(stream, &m_dataMaps, request);
            if (!ZFailed(status)) MergeBySubstitution(framework, oldCount);
            return status;
        }
        default:
            return kZDone;
    }
}

// A data block: the number of records; for each one the address of its entity, its length, and what the
// entity wrote for the stream mode that the block's kind names.
int CZReaderZWS::ReadEntityRecords(CZIStream& stream, int kind, IZLoadHost* framework) {
    if (kind < 0 || kind > kMaxStreamMode) return kZDone;  // records that no entity reads
    const bool hasLengths = stream.IsVersionAfter(1, 5, 115);
    int count = 0;
    int status = stream.ReadCount(hasLengths ? kAddressSize + kLengthSize : kAddressSize, &count);

    for (int i = 0; i < count && !ZFailed(status); ++i) {
        int address = 0;
        int length = 0;
        status = stream.ReadEntityAddr(&address);
        if (hasLengths && !ZFailed(status)) status = stream.ReadInt(&length);
        if (ZFailed(status)) return status;
        if (length < 0 || length > stream.GetBytesLeft()) return stream.Fail();
        const int64_t end = stream.Tell() + length;

        // Skip the data of deleted entities, if the stream gives the length of the record.
        CZLoadedDataMap* dataMap = FindDataMap(address);
        CZDataMap* reader = dataMap ? FindReader(*dataMap, kind) : nullptr;
        if (reader)
            status = ReadRecord(stream, kind, dataMap, reader, framework);
        else if (!hasLengths)
            return i + 1 == count ? kZDone : kZFailed;  // after the last one, nothing more is lost
        if (hasLengths && !ZFailed(status)) status = stream.Seek(end);
    }
    return ZFailed(status) ? status : int(kZDone);
}

CZLoadedDataMap* CZReaderZWS::FindDataMap(int address) {
    const size_t serial = size_t(ZAddressSerial(address));
    return ZAddressKind(address) == kZKindDataMap && serial < m_dataMaps.size() ? &m_dataMaps[serial]
                                                                                : nullptr;
}

int CZReaderZWS::ReadRecord(CZIStream& stream, int mode, CZLoadedDataMap* dataMap, CZDataMap* reader,
                            IZLoadHost* framework) {
    const int status = reader->ReadChunkForMode(stream, mode);
    if (status != kZDone) return status;

    TellProcessors(reader, framework);
    for (const auto& entry : dataMap->substitutes) {
        auto* substitute = static_cast<CZDataMap*>(entry->GetEntity());
        if (!substitute || substitute == reader) continue;
        CopyInto(substitute, reader);
        TellProcessors(substitute, framework);
    }
    if (m_mode != kZReaderModeReplace && m_mode != kZReaderModeSubstitute)
        framework->GetInterfacePersister()->MergeArrived(&dataMap->loaded);
    return status;
}

// Lets data maps that were already in the scene take over the contents of loaded ones with the same name.
void CZReaderZWS::MergeBySubstitution(IZLoadHost* framework, int oldCount) {
    const CZDataMapPtrFArray& dataMaps = framework->GetUniverse()->GetCurrentWorld()->GetDataMaps();
    std::unordered_map<std::string_view, std::vector<CZDataMap*>> existing;
    for (int i = 0; i < oldCount; ++i)
        if (dataMaps[i]->IsNamed()) existing[dataMaps[i]->GetName()].push_back(dataMaps[i]);

    SubstitutionReport report(framework);
    bool substituted = false;
    for (CZLoadedDataMap& entry : m_dataMaps) {
        auto* loaded = static_cast<CZDataMap*>(entry.loaded.GetEntity());
        if (!loaded || !loaded->IsNamed()) continue;
        const auto match = existing.find(loaded->GetName());
        if (match == existing.end()) continue;
        for (CZDataMap* old : match->second) {
            if (CopyInto(old, loaded)) {
                entry.substitutes.push_back(std::make_unique<CZEntityAddr>(old));
                TellProcessors(old, framework);
                substituted = true;
            } else {
                report.AddClash(old->GetName());
            }
        }
    }
    report.Finish(substituted);
}
