/*
 * Defines open, access, ioctl and the v4l2 functions itself, so that the camera code meets two
 * scripted devices, and checks that a hanging driver neither blocks the caller nor piles up
 * threads. The test steers these functions through atomic flags on which they sleep, and `users`
 * counts the openings that have not been closed. What concerns other files goes on to the kernel.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/videodev2.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstring>
#include <memory>
#include <string>
#include <string_view>

#include "platform/host/camera.h"
#include "tests/support/count_threads.h"
#include "tests/support/waiting.h"

// Between the program and the system: a machine with a broken camera, whose driver never answers, and behind
// it with "Desk", which serves one at a time and may hang while it is opened.
namespace {

// Whoever clears one of these must also notify, or the threads that sleep in wait() stay there.
std::atomic<bool> deskHangs = false, isBroken = true;
std::atomic<int> users = 0;
constexpr std::string_view kBroken = "/dev/video0", kDesk = "/dev/video1";
std::array<uint8_t, 8 * 8 * 3> picture;

// Makes the system call itself, as open() would end in the function below and call this again.
int openFile(const char* path, int flags, int mode) {
    return int(syscall(SYS_openat, AT_FDCWD, path, flags, mode));
}

// Reports success for each request, also for those it does not know, and a picture is ready
// whenever one is asked for.
int answer(unsigned long request, void* data) {
    if (request == VIDIOC_QUERYCAP) {
        auto* const camera = static_cast<v4l2_capability*>(data);
        camera->capabilities = V4L2_CAP_VIDEO_CAPTURE | V4L2_CAP_STREAMING;
        std::strcpy(reinterpret_cast<char*>(camera->card), "Desk");
    } else if (request == VIDIOC_S_FMT) {
        v4l2_pix_format& format = static_cast<v4l2_format*>(data)->fmt.pix;
        // V4L2 lets a driver change the size it is asked for: 160 x 120 becomes 8 x 8 here, with
        // rows of 24 bytes.
        format.width = format.height = 8;
        format.bytesperline = 8 * 3;
    } else if (request == VIDIOC_REQBUFS) {
        static_cast<v4l2_requestbuffers*>(data)->count = 1;
    } else if (request == VIDIOC_QUERYBUF || request == VIDIOC_DQBUF) {
        auto* const buffer = static_cast<v4l2_buffer*>(data);
        buffer->length = buffer->bytesused = picture.size();
    }
    return 0;
}

}  // namespace

extern "C" {

int open(const char* path, int flags, ...) {
    if (path == kBroken) return isBroken.wait(true), errno = ENODEV, -1;
    // The null device gives a real descriptor, which can be closed like a camera's.
    if (path == kDesk) return users ? (errno = EBUSY, -1) : openFile("/dev/null", flags, 0);
    va_list arguments;
    va_start(arguments, flags);
    const int mode = flags & (O_CREAT | O_TMPFILE) ? va_arg(arguments, int) : 0;
    va_end(arguments);
    return openFile(path, flags, mode);
}

int access(const char* path, int mode) noexcept {
    if (path == kBroken || path == kDesk) return 0;
    if (std::string_view(path).starts_with("/dev/video")) return errno = ENOENT, -1;  // the developer's own
    return int(syscall(SYS_access, path, mode));
}

int ioctl(int file, unsigned long request, ...) noexcept {
    va_list arguments;
    va_start(arguments, request);
    void* const data = va_arg(arguments, void*);
    va_end(arguments);
    if (_IOC_TYPE(request) == 'V') return answer(request, data);  // video
    return int(syscall(SYS_ioctl, file, request, data));
}

int v4l2_open(const char*, int flags, ...) {
    deskHangs.wait(true);
    // Counting and looking are one atomic step, so of two that open at once only one succeeds; the
    // other takes its count back.
    if (users++) return users--, errno = EBUSY, -1;
    return openFile("/dev/null", flags, 0);
}

int v4l2_close(int file) {
    --users;
    return close(file);
}

int v4l2_ioctl(int, unsigned long request, ...) {
    va_list arguments;
    va_start(arguments, request);
    void* const data = va_arg(arguments, void*);
    va_end(arguments);
    return answer(request, data);
}

void* v4l2_mmap(void*, size_t, int, int, int, int64_t) {
    return picture.data();
}

int v4l2_munmap(void*, size_t) {
    return 0;
}

}  // extern "C"

namespace {

TEST(Cameras, HoldUpNobodyWhileTheirDriverHangs) {
    ASSERT_EQ(host::cameras(true), std::vector<std::string>{"Desk"});
    isBroken = false;
    isBroken.notify_all();

    // A movie may choose another size in each frame.
    const host::DevicePlace desk{"Desk", 0};
    const size_t threadsBefore = countThreads();
    deskHangs = true;
    std::shared_ptr<host::Camera> camera;
    // Each turn drops the camera before it, whose opening may still be hanging.
    for (int i = 0; i < 50; ++i) camera = host::openCamera(desk, 160, 120);
    host::Pixels pixels;
    EXPECT_FALSE(host::readCamera(camera.get(), &pixels));
    // One thread may be stuck in the driver, but not one for each of the 50 requests.
    EXPECT_TRUE(waitUntil([&] { return countThreads() <= threadsBefore + 1; }));

    deskHangs = false;
    deskHangs.notify_all();
    EXPECT_TRUE(waitUntil([&] {
        // An opening that has failed for good is replaced by a new one, so the test fails only if
        // none succeeds in time.
        if (host::isCameraGone(camera.get())) camera = host::openCamera(desk, 160, 120);
        return host::readCamera(camera.get(), &pixels);
    }));
    EXPECT_EQ(pixels.width, 8);
    EXPECT_EQ(host::cameras(true), std::vector<std::string>{"Desk"});  // also while it is in use
    camera.reset();
    // The device may be closed after reset() has returned, hence the wait.
    EXPECT_TRUE(waitUntil([] { return users == 0; }));
}

}  // namespace
