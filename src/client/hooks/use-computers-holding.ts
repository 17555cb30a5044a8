import { useQuery } from '@tanstack/react-query'
import { createContext, useContext } from 'react'
import { useLiveChat } from './use-host-paths.ts'

type Holders = Readonly<Record<string, string>>

/** Finds out which other computer has a file that a chat names. The window's root provides the function. */
export const ComputersHoldingContext = createContext<((input: { id: string; filePaths: string[] }) => Promise<Holders>) | undefined>(
  undefined,
)

const NONE: Holders = {}

/** The names of the computers that have files which this one lacks, by path. Only pass such paths. */
export function useComputersHolding(chatId: string | undefined, paths: readonly string[]): Holders {
  const ask = useContext(ComputersHoldingContext)
  const id = useLiveChat() ?? chatId
  const filePaths = [...new Set(paths)].toSorted()
  const isAsked = ask !== undefined && id !== undefined && filePaths.length > 0
  const { data = NONE } = useQuery({
    queryKey: isAsked ? ['computers-holding', id, filePaths] : ['computers-holding', 'nothing'],
    queryFn: () => (isAsked ? ask({ id, filePaths }) : NONE),
    enabled: isAsked,
    refetchOnWindowFocus: false,
  })
  return data
}
