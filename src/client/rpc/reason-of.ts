import { ORPCError } from '@orpc/client'

/** As in "EPERM: operation not permitted, write". */
const SYSTEM_WORDS = /^E[A-Z]+: /
const DISK_FULL = /\b(?:ENOSPC|EDQUOT): /

/** The sentence that the main process has for the person about a failure; nothing for a fault, whose words are not for them. */
export function reasonOf(cause: unknown): string {
  // What the windows' stores answer is no defined failure, and yet a person can do something about this one.
  if (cause instanceof Error && DISK_FULL.test(cause.message)) return 'The disk is full.'
  if (!(cause instanceof ORPCError) || !cause.defined) return ''
  return SYSTEM_WORDS.test(cause.message) ? '' : cause.message
}
