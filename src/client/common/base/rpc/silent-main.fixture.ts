// For scenes that don't call the main process, but whose modules need a connection to load. Import this first.
import { LINK_NAME } from '@tesselwick/desktop/page/link.ts'

const procedurePort = Object.assign(new EventTarget(), { readyState: WebSocket.CONNECTING, OPEN: WebSocket.OPEN, send: () => {} })
Object.assign(globalThis, { [LINK_NAME]: { window: 'scene', base: 'http://scene' }, procedurePort })
