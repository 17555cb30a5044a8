import { ORPCError } from '@orpc/client'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { toast } from '../../../kit/ui/toast/index.ts'
import { protectionBlocked, protectionOf, type AllowThrough } from '../page/placing/protection.ts'

export const allowThroughProtection: AllowThrough = async (programs) =>
  (await rpcClient.files.allowThroughProtection.call({ programs: Array.from(programs) })).outcome

const REASONS_TOLD = 3

/**
 * Tells the person that a file action failed, for one or several files. If Windows' ransomware protection blocked it, offers to let the app
 * through.
 */
export function fileActionFailed(message: string, ...errors: readonly unknown[]): void {
  const blocked = errors.map(protectionOf).find(Boolean)
  if (blocked) return protectionBlocked(blocked, allowThroughProtection)
  const reasons = Array.from(new Set(errors.map(reasonForPerson))).filter((reason) => reason !== undefined)
  const others = reasons.length - REASONS_TOLD
  const description = reasons.slice(0, REASONS_TOLD).join(' ')
  const rest = others > 0 ? ` The same goes for ${others === 1 ? 'one other' : `${others} others`}.` : ''
  // A failure with a reason isn't a bug, so it is shown without its cause.
  toast.error(message, reasons.length ? { description: description + rest } : { cause: errors[0] })
}

/** Tells the person why something can't be moved or changed. */
export const keptInPlaceToast = (message: string, reason: string): void => void toast.error(message, { description: reason })

/** The message of an error that the main process wrote for the person. */
export const reasonForPerson = (error: unknown): string | undefined =>
  (error instanceof ORPCError && error.defined && error.message) || undefined
