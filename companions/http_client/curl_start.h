#pragma once

namespace orva::http_client {

void StartCurl(); // before the first use of libcurl; any thread may call it

} // namespace orva::http_client
