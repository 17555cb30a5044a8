import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { useWorkElsewhere } from '../use-work-elsewhere.ts'
import { chatListOptions } from '../../../common/chats/chat-list-options.ts'
import { late } from '../../../kit/ui/late.tsx'

export const ElsewhereNote = late(async () => (await import('./going-on-here.tsx')).ElsewhereNote)
const GoOnQuestion = late(async () => (await import('./going-on-here.tsx')).GoOnQuestion)

/** While another computer's agent is at work on the chat, asks before anything is sent here: two agents would do the same work. */
export function useGoingOnHere(chatId: ChatId) {
  const row = useQuery({ ...chatListOptions, select: (rows) => rows.find(({ id }) => id === chatId)?.elsewhere }).data
  const elsewhere = useWorkElsewhere(row)
  const [asked, setAsked] = useState<{ computer: string; send: () => void }>()
  const ask = (send: () => void) => (elsewhere ? setAsked({ computer: elsewhere.computer, send }) : send())
  return {
    elsewhere,
    /** Sends when the person has agreed, even if the other computer has been quiet for long. */
    goOnHere: ask,
    question: asked && <GoOnQuestion {...asked} onClose={() => setAsked(undefined)} />,
    /** Sends at once, or when the person has agreed. */
    whenSure: (send: () => void) => (elsewhere?.isAtWork ? ask(send) : send()),
  }
}
