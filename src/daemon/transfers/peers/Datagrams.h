#pragma once

class CTransfers;
struct ReceivedDatagram;

/// What peers send without a connection: whether somebody still waits for a file, and the answers to that.
/// Throws for a datagram that makes no sense.
void HandleDatagram(CTransfers& transfers, const ReceivedDatagram& datagram);
