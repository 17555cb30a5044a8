import { appendFileSync, mkdirSync, statSync } from 'node:fs'
import { appendFile, mkdir, open, rename, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { boundedLogLine } from './bounded-log-line.ts'

const MAX_BACKLOG_BYTES = 4 * 1024 * 1024
const PAUSE_AFTER_FAILURE_MS = 60_000

type RotatingLogWriter = {
  /** Never blocks or throws. Whatever can't be written soon is dropped. */
  write(text: string): void
  /** Resolves once everything in the queue is written or dropped. */
  flush(): Promise<void>
  /** Writes the queue synchronously, for a process that is about to end. */
  flushNow(): void
}

/** Writes a log of limited size. One older file is kept next to it, with ".old" before its ending. */
export function createRotatingLogWriter(fileOf: () => string, maxBytes: number): RotatingLogWriter {
  const queue: string[] = []
  let backlog = 0
  /** The file's size. Undefined until it is known. */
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
      // While the disk is full or the folder is gone, the log must not fill the memory.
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
        // An asynchronous write of the first line may already have reached the file.
        const isFirstWritten = size !== undefined && onDisk >= size + Buffer.byteLength(queue[0])
        appendFileSync(file, queue.slice(isFirstWritten ? 1 : 0).join(''))
      } catch {
        // The process is ending, so there is no later chance to write it.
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

/** Cuts a file that is too large down to its latest complete lines, and returns the new size. */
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
