// A small local HTTP server, for tests of downloads.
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
        size_t pieceSize = 0;                 // 0 sends the body as a whole
        int pauseMilliseconds = 1;            // between two pieces
        size_t cutOffAt = std::string::npos;  // closes the connection after this number of bytes
        std::string location = {};            // for a redirection
        std::string encoding = {};            // the body's Content-Encoding
        std::string transferEncoding = {};    // the body's Transfer-Encoding
    };

    CZHttpServer();
    ~CZHttpServer();
    CZHttpServer(const CZHttpServer&) = delete;
    CZHttpServer& operator=(const CZHttpServer&) = delete;

    // Sets the reply for a path, as it is written in the request. All other paths get status 404.
    void Serve(const std::string& path, Reply reply);
    std::string GetAddress(const std::string& path) const;
    // The requested paths, in order.
    std::vector<std::string> GetRequests() const;

    // An address that refuses connections.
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
    std::vector<std::thread> m_connections;  // only used by the accepting thread
    std::thread m_acceptor;
};
