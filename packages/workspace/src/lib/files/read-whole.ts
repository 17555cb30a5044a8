import { closeSync, readFileSync } from 'node:fs'
import { attempt } from '@tesselwick/shared/attempt.ts'
import { openFileNow, openToRead, READ_FLAGS } from './own-file.ts'

// Reads files whole that agents or other programs can write too. A pipe in place of one would block the caller for ever, and a huge file
// would fill the memory.

/** More than any text, list or record has that the app reads whole. */
const MOST_BYTES = 64 * 1024 * 1024

/** Throws if the path leads to anything but a regular file, or if the file is larger than `mostBytes`. */
export async function readWhole(file: string, mostBytes: number = MOST_BYTES): Promise<Buffer> {
  const handle = await openToRead(file, READ_FLAGS, mostBytes)
  try {
    return await handle.readFile()
  } finally {
    await handle.close()
  }
}

/** The synchronous form. */
export function readWholeNow(file: string, mostBytes: number = MOST_BYTES, flags: number = READ_FLAGS): Buffer {
  const descriptor = openFileNow(file, flags, mostBytes)
  try {
    return readFileSync(descriptor)
  } finally {
    closeSync(descriptor)
  }
}

/** A file's text; undefined if there is no such file or it can't be read. */
export const textNow = (file: string): string | undefined => attempt(() => readWholeNow(file).toString())
