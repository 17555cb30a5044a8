import { link } from './live-link.ts'

/**
 * Opens a socket to the main process, to those who wait for ports of this name. It carries what the page and the main process
 * agree on; when it closes, it stays closed.
 */
export function openPort(name = ''): WebSocket {
  const socket = new WebSocket(`${link.base.replace(/^http/, 'ws')}/port/${link.window}/${encodeURIComponent(name)}`)
  socket.binaryType = 'arraybuffer'
  return socket
}
