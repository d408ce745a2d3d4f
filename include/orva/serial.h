/* Serial ports, plain or with a Pelco-D camera at the far end.
 *
 * Ports 1 to 100 are /dev/ttyS0 and up, 101 to 200 /dev/ttyUSB0 and up, 201 to 300 /dev/ttyACM0 and up. The environment
 * variable ORVA_SERIAL_PORTS gives numbers to other devices, or other devices to these numbers:
 * "1=/dev/ttyUSB0,2=/dev/serial/by-id/...". */
#ifndef ORVA_SERIAL_H
#define ORVA_SERIAL_H

#include "common.h"

#ifdef __cplusplus
extern "C" {
#endif

enum { ORVA_PARITY_NONE = 0, ORVA_PARITY_ODD = 1, ORVA_PARITY_EVEN = 2, ORVA_PARITY_MARK = 3, ORVA_PARITY_SPACE = 4 };
/* One and a half are sent with five data bits only, and two otherwise; either setting has that effect. */
enum { ORVA_STOP_BITS_ONE = 0, ORVA_STOP_BITS_ONE_AND_A_HALF = 1, ORVA_STOP_BITS_TWO = 2 };
enum {
  ORVA_FLOW_NONE = 0,
  ORVA_FLOW_RTS_CTS = 1,
  ORVA_FLOW_XON_XOFF = 2,
  ORVA_FLOW_DTR_DSR = 3, /* not supported */
  ORVA_FLOW_RTS_CTS_AND_XON_XOFF = 4,
  ORVA_FLOW_DTR_DSR_AND_XON_XOFF = 5 /* not supported */
};
enum {
  ORVA_SERIAL_DTR_ON = 0,
  ORVA_SERIAL_DTR_OFF = 1,
  ORVA_SERIAL_RTS_ON = 2,
  ORVA_SERIAL_RTS_OFF = 3,
  ORVA_SERIAL_BREAK_ON = 4,
  ORVA_SERIAL_BREAK_OFF = 5,
  ORVA_SERIAL_XON = 6,
  ORVA_SERIAL_XOFF = 7
};
enum { ORVA_SERIAL_MAX_DATA = 1024 }; /* bytes of one send */

/* On the port's own thread, with the bytes as they arrive: a reply may come in pieces. They are valid during the call.
 */
typedef void (*ORVA_SERIAL_PORT_DATA_CALLBACK)(void* port, int32_t portNumber, const uint8_t* data, uint32_t size,
                                               void* user);

/* The numbers of the ports that are present, ascending. count: in, the capacity of the list; out, the number of ports.
 * ORVA_STATUS_END: the list is too short, and is left as it was. */
ORVA_API uint32_t ORVA_SERIAL_PORT_ENUMERATION(int32_t* portNumbers, uint32_t* count);

/* Opens a port, which is live from now until it is destroyed. baudRate is rounded up to the next of 110, 300, 600,
 * 1200, 2400, 4800, 9600, 14400, 19200, 38400, 56000, 57600, 115200 and 128000; all above that are 256000. dataBits: 5
 * to 8. ORVA_STATUS_NOT_SUPPORTED: other data bits, or DTR/DSR. ORVA_STATUS_NO_MEMORY: the port is absent, in use or
 * forbidden. */
ORVA_API uint32_t ORVA_CREATE_SERIAL_PORT(int32_t portNumber, void** port, uint32_t baudRate, uint32_t dataBits,
                                          uint32_t parity, uint32_t stopBits, uint32_t flowControl, uint32_t reserved);
/* The same for the Pelco-D camera with that address. baudRate is used as it is. */
ORVA_API uint32_t ORVA_CREATE_SERIAL_PELCO_PORT(int32_t portNumber, uint8_t address, void** port, uint32_t baudRate,
                                                uint32_t dataBits, uint32_t parity, uint32_t stopBits,
                                                uint32_t flowControl, uint32_t reserved);
/* Gives what is still to be sent two seconds, and closes the port. */
ORVA_API uint32_t ORVA_DESTROY_SERIAL_PORT(void* port);
/* These two have no effect. */
ORVA_API uint32_t ORVA_START_SERIAL_PORT(void* port);
ORVA_API uint32_t ORVA_STOP_SERIAL_PORT(void* port);

/* signal: ORVA_SERIAL_DTR_ON to ORVA_SERIAL_XOFF; a Pelco-D port ignores it. ORVA_STATUS_FAILED: the device lacks it.
 */
ORVA_API uint32_t ORVA_SEND_SERIAL_PORT_SIGNAL(void* port, uint32_t signal);
/* A plain port sends 1 to ORVA_SERIAL_MAX_DATA bytes as they are. A Pelco-D port takes the two command and two data
 * bytes and frames them, or a whole valid frame of seven bytes. ORVA_STATUS_FAILED: the device has gone, or flow
 * control has held the line for seconds. */
ORVA_API uint32_t ORVA_SEND_SERIAL_PORT_DATA(void* port, const uint8_t* data, uint32_t size);
/* What arrives while no callback is registered is dropped. */
ORVA_API uint32_t ORVA_REGISTER_SERIAL_PORT_RECEIVED_DATA_CALLBACK(void* port, ORVA_SERIAL_PORT_DATA_CALLBACK callback,
                                                                   void* user);

#ifdef __cplusplus
}
#endif

#endif
