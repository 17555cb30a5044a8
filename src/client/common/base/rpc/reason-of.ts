import { ORPCError } from '@orpc/client'
import { causeInMessage, sentenceOf, type SystemCause } from '@tesselwick/shared/system-errors.ts'

/** Errors whose own words are for agents, and what the person is told. */
const REASONS: [RegExp, string][] = [
  [/^\S+ is not a chat\.$|^No chat has the id /, 'This chat no longer exists.'],
  [/\bENODEV: the folder of the workspace /, 'Your Tesselwick folder isn’t where it was. If it’s on a disk, connect that.'],
]
/** What the person can do something about. Other errors of the system may concern files that they don't know of. */
const FOR_PEOPLE: ReadonlySet<SystemCause | undefined> = new Set([
  'away',
  'failing',
  'forbidden',
  'full',
  'lost',
  'read-only',
  'silent',
  'unreachable',
  'used up',
] as const)
/** Matches messages such as "ENOENT: no such file or directory, open". */
const SYSTEM_WORDS = /^E[A-Z]+: /

/** Replaces a message of the system by what the person can do something about. Empty if there is nothing. */
export function inPlainWords(message: string): string {
  const own = REASONS.find(([words]) => words.test(message))?.[1]
  if (own !== undefined) return own
  const cause = causeInMessage(message)
  if (cause && FOR_PEOPLE.has(cause)) return sentenceOf(cause)
  return SYSTEM_WORDS.test(message) ? '' : message
}

/** Returns the main process's message to the person about a failure. Empty for unexpected errors, whose text isn't meant for people. */
export function reasonOf(cause: unknown): string {
  if (!(cause instanceof Error)) return ''
  const words = inPlainWords(cause.message)
  // Errors of the windows' stores aren't declared by a procedure, but may be about the disk.
  return words !== cause.message || (cause instanceof ORPCError && cause.defined) ? words : ''
}
