import { createHash, type Hash } from 'node:crypto'
import { createReadStream } from 'node:fs'

const READ_BYTES = 1024 * 1024

/** Reads all of the file: what lies on a disk may have changed since it was last looked at. */
export async function hashFile(file: string, algorithm: 'sha256' | 'sha512'): Promise<Hash> {
  const hash = createHash(algorithm)
  for await (const piece of createReadStream(file, { highWaterMark: READ_BYTES })) hash.update(piece as Buffer)
  return hash
}
