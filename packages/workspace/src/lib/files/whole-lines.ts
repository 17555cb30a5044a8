import { lstat, type FileHandle } from 'node:fs/promises'
import { canKeepByName, keptByNameOnly } from './found-files.ts'
import { openOwnFileToRead } from './held-folder.ts'
import { openToRead } from './own-file.ts'

export type ReadOptions = {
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
 * The lines that a file holds from the byte `from` on, blank ones left out, and the offset just past
 * the last of them. A last line without its line feed is still arriving: the next read from `end`
 * answers it.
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
    // Shorter than a moment ago: a sync service replaced it.
    if (bytesRead === 0) break
    filled += bytesRead
  }
  return bytes.subarray(0, filled)
}

/** About as much as is parsed in a few milliseconds: a long file must not hold up the thread. */
const SLICE_BYTES = 64 * 1024

/**
 * Hands over the rest of an open file slice by slice. `next` says where the next one begins, which
 * `take` moves past the last whole line that it was handed; it answers false to hear no more.
 */
export async function readInSlices(handle: FileHandle, next: () => number, take: (bytes: Buffer) => boolean): Promise<void> {
  let bytes = Buffer.allocUnsafe(SLICE_BYTES)
  for (;;) {
    const offset = next()
    const { bytesRead } = await handle.read(bytes, 0, bytes.length, offset)
    // The reader may have moved on meanwhile, by what this process wrote itself.
    if (next() !== offset) continue
    if (!bytesRead || !take(bytes.subarray(0, bytesRead))) return
    if (next() !== offset) {
      // A single long line must not have the others read in slices of its length.
      if (bytes.length > SLICE_BYTES) bytes = Buffer.allocUnsafe(SLICE_BYTES)
      continue
    }
    // No line ends in here: it is still arriving, or longer than the slice.
    if (bytesRead < bytes.length) return
    bytes = Buffer.allocUnsafe(bytes.length * 2)
  }
}

/**
 * Whether a byte of a file of lines is still to come: some sync services make a file at its full length and fill it in
 * any order. After a power loss it never does.
 */
export async function isMissingAt(handle: FileHandle, offset: number): Promise<boolean> {
  const { buffer } = await handle.read(Buffer.alloc(1), 0, 1, offset)
  return buffer[0] === 0
}
