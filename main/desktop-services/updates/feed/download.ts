import { createHash } from 'node:crypto'
import { open, rename, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { askFreeBytes } from '@tesselwick/shared/processes/free-bytes.ts'
import { isDiskFull } from '@tesselwick/workspace/lib/files/disk-refusal.ts'
import { hashFile } from '../hash-file.ts'

/** A download that breaks off continues from where it stopped. */
const TRIES = 3
const TRY_AGAIN_MS = 1000
/** A server that sends nothing for this long is considered gone. */
const SILENT_MS = 60_000
/** Larger than any release, whatever the feed says. */
const MAX_BYTES = 4 * 1024 ** 3

type Download = {
  /** Requests the file. The headers say from which position to continue. */
  ask: (how: { headers: Record<string, string>; signal: AbortSignal }) => Promise<Response>
  /** The file gets this name only once it is complete and checked. */
  to: string
  /** In base64. */
  digest: string
  algorithm?: 'sha256' | 'sha512'
  size?: number
  signal: AbortSignal
  onProgress: (percent: number) => void
  freeBytes?: (folder: string) => Promise<number | undefined>
  tryAgainMs?: number
}

/** A download failure, with a message for the person. */
class DownloadError extends Error {
  readonly canGoOn: boolean
  constructor(message: string, { canGoOn = false, cause }: { canGoOn?: boolean; cause?: unknown } = {}) {
    super(message, { cause })
    this.canGoOn = canGoOn
  }
}

export async function downloadFile(download: Download): Promise<void> {
  const { to, signal, tryAgainMs = TRY_AGAIN_MS } = download
  const part = `${to}.part`
  for (let tries = 1; ; tries++) {
    try {
      await fetchInto(part, download)
      await rename(part, to)
      return
    } catch (error) {
      signal.throwIfAborted()
      const told = inWords(error)
      // After a full disk or a wrong checksum, the next attempt can't use the partial file.
      if (!told.canGoOn) await rm(part, { force: true })
      if (!told.canGoOn || tries >= TRIES) throw told
      await wait(tryAgainMs * tries, undefined, { signal })
    }
  }
}

async function fetchInto(part: string, download: Download): Promise<void> {
  const { ask, digest, algorithm = 'sha512', size, onProgress, freeBytes = askFreeBytes } = download
  let done = (await stat(part).catch(() => undefined))?.size ?? 0
  if (done > (size ?? MAX_BYTES)) done = 0
  if (size !== undefined && ((await freeBytes(path.dirname(part))) ?? Infinity) < size - done) throw noSpace()
  let hash = done ? await hashFile(part, algorithm) : createHash(algorithm)
  let isResumed = done > 0
  const file = await open(part, done ? 'r+' : 'w', 0o600)
  const silence = new AbortController()
  const timer = setTimeout(() => silence.abort(new Error('The server sends nothing more')), SILENT_MS)
  try {
    if (done !== size) {
      const response = await ask({
        headers: done ? { range: `bytes=${done}-` } : {},
        signal: AbortSignal.any([download.signal, silence.signal]),
      })
      const goesOn = response.status === 206 && response.headers.get('content-range')?.startsWith(`bytes ${done}-`)
      const hasNoMore = response.status === 416
      if ((!response.ok && !hasNoMore) || (response.status === 206 && !goesOn))
        throw new DownloadError(`The update could not be downloaded: the server answered ${response.status}.`, {
          canGoOn: response.status >= 500,
        })
      if (done && !goesOn) {
        await file.truncate(0)
        done = 0
        hash = createHash(algorithm)
        isResumed = false
      }
      if (hasNoMore) throw new DownloadError('The server has a shorter file than before.', { canGoOn: true })
      let position = done
      for await (const chunk of response.body ?? []) {
        timer.refresh()
        done += chunk.byteLength
        if (done > (size ?? MAX_BYTES)) throw notAsPublished()
        hash.update(chunk)
        while (position < done) {
          const left = done - position
          position += (await file.write(chunk, chunk.byteLength - left, left, position)).bytesWritten
        }
        if (size !== undefined) onProgress((done / size) * 100)
      }
      if (size !== undefined && done < size) throw new Error('The connection ended early')
    }
    if (hash.digest('base64') !== digest) {
      // An existing file may be of another build, or damaged by a power failure.
      await file.truncate(0)
      throw notAsPublished({ canGoOn: isResumed })
    }
    await file.sync()
  } finally {
    clearTimeout(timer)
    // A response that wasn't read to its end keeps its connection open.
    silence.abort()
    await file.close()
  }
}

const noSpace = (cause?: unknown) => new DownloadError('There isn’t enough free space on the disk for the update.', { cause })
const notAsPublished = (how?: { canGoOn: boolean }) =>
  new DownloadError('What was downloaded isn’t the update that was published. Check for updates to try again.', how)

const brokenOff = (cause: unknown) =>
  new DownloadError('The download was interrupted. Check for updates to resume it.', { canGoOn: true, cause })

const DISK_CALLS: readonly (string | undefined)[] = ['open', 'write', 'ftruncate', 'rename', 'fsync']

/**
 * Why the disk refused the file, for the person. Undefined for other errors: a connection's errors are wrapped by the code that made the
 * request.
 */
export function diskFailure(error: unknown): DownloadError | undefined {
  const { code, syscall } = error as NodeJS.ErrnoException
  if (isDiskFull(error)) return noSpace(error)
  return DISK_CALLS.includes(syscall)
    ? new DownloadError(`The update could not be kept on the disk (${code}).`, { cause: error })
    : undefined
}

function inWords(error: unknown): DownloadError {
  return error instanceof DownloadError ? error : (diskFailure(error) ?? brokenOff(error))
}
