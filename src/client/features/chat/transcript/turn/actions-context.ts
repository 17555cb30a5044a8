import { createContext, useCallback, useContext, useLayoutEffect, useMemo, useRef } from 'react'
import type { ConversationSends } from '../../../../common/chats/contexts.ts'

/** What a transcript's rows can ask the screen around it to do. A task's transcript can't send anything. */
export type TranscriptActions = Partial<Pick<ConversationSends, 'onModelChange' | 'onRetry' | 'onRunAgain'>> & {
  isRunning: boolean
  /** Copies the chat up to a message into a new chat. */
  onBranch?: (messageId: string) => Promise<unknown>
  /** Opens the model picker. Missing in an archived chat. */
  onChooseModel?: () => void
  /** Lets the agent continue after an interruption. Missing where that shouldn't be offered. */
  onContinue?: () => void
}

/** Undefined outside a chat, where a transcript's rows offer no actions. */
export const TranscriptActionsContext = createContext<TranscriptActions | undefined>(undefined)
export const useTranscriptActions = (): TranscriptActions | undefined => useContext(TranscriptActionsContext)

/**
 * Returns the actions in an object that never changes, so that new handlers don't re-render any rows. Each call reaches the latest handler.
 */
export function useStableActions(actions: TranscriptActions): TranscriptActions {
  const latest = useRef(actions)
  useLayoutEffect(() => {
    latest.current = actions
  })
  const onBranch = useCallback((messageId: string) => latest.current.onBranch?.(messageId) ?? Promise.resolve(), [])
  const onChooseModel = useCallback(() => latest.current.onChooseModel?.(), [])
  const onContinue = useCallback(() => latest.current.onContinue?.(), [])
  const { isRunning } = actions
  const branches = actions.onBranch !== undefined
  const choosesModel = actions.onChooseModel !== undefined
  const continues = actions.onContinue !== undefined
  const changesModel = actions.onModelChange !== undefined
  const retries = actions.onRetry !== undefined
  const runsAgain = actions.onRunAgain !== undefined
  return useMemo(
    () => ({
      isRunning,
      ...(changesModel && { onModelChange: (modelURI) => latest.current.onModelChange?.(modelURI) }),
      ...(retries && { onRetry: (prompt) => latest.current.onRetry?.(prompt) }),
      ...(runsAgain && { onRunAgain: (options) => latest.current.onRunAgain?.(options) }),
      ...(branches && { onBranch }),
      ...(choosesModel && { onChooseModel }),
      ...(continues && { onContinue }),
    }),
    [branches, changesModel, choosesModel, continues, isRunning, onBranch, onChooseModel, onContinue, retries, runsAgain],
  )
}
