import { ORPCError } from '@orpc/client'

/** The sentence that the main process has for the person about a failure; nothing for a fault, whose words are not for them. */
export const reasonOf = (cause: unknown): string => (cause instanceof ORPCError && cause.defined ? cause.message : '')
