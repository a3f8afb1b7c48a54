#include "platform/host/camera.h"

#include <fcntl.h>
#include <libv4l2.h>
#include <linux/videodev2.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <unistd.h>
#include <cassert>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <future>
#include <memory>
#include <optional>
#include <span>
#include <thread>

#include "foundation/platform_thread.h"
#include "memory/script_thread.h"
#include "platform/desktop/device_search.h"
#include "platform/desktop/device_turns.h"

// The library behind v4l2_*() turns whatever a camera gives into plain pixels.
namespace host {

struct Camera {
    enum class State { kOpening, kOpen, kGone };

    ~Camera() {
        for (const std::span<uint8_t>& buffer : buffers) v4l2_munmap(buffer.data(), buffer.size());
        if (file >= 0) v4l2_close(file);  // ends the capture, too
    }

    std::atomic<State> state = State::kOpening;  // meanwhile only the thread that opens it uses the rest
    int file = -1;
    int width = 0, height = 0, rowBytes = 0;
    std::vector<std::span<uint8_t>> buffers;
    std::vector<uint32_t> picture;
};

namespace {

constexpr int kMostDevices = 64;  // as the system numbers them

struct Device {
    int number;
    std::string name;
};

std::string pathOf(int number) {
    return "/dev/video" + std::to_string(number);
}

// Nothing: it gives no pictures. One camera may have several files, of which only one does.
std::optional<std::string> cameraName(int file) {
    v4l2_capability device{};
    if (ioctl(file, VIDIOC_QUERYCAP, &device) != 0) return std::nullopt;
    constexpr uint32_t kNeeded = V4L2_CAP_VIDEO_CAPTURE | V4L2_CAP_STREAMING;
    const uint32_t can =
        device.capabilities & V4L2_CAP_DEVICE_CAPS ? device.device_caps : device.capabilities;
    if ((can & kNeeded) != kNeeded) return std::nullopt;
    const auto* const name = reinterpret_cast<const char*>(device.card);
    return std::string(name, strnlen(name, sizeof device.card));
}

// `lastAnswer`: what it told before. It still holds for a camera that serves one user at a time, and has one.
std::optional<std::string> askForName(int number, const std::optional<std::string>& lastAnswer) {
    const int file = open(pathOf(number).c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
    if (file < 0) return errno == EBUSY ? lastAnswer : std::nullopt;
    const std::optional<std::string> name = cameraName(file);
    close(file);
    return name;
}

constexpr std::chrono::seconds kPatience(10), kPatienceWithEach(9);  // a movie may wait when it first asks

// Each camera is asked by a thread of its own: those that sleep wake side by side, and one that hangs hides
// no other. It is asked again once it has answered, and not waited for until then.
std::vector<Device> findDevices() {
    using Clock = std::chrono::steady_clock;
    struct Question {
        std::future<std::optional<std::string>> name;
        Clock::time_point end;
        std::optional<std::string> lastAnswer;
    };
    static auto& questions = *new std::array<Question, kMostDevices>;  // in use until the program has ended
    for (int i = 0; i < kMostDevices; ++i) {
        if (questions[i].name.valid() || access(pathOf(i).c_str(), F_OK) != 0) continue;
        std::packaged_task<std::optional<std::string>()> task(
            [i, last = questions[i].lastAnswer] { return askForName(i, last); });
        std::future<std::optional<std::string>> name = task.get_future();
        std::thread thread = tryThread(std::move(task));
        if (!thread.joinable()) continue;
        thread.detach();
        questions[i].name = std::move(name);
        questions[i].end = Clock::now() + kPatienceWithEach;
    }
    std::vector<Device> found;
    for (int i = 0; i < kMostDevices; ++i) {
        auto& [name, end, lastAnswer] = questions[i];
        if (!name.valid() || name.wait_until(end) != std::future_status::ready) continue;
        lastAnswer = name.get();
        if (lastAnswer) found.push_back({i, *lastAnswer});
    }
    return found;
}

bool setFormat(Camera& camera, int width, int height) {
    v4l2_format format{};
    format.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    format.fmt.pix.width = uint32_t(width);
    format.fmt.pix.height = uint32_t(height);
    format.fmt.pix.pixelformat = V4L2_PIX_FMT_BGR24;
    format.fmt.pix.field = V4L2_FIELD_ANY;
    if (v4l2_ioctl(camera.file, VIDIOC_S_FMT, &format) < 0) return false;
    camera.width = int(format.fmt.pix.width);
    camera.height = int(format.fmt.pix.height);
    camera.rowBytes = int(format.fmt.pix.bytesperline);
    return format.fmt.pix.pixelformat == V4L2_PIX_FMT_BGR24 && camera.width > 0 && camera.height > 0 &&
           camera.rowBytes >= camera.width * 3;
}

v4l2_buffer emptyBuffer(uint32_t index = 0) {
    v4l2_buffer buffer{};
    buffer.index = index;
    buffer.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    buffer.memory = V4L2_MEMORY_MMAP;
    return buffer;
}

bool startCapture(Camera& camera) {
    v4l2_requestbuffers request{};
    request.count = 4;
    request.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    request.memory = V4L2_MEMORY_MMAP;
    if (v4l2_ioctl(camera.file, VIDIOC_REQBUFS, &request) < 0 || !request.count) return false;
    for (uint32_t i = 0; i < request.count; ++i) {
        v4l2_buffer buffer = emptyBuffer(i);
        if (v4l2_ioctl(camera.file, VIDIOC_QUERYBUF, &buffer) < 0) return false;
        void* const start = v4l2_mmap(nullptr, buffer.length, PROT_READ | PROT_WRITE, MAP_SHARED, camera.file,
                                      buffer.m.offset);
        if (start == MAP_FAILED) return false;
        camera.buffers.emplace_back(static_cast<uint8_t*>(start), buffer.length);
        if (v4l2_ioctl(camera.file, VIDIOC_QBUF, &buffer) < 0) return false;
    }
    int type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    return v4l2_ioctl(camera.file, VIDIOC_STREAMON, &type) >= 0;
}

// False: the bytes are not a whole picture.
bool copyPicture(Camera& camera, std::span<const uint8_t> bytes) {
    const size_t rowBytes = size_t(camera.rowBytes);
    if (bytes.size() < rowBytes * size_t(camera.height)) return false;
    camera.picture.resize(size_t(camera.width) * size_t(camera.height));
    uint32_t* pixel = camera.picture.data();
    for (int y = 0; y < camera.height; ++y) {
        const uint8_t* from = &bytes[size_t(y) * rowBytes];
        for (int x = 0; x < camera.width; ++x, from += 3) {
            *pixel++ = 0xFF000000 | uint32_t(from[2]) << 16 | uint32_t(from[1]) << 8 | from[0];
        }
    }
    return true;
}

auto& deviceSearch = *new DeviceSearch<Device>(findDevices, kPatience);
auto& deviceTurns = *new DeviceTurns;

bool openDevice(Camera& camera, const Device& device, int width, int height) {
    camera.file = v4l2_open(pathOf(device.number).c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
    // Another one may have been plugged in there.
    const bool isSame = camera.file >= 0 && cameraName(camera.file) == device.name;
    return isSame && setFormat(camera, width, height) && startCapture(camera);
}

}  // namespace

std::vector<std::string> cameras(bool afresh) {
    assert(script_thread::isCurrent());
    return deviceSearch.namesOf(deviceSearch.ask(afresh).value_or(std::vector<Device>()));
}

// A driver may take its time, and refuses whoever comes before the last one has closed the camera.
std::shared_ptr<Camera> openCamera(const DevicePlace& place, int width, int height) {
    assert(script_thread::isCurrent());
    const auto camera = std::make_shared<Camera>();
    std::thread thread = tryThread([=, opened = camera]() mutable {
        const std::optional<Device> device = deviceSearch.find(place);
        const bool hadTurn = device && deviceTurns.run(pathOf(device->number), [&] {
            const bool isWanted = opened.use_count() > 1;
            opened->state = isWanted && openDevice(*opened, *device, width, height) ? Camera::State::kOpen
                                                                                    : Camera::State::kGone;
            opened.reset();
        });
        if (!hadTurn) opened->state = Camera::State::kGone;
    });
    if (!thread.joinable()) return nullptr;
    thread.detach();
    return camera;
}

// Of several that wait, the newest.
bool readCamera(Camera* camera, Pixels* picture) {
    assert(script_thread::isCurrent());
    if (camera->state != Camera::State::kOpen) return false;
    bool hasPicture = false;
    for (size_t i = 0; i < camera->buffers.size(); ++i) {
        v4l2_buffer buffer = emptyBuffer();
        if (v4l2_ioctl(camera->file, VIDIOC_DQBUF, &buffer) < 0) {
            if (errno == ENODEV) camera->state = Camera::State::kGone;
            break;
        }
        const std::span<uint8_t> bytes = camera->buffers[buffer.index];
        if (!(buffer.flags & V4L2_BUF_FLAG_ERROR)) {
            hasPicture |= copyPicture(*camera, bytes.first(std::min<size_t>(buffer.bytesused, bytes.size())));
        }
        v4l2_ioctl(camera->file, VIDIOC_QBUF, &buffer);
    }
    *picture = {camera->picture.data(), camera->width, camera->height, camera->width * 4};
    return hasPicture;
}

bool isCameraGone(const Camera* camera) {
    return camera->state == Camera::State::kGone;
}

}  // namespace host
