// A small http server on this machine, for tests of downloads.
//
//     CZHttpServer server;
//     server.Serve("/scene.tks", {.body = bytes, .pieceSize = 1000});
//     Load(server.GetAddress("/scene.tks"));
#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

class CZHttpServer {
public:
    struct Reply {
        std::string body = {};
        int status = 200;
        size_t pieceSize = 0;                 // 0 sends the body in one go
        int pauseMilliseconds = 1;            // between two pieces
        size_t cutOffAt = std::string::npos;  // closes the connection after so many bytes
        std::string location = {};            // for a redirection
        std::string encoding = {};            // how the body is packed
        std::string transferEncoding = {};    // the same for this transfer only
    };

    CZHttpServer();
    ~CZHttpServer();
    CZHttpServer(const CZHttpServer&) = delete;
    CZHttpServer& operator=(const CZHttpServer&) = delete;

    // Answers a path, as it stands in the request, from now on; any other gets a 404.
    void Serve(const std::string& path, Reply reply);
    std::string GetAddress(const std::string& path) const;
    // The paths that were asked for, in order.
    std::vector<std::string> GetRequests() const;

    // An address at which nobody listens.
    static std::string GetRefusedAddress();

private:
    void AcceptConnections();
    void Answer(int connection);

    int m_port = 0;
    int m_listener;  // opened on that port
    std::atomic<bool> m_stopping = false;
    mutable std::mutex m_mutex;  // guards the replies and the requests
    std::map<std::string, Reply> m_replies;
    std::vector<std::string> m_requests;
    std::vector<std::thread> m_connections;  // belongs to the accepting thread
    std::thread m_acceptor;
};
