// Web parameters in order, with fast access by name.
//
// Pages set thousands of them one by one, so names are looked up in a table. Each look-up first enters the
// parameters that are new.
#pragma once

#include <cstddef>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

class CZWebParam;

class CZWebParamList {
public:
    // Shared, as setting a parameter can call a page function that removes it from the list.
    using Param = std::shared_ptr<CZWebParam>;

    size_t size() const { return m_params.size(); }
    bool empty() const { return m_params.empty(); }
    const Param& operator[](size_t index) const { return m_params[index]; }
    auto begin() const { return m_params.begin(); }
    auto end() const { return m_params.end(); }

    void Add(Param param) { m_params.push_back(std::move(param)); }
    // Removes parameters whose entity was deleted.
    void Prune();
    void Clear();

    // All parameters with the name, in order.
    std::vector<Param> Find(std::string_view name) const;
    // The n-th parameter with the name; null when there are fewer.
    Param Find(std::string_view name, size_t n) const;

private:
    const std::vector<size_t>& GetPlaces(std::string_view name) const;

    std::vector<Param> m_params;
    mutable std::unordered_map<std::string, std::vector<size_t>> m_places;
    mutable size_t m_namedCount = 0;  // number of parameters in the table
};
