// Imported before all else by scenes that ask nothing of the main process, but draw with modules that reach for it as they load.
import { LINK_NAME } from '@tesselwick/desktop/page/link.ts'

const procedurePort = Object.assign(new EventTarget(), { readyState: WebSocket.CONNECTING, OPEN: WebSocket.OPEN, send: () => {} })
Object.assign(globalThis, { [LINK_NAME]: { window: 'scene', base: 'http://scene' }, procedurePort })
