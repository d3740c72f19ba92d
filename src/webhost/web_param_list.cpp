/*
 * Look-ups go through a table from names to positions in the list, which is filled on demand and
 * thrown away when parameters are removed.
 */
#include "webhost/web_param_list.h"

#include "webhost/web_param.h"

void CZWebParamList::Prune() {
    if (std::erase_if(m_params, [](const Param& param) { return !param->GetEntity(); }) == 0) return;
    // Removal shifts the parameters behind it, so the stored positions are void; the next look-up
    // enters the names again.
    m_places.clear();
    m_namedCount = 0;
}

void CZWebParamList::Clear() {
    m_params.clear();
    m_places.clear();
    m_namedCount = 0;
}

const std::vector<size_t>& CZWebParamList::GetPlaces(std::string_view name) const {
    static const std::vector<size_t> none;
    // Entering in list order keeps the positions of equal names ascending, which the n-th look-up
    // relies on.
    for (; m_namedCount < m_params.size(); ++m_namedCount)
        m_places[m_params[m_namedCount]->GetName().c_str()].push_back(m_namedCount);
    const auto found = m_places.find(std::string(name));
    return found == m_places.end() ? none : found->second;
}

std::vector<CZWebParamList::Param> CZWebParamList::Find(std::string_view name) const {
    std::vector<Param> found;
    for (const size_t place : GetPlaces(name)) found.push_back(m_params[place]);
    return found;
}

CZWebParamList::Param CZWebParamList::Find(std::string_view name, size_t n) const {
    const std::vector<size_t>& places = GetPlaces(name);
    return n < places.size() ? m_params[places[n]] : nullptr;
}
