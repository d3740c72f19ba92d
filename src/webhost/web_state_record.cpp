// The web integration manager's part of an interface block: the web parameters, then their groups.
//
// A group holds the names that came with one merged stream, to tell several copies of the stream apart.
#include <unordered_map>

#include "core/persist_context.h"
#include "entity/universe_mgr.h"
#include "persist/interface_persister.h"
#include "webhost/web_integration_mgr.h"
#include "webhost/web_param.h"

namespace {
constexpr int kSmallestWebParam = 14;  // an empty name, the unit and the target
}

int CZWebIntegrationMgr::ReadState(CZIStream& stream, IZUniverseMgr* framework, int loadMode,
                                   CZDownloadRequest* request) {
    int count = 0;
    int status = stream.ReadCount(kSmallestWebParam, &count);
    if (ZFailed(status)) return status;

    // Streams merged into the scene get a group of their own.
    const bool opensGroup = loadMode == kZLoadMerge && framework->IsInteractive();
    const int group = opensGroup ? AddGroup() : kZNoGroup;
    if (opensGroup && request) request->SetTagId(group);
    for (int i = 0; i < count; ++i) {
        auto param = std::make_shared<CZWebParam>();
        status = param->ReadRecord(stream, framework);
        if (ZFailed(status)) return status;
        AddWebParam(std::move(param), group);
    }
    if (stream.IsVersionBefore(3, 0, 5)) return status;

    // The stream's own groups only count if it becomes the whole scene.
    int length = 0;
    status = stream.ReadInt(&length);
    if (ZFailed(status)) return status;
    if (length < 0) return stream.Fail();
    if (loadMode != kZLoadReplace) return stream.Seek(stream.Tell() + length);
    return ReadGroups(stream, request);
}

int CZWebIntegrationMgr::ReadGroups(CZIStream& stream, CZDownloadRequest* request) {
    int groupCount = 0;
    int status = stream.ReadCount(sizeof(int), &groupCount);
    for (int i = 0; i < groupCount && !ZFailed(status); ++i) {
        const int group = AddGroup();
        if (request) request->SetTagId(group);
        int count = 0;
        status = stream.ReadCount(sizeof(int), &count);
        for (int j = 0; j < count && !ZFailed(status); ++j) {
            int index = -1;
            status = stream.ReadInt(&index);
            if (index >= 0 && index < int(m_webParams.size()))
                m_groups.back().Add(m_webParams[size_t(index)]);
        }
    }
    return status;
}

int CZWebIntegrationMgr::WriteState(CZOStream& stream, IZUniverseMgr* framework) {
    PruneWebParams();
    int status = stream.WriteInt(int(m_webParams.size()));
    for (const auto& param : m_webParams) {
        status = param->WriteRecord(stream, framework);
        if (ZFailed(status)) return status;
    }
    return ZFailed(status) ? status : WriteGroups(stream, framework->IsInteractive());
}

int CZWebIntegrationMgr::WriteGroups(CZOStream& stream, bool withGroups) const {
    const int64_t lengthPosition = stream.Tell();
    stream.WriteInt(0);
    stream.WriteInt(withGroups ? GetGroupCount() : 0);
    if (withGroups) {
        std::unordered_map<const CZWebParam*, int> places;
        for (const auto& param : m_webParams) places.emplace(param.get(), int(places.size()));
        for (const CZWebParamList& group : m_groups) {
            stream.WriteInt(int(group.size()));
            for (const auto& param : group) stream.WriteInt(places[param.get()]);
        }
    }
    return stream.PatchLengthAt(lengthPosition);
}
