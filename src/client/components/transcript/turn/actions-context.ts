import { createContext, useCallback, useContext, useLayoutEffect, useMemo, useRef } from 'react'
import type { ConversationSends } from '../contexts.ts'

/** What a transcript's rows can ask of the chat's screen. Nothing can be sent to a task from its own. */
export type TranscriptActions = Partial<Pick<ConversationSends, 'onModelChange' | 'onRetry' | 'onRunAgain'>> & {
  isRunning: boolean
  /** Copies the chat up to a message into a chat of its own. */
  onBranch?: (messageId: string) => Promise<unknown>
  /** Opens the model picker. An archived chat has none. */
  onChooseModel?: () => void
  /** Has the agent go on with what broke off; missing where that is not to be offered. */
  onContinue?: () => void
}

/** Nothing where a transcript is drawn outside a chat: its rows then offer no actions. */
export const TranscriptActionsContext = createContext<TranscriptActions | undefined>(undefined)
export const useTranscriptActions = (): TranscriptActions | undefined => useContext(TranscriptActionsContext)

/** The same actions in one object that stays, so that new handlers draw no row again. Each call reaches the latest ones. */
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
  const sends = actions.onRunAgain !== undefined
  return useMemo(
    () => ({
      isRunning,
      ...(sends && {
        onModelChange: (modelURI) => latest.current.onModelChange?.(modelURI),
        onRetry: (prompt) => latest.current.onRetry?.(prompt),
        onRunAgain: (options) => latest.current.onRunAgain?.(options),
      }),
      ...(branches && { onBranch }),
      ...(choosesModel && { onChooseModel }),
      ...(continues && { onContinue }),
    }),
    [branches, choosesModel, continues, isRunning, onBranch, onChooseModel, onContinue, sends],
  )
}
