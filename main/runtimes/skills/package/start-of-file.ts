import { openToRead, READ_FLAGS } from '@tesselwick/workspace/lib/files/own-file.ts'

/**
 * The beginning of a file in a skill, as text. The skill's author could have put a pipe, an endless device or a huge file there. So only
 * regular files are read, and at most the given number of bytes.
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
