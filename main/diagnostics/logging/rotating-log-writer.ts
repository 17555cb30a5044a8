import { appendFileSync, mkdirSync, statSync } from 'node:fs'
import { appendFile, mkdir, open, rename, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { boundedLogLine } from './bounded-log-line.ts'

const MAX_BACKLOG_BYTES = 4 * 1024 * 1024
const PAUSE_AFTER_FAILURE_MS = 60_000

type RotatingLogWriter = {
  /** Never waits and never fails: what cannot be written soon is dropped. */
  write(text: string): void
  /** Waits until what was queued is written or dropped. */
  flush(): Promise<void>
  /** Writes what is queued at once: for a process that is about to end. */
  flushNow(): void
}

/** Writes a log that stays under a size, with one older file beside it whose name has ".old" before its ending. */
export function createRotatingLogWriter(fileOf: () => string, maxBytes: number): RotatingLogWriter {
  const queue: string[] = []
  let backlog = 0
  /** The file's size, or nothing while it has to be learned. */
  let size: number | undefined
  let pausedUntil = 0
  let draining: Promise<void> | undefined

  async function drain() {
    try {
      const file = fileOf()
      size ??= await prepare(file, maxBytes)
      while (queue.length) {
        const line = queue[0]
        const bytes = Buffer.byteLength(line)
        if (size > 0 && size + bytes > maxBytes) {
          await rm(archiveOf(file), { force: true })
          await rename(file, archiveOf(file))
          size = 0
        }
        await appendFile(file, line)
        size += bytes
        backlog -= bytes
        queue.shift()
      }
    } catch {
      // Logging must not fill the memory while the disk is full or the folder gone.
      queue.length = 0
      backlog = 0
      size = undefined
      pausedUntil = Date.now() + PAUSE_AFTER_FAILURE_MS
    }
  }

  return {
    write(text) {
      if (Date.now() < pausedUntil) return
      const line = boundedLogLine(text)
      const bytes = Buffer.byteLength(line)
      if (backlog + bytes > MAX_BACKLOG_BYTES) return
      queue.push(line)
      backlog += bytes
      draining ??= drain().finally(() => {
        draining = undefined
      })
    },
    flush: async () => draining,
    flushNow() {
      if (!queue.length) return
      try {
        const file = fileOf()
        mkdirSync(path.dirname(file), { recursive: true })
        const onDisk = statSync(file, { throwIfNoEntry: false })?.size ?? 0
        // The line being written at this moment may have arrived.
        const isFirstWritten = size !== undefined && onDisk >= size + Buffer.byteLength(queue[0])
        appendFileSync(file, queue.slice(isFirstWritten ? 1 : 0).join(''))
      } catch {
        // There is no later moment to write it.
      }
    },
  }
}

function archiveOf(file: string): string {
  const { dir, name, ext } = path.parse(file)
  return path.join(dir, `${name}.old${ext}`)
}

async function prepare(file: string, maxBytes: number): Promise<number> {
  await mkdir(path.dirname(file), { recursive: true })
  await cutToEnd(archiveOf(file), maxBytes)
  return cutToEnd(file, maxBytes)
}

/** Cuts a file that has outgrown its size to its newest whole lines, and answers how large it is. */
async function cutToEnd(file: string, maxBytes: number): Promise<number> {
  const size = await stat(file).then(
    (stats) => stats.size,
    (error: NodeJS.ErrnoException) => {
      if (error.code === 'ENOENT') return 0
      throw error
    },
  )
  if (size <= maxBytes) return size
  const handle = await open(file, 'r+')
  try {
    const end = Buffer.alloc(maxBytes)
    const { bytesRead } = await handle.read(end, 0, maxBytes, size - maxBytes)
    const kept = end.subarray(end.indexOf('\n') + 1, bytesRead)
    await handle.truncate(0)
    await handle.write(kept, 0, kept.length, 0)
    return kept.length
  } finally {
    await handle.close()
  }
}
