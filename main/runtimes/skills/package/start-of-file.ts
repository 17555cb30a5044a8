import { openToRead, READ_FLAGS } from '@tesselwick/workspace/lib/files/own-file.ts'

/**
 * The text at the start of a file that belongs to a skill. Whoever wrote the skill can have put a pipe, a device without end or a file
 * as large as the disk there: only a regular file is read, and no more of it than the given bytes.
 */
export async function startOfFile(file: string, mostBytes: number, flags: number = READ_FLAGS): Promise<string> {
  const handle = await openToRead(file, flags)
  try {
    const { size } = await handle.stat()
    const { buffer, bytesRead } = await handle.read({ buffer: Buffer.alloc(Math.min(size, mostBytes)), position: 0 })
    return buffer.toString('utf8', 0, bytesRead)
  } finally {
    await handle.close()
  }
}
