import { closeSync, fstatSync, readFileSync } from 'node:fs'
import { NO_FOLLOW, openFileNow, READ_FLAGS, withCode } from '@tesselwick/workspace/lib/files/own-file.ts'

/** Reads a file that an agent could have put there. Throws if it is a link, no ordinary file, or longer than it could sensibly be. */
export function readSmallFile(file: string, mostBytes: number): Buffer {
  const descriptor = openFileNow(file, READ_FLAGS | NO_FOLLOW)
  try {
    if (fstatSync(descriptor).size > mostBytes) throw withCode('EFBIG', `${file} is too long`)
    return readFileSync(descriptor)
  } finally {
    closeSync(descriptor)
  }
}
