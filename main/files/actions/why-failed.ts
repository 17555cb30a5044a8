import path from 'node:path'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'

const WORDS: Readonly<Record<string, string>> = {
  EACCES: 'you may not change or read it',
  EPERM: 'you may not change or read it',
  EBUSY: 'another program is using it',
  EDQUOT: 'your space on this disk is used up',
  EEXIST: 'something there has its name',
  EFBIG: 'the disk takes no file of this size',
  EIO: 'the disk has a fault',
  EISDIR: 'it is not a file',
  ENAMETOOLONG: 'its name is too long for the disk',
  ENOENT: 'it is no longer there',
  ENOTDIR: 'it is not a folder',
  ENOTSUP: 'it is neither a file nor a folder',
  ENOSPC: 'the disk is full',
  EROFS: 'the disk can only be read',
  ETIMEDOUT: 'the disk does not answer',
  EXDEV: 'it is on another disk',
}

/** Failures that can be those of one thing in a folder. */
const OF_ONE_THING = new Set(['EACCES', 'EIO', 'ENOTSUP', 'EPERM'])

/** What kept the app from changing a thing, as the second half of a sentence that names it. */
export function whyFailed(error: unknown, thing: string): string {
  const { cause, message } = error instanceof Error ? error : new Error(String(error))
  // The system's own words for it may lie below those of whoever asked the system.
  const { code = '', path: at } = (codeOf(error) ? error : (cause ?? {})) as NodeJS.ErrnoException
  const words = WORDS[code]
  if (!words) return message
  return OF_ONE_THING.has(code) && at?.startsWith(thing + path.sep) ? `${words} (“${path.basename(at)}” in it)` : words
}
