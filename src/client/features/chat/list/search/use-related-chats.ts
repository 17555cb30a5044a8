import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { useEffect, useMemo, useState } from 'react'
import { fittingChats, requestsFor } from '../../../../common/chats/related-chats.ts'
import { useDecision } from '../../../../common/chats/use-decision.ts'

/** How many chats the model is asked about, newest first. */
const CANDIDATES = 200
/** How long typing must pause before the model is asked. */
const REST_MS = 600
const ACTIVITY = { purpose: 'chat-search', surface: 'inbox' }
const NONE: ChatListRow[] = []

/** Chats that fit a search although they don't contain its words. A model finds them, if one is available. */
export function useRelatedChats(search: string, others: readonly ChatListRow[]): readonly ChatListRow[] {
  const typed = search.trim()
  const [asked, setAsked] = useState<{ candidates: readonly ChatListRow[]; words: string }>()
  useEffect(() => {
    const timer = setTimeout(() => setAsked(typed ? { candidates: others.slice(0, CANDIDATES), words: typed } : undefined), REST_MS)
    return () => clearTimeout(timer)
    // Use the list from that moment. The live list changes with every word of a reply, and would repeat the request.
    // oxlint-disable-next-line react/exhaustive-deps
  }, [typed])
  const ask = useMemo(() => (asked?.candidates.length ? requestsFor(asked.words, asked.candidates) : undefined), [asked])
  const { answer } = useDecision(ask, {
    activity: ACTIVITY,
    queryKey: ['related-chats', asked?.words, asked?.candidates.map(({ id }) => id)],
  })
  return useMemo(() => {
    if (!answer || !asked || asked.words !== typed) return NONE
    const here = new Map(others.map((chat) => [chat.id, chat]))
    return fittingChats(asked.candidates, answer).flatMap(({ id }) => here.get(id) ?? [])
  }, [answer, asked, others, typed])
}
