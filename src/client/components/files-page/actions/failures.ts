import { ORPCError } from '@orpc/client'
import { rpcClient } from '../../../rpc/client.ts'
import { toast } from '../../ui/toast/index.ts'
import { protectionBlocked, protectionOf, type AllowThrough } from '../placing/protection.ts'

export const allowThroughProtection: AllowThrough = async (programs) =>
  (await rpcClient.files.allowThroughProtection.call({ programs: Array.from(programs) })).outcome

const REASONS_TOLD = 3

/**
 * Says that a file action failed, for one thing or for several. Where Windows' protection was in the way, the person can let the app
 * through.
 */
export function fileActionFailed(message: string, ...errors: readonly unknown[]): void {
  const blocked = errors.map(protectionOf).find(Boolean)
  if (blocked) return protectionBlocked(blocked, allowThroughProtection)
  const reasons = Array.from(new Set(errors.map(reasonOf))).filter((reason) => reason !== undefined)
  const others = reasons.length - REASONS_TOLD
  const description = reasons.slice(0, REASONS_TOLD).join(' ')
  const rest = others > 0 ? ` The same goes for ${others === 1 ? 'one other' : `${others} others`}.` : ''
  // What was refused for a reason is no fault to look into.
  toast.error(message, reasons.length ? { description: description + rest } : { cause: errors[0] })
}

/** Says why something stays where it is and as it is. */
export const keptInPlaceToast = (message: string, reason: string): void => void toast.error(message, { description: reason })

/** The words of a failure that the main process wrote for the person. */
export const reasonOf = (error: unknown): string | undefined => (error instanceof ORPCError && error.defined && error.message) || undefined
