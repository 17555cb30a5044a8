import { connect, createServer, type Server, type Socket } from 'node:net'

export type LaunchMessage = { arguments: string[]; workingFolder: string }

/** Longer than any system's command line. */
const MAX_MESSAGE_LENGTH = 4 * 1024 * 1024
const SPEAK_WITHIN_MS = 5000
const TAKEN = 'taken\n'

/**
 * Gives the message to the process that listens at this address. Returns "gone" if there is none, and "busy" if the process didn't take the
 * message in time, though it still may.
 */
export function handOver(address: string, message: LaunchMessage, withinMs: number): Promise<'taken' | 'gone' | 'busy'> {
  return new Promise((resolve) => {
    const socket = connect(address)
    let answer = ''
    let isGone = false
    const timer = setTimeout(() => socket.destroy(), withinMs)
    socket.setEncoding('utf8')
    socket.on('connect', () => socket.write(`${JSON.stringify(message)}\n`))
    socket.on('data', (text: string) => {
      answer += text
      if (answer.length >= TAKEN.length) socket.destroy()
    })
    socket.on('error', ({ code }: NodeJS.ErrnoException) => {
      isGone = code === 'ECONNREFUSED' || code === 'ENOENT'
    })
    socket.on('close', () => {
      clearTimeout(timer)
      resolve(answer === TAKEN ? 'taken' : isGone ? 'gone' : 'busy')
    })
  })
}

/** Receives messages at this address while the process runs, without keeping it running. */
export async function listen(address: string, onMessage: (message: LaunchMessage) => void): Promise<Server> {
  const server = createServer((socket) => receive(socket, onMessage))
  await new Promise<void>((resolve, reject) => {
    server.on('error', reject)
    server.listen(address, resolve)
  })
  return server.unref()
}

function receive(socket: Socket, onMessage: (message: LaunchMessage) => void) {
  let text = ''
  const timer = setTimeout(() => socket.destroy(), SPEAK_WITHIN_MS)
  timer.unref()
  socket.setEncoding('utf8')
  // A client that disconnects early hasn't handed anything over.
  socket.on('error', () => socket.destroy())
  socket.on('close', () => clearTimeout(timer))
  socket.on('data', (more) => {
    text += more.toString()
    if (text.length > MAX_MESSAGE_LENGTH) return void socket.destroy()
    if (!text.endsWith('\n')) return
    socket.removeAllListeners('data')
    const message = messageOf(text)
    if (!message) return void socket.destroy()
    socket.end(TAKEN)
    onMessage(message)
  })
}

function messageOf(text: string): LaunchMessage | undefined {
  try {
    const { arguments: given, workingFolder } = JSON.parse(text) as Partial<Record<keyof LaunchMessage, unknown>>
    const isWhole = Array.isArray(given) && given.every((one) => typeof one === 'string') && typeof workingFolder === 'string'
    return isWhole ? { arguments: given, workingFolder } : undefined
  } catch {
    return undefined // The message didn't come from another launch of this app.
  }
}
