/** @file
 * Serial ports, plain or with a Pelco-D camera at the far end.
 *
 * Ports 1 to 100 are /dev/ttyS0 and up, 101 to 200 /dev/ttyUSB0 and up, 201 to 300 /dev/ttyACM0 and up. The
 * environment variable `ORVA_SERIAL_PORTS` gives numbers to other devices, or other devices to these numbers:
 * "1=/dev/ttyUSB0,2=/dev/serial/by-id/...". */
#ifndef ORVA_SERIAL_H
#define ORVA_SERIAL_H

#include "common.h"

#ifdef __cplusplus
extern "C" {
#endif

/** The parity bit. */
enum {
  ORVA_PARITY_NONE = 0, /**< There is none. */
  ORVA_PARITY_ODD = 1,  /**< It makes the number of ones odd. */
  ORVA_PARITY_EVEN = 2, /**< It makes the number of ones even. */
  ORVA_PARITY_MARK = 3, /**< Always 1. */
  ORVA_PARITY_SPACE = 4 /**< Always 0. */
};

/** The stop bits. */
enum {
  ORVA_STOP_BITS_ONE = 0,            /**< The usual setting. */
  ORVA_STOP_BITS_ONE_AND_A_HALF = 1, /**< Sent with five data bits only; two otherwise. */
  ORVA_STOP_BITS_TWO = 2             /**< Has the same effect as one and a half. */
};

/** Flow control. */
enum {
  ORVA_FLOW_NONE = 0,                 /**< Neither side can hold the other. */
  ORVA_FLOW_RTS_CTS = 1,              /**< By these two lines. */
  ORVA_FLOW_XON_XOFF = 2,             /**< By these two bytes. */
  ORVA_FLOW_DTR_DSR = 3,              /**< Not supported. */
  ORVA_FLOW_RTS_CTS_AND_XON_XOFF = 4, /**< Both at once. */
  ORVA_FLOW_DTR_DSR_AND_XON_XOFF = 5  /**< Not supported. */
};

/** The signals of ORVA_SEND_SERIAL_PORT_SIGNAL(). */
enum {
  ORVA_SERIAL_DTR_ON = 0,    /**< Raises the DTR line. */
  ORVA_SERIAL_DTR_OFF = 1,   /**< Lowers it. */
  ORVA_SERIAL_RTS_ON = 2,    /**< Raises the RTS line. */
  ORVA_SERIAL_RTS_OFF = 3,   /**< Lowers it. */
  ORVA_SERIAL_BREAK_ON = 4,  /**< Begins a break. */
  ORVA_SERIAL_BREAK_OFF = 5, /**< Ends it. */
  ORVA_SERIAL_XON = 6,       /**< Sends the byte XON: the other side may send. */
  ORVA_SERIAL_XOFF = 7       /**< Sends the byte XOFF: it should pause. */
};

/** A limit of serial ports. */
enum { ORVA_SERIAL_MAX_DATA = 1024 /**< Bytes of one send. */ };

/** Gets the bytes as they arrive, on the port's own thread: a reply may come in pieces.
 * @param port,portNumber The port's handle and number.
 * @param data,size The bytes, valid during the call, and their count.
 * @param user As registered. */
typedef void (*ORVA_SERIAL_PORT_DATA_CALLBACK)(void* port, int32_t portNumber, const uint8_t* data, uint32_t size,
                                               void* user);

/** Lists the ports that are present.
 * @param[out] portNumbers Their numbers, ascending.
 * @param[in,out] count The capacity of the list; becomes the number of ports.
 * @return #ORVA_STATUS_END when the list is too short. It is then left as it was. */
ORVA_API uint32_t ORVA_SERIAL_PORT_ENUMERATION(int32_t* portNumbers, uint32_t* count);

/** Opens a port, which is live from now until it is destroyed. If its USB adapter drops out, it works again once that
 * is back.
 * @param portNumber From ORVA_SERIAL_PORT_ENUMERATION().
 * @param[out] port The new handle, for ORVA_DESTROY_SERIAL_PORT().
 * @param baudRate In bit/s, rounded up to the next of 110, 300, 600, 1200, 2400, 4800, 9600, 14400, 19200, 38400,
 *   56000, 57600, 115200 and 128000; all above that are 256000.
 * @param dataBits 5..8.
 * @param parity #ORVA_PARITY_NONE or another of that list.
 * @param stopBits #ORVA_STOP_BITS_ONE or another of that list.
 * @param flowControl #ORVA_FLOW_NONE or another of that list.
 * @param reserved No effect.
 * @return #ORVA_STATUS_NOT_SUPPORTED for other data bits, and for DTR/DSR; #ORVA_STATUS_NO_MEMORY when the port is
 *   absent, in use or forbidden; #ORVA_STATUS_INVALID_ARGUMENT also for a value outside its list. */
ORVA_API uint32_t ORVA_CREATE_SERIAL_PORT(int32_t portNumber, void** port, uint32_t baudRate, uint32_t dataBits,
                                          uint32_t parity, uint32_t stopBits, uint32_t flowControl, uint32_t reserved);

/** ORVA_CREATE_SERIAL_PORT() for a Pelco-D camera. The cameras on one line have a handle each, with the same port and
 * settings.
 * @param portNumber,port,dataBits,parity,stopBits,flowControl As there.
 * @param address The camera's, 0..255.
 * @param baudRate In bit/s; it is used as it is.
 * @param reserved No effect.
 * @return As there. */
ORVA_API uint32_t ORVA_CREATE_SERIAL_PELCO_PORT(int32_t portNumber, uint8_t address, void** port, uint32_t baudRate,
                                                uint32_t dataBits, uint32_t parity, uint32_t stopBits,
                                                uint32_t flowControl, uint32_t reserved);

/** Lets sends on other threads finish, and closes the port.
 * @param port From a create function.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_DESTROY_SERIAL_PORT(void* port);

/** Has no effect: a port is live from its creation.
 * @param port From a create function.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_START_SERIAL_PORT(void* port);

/** Has no effect: a port is live until it is destroyed.
 * @param port From a create function.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_STOP_SERIAL_PORT(void* port);

/** Changes a line or the flow. A Pelco-D port ignores it.
 * @param port From a create function.
 * @param signal #ORVA_SERIAL_DTR_ON to #ORVA_SERIAL_XOFF.
 * @return #ORVA_STATUS_FAILED when the device lacks it. */
ORVA_API uint32_t ORVA_SEND_SERIAL_PORT_SIGNAL(void* port, uint32_t signal);

/** Sends bytes, and returns when the line has carried them: at 9600 baud that takes a millisecond for each. Sends of
 * several threads go out whole and in the order of the calls.
 * @param port From a create function.
 * @param data,size For a plain port 1..#ORVA_SERIAL_MAX_DATA bytes, sent as they are. For a Pelco-D port the two
 *   command and two data bytes, which are framed, or a whole valid frame of seven bytes.
 * @return #ORVA_STATUS_FAILED when the device has gone, or flow control has held the line for seconds, after which the
 *   rest is dropped; #ORVA_STATUS_INVALID_ARGUMENT also for another size or an invalid frame. */
ORVA_API uint32_t ORVA_SEND_SERIAL_PORT_DATA(void* port, const uint8_t* data, uint32_t size);

/** Registers for what the port receives; Pelco-D ports on one line all get the same. What arrives while no callback is
 * registered is dropped.
 * @param port From a create function.
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_SERIAL_PORT_RECEIVED_DATA_CALLBACK(void* port, ORVA_SERIAL_PORT_DATA_CALLBACK callback,
                                                                   void* user);

#ifdef __cplusplus
}
#endif

#endif
