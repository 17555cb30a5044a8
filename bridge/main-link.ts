import { BRIDGE_NAME, type MainMessage, type PageMessage } from '../src/shared/bridge-messages.ts'

/** The parts of a socket that the link uses. */
export type LinkPort = {
  readonly readyState: number
  send(text: string): void
  close(): void
  addEventListener(name: 'open' | 'close', listener: () => void): void
  addEventListener(name: 'message', listener: (event: { data: unknown }) => void): void
}

export type MainLink = {
  /** Sends without an answer. Messages arrive in order. `onMessage` later reports the returned number, once the message has arrived. */
  send(name: string, value: unknown): number
  /** Fails with the reason for which the main process refused. */
  ask(name: string, value: unknown): Promise<unknown>
  /** `heard` is the number of the last message that the main process had taken when it sent this. */
  onMessage(name: string, listener: (value: unknown, heard: number) => void): void
}

const OPEN = 1
/** A port can break while the page lives on, for example by a message that is too large. It is then opened again. */
const REOPEN_AFTER_MS = 200

/** The page's connection to the main process. `told` says how new the page's state is: later changes arrive as "state". */
export function createMainLink({ openPort, told }: { openPort: (name: string) => LinkPort; told: number }): MainLink {
  const listeners = new Map<string, (value: unknown, heard: number) => void>()
  const waiting = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>()
  const unsent: PageMessage[] = []
  let seq = 0
  let port = connect(told)

  function connect(since: number | undefined): LinkPort {
    const opened = openPort(BRIDGE_NAME)
    const begin = () => {
      opened.send(JSON.stringify({ seq: unsent[0] ? unsent[0].seq - 1 : seq, name: 'listen', value: since } satisfies PageMessage))
      for (const message of unsent.splice(0)) opened.send(JSON.stringify(message))
    }
    opened.addEventListener('message', ({ data }) => hear(JSON.parse(String(data)) as MainMessage))
    opened.addEventListener('close', () => {
      const isUnsent = new Set(unsent.map((message) => message.seq))
      for (const [number, { reject }] of waiting) {
        if (isUnsent.has(number)) continue
        waiting.delete(number)
        reject(new Error('The connection to the main process was lost'))
      }
      setTimeout(() => {
        port = connect(undefined)
      }, REOPEN_AFTER_MS)
    })
    if (opened.readyState === OPEN) begin()
    else opened.addEventListener('open', begin)
    return opened
  }

  function hear(message: MainMessage) {
    if ('name' in message) return listeners.get(message.name)?.(message.value, message.heard)
    const asker = waiting.get(message.answers)
    waiting.delete(message.answers)
    if (message.error === undefined) asker?.resolve(message.value)
    else asker?.reject(new Error(message.error))
  }

  function post(message: Omit<PageMessage, 'seq'>): number {
    const numbered = { seq: ++seq, ...message }
    if (port.readyState === OPEN) port.send(JSON.stringify(numbered))
    else unsent.push(numbered)
    return numbered.seq
  }

  return {
    send: (name, value) => post({ name, value }),
    ask: (name, value) => new Promise((resolve, reject) => waiting.set(post({ name, value, asks: true }), { resolve, reject })),
    onMessage: (name, listener) => void listeners.set(name, listener),
  }
}
