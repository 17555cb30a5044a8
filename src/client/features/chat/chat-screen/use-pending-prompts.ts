import { useEffect, useMemo, useRef, useState } from 'react'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import type { SentWords } from '../../../common/chats/contexts.ts'
import { pendingPrompt, unsettledPrompts, type PendingPrompt } from './pending-prompts.ts'

/** A message that was created reaches the feed well within this time. */
const ARRIVES_WITHIN_MS = 10_000

type Sent = {
  messages: readonly TranscriptMessage[]
  /** The message that started the chat, until the chat itself has it. */
  sentPrompt?: SentWords
  sessionId: SessionId
}

/** Adds the prompts that were sent from this screen, and have no message yet, after the existing messages. */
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
    // The prompt that started the chat stays above those sent right after it, whichever message arrives first.
    const before = isOpeningHeld && opening ? [opening] : messages
    return [...before, ...waiting.map(({ message }) => message)]
  }, [isOpeningHeld, messages, opening, waiting])

  const showPending = (sent: SentWords) => {
    const entry = pendingPrompt({ messages: latest.current, sent, sessionId })
    const drop = () => setPending((entries) => entries.filter((each) => each !== entry))
    if (entry) setPending((entries) => [...entries, entry])
    // Drop the prompt after a while even if no message matches its text. Otherwise the chat would look busy forever.
    return { drop, delivered: () => void setTimeout(drop, ARRIVES_WITHIN_MS) }
  }
  return { hasPending: waiting.length > 0, opening, shown, showPending }
}
