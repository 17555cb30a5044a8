import { ORPCError } from '@orpc/client'

/** Matches messages such as "EPERM: operation not permitted, write". */
const SYSTEM_WORDS = /^E[A-Z]+: /
/** Errors that the person can do something about, by the system's code. */
const REASONS: [RegExp, string][] = [
  [/\b(?:ENOSPC|EDQUOT): /, 'The disk is full.'],
  [/\bEROFS: /, 'The disk is read-only.'],
  [/\bEACCES: /, 'Tesselwick isn’t allowed to change files there.'],
  [/\bENODEV: /, 'Your Tesselwick folder isn’t where it was. If it’s on a disk, connect that.'],
]

/** Returns the main process's message to the person about a failure. Empty for unexpected errors, whose text isn't meant for people. */
export function reasonOf(cause: unknown): string {
  // Errors of the windows' stores aren't declared by a procedure, but may have such a code.
  const known = cause instanceof Error && REASONS.find(([code]) => code.test(cause.message))
  if (known) return known[1]
  if (!(cause instanceof ORPCError) || !cause.defined) return ''
  return SYSTEM_WORDS.test(cause.message) ? '' : cause.message
}
