import { keepPreviousData, useQuery } from '@tanstack/react-query'
import { liveOptions, rpcClient } from '../../../common/base/rpc/client.ts'

type Wanted = Parameters<typeof rpcClient.workspace.computer.live.find.call>[0]

type FoundNames = {
  /** While the search for new words has found nothing yet, these are those for the words before. */
  paths: readonly string[]
  /** Those of the paths that are folders, if files and folders were asked for. */
  folders?: readonly string[]
  hasMore: boolean
  /** Whether more may still be found. */
  isLooking: boolean
}
const NONE: FoundNames = { paths: [], hasMore: false, isLooking: false }

/** Finds files by their names, in all folders below the given ones. Nothing is read without words. */
export function useFoundNames(wanted: Wanted, { enabled = true } = {}): FoundNames {
  const words = wanted.words.trim()
  const isOn = enabled && words !== '' && wanted.folders.length > 0
  const { data, isError, isPlaceholderData } = useQuery({
    ...liveOptions(rpcClient.workspace.computer.live.find)({ input: { ...wanted, words } }),
    enabled: isOn,
    gcTime: 0,
    placeholderData: keepPreviousData,
    retry: false,
  })
  if (!isOn || isError) return NONE
  return data ? { ...data, isLooking: isPlaceholderData || !data.isWhole } : { ...NONE, isLooking: true }
}
