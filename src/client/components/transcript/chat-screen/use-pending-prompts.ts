import { useEffect, useMemo, useRef, useState } from 'react'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import type { SentWords } from '../contexts.ts'
import { pendingPrompt, unsettledPrompts, type PendingPrompt } from './pending-prompts.ts'

/** A message that was made is in the feed before this. */
const ARRIVES_WITHIN_MS = 10_000

type Sent = {
  messages: readonly TranscriptMessage[]
  /** The words that started the chat, while they are held. */
  sentPrompt?: SentWords
  sessionId: SessionId
}

/** What was sent from this screen and has no message yet, behind the messages that are there. */
export function usePendingPrompts({ messages, sentPrompt, sessionId }: Sent) {
  const [pending, setPending] = useState<readonly PendingPrompt[]>([])
  const latest = useRef(messages)
  useEffect(() => {
    latest.current = messages
  })
  const waiting = useMemo(() => unsettledPrompts(pending, messages), [messages, pending])
  const [opening] = useState(() => sentPrompt && pendingPrompt({ messages: [], sent: sentPrompt, sessionId })?.message)
  const isOpeningHeld = sentPrompt !== undefined && !messages.length
  const shown = useMemo(() => {
    if (!waiting.length) return messages
    // The words that started the chat stand above those sent right after them, whichever message comes first.
    const before = isOpeningHeld && opening ? [opening] : messages
    return [...before, ...waiting.map(({ message }) => message)]
  }, [isOpeningHeld, messages, opening, waiting])

  const showPending = (sent: SentWords) => {
    const entry = pendingPrompt({ messages: latest.current, sent, sessionId })
    const drop = () => setPending((entries) => entries.filter((each) => each !== entry))
    if (entry) setPending((entries) => [...entries, entry])
    // Should its message read otherwise than what was sent, the chat must not look at work for ever.
    return { drop, delivered: () => void setTimeout(drop, ARRIVES_WITHIN_MS) }
  }
  return { hasPending: waiting.length > 0, opening, shown, showPending }
}
