import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { useEffect, useMemo, useState } from 'react'
import { fittingChats, requestsFor } from '../../../../lib/decision/related-chats.ts'
import { useDecision } from '../../../../lib/decision/use-decision.ts'

/** As many chats as are asked about, the newest. */
const CANDIDATES = 200
/** Nobody is asked about words that are still being typed. */
const REST_MS = 600
const ACTIVITY = { purpose: 'chat-search', surface: 'inbox' }
const NONE: ChatListRow[] = []

/** Chats that a search means although they don't hold its words, for those who reach a model that can say. */
export function useRelatedChats(search: string, others: readonly ChatListRow[]): readonly ChatListRow[] {
  const typed = search.trim()
  const [asked, setAsked] = useState<{ candidates: readonly ChatListRow[]; words: string }>()
  useEffect(() => {
    const timer = setTimeout(() => setAsked(typed ? { candidates: others.slice(0, CANDIDATES), words: typed } : undefined), REST_MS)
    return () => clearTimeout(timer)
    // The chats of that moment are asked about: a list that lives would ask again with each word of a reply.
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
