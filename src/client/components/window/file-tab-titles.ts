import { keepPreviousData, useQuery, useQueryClient } from '@tanstack/react-query'
import { expandHomePath } from '@tesselwick/shared/expand-home-path.ts'
import { createContext, useContext, useEffect } from 'react'
import { matchScreen } from '../../../shared/screen-routes.ts'
import { api } from '../../lib/bridge-api.ts'
import type { Volume } from '../../routes/screens/window-screen.ts'

/** Answers the titles that files give themselves, by path. Whoever reads files provides it; until then files are called by their names. */
export type ReadFileTitles = (paths: readonly string[]) => Promise<Readonly<Record<string, string | undefined>>>
export const FileTitlesContext = createContext<ReadFileTitles | undefined>(undefined)

/** The disks and cloud folders that folders' tabs are called by; none until they are known. */
export const VolumesContext = createContext<readonly Volume[] | undefined>(undefined)

const TITLES = 'file-tab-titles'

/** The titles of the files that addresses name, by the path in the address; none until they are read. */
export function useFileTabTitles(addresses: readonly string[]): Readonly<Record<string, string>> | undefined {
  const read = useContext(FileTitlesContext)
  const files = Array.from(new Set(addresses.flatMap(fileOf))).toSorted()
  return useQuery({
    queryKey: [TITLES, files],
    enabled: read !== undefined && files.length > 0,
    // Another file is no reason to call all of them by their names for a moment.
    placeholderData: keepPreviousData,
    retry: false,
    async queryFn() {
      const titles = await read?.(files.map(written))
      return Object.fromEntries(files.flatMap((file) => (titles?.[written(file)] ? [[file, titles[written(file)]!]] : [])))
    },
  }).data
}

/** Reads the titles again with each new `version` of a file that is looked at: it may call itself by another one now. */
export function useTitlesReadAgain(version: string | undefined): void {
  const client = useQueryClient()
  useEffect(() => void client.invalidateQueries({ queryKey: [TITLES] }), [client, version])
}

const written = (path: string) => expandHomePath(path, api?.homeDir)

function fileOf(address: string): string[] {
  const screen = matchScreen(address)
  return screen.kind === 'computer' && screen.file ? [screen.file] : []
}
