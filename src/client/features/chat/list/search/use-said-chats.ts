import { keepPreviousData, useQuery } from '@tanstack/react-query'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { foldText } from '@tesselwick/shared/folding.ts'
import { wordsOf } from '@tesselwick/shared/word-ranges.ts'
import { useEffect, useMemo, useState } from 'react'
import { rpcClient } from '../../../../common/base/rpc/client.ts'

/** How long typing must pause before the texts are searched. */
const REST_MS = 100
/** How soon to search again while some chats still had to be read. */
const AGAIN_MS = 1000

type SaidChats = {
  /** Whether more chats may still be found. */
  isLooking: boolean
  /** Some chats can't be searched yet, because the app is still reading them for the first time. */
  isReading: boolean
  /** The chats in which the words were said, each with the line that holds them. */
  lines: ReadonlyMap<ChatId, string>
}
const NONE: ReadonlyMap<ChatId, string> = new Map()

/** Searches what was said in all chats. While somebody types, the chats stay whose lines hold the new words, too. */
export function useSaidChats(search: string): SaidChats {
  const typed = search.trim()
  const [words, setWords] = useState('')
  useEffect(() => {
    const timer = setTimeout(() => setWords(typed), typed ? REST_MS : 0)
    return () => clearTimeout(timer)
  }, [typed])
  const { data, isError, isPlaceholderData } = useQuery({
    enabled: words !== '',
    gcTime: 0,
    placeholderData: keepPreviousData,
    queryFn: ({ signal }) => rpcClient.workspace.chats.search.call({ words }, { signal }),
    queryKey: ['said-chats', words],
    refetchInterval: ({ state }) => state.data?.isWhole === false && AGAIN_MS,
    retry: false,
  })
  const isAnswered = words === typed && !isPlaceholderData
  const lines = useMemo(() => {
    if (!typed || !data) return NONE
    return isAnswered ? data.found : new Map(Array.from(data.found).filter(([, line]) => holdsWords(line, typed)))
  }, [data, isAnswered, typed])
  const isReading = typed !== '' && isAnswered && data?.isWhole === false
  return { isLooking: typed !== '' && (isReading || !isAnswered || !(data || isError)), isReading, lines }
}

export function holdsWords(line: string, search: string): boolean {
  const searched = foldText(line)
  return wordsOf(search).every((word) => searched.includes(word))
}
