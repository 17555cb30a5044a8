import { ORPCError } from '@orpc/client'

/** Matches messages such as "EPERM: operation not permitted, write". */
const SYSTEM_WORDS = /^E[A-Z]+: /
/** Errors whose own words are for the system or for agents, and what the person is told. */
const REASONS: [RegExp, string][] = [
  [/\b(?:ENOSPC|EDQUOT): /, 'The disk is full.'],
  [/\bEROFS: /, 'The disk is read-only.'],
  [/\bEIO: /, 'The disk isn’t working properly.'],
  [/\bEACCES: /, 'Tesselwick isn’t allowed to change files there.'],
  [/^\S+ is not a chat\.$|^No chat has the id /, 'This chat no longer exists.'],
  [/\bENODEV: /, 'Your Tesselwick folder isn’t where it was. If it’s on a disk, connect that.'],
]

/** Replaces a message of the system by what the person can do something about. Empty if there is nothing. */
export const inPlainWords = (message: string): string =>
  REASONS.find(([code]) => code.test(message))?.[1] ?? (SYSTEM_WORDS.test(message) ? '' : message)

/** Returns the main process's message to the person about a failure. Empty for unexpected errors, whose text isn't meant for people. */
export function reasonOf(cause: unknown): string {
  if (!(cause instanceof Error)) return ''
  const words = inPlainWords(cause.message)
  // Errors of the windows' stores aren't declared by a procedure, but may be about the disk.
  return words !== cause.message || (cause instanceof ORPCError && cause.defined) ? words : ''
}
