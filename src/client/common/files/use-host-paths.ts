import { keepPreviousData, useQuery } from '@tanstack/react-query'
import { createContext, useContext } from 'react'

type HostPaths = Readonly<Record<string, string | null>>
type AskHostPaths = (input: { id: string; filePaths: string[] }) => Promise<HostPaths>

/** Asks where a chat's files are on this computer. The window's root provides the function, see `createHostPathReads`. */
export const HostPathsContext = createContext<AskHostPaths | undefined>(undefined)
/** The chat whose transcript is being drawn. */
export const LiveChatContext = createContext<string | undefined>(undefined)
export const useLiveChat = (): string | undefined => useContext(LiveChatContext)

const NONE: HostPaths = {}

/**
 * The path on this computer for every path that a chat names: `null` for one that the chat can't reach, missing while it isn't known. Ask
 * for all paths of a surface together.
 */
function useHostPaths(chatId: string | undefined, paths: readonly string[]): HostPaths {
  const ask = useContext(HostPathsContext)
  const filePaths = [...new Set(paths)].toSorted()
  const isAsked = ask !== undefined && chatId !== undefined && filePaths.length > 0
  const { data = NONE } = useQuery({
    queryKey: isAsked ? ['host-paths', chatId, filePaths] : ['host-paths', 'nothing'],
    queryFn: () => (isAsked ? ask({ id: chatId, filePaths }) : NONE),
    enabled: isAsked,
    // Keep the known paths while the answer for more of them is loading.
    placeholderData: keepPreviousData,
    refetchOnWindowFocus: false,
  })
  return isAsked ? data : NONE
}

/** Like `useHostPaths`, for content of a transcript. `chatId` is used outside of one. */
export function useTranscriptHostPaths(paths: readonly string[], chatId?: string): HostPaths {
  return useHostPaths(useLiveChat() ?? chatId, paths)
}

/** Combines all paths that are asked for during a render into one request. A transcript may open with hundreds of cards. */
export function createHostPathReads(ask: AskHostPaths): AskHostPaths {
  const waiting = new Map<string, { paths: Set<string>; answer: Promise<HostPaths> }>()
  return async ({ id, filePaths }) => {
    let read = waiting.get(id)
    if (!read) {
      const paths = new Set<string>()
      const answer = new Promise((resolve) => setTimeout(resolve)).then(() => {
        waiting.delete(id)
        return ask({ id, filePaths: [...paths] })
      })
      read = { paths, answer }
      waiting.set(id, read)
    }
    for (const path of filePaths) read.paths.add(path)
    const places = await read.answer
    return Object.fromEntries(filePaths.flatMap((path) => (Object.hasOwn(places, path) ? [[path, places[path]]] : [])))
  }
}
