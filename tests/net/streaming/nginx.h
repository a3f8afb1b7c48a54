/*
 * Runs a real nginx with its RTMP module as a child process for as long as one object lives. The
 * constructor writes a configuration into a temporary folder, spawns the server there and waits
 * until it takes connections; the destructor stops it and deletes the folder. A test copies its
 * films into the folder, which "vod" plays from, and gives the player an address made by uri. The
 * folder is named after the process id, so two objects alive at once in one process would share
 * it.
 */
#pragma once

#include <arpa/inet.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>

// A streaming server of another make, at a free port: "live" passes on what is published, "vod" plays the MP4
// files of its folder.
class Nginx {
  public:
    Nginx() : port(freePort()) {
        std::filesystem::create_directories(folder);
        // The temporary stream closes at the end of this statement, so the configuration is
        // complete on disk before the server is spawned.
        std::ofstream(folder / "n.conf")
            << "load_module /usr/lib/nginx/modules/ngx_rtmp_module.so;\n"
               "daemon off; master_process off; pid n.pid; error_log stderr; events {}\n"
               "rtmp { access_log off; server { listen 127.0.0.1:"
            << port
            << "; ping 2s; ack_window 50000;\n"
               "application live { live on; } application vod { play "
            << folder.string() << "; } } }\n";
        const std::string prefix = folder.string();
        const char* const arguments[] = {"nginx",  "-p", prefix.c_str(), "-e",
                                         "stderr", "-c", "n.conf",       nullptr};
        if (posix_spawn(&process_, "/usr/sbin/nginx", nullptr, nullptr, const_cast<char**>(arguments),
                        environ))
            abort();
        // The spawn returns before the server listens, so this waits for up to 500 tries, 10 ms
        // apart: about five seconds.
        for (int tries = 0; tries < 500 && !answers(); ++tries) {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
    }
    ~Nginx() {
        kill(process_, SIGTERM);
        // Reaps the child and makes sure that it has ended before its folder goes.
        waitpid(process_, nullptr, 0);
        std::filesystem::remove_all(folder);
    }

    std::string uri(const std::string& application) const {
        return "rtmp://127.0.0.1:" + std::to_string(port) + "/" + application;
    }

    const std::filesystem::path folder =
        std::filesystem::temp_directory_path() / ("nginx" + std::to_string(getpid()));
    const int port;

  private:
    static sockaddr_in localAddress(int port) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(uint16_t(port));
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        return address;
    }
    static int freePort() {
        const int socket = ::socket(AF_INET, SOCK_STREAM, 0);
        sockaddr_in address = localAddress(0);
        socklen_t size = sizeof address;
        auto* const raw = reinterpret_cast<sockaddr*>(&address);
        // Binding to port 0 lets the system choose, and getsockname reads back its choice.
        if (bind(socket, raw, size) || getsockname(socket, raw, &size)) abort();
        close(socket);
        return ntohs(address.sin_port);
    }
    bool answers() const {
        const int socket = ::socket(AF_INET, SOCK_STREAM, 0);
        const sockaddr_in address = localAddress(port);
        const bool isThere = !connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address);
        close(socket);
        return isThere;
    }

    pid_t process_ = 0;
};
