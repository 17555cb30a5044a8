import { constants } from 'node:fs'
import { access, lstat } from 'node:fs/promises'
import path from 'node:path'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'

const WORDS: Readonly<Record<string, string>> = {
  EBUSY: 'another program is using it',
  EDQUOT: 'you’ve used up your space on this disk',
  EEXIST: 'something with its name is already there',
  EFBIG: 'the disk can’t hold a file this large',
  EHOSTDOWN: 'its server isn’t responding',
  EIO: 'the disk has a fault',
  EISDIR: 'it is not a file',
  ELOOP: 'a link leads its folder somewhere else, so open that folder first',
  ENAMETOOLONG: 'its name is too long for the disk',
  ENODEV: 'its disk isn’t connected',
  ENOENT: 'it is no longer there',
  ENOTCONN: 'its disk isn’t connected',
  ENOTDIR: 'it is not a folder',
  ENOTSUP: 'it is neither a file nor a folder',
  ENOSPC: 'the disk is full',
  EROFS: 'the disk is read-only',
  ETIMEDOUT: 'the disk isn’t responding',
  EXDEV: 'it is on another disk',
}

/** What an error of the system means, as the second half of a sentence. */
export const systemWords = (code: string): string | undefined => WORDS[code]

const REFUSED: ReadonlySet<string> = new Set(['EACCES', 'EPERM'])
/** Errors that may concern only one thing in a folder. */
const OF_ONE_THING: ReadonlySet<string> = new Set(['EIO', 'ENOTSUP'])
/** Errors of the whole disk, which the next attempt on it would meet too. */
const OF_THE_DISK: ReadonlySet<string> = new Set(['EDQUOT', 'EHOSTDOWN', 'ENODEV', 'ENOSPC', 'ENOTCONN', 'EROFS', 'ETIMEDOUT'])

/**
 * Whether a name isn't UTF-8, as from old archives and disks. The app gets such a name with this sign in place of what it can't read, and
 * finds nothing under it.
 */
export const hasUnreadableName = (at: string): boolean => at.includes('\uFFFD')
const UNREADABLE_NAME = 'its name is in an old encoding, so rename it in another program first'

/** Finds the system's own error, which may be the cause of another one. */
function systemError(error: unknown): Partial<NodeJS.ErrnoException> & { message: string } {
  const { cause, message } = error instanceof Error ? error : new Error(String(error))
  return codeOf(error) === undefined && codeOf(cause) !== undefined ? (cause as NodeJS.ErrnoException) : { ...(error as object), message }
}

/** An error whose message already reads like an answer of `whyFailed`. */
export class WordedFailure extends Error {
  override readonly name = 'WordedFailure'
}

export const isOfTheDisk = (error: unknown): boolean => OF_THE_DISK.has(systemError(error).code ?? '')
/** Whether permissions or the disk were in the way. That is no bug to look into. */
export const isRefusal = (error: unknown): boolean => isOfTheDisk(error) || REFUSED.has(systemError(error).code ?? '')

/** Why the app couldn't change or read a thing, as the second half of a sentence that names it. `thing` is its path. */
export async function whyFailed(error: unknown, thing: string, doing: 'change' | 'read' = 'change'): Promise<string> {
  if (error instanceof WordedFailure) return error.message
  const { code = '', message, path: at } = systemError(error)
  const part = at?.startsWith(thing + path.sep) ? `“${path.basename(at)}”` : undefined
  if (REFUSED.has(code)) {
    if (!thing) return 'you don’t have permission to read or change it'
    return doing === 'change' ? whyKept(thing) : `you don’t have permission to read ${part ? `${part} in it` : 'it'}`
  }
  const words = code === 'ENOENT' && hasUnreadableName(thing) ? UNREADABLE_NAME : WORDS[code]
  if (!words) return message
  return part && OF_ONE_THING.has(code) ? `${words} (${part} in it)` : words
}

/** Says who may rename, move or delete a thing if this account may not. */
async function whyKept(thing: string): Promise<string> {
  const shut = await whyShut(path.dirname(thing))
  if (shut) return shut
  const account = process.getuid?.()
  if (account === undefined) return 'you don’t have permission to change it'
  const found = await lstat(thing).catch(() => undefined)
  // Ownership never stops root.
  return account && found && found.uid !== account ? 'it belongs to another account' : 'it is locked against changes'
}

/** Why the account can't put things into a folder or take them out; undefined if it can, as far as the system tells. */
export async function whyShut(folder: string): Promise<string | undefined> {
  try {
    // The trailing `.` tells a folder from a file that has its name now.
    await access(`${folder}${path.sep}.`, constants.W_OK | constants.X_OK)
    return undefined
  } catch (error) {
    const code = codeOf(error) ?? ''
    if (REFUSED.has(code)) return `you don’t have permission to change what’s in “${path.basename(folder) || folder}”`
    return code === 'EROFS' ? WORDS[code] : undefined
  }
}

/** Up to this number, things are named one by one, so that the person can look for them. */
const NAMED = 4
export function namesOf(names: readonly string[]): string[] {
  const named = names.slice(0, names.length > NAMED ? NAMED - 1 : NAMED).map((name) => `“${name}”`)
  return names.length > named.length ? [...named, `${names.length - named.length} others`] : named
}
