import type { FileHandle } from 'node:fs/promises'
import { openToRead, READ_FLAGS } from '@tesselwick/workspace/lib/files/own-file.ts'

/**
 * The beginning of a file in a skill, as text. The skill's author could have put a pipe, an endless device or a huge file there. So only
 * regular files are read, and at most the given number of bytes.
 */
export async function startOfFile(file: string, mostBytes: number): Promise<string> {
  const handle = await openToRead(file, READ_FLAGS)
  try {
    return await startOfOpen(handle, mostBytes)
  } finally {
    await handle.close()
  }
}

export async function startOfOpen(handle: FileHandle, mostBytes: number): Promise<string> {
  const { size } = await handle.stat()
  const { buffer, bytesRead } = await handle.read({ buffer: Buffer.alloc(Math.min(size, mostBytes)), position: 0 })
  return buffer.toString('utf8', 0, bytesRead)
}
