import type { FileHandle } from 'node:fs/promises'

/**
 * Replaces the content of a file of `size` bytes. Writes the part beyond the old size first, so that a full disk leaves the file as it was.
 */
export async function replaceContent(handle: FileHandle, size: number, bytes: Uint8Array): Promise<void> {
  const within = Math.min(size, bytes.length)
  try {
    await writeAt(handle, bytes.subarray(within), within)
  } catch (error) {
    await handle.truncate(size)
    throw error
  }
  await writeAt(handle, bytes.subarray(0, within), 0)
  await handle.truncate(bytes.length)
}

async function writeAt(handle: FileHandle, bytes: Uint8Array, start: number) {
  for (let done = 0; done < bytes.length;) done += (await handle.write(bytes, done, bytes.length - done, start + done)).bytesWritten
}
