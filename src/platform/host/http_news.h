#pragma once

// For who has thousands of transfers that wait for their servers: they cost nothing until something happens.
namespace host {

struct HttpTransfer;

void moveHttp();  // all of this thread's, without asking for any
// `news` becomes true when `pollHttp` has something to tell of the transfer. It must live as long.
void watchHttp(HttpTransfer* transfer, bool* news);

}  // namespace host
