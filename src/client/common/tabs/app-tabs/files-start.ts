import { useQuery } from '@tanstack/react-query'
import { createContext, useContext } from 'react'
import { api } from '../../base/bridge-api.ts'
import { liveOptions, rpcClient } from '../../base/rpc/client.ts'
import { filesStartHref, type ComputerPlace } from '../../screen-names/places.ts'

/** The computer's own places, provided by the component that loads them. Until then, Files starts in the home folder. */
export const ComputerPlacesContext = createContext<readonly ComputerPlace[] | undefined>(undefined)

export function useFilesStartHref(): string {
  const { data: preferences } = useQuery(liveOptions(rpcClient.preferences.live.get)())
  return filesStartHref(useContext(ComputerPlacesContext), preferences?.sidebarPlaces, api?.homeDir)
}
