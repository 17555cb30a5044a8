import { keepPreviousData, useQuery } from '@tanstack/react-query'
import { createContext, useContext } from 'react'

type HostPaths = Readonly<Record<string, string | null>>
type AskHostPaths = (input: { id: string; filePaths: string[] }) => Promise<HostPaths>

/** Where a chat's files lie on this computer: the window's root hands over how to ask, see `createHostPathReads`. */
export const HostPathsContext = createContext<AskHostPaths | undefined>(undefined)
/** The chat whose transcript is being drawn. */
export const LiveChatContext = createContext<string | undefined>(undefined)
export const useLiveChat = (): string | undefined => useContext(LiveChatContext)

const NONE: HostPaths = {}

/**
 * The place on this computer of every path that a chat names: `null` for one that the chat cannot reach, nothing while it is not
 * known. Ask for all the paths of a surface together.
 */
function useHostPaths(chatId: string | undefined, paths: readonly string[]): HostPaths {
  const ask = useContext(HostPathsContext)
  const filePaths = [...new Set(paths)].toSorted()
  const isAsked = ask !== undefined && chatId !== undefined && filePaths.length > 0
  const { data = NONE } = useQuery({
    queryKey: isAsked ? ['host-paths', chatId, filePaths] : ['host-paths', 'nothing'],
    queryFn: () => (isAsked ? ask({ id: chatId, filePaths }) : NONE),
    enabled: isAsked,
    // Paths that are already shown stay while the answer for more of them is on its way.
    placeholderData: keepPreviousData,
    refetchOnWindowFocus: false,
  })
  return isAsked ? data : NONE
}

/** The same for what is drawn in a transcript; `chatId` serves outside a live one. */
export function useTranscriptHostPaths(paths: readonly string[], chatId?: string): HostPaths {
  return useHostPaths(useLiveChat() ?? chatId, paths)
}

/** Makes one request of all that a drawing asks for: a transcript opens with hundreds of cards. */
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
