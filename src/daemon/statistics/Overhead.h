#pragma once

/// What kind of protocol traffic a packet is.
enum class Overhead { Other, FileRequest, SourceExchange, Server, Kad };
