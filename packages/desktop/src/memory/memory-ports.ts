import type { Port, PortData } from '../types/bridge.ts'

/** The page's end of a port: the parts of a browser's socket that a procedure client uses. */
export type PagePort = Port & {
  readonly readyState: number
  addEventListener(name: 'open', listener: () => void): void
}

const OPEN = 1
const CLOSED = 3

/** Creates the two ends of a port. Messages arrive in order, as copies, each in a turn of the event loop of its own. */
export function createPorts(): { main: Port; page: PagePort } {
  let isOpen = true
  let sentOff: Promise<void> = Promise.resolve()
  const ends = [createEnd(), createEnd()]

  function createEnd() {
    const listeners = { message: new Set<(event: { data: PortData }) => void>(), close: new Set<() => void>(), open: new Set<() => void>() }
    return { listeners, waiting: 0 }
  }
  const close = () => {
    if (!isOpen) return
    isOpen = false
    void sentOff.then(() => ends.forEach(({ listeners }) => listeners.close.forEach((listener) => listener())))
  }
  const portOf = (own: number): PagePort => {
    const [here, there] = [ends[own], ends[1 - own]]
    return {
      get readyState() {
        return isOpen ? OPEN : CLOSED
      },
      get bufferedAmount() {
        return here.waiting
      },
      addEventListener(name: keyof typeof here.listeners, listener: never) {
        here.listeners[name].add(listener)
      },
      send(data) {
        if (!isOpen) return
        const copy = typeof data === 'string' ? data : bytesOf(data)
        const size = typeof copy === 'string' ? copy.length : copy.byteLength
        here.waiting += size
        sentOff = sentOff.then(() => {
          here.waiting -= size
          there.listeners.message.forEach((listener) => listener({ data: copy }))
        })
      },
      close,
    }
  }
  return { main: portOf(0), page: portOf(1) }
}

function bytesOf(data: ArrayBufferLike | ArrayBufferView): ArrayBuffer {
  const view = ArrayBuffer.isView(data) ? new Uint8Array(data.buffer, data.byteOffset, data.byteLength) : new Uint8Array(data)
  return Uint8Array.from(view).buffer
}
