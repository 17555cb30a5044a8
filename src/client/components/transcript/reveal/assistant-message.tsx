/*
 * Draws one text part as markdown, cut to what the stage has let out so far under the part's id.
 */
import { memo } from 'react'
import type { TextPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { SessionMarkdown } from '../session-markdown.tsx'
import { useRevealedText } from './use-revealed-text.ts'

/** The agent's words, coming out at a steady pace behind those that have arrived. */
export const AssistantMessage = memo(function AssistantMessage({ chatId, part }: { chatId?: string; part: TextPart }) {
  const { id } = part.metadata
  const isStreaming = part.state === 'streaming'
  // `isRevealing` holds while there is a cut, even once the part has stopped streaming, so the
  // markdown is still treated as unfinished then.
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
