/*
 * Shows how an attempt ended as a success or error toast, with words from `connectToast`. An
 * outcome without words, such as a canceled attempt, shows nothing.
 */
import type { ConnectProvider, ConnectResult } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { connectToast } from '../connect-words.ts'
import { toast } from '../../../kit/ui/toast/index.ts'
import { SuccessMark } from './connect-icon.tsx'

/** Says in a toast how connecting ended, for surfaces that have no place for it. */
export function showConnectToast({ modelName, outcome }: ConnectResult, provider: ConnectProvider, onRetry?: () => void): void {
  const copy = connectToast(outcome, provider, { modelName })
  if (!copy) return
  const { description, isError, retry, title } = copy
  if (!isError) {
    toast.success(title, { description, icon: <SuccessMark provider={provider} /> })
    return
  }
  // The action needs both a label from the words and a handler from the caller. A failure's
  // original message travels as the cause, even where the description leaves it out.
  toast.error(title, {
    description,
    ...(retry && onRetry && { action: { label: retry, onClick: onRetry } }),
    ...(outcome.kind === 'failed' && { cause: new Error(outcome.message) }),
  })
}
