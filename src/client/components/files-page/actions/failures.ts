import { ORPCError } from '@orpc/client'
import { rpcClient } from '../../../rpc/client.ts'
import { toast } from '../../ui/toast/index.ts'
import { protectionBlocked, protectionOf, type AllowThrough } from '../placing/protection.ts'

export const allowThroughProtection: AllowThrough = async (programs) =>
  (await rpcClient.files.allowThroughProtection.call({ programs: Array.from(programs) })).outcome

/** Says that a file action failed. Where Windows' protection was in the way, the person can let the app through. */
export function fileActionFailed(message: string, error: unknown): void {
  const blocked = protectionOf(error)
  if (blocked) return protectionBlocked(blocked, allowThroughProtection)
  const reason = reasonOf(error)
  // What was refused for a reason is no fault to look into.
  toast.error(message, reason ? { description: reason } : { cause: error })
}

/** Says why something stays where it is and as it is. */
export const keptInPlaceToast = (message: string, reason: string): void => void toast.error(message, { description: reason })

/** The words of a failure that the main process wrote for the person. */
export const reasonOf = (error: unknown): string | undefined => (error instanceof ORPCError && error.defined && error.message) || undefined
