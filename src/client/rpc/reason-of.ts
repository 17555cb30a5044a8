import { ORPCError } from '@orpc/client'

/** As in "EPERM: operation not permitted, write". */
const SYSTEM_WORDS = /^E[A-Z]+: /

/** The sentence that the main process has for the person about a failure; nothing for a fault, whose words are not for them. */
export function reasonOf(cause: unknown): string {
  if (!(cause instanceof ORPCError) || !cause.defined) return ''
  if (cause.message.startsWith('ENOSPC')) return 'The disk is full.'
  return SYSTEM_WORDS.test(cause.message) ? '' : cause.message
}
