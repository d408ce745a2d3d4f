#pragma once

#include <curl/curl.h>

namespace orva::http_client {

void StartCurl();                   // before the first use of libcurl; any thread may call it
void ChooseAuthorities(CURL* easy); // those that the host trusts, if it names them, in place of the system's

} // namespace orva::http_client
