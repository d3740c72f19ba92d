/*
 * Serves prepared replies on the loopback interface, with one thread that accepts connections and
 * a further thread for each connection. An answering thread reads the request up to its blank
 * line, notes the path, copies the matching reply and sends it in pieces. The replies and requests
 * are shared with the test's thread under a mutex. A stop flag, checked in the loops that wait or
 * send pieces, lets the destructor end these threads.
 */
#include "support/http_server.h"

#include <algorithm>
#include <arpa/inet.h>
#include <chrono>
#include <cstdlib>
#include <netinet/in.h>
#include <poll.h>
#include <stdexcept>
#include <sys/socket.h>
#include <unistd.h>

// Opens a free port on the loopback interface.
static int OpenPort(int* port) {
    int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    // The port stays 0, which lets the system choose a free one; getsockname then tells which it
    // was.
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    auto* generic = reinterpret_cast<sockaddr*>(&address);
    if (bind(listener, generic, size) != 0 || getsockname(listener, generic, &size) != 0) {
        throw std::runtime_error("no port for the http server");
    }
    *port = ntohs(address.sin_port);
    return listener;
}

// The port member must be declared before the listener: its initializer would otherwise reset the
// number that OpenPort has stored.
CZHttpServer::CZHttpServer() : m_listener(OpenPort(&m_port)) {
    // Bypass a proxy that is set in the environment.
    setenv("no_proxy", "127.0.0.1", true);
    // Must come before the thread starts, as accepting on a socket that doesn't listen fails and
    // would end the loop at once.
    listen(m_listener, 16);
    m_acceptor = std::thread([this] { AcceptConnections(); });
}

CZHttpServer::~CZHttpServer() {
    m_stopping = true;
    // Wakes the acceptor out of its blocking accept. The flag is set before, and the descriptor is
    // closed only after the join, when the thread no longer uses it.
    shutdown(m_listener, SHUT_RDWR);
    m_acceptor.join();
    close(m_listener);
}

void CZHttpServer::Serve(const std::string& path, Reply reply) {
    std::lock_guard lock(m_mutex);
    m_replies[path] = std::move(reply);
}

std::string CZHttpServer::GetAddress(const std::string& path) const {
    return "http://127.0.0.1:" + std::to_string(m_port) + path;
}

std::vector<std::string> CZHttpServer::GetRequests() const {
    std::lock_guard lock(m_mutex);
    return m_requests;
}

std::string CZHttpServer::GetRefusedAddress() {
    // A port that is bound but doesn't listen refuses every connection, and no other program can use it
    // meanwhile.
    static int port = 0;
    // Opened by the first call and kept open until the program ends, so later calls return the
    // same port.
    static const int taken = OpenPort(&port);
    (void)taken;
    setenv("no_proxy", "127.0.0.1", true);
    return "http://127.0.0.1:" + std::to_string(port) + "/";
}

void CZHttpServer::AcceptConnections() {
    while (!m_stopping) {
        int connection = accept4(m_listener, nullptr, nullptr, SOCK_CLOEXEC);
        if (connection < 0) break;
        m_connections.emplace_back([this, connection] {
            Answer(connection);
            close(connection);
        });
    }
    for (std::thread& connection : m_connections) connection.join();
}

void CZHttpServer::Answer(int connection) {
    // Read up to the blank line. Poll, so that the server can stop while a client is silent.
    std::string request;
    while (request.find("\r\n\r\n") == std::string::npos) {
        pollfd waiting = {connection, POLLIN, 0};
        if (m_stopping) return;
        if (poll(&waiting, 1, 20) <= 0) continue;
        char bytes[4096];
        ssize_t size = recv(connection, bytes, sizeof bytes, 0);
        if (size <= 0) return;
        request.append(bytes, size_t(size));
    }
    // In "GET /scene.tks HTTP/1.1" the first space is at 3, so the path starts at 4 and has 14 - 4
    // = 10 characters.
    size_t start = request.find(' ') + 1;
    const std::string path = request.substr(start, request.find(' ', start) - start);

    Reply reply = {.body = "not found", .status = 404};
    {
        // The reply is copied under the lock but sent without it, so a slow reply doesn't hold up
        // Serve or other connections.
        std::lock_guard lock(m_mutex);
        m_requests.push_back(path);
        auto found = m_replies.find(path);
        if (found != m_replies.end()) reply = found->second;
    }

    // Stop sending when the client has disconnected.
    auto sendAll = [connection](const char* data, size_t size) {
        while (size > 0) {
            ssize_t sent = send(connection, data, size, MSG_NOSIGNAL);
            if (sent <= 0) return false;
            data += sent;
            size -= size_t(sent);
        }
        return true;
    };

    std::string header = "HTTP/1.1 " + std::to_string(reply.status) + " Reply\r\nConnection: close\r\n";
    if (!reply.location.empty()) header += "Location: " + reply.location + "\r\n";
    if (!reply.encoding.empty()) header += "Content-Encoding: " + reply.encoding + "\r\n";
    if (!reply.transferEncoding.empty()) header += "Transfer-Encoding: " + reply.transferEncoding + "\r\n";
    // States the full size even if the body is cut off, so that the client can notice the missing
    // bytes.
    header += "Content-Length: " + std::to_string(reply.body.size()) + "\r\n\r\n";
    if (!sendAll(header.data(), header.size())) return;

    const size_t end = std::min(reply.body.size(), reply.cutOffAt);
    const size_t pieceSize = reply.pieceSize ? reply.pieceSize : end;
    for (size_t at = 0; at < end && !m_stopping; at += pieceSize) {
        // Sleeps in steps of at most 20 ms to notice a stop early: a pause of 50 becomes 20, 20
        // and 10. The first piece is sent without a pause.
        for (int left = at > 0 ? reply.pauseMilliseconds : 0; left > 0 && !m_stopping; left -= 20)
            std::this_thread::sleep_for(std::chrono::milliseconds(std::min(left, 20)));
        if (!sendAll(reply.body.data() + at, std::min(pieceSize, end - at))) return;
    }
    shutdown(connection, SHUT_WR);
}
