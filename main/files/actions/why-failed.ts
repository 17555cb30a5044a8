import { constants } from 'node:fs'
import { access, lstat } from 'node:fs/promises'
import path from 'node:path'
import { causeOf, halfSentenceOf, type SystemCause } from '@tesselwick/shared/system-errors.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'

/** Causes that may concern only one thing in a folder. */
const OF_ONE_THING: ReadonlySet<SystemCause | undefined> = new Set(['failing', 'odd kind'] as const)
/** Causes that lie in the whole disk, so that the next attempt on it would fail too. */
const OF_THE_DISK: ReadonlySet<SystemCause | undefined> = new Set([
  'away',
  'full',
  'read-only',
  'silent',
  'unreachable',
  'used up',
] as const)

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

export const isOfTheDisk = (error: unknown): boolean => OF_THE_DISK.has(causeOf(systemError(error)))
/** Whether permissions or the disk were in the way. That is no bug to look into. */
export const isRefusal = (error: unknown): boolean => isOfTheDisk(error) || causeOf(systemError(error)) === 'forbidden'

/** Why the app couldn't change or read a thing, as the second half of a sentence that names it. `thing` is its path. */
export async function whyFailed(error: unknown, thing: string, doing: 'change' | 'read' = 'change'): Promise<string> {
  if (error instanceof WordedFailure) return error.message
  const refusal = systemError(error)
  const cause = causeOf(refusal)
  const { message, path: at } = refusal
  const part = at?.startsWith(thing + path.sep) ? `“${path.basename(at)}”` : undefined
  if (cause === 'forbidden') {
    if (!thing) return halfSentenceOf(cause)
    return doing === 'change' ? whyKept(thing) : `you don’t have permission to read ${part ? `${part} in it` : 'it'}`
  }
  if (!cause) return message
  const words = cause === 'gone' && hasUnreadableName(thing) ? UNREADABLE_NAME : halfSentenceOf(cause)
  return part && OF_ONE_THING.has(cause) ? `${words} (${part} in it)` : words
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
    const cause = causeOf(systemError(error))
    if (cause === 'forbidden') return `you don’t have permission to change what’s in “${path.basename(folder) || folder}”`
    return cause === 'read-only' ? halfSentenceOf(cause) : undefined
  }
}

/** Up to this number, things are named one by one, so that the person can look for them. */
const NAMED = 4
export function namesOf(names: readonly string[]): string[] {
  const named = names.slice(0, names.length > NAMED ? NAMED - 1 : NAMED).map((name) => `“${name}”`)
  return names.length > named.length ? [...named, `${names.length - named.length} others`] : named
}
