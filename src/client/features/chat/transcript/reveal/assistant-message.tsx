import { memo, useCallback, useSyncExternalStore } from 'react'
import type { TextPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { SessionMarkdown } from '../../../../common/markdown/session-markdown.tsx'
import { useStage } from './stage.ts'

/** The agent's text. It is revealed at a steady pace, a little behind what has arrived. */
export const AssistantMessage = memo(function AssistantMessage({ chatId, part }: { chatId?: string; part: TextPart }) {
  const { id } = part.metadata
  const isStreaming = part.state === 'streaming'
  const { isRevealing, text } = useRevealedText(id, part.text, isStreaming)
  return (
    <div className="w-full min-w-0" data-revealing={text.length < part.text.length || undefined}>
      <SessionMarkdown
        assetVersion={id}
        chatId={chatId}
        className="w-full"
        isStreaming={isStreaming || isRevealing}
        markdown={text}
        size="md"
      />
    </div>
  )
})

/** The part of a text that may be shown. Only the component that draws the text re-renders as it is revealed. */
function useRevealedText(id: string, text: string, isStreaming: boolean): { text: string; isRevealing: boolean } {
  const stage = useStage()
  stage.setTarget(id, text, isStreaming)
  const subscribe = useCallback((listener: () => void) => stage.subscribeReveal(id, listener), [id, stage])
  const cut = useSyncExternalStore(subscribe, () => stage.cutOf(id))
  return { text: cut === undefined ? text : text.slice(0, cut), isRevealing: cut !== undefined }
}
