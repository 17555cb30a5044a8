import { keepPreviousData, useQuery, useQueryClient } from '@tanstack/react-query'
import { expandHomePath } from '@tesselwick/shared/expand-home-path.ts'
import { createContext, useContext, useEffect } from 'react'
import { matchScreen } from '../../../shared/screen-routes.ts'
import { api } from '../base/bridge-api.ts'
import type { Volume } from '../screen-names/window-screen.ts'

/** Reads the titles that files contain, by path. The component that reads files provides it. Until then, files go by their names. */
export type ReadFileTitles = (paths: readonly string[]) => Promise<Readonly<Record<string, string | undefined>>>
export const FileTitlesContext = createContext<ReadFileTitles | undefined>(undefined)

/** The disks and cloud folders, which give some folder tabs their names. Undefined until they are known. */
export const VolumesContext = createContext<readonly Volume[] | undefined>(undefined)

const TITLES = 'file-tab-titles'

/** The titles of the files in some addresses, by path. Undefined until they have been read. */
export function useFileTabTitles(addresses: readonly string[]): Readonly<Record<string, string>> | undefined {
  const read = useContext(FileTitlesContext)
  const files = Array.from(new Set(addresses.flatMap(fileOf))).toSorted()
  return useQuery({
    queryKey: [TITLES, files],
    enabled: read !== undefined && files.length > 0,
    // Keep the known titles while a new file's title is read.
    placeholderData: keepPreviousData,
    retry: false,
    async queryFn() {
      const titles = await read?.(files.map(written))
      return Object.fromEntries(files.flatMap((file) => (titles?.[written(file)] ? [[file, titles[written(file)]!]] : [])))
    },
  }).data
}

/** Reads the titles again whenever the visible file has a new `version`, because its title may have changed. */
export function useTitlesReadAgain(version: string | undefined): void {
  const client = useQueryClient()
  useEffect(() => void client.invalidateQueries({ queryKey: [TITLES] }), [client, version])
}

const written = (path: string) => expandHomePath(path, api?.homeDir)

function fileOf(address: string): string[] {
  const screen = matchScreen(address)
  return screen.kind === 'computer' && screen.file ? [screen.file] : []
}
