import { lstat, type FileHandle } from 'node:fs/promises'
import { canKeepByName, keptByNameOnly } from './found-files.ts'
import { openOwnFileToRead } from './held-folder.ts'
import { openToRead } from './own-file.ts'

type ReadOptions = {
  /** The folder that must contain the file, with no links on the way. */
  ownFolder?: string
}

/**
 * How many files to read at once. A file that has to be downloaded occupies one of the process's few threads for that long. So these have a
 * limit of their own, and one thread always stays free.
 */
const gates = { here: createGate(canKeepByName() ? 2 : 3), toDownload: createGate(1) }

/** Runs `read` on an opened file, a few files at a time. `read` must not open another file this way, or it could wait for ever. */
export async function withHandle<Answer>(
  file: string,
  { ownFolder }: ReadOptions,
  read: (handle: FileHandle) => Promise<Answer>,
): Promise<Answer> {
  const gate = canKeepByName() && (await isToDownload(file)) ? gates.toDownload : gates.here
  await gate.enter()
  try {
    const handle = await (ownFolder === undefined ? openToRead(file) : openOwnFileToRead({ file, folder: ownFolder }))
    try {
      return await read(handle)
    } finally {
      await handle.close()
    }
  } finally {
    gate.leave()
  }
}

async function isToDownload(file: string) {
  const stats = await lstat(file).catch(() => undefined)
  return stats !== undefined && keptByNameOnly(stats)
}

function createGate(size: number) {
  let inside = 0
  const waiting: (() => void)[] = []
  return {
    async enter() {
      if (inside < size) inside++
      else await new Promise<void>((turn) => waiting.push(turn))
    },
    leave() {
      // Pass the place on directly, so that nobody else can take it.
      const next = waiting.shift()
      if (next) next()
      else inside--
    },
  }
}

const LINE_FEED = 10

/**
 * Reads a file's lines from byte `from` on, without blank ones. `end` is the offset just after the last of them. A last line without a line
 * feed is still being written: read again from `end` to get it.
 */
export async function readLinesFrom(file: string, from: number, options: ReadOptions = {}): Promise<{ lines: string[]; end: number }> {
  const bytes = await withHandle(file, options, (handle) => readFrom(handle, from))
  const length = bytes.lastIndexOf(LINE_FEED) + 1
  const lines = bytes.toString('utf8', 0, length).split('\n')
  return { lines: lines.filter((line) => line.trim() !== ''), end: from + length }
}

/** The bytes of an open file from an offset to its present end. */
async function readFrom(handle: FileHandle, from: number): Promise<Buffer> {
  const { size } = await handle.stat()
  const bytes = Buffer.allocUnsafe(Math.max(0, size - from))
  let filled = 0
  while (filled < bytes.length) {
    const { bytesRead } = await handle.read(bytes, filled, bytes.length - filled, from + filled)
    // The file has become shorter, because a sync service replaced it.
    if (bytesRead === 0) break
    filled += bytesRead
  }
  return bytes.subarray(0, filled)
}

/** As much as can be parsed in a few milliseconds, so that a long file doesn't block the thread. */
const SLICE_BYTES = 64 * 1024

type Readable = { read: (bytes: Buffer, start: number, length: number, offset: number) => Promise<{ bytesRead: number }> }

/**
 * Reads the rest of an open file in slices. `next` returns the offset of the next slice. `take` must move that offset past the last whole
 * line of its slice, and return false to stop.
 */
export async function readInSlices(handle: Readable, next: () => number, take: (bytes: Buffer) => boolean): Promise<void> {
  let bytes = Buffer.allocUnsafe(SLICE_BYTES)
  for (;;) {
    const offset = next()
    const { bytesRead } = await handle.read(bytes, 0, bytes.length, offset)
    // The offset may have moved during the read, past lines that this process wrote itself.
    if (next() !== offset) continue
    if (!bytesRead || !take(bytes.subarray(0, bytesRead))) return
    if (next() !== offset) {
      // Return to the normal size after a single long line.
      if (bytes.length > SLICE_BYTES) bytes = Buffer.allocUnsafe(SLICE_BYTES)
      continue
    }
    // There is no line end in this slice: the line is still being written, or longer than the slice.
    if (bytesRead < bytes.length) return
    bytes = Buffer.allocUnsafe(bytes.length * 2)
  }
}

/**
 * Whether a byte of a text file hasn't arrived yet. Some sync services create a file at its full length and fill it in any order. After a
 * power loss, the byte may never arrive.
 */
export async function isMissingAt(handle: FileHandle, offset: number): Promise<boolean> {
  const { buffer } = await handle.read(Buffer.alloc(1), 0, 1, offset)
  return buffer[0] === 0
}
