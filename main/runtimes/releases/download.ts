import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { open } from 'node:fs/promises'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { askFreeBytes } from '@tesselwick/shared/processes/free-bytes.ts'
import { halfSentenceOf } from '@tesselwick/shared/system-errors.ts'
import { isDiskFull } from '@tesselwick/workspace/lib/files/disk-refusal.ts'

/** Long enough for several hundred megabytes on a slow connection. */
const DOWNLOAD_TIMEOUT_MS = 60 * 60_000
/** A server that sends nothing for this long is considered gone. */
const SILENT_MS = 60_000
/** Larger than any release. Stops a server that never ends. */
const MAX_BYTES = 1_000_000_000
/** Packed files, what is unpacked from them, and what is needed meanwhile take this many times the size of the download. */
const ROOM_FACTOR = 6

export type Download = {
  url: string
  file: string
  sha256: string
  /** The download is stopped beyond this size. */
  bytes?: number | undefined
  /** Called after each tenth with the bytes received and expected. */
  onTenth: (received: number, total: number) => void
  signal?: AbortSignal | undefined
  freeBytes?: ((folder: string) => Promise<number | undefined>) | undefined
}

/** Downloads a file if there is room for it and for what is in it. Rejects with the reason if it isn't the published one. */
export async function downloadFile(download: Download): Promise<void> {
  const silence = new AbortController()
  const timer = setTimeout(() => silence.abort(new Error('the server sends nothing')), SILENT_MS)
  const signals = [silence.signal, AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS), ...(download.signal ? [download.signal] : [])]
  try {
    await receive(download, AbortSignal.any(signals), () => timer.refresh())
  } finally {
    clearTimeout(timer)
    // A response that wasn't read to its end keeps its connection open.
    silence.abort()
  }
  const digest = await sha256Of(download.file)
  if (digest !== download.sha256) throw new Error(`the download's SHA-256 is ${digest}, not the pinned ${download.sha256}`)
}

async function receive({ bytes, file, freeBytes = askFreeBytes, onTenth, url }: Download, signal: AbortSignal, onChunk: () => void) {
  const response = await fetch(url, { signal }).catch((error: unknown) => {
    throw new Error(`could not reach ${new URL(url).host} (${causeOf(error)})`)
  })
  if (!response.ok || !response.body) throw new Error(`the download failed with HTTP ${response.status}`)
  const total = bytes ?? (Number(response.headers.get('content-length')) || 0)
  const [needed, free] = [total * ROOM_FACTOR, (await freeBytes(path.dirname(file))) ?? Infinity]
  if (free < needed) throw new Error(`it needs ${megabytes(needed)} MB of free disk space, and only ${megabytes(free)} MB are left`)
  const handle = await open(file, 'w')
  try {
    let [received, lastTenth] = [0, 0]
    for await (const chunk of response.body) {
      onChunk()
      received += chunk.length
      if (received > (bytes ?? MAX_BYTES)) throw new Error(`the download is longer than the expected ${bytes ?? MAX_BYTES} bytes`)
      await handle.writeFile(chunk)
      const tenth = total ? Math.floor((received * 10) / total) : 0
      if (tenth <= lastTenth || tenth >= 10) continue
      lastTenth = tenth
      onTenth(received, total)
    }
    if (received < total) throw new Error(`the download ended after ${received} of ${total} bytes`)
  } catch (error) {
    if (isDiskFull(error)) throw new Error(halfSentenceOf('full'), { cause: error })
    // Only the connection's errors have a cause.
    throw error instanceof Error && error.cause ? new Error(`the download was cut off (${causeOf(error)})`, { cause: error }) : error
  } finally {
    await handle.close()
  }
}

export const megabytes = (bytes: number): number => Math.round(bytes / 1_000_000)

function causeOf(error: unknown): string {
  const cause = error instanceof Error ? (error.cause ?? error) : error
  return messageOf(cause)
}

async function sha256Of(file: string): Promise<string> {
  const hash = createHash('sha256')
  await pipeline(createReadStream(file), hash)
  return hash.digest('hex')
}
