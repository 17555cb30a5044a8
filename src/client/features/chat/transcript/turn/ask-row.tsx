import { memo } from 'react'
import type { ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { ToolCallBody } from '../../tool-cards/tool-call.tsx'
import { useTranscriptActions } from './actions-context.ts'

/** A card that the person answers. Once answered, it becomes a quiet line. */
export const AskRow = memo(function AskRow({ chatId, part }: { chatId?: string; part: ToolPart }) {
  return <ToolCallBody chatId={chatId} onRetry={useTranscriptActions()?.onRetry} part={part} />
})
