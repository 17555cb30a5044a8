/*
 * Raises error toasts for messages that fail to go out or run again, or that lack a model.
 */
import { reasonOf } from '../../../../common/base/rpc/reason-of.ts'
import { toast } from '../../../../kit/ui/toast/index.ts'

const COULD_NOT_SEND = 'Couldn’t send your message'
const COULD_NOT_TRY = 'Couldn’t try again'

/** Shows one toast for a message that couldn't be sent, whatever the reason. */
export function showSendFailure(cause: unknown, whatHolds = ''): void {
  // Empty parts drop out, so with neither reason nor `whatHolds` the toast gets no description.
  const description = [reasonOf(cause), whatHolds].filter((line) => line).join(' ')
  toast.error(COULD_NOT_SEND, { cause, ...(description && { description }) })
}

/**
 * Ignores further arguments, so it can be a mutation's `onError` directly; `showSendFailure` would
 * take the second as `whatHolds`.
 */
export function showTryFailure(cause: unknown): void {
  const description = reasonOf(cause)
  toast.error(COULD_NOT_TRY, { cause, ...(description && { description }) })
}

export function askForModel(what: 'send' | 'try', chooseModel: (() => void) | undefined): void {
  toast.error(what === 'send' ? COULD_NOT_SEND : COULD_NOT_TRY, {
    description: 'Choose a model first.',
    ...(chooseModel && { action: { label: 'Choose a model', onClick: chooseModel } }),
  })
}
