import { useQuery } from '@tanstack/react-query'
import { createContext, useContext } from 'react'
import { folderHref } from '../../../../shared/screen-routes.ts'
import { api } from '../../../lib/bridge-api.ts'
import { liveOptions, rpcClient } from '../../../rpc/client.ts'
import { firstPinnedFolder, type ComputerPlace, type SidebarPlaces } from '../tab-model/places.ts'

/** The computer's own places. Whoever reads them provides them here; until then Files starts at the home folder. */
export const ComputerPlacesContext = createContext<readonly ComputerPlace[] | undefined>(undefined)

/** Where a press on Files leads. It never waits for what has not been read. */
export function filesStartHref(places?: readonly ComputerPlace[], sidebar?: SidebarPlaces, homeDir?: string): string {
  const first = places && sidebar && firstPinnedFolder(places, sidebar)
  return folderHref(!first || first.path === homeDir ? '~' : first.path)
}

export function useFilesStartHref(): string {
  const { data: preferences } = useQuery(liveOptions(rpcClient.preferences.live.get)())
  return filesStartHref(useContext(ComputerPlacesContext), preferences?.sidebarPlaces, api?.homeDir)
}
