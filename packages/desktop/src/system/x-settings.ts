import { once } from 'node:events'
import { readFile } from 'node:fs/promises'
import { createConnection, type Socket } from 'node:net'
import { hostname } from 'node:os'
import path from 'node:path'

const ANSWER_WAIT_MS = 2000
const COOKIE = 'MIT-MAGIC-COOKIE-1'
const ANY_HOST = 0xff_ff

/**
 * Reads one of the texts that an X desktop tells all programs, by its name. They are what GTK follows first. Resolves to undefined if the
 * desktop doesn't tell it or the display is another computer's. Asks the display itself, so that no program has to run.
 */
export async function readXSetting(
  name: string,
  environment: Record<string, string | undefined>,
  displays = '/tmp/.X11-unix',
): Promise<string | undefined> {
  const [, display] = /^(?:unix)?:(\d+)/.exec(environment.DISPLAY ?? '') ?? []
  if (!display) return undefined
  const cookie = await cookieFor(display, environment.XAUTHORITY || path.join(environment.HOME ?? '', '.Xauthority'))
  const socket = createConnection(path.join(displays, `X${display}`))
  // A wait that is over no longer listens for what fails later.
  socket.on('error', () => {})
  try {
    const settings = await askForSettings(socket, cookie)
    const at = settings.indexOf(name)
    if (at < 0) return undefined
    // After the name, filled up to four bytes, come the number of its last change, the length of the text and the text.
    const value = at + padded(name.length) + 4
    return settings.toString('utf8', value + 4, value + 4 + settings.readUInt32LE(value))
  } finally {
    socket.destroy()
  }
}

const padded = (length: number) => Math.ceil(length / 4) * 4
/** Text as the display expects it, filled up to four bytes. */
const textOf = (text: string | Buffer) => Buffer.concat([Buffer.from(text)], padded(text.length))
const numbers = (...values: number[]) => Buffer.from(Uint32Array.from(values).buffer)

async function askForSettings(socket: Socket, cookie: Buffer | undefined): Promise<Buffer> {
  const signal = AbortSignal.timeout(ANSWER_WAIT_MS)
  async function take(length: number): Promise<Buffer> {
    for (;;) {
      const bytes = length ? (socket.read(length) as Buffer | null) : Buffer.alloc(0)
      if (bytes?.length === length) return bytes
      if (socket.readableEnded) throw new Error('The display has hung up')
      await once(socket, 'readable', { signal })
    }
  }
  /** Sends a request of this kind. Its length is counted in units of four bytes. */
  async function ask(kind: number, option: number, content: Buffer): Promise<{ head: Buffer; more: Buffer }> {
    socket.write(Buffer.concat([Buffer.from(Uint16Array.of(kind | (option << 8), 1 + content.length / 4).buffer), content]))
    for (;;) {
      const head = await take(32)
      if (head[0] === 0) throw new Error(`The display refused request ${kind} with error ${head[1]}`)
      // Anything else is news for all programs, such as of another keyboard.
      if (head[0] === 1) return { head, more: await take(head.readUInt32LE(4) * 4) }
    }
  }
  /** The number by which the display knows a name, 0 if nobody has used it. */
  const numberOf = async (name: string) => (await ask(16, 1, Buffer.concat([numbers(name.length), textOf(name)]))).head.readUInt32LE(8)

  const [proof, secret] = cookie ? [COOKIE, cookie] : ['', Buffer.alloc(0)]
  const greeting = Buffer.from(Uint16Array.of('l'.charCodeAt(0), 11, 0, proof.length, secret.length, 0).buffer)
  socket.write(Buffer.concat([greeting, textOf(proof), textOf(secret)]))
  const welcome = await take(8)
  await take(welcome.readUInt16LE(6) * 4)
  if (welcome[0] !== 1) throw new Error('The display let nobody in')

  const manager = await numberOf('_XSETTINGS_S0')
  const settings = await numberOf('_XSETTINGS_SETTINGS')
  const owner = manager && (await ask(23, 0, numbers(manager))).head.readUInt32LE(8)
  if (!owner || !settings) return Buffer.alloc(0)
  return (await ask(20, 0, numbers(owner, settings, 0, 0, 0xff_ff))).more
}

/** Finds what lets the person's programs use their display. Some displays need nothing. */
async function cookieFor(display: string, file: string): Promise<Buffer | undefined> {
  const entries = await readFile(file).catch(() => Buffer.alloc(0)) // Without the file, no cookie is needed.
  for (let at = 0; at < entries.length;) {
    const family = entries.readUInt16BE(at)
    at += 2
    const [host, number, kind, cookie] = Array.from({ length: 4 }, () => {
      const length = entries.readUInt16BE(at)
      at += 2 + length
      return entries.subarray(at - length, at)
    })
    const isHere = family === ANY_HOST || host.toString() === hostname()
    if (isHere && ['', display].includes(number.toString()) && kind.toString() === COOKIE) return cookie
  }
  return undefined
}
