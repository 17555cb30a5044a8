import { ORPCError } from '@orpc/client'
import { fewQuoted } from '../../../../shared/few-named.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { toast } from '../../../kit/ui/toast/index.ts'
import { protectionBlocked, protectionOf, type AllowThrough } from '../page/placing/protection.ts'

export const allowThroughProtection: AllowThrough = async (programs) =>
  (await rpcClient.files.allowThroughProtection.call({ programs: Array.from(programs) })).outcome

const REASONS_TOLD = 3

/** Tells the person that a file action failed. If Windows' ransomware protection blocked it, offers to let the app through. */
export const fileActionFailed = (message: string, error: unknown): void => someFailed(message, [{ error, name: '' }])

/** The same for some of several files. If they have a reason in common, says which they are. */
export function someFailed(message: string, failures: readonly { error: unknown; name: string }[]): void {
  const errors = failures.map(({ error }) => error)
  const blocked = errors.map(protectionOf).find(Boolean)
  if (blocked) return protectionBlocked(blocked, allowThroughProtection)
  const reasons = Array.from(new Set(errors.map(reasonForPerson))).filter((reason) => reason !== undefined)
  const others = reasons.length - REASONS_TOLD
  const description = reasons.slice(0, REASONS_TOLD).join(' ')
  const rest = others > 0 ? ` The same goes for ${others === 1 ? 'one other' : `${others} others`}.` : ''
  const which = failures.length > 1 && reasons.length < failures.length ? fewQuoted(failures.map(({ name }) => name)) : ''
  const words = [description + rest, which && `This concerns ${which}.`].filter(Boolean).join(' ')
  // A failure with a reason isn't a bug, so it is shown without its cause.
  toast.error(message, { ...(words && { description: words }), ...(!reasons.length && { cause: errors[0] }) })
}

/** Tells the person why something can't be moved or changed. */
export const keptInPlaceToast = (message: string, reason: string): void => void toast.error(message, { description: reason })

/** The message of an error that the main process wrote for the person. */
export const reasonForPerson = (error: unknown): string | undefined =>
  (error instanceof ORPCError && error.defined && error.message) || undefined
