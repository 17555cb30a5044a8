import { queryOptions, useQuery } from '@tanstack/react-query'
import { useEffect } from 'react'
import type { ComputerPlace, ComputerPlaces } from '../../../../main/files/places/places.ts'
import { nameOf } from '../../../shared/host-path.ts'
import { useHasWaited } from '../../components/ui/delayed.tsx'
import { toast } from '../../components/ui/toast/index.ts'
import { pinnedPlaces, type SidebarPlaces } from '../../components/window/tab-model/places.ts'
import { liveOptions, rpcClient } from '../../rpc/client.ts'

type Places = Awaited<ReturnType<ComputerPlaces['computerPlaces']>>

const placesOptions = queryOptions({ ...rpcClient.workspace.computer.places.queryOptions(), staleTime: Number.POSITIVE_INFINITY })

/** Looking at disks is no part of a window's start. */
const FIRST_READ_AFTER_MS = 1000

/** Follows the computer's own places for a window: disks come and go while the person is elsewhere. One for each window. */
export function useWatchedPlaces(): Places | undefined {
  const isAtRest = useHasWaited(FIRST_READ_AFTER_MS)
  const { data, refetch } = useQuery({ ...placesOptions, enabled: isAtRest })
  useEffect(() => {
    if (!isAtRest) return undefined
    const readAgain = () => void refetch({ cancelRefetch: false })
    addEventListener('focus', readAgain)
    return () => removeEventListener('focus', readAgain)
  }, [isAtRest, refetch])
  return data
}

export const useComputerPlaces = (): Places | undefined => useQuery(placesOptions).data

/** What the person changed about the places at the side of Files, until they changed anything. */
const NO_SIDEBAR_CHANGES: SidebarPlaces = { pinned: [], unpinned: [], order: [] }
const NO_PLACES: readonly ComputerPlace[] = []

/** The rows of "Pinned" at the side of Files. The folder for what the app makes has a row of its own above them. */
export function usePinnedPlaces(): readonly ComputerPlace[] {
  const { pinned = NO_PLACES } = useComputerPlaces() ?? {}
  const { data: preferences } = useQuery(liveOptions(rpcClient.preferences.live.get)())
  const placeOf = (path: string): ComputerPlace => ({ kind: 'folder', name: nameOf(path), path })
  const own = pinned.filter(({ kind }) => kind !== 'output')
  return pinnedPlaces(own, preferences?.sidebarPlaces ?? NO_SIDEBAR_CHANGES, placeOf)
}

/** Puts a folder among the pinned places, or takes it off them. */
export async function togglePinned(path: string, isPinned: boolean): Promise<void> {
  const { pinSidebarPlace, unpinSidebarPlace } = rpcClient.preferences
  try {
    await (isPinned ? unpinSidebarPlace : pinSidebarPlace).call({ path })
  } catch (cause) {
    toast.error(isPinned ? `Couldn’t unpin “${nameOf(path)}”` : `Couldn’t pin “${nameOf(path)}”`, { cause })
  }
}
