import { ORPCError } from '@orpc/client'

/** As in "EPERM: operation not permitted, write". */
const SYSTEM_WORDS = /^E[A-Z]+: /
/** What a person can do something about, by the system's code for it. */
const REASONS: [RegExp, string][] = [
  [/\b(?:ENOSPC|EDQUOT): /, 'The disk is full.'],
  [/\bEROFS: /, 'The disk is read-only.'],
  [/\bEACCES: /, 'Tesselwick isn’t allowed to change its files there.'],
  [/\bENODEV: /, 'Your workspace’s folder isn’t where it was. If it’s on a disk, connect that.'],
]

/** The sentence that the main process has for the person about a failure; nothing for a fault, whose words are not for them. */
export function reasonOf(cause: unknown): string {
  // What the windows' stores answer is no defined failure, and yet has such a code.
  const known = cause instanceof Error && REASONS.find(([code]) => code.test(cause.message))
  if (known) return known[1]
  if (!(cause instanceof ORPCError) || !cause.defined) return ''
  return SYSTEM_WORDS.test(cause.message) ? '' : cause.message
}
