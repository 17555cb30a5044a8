import { queryOptions, useQuery } from '@tanstack/react-query'
import { useEffect } from 'react'
import type { ComputerPlace } from '../../../../../main/files/places/places.ts'
import { nameOf } from '../../../../shared/host-path.ts'
import { useHasWaited } from '../../../kit/ui/delayed.tsx'
import { toast } from '../../../kit/ui/toast/index.ts'
import { pinnedPlaces, type SidebarPlaces } from '../../screen-names/places.ts'
import { liveOptions, rpcClient } from '../../base/rpc/client.ts'

type Places = Awaited<ReturnType<typeof rpcClient.workspace.computer.places.call>>

const placesOptions = queryOptions({ ...rpcClient.workspace.computer.places.queryOptions(), staleTime: Number.POSITIVE_INFINITY })

/** Looking at disks would slow down the window's start. */
const FIRST_READ_AFTER_MS = 1000

/** Reads something about disks again whenever one may have come or gone. */
export function useDiskChanges(refetch: (options: { cancelRefetch: boolean }) => unknown, isOn = true): void {
  const { data: disks } = useQuery({ ...liveOptions(rpcClient.workspace.computer.live.disks)(), enabled: isOn })
  useEffect(() => {
    if (!isOn) return undefined
    const readAgain = () => void refetch({ cancelRefetch: false })
    if (disks) readAgain()
    addEventListener('focus', readAgain)
    return () => removeEventListener('focus', readAgain)
  }, [disks, isOn, refetch])
}

/** Follows the places on this computer. Use it once in each window. */
export function useWatchedPlaces(): Places | undefined {
  const isAtRest = useHasWaited(FIRST_READ_AFTER_MS)
  const { data, refetch } = useQuery({ ...placesOptions, enabled: isAtRest })
  useDiskChanges(refetch, isAtRest)
  return data
}

export const useComputerPlaces = (): Places | undefined => useQuery(placesOptions).data

/** The person's changes to the places in the sidebar of Files. Empty until they change something. */
const NO_SIDEBAR_CHANGES: SidebarPlaces = { pinned: [], unpinned: [], order: [] }
const NO_PLACES: readonly ComputerPlace[] = []

/** The rows of "Pinned" in the sidebar of Files. The folder for what the app makes has its own row above them. */
export function usePinnedPlaces(): readonly ComputerPlace[] {
  const { pinned = NO_PLACES } = useComputerPlaces() ?? {}
  const { data: preferences } = useQuery(liveOptions(rpcClient.preferences.live.get)())
  const placeOf = (path: string): ComputerPlace => ({ kind: 'folder', name: nameOf(path), path })
  const own = pinned.filter(({ kind }) => kind !== 'output')
  return pinnedPlaces(own, preferences?.sidebarPlaces ?? NO_SIDEBAR_CHANGES, placeOf)
}

/** Pins a folder to the sidebar, or unpins it. */
export async function togglePinned(path: string, isPinned: boolean): Promise<void> {
  const { pinSidebarPlace, unpinSidebarPlace } = rpcClient.preferences
  try {
    await (isPinned ? unpinSidebarPlace : pinSidebarPlace).call({ path })
  } catch (cause) {
    toast.error(isPinned ? `Couldn’t unpin “${nameOf(path)}”` : `Couldn’t pin “${nameOf(path)}”`, { cause })
  }
}
