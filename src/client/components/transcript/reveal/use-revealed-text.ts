import { useCallback, useSyncExternalStore } from 'react'
import { useStage } from './stage.ts'

/** A text as far as it may show. Only whoever draws the text is drawn again as it comes out. */
export function useRevealedText(id: string, text: string, isStreaming: boolean): { text: string; isRevealing: boolean } {
  const stage = useStage()
  stage.setTarget(id, text, isStreaming)
  const subscribe = useCallback((listener: () => void) => stage.subscribeReveal(id, listener), [id, stage])
  const cut = useSyncExternalStore(subscribe, () => stage.cutOf(id))
  return { text: cut === undefined ? text : text.slice(0, cut), isRevealing: cut !== undefined }
}
