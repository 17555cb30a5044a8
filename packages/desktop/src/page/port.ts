import { link } from './live-link.ts'

/**
 * Opens a socket to the main process, for the listeners on ports of this name. The page and the main process agree on what it carries. Once
 * closed, it stays closed.
 */
export function openPort(name = ''): WebSocket {
  const socket = new WebSocket(`${link.base.replace(/^http/, 'ws')}/port/${link.window}/${encodeURIComponent(name)}`)
  socket.binaryType = 'arraybuffer'
  return socket
}
