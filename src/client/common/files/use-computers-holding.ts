import { useQuery } from '@tanstack/react-query'
import { createContext, useContext } from 'react'
import { useLiveChat } from './use-host-paths.ts'

type AskHolders = (input: { id: string; filePaths: string[]; namedIn: string }) => Promise<Readonly<Record<string, string>>>

/** Finds out which other computer has a file that a chat names. The window's root provides the function. */
export const ComputersHoldingContext = createContext<AskHolders | undefined>(undefined)

type Named = { chatId?: string; path: string; /** The part of a message that names the file. */ namedIn?: string }

/** The name of the other computer that has a file. Asks only once `isMissing` says that this one lacks it. */
export function useComputerHolding({ chatId, namedIn, path }: Named, isMissing: boolean): string | undefined {
  const ask = useContext(ComputersHoldingContext)
  const id = useLiveChat() ?? chatId
  const isAsked = isMissing && ask !== undefined && id !== undefined && namedIn !== undefined
  const { data } = useQuery({
    queryKey: isAsked ? ['computers-holding', id, namedIn, path] : ['computers-holding', 'nothing'],
    queryFn: async () => (isAsked ? ((await ask({ id, filePaths: [path], namedIn }))[path] ?? null) : null),
    enabled: isAsked,
    refetchOnWindowFocus: false,
  })
  return data ?? undefined
}
