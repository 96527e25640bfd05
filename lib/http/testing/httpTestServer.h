// For tests: a web server that answers as its test says, on a port of its own.
#pragma once

#include <arpa/inet.h>
#include <signal.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <functional>
#include <list>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

class HttpTestServer {
  public:
    // The whole text to send back; an empty one closes the connection. Called on the threads of the
    // connections, which are numbered from 0, one call at a time.
    using AnswerFn = std::function<std::string(int connection, const std::string& request)>;

    explicit HttpTestServer(AnswerFn answer) : answer_(std::move(answer)) {
        signal(SIGPIPE, SIG_IGN);  // as in every process with sockets
        sockaddr_in address = {.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t length = sizeof address;
        if (bind(listener_, reinterpret_cast<sockaddr*>(&address), length) != 0 ||
            listen(listener_, 10) != 0 ||
            getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &length) != 0) {
            abort();
        }
        port_ = ntohs(address.sin_port);
        threads_.emplace_back([this] { Accept(); });
    }
    ~HttpTestServer() {
        {
            std::lock_guard scope(lock_);
            stopped_ = true;
            shutdown(listener_, SHUT_RDWR);
            for (const int fd : connections_) {
                shutdown(fd, SHUT_RDWR);
            }
        }
        for (std::thread& thread : threads_) {
            thread.join();
        }
        for (const int fd : connections_) {
            close(fd);
        }
        close(listener_);
    }

    std::string Url(const std::string& path = "/disk", const char* host = "127.0.0.1") const {
        return "http://" + std::string(host) + ":" + std::to_string(port_) + path;
    }
    int Connections() {
        std::lock_guard scope(lock_);
        return static_cast<int>(connections_.size());
    }

    // The bytes of a file that a request with a range asks for, as an answer.
    static std::string Range(const std::string& file, const std::string& request) {
        unsigned long first = 0, last = file.size() - 1;
        const size_t range = request.find("Range: bytes=");
        if (range != request.npos) {
            sscanf(request.c_str() + range, "Range: bytes=%lu-%lu", &first, &last);
            last = std::min<unsigned long>(last, file.size() - 1);
        }
        const std::string body =
            request.starts_with("HEAD") ? "" : file.substr(first, last - first + 1);
        return "HTTP/1.1 206 Partial\r\nContent-Length: " + std::to_string(last - first + 1) +
               "\r\nContent-Range: bytes " + std::to_string(first) + "-" + std::to_string(last) +
               "/" + std::to_string(file.size()) + "\r\n\r\n" + body;
    }

  private:
    void Accept() {
        while (true) {
            const int fd = accept(listener_, nullptr, nullptr);
            std::lock_guard scope(lock_);
            if (fd < 0 || stopped_) {
                if (fd >= 0) {
                    close(fd);
                }
                return;
            }
            const int number = static_cast<int>(connections_.size());
            connections_.push_back(fd);
            threads_.emplace_back([this, fd, number] { Serve(fd, number); });
        }
    }
    void Serve(int fd, int number) {
        std::string text;
        char buffer[4096];
        while (true) {
            size_t end;
            size_t searched = 0;
            while ((end = text.find("\r\n\r\n", searched)) == text.npos) {
                searched = text.size() - std::min<size_t>(text.size(), 3);
                const ssize_t got = read(fd, buffer, sizeof buffer);
                if (got <= 0) {
                    return;
                }
                text.append(buffer, static_cast<size_t>(got));
            }
            std::string answer;
            {
                std::lock_guard scope(answering_);
                answer = answer_(number, text.substr(0, end + 4));
            }
            text.erase(0, end + 4);
            if (answer.empty()) {
                // What else comes is read, or the client might lose the answers before.
                shutdown(fd, SHUT_WR);
                while (read(fd, buffer, sizeof buffer) > 0) {
                }
                return;
            }
            for (size_t sent = 0; sent < answer.size();) {
                const ssize_t wrote =
                    send(fd, answer.data() + sent, answer.size() - sent, MSG_NOSIGNAL);
                if (wrote <= 0) {
                    return;
                }
                sent += static_cast<size_t>(wrote);
            }
        }
    }

    const AnswerFn answer_;
    const int listener_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    int port_ = 0;
    std::mutex answering_;
    std::mutex lock_;  // guards the rest
    std::vector<int> connections_;
    std::list<std::thread> threads_;
    bool stopped_ = false;
};
