import { link } from './live-link.ts'

/** Opens a socket to the main process. It carries what the page and the main process agree on; when it closes, it stays closed. */
export function openPort(): WebSocket {
  const socket = new WebSocket(`${link.base.replace(/^http/, 'ws')}/port/${link.window}`)
  socket.binaryType = 'arraybuffer'
  return socket
}
