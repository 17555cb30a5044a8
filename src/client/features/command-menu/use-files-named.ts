/*
 * Collects the folders to search, passes them with the words to the shared name search, and turns
 * the paths it finds into menu files.
 */
import { useQuery } from '@tanstack/react-query'
import { useAtomValue } from 'jotai'
import { useMemo } from 'react'
import { nameOf } from '../../../shared/host-path.ts'
import { rpcClient } from '../../common/base/rpc/client.ts'
import { useComputerPlaces, usePinnedPlaces } from '../../common/files/folders/computer-places.ts'
import { useFoundNames } from '../files/find/use-found-names.ts'
import { hiddenFilesAtom } from '../files/page/looks.ts'
import type { MenuFile } from './services.ts'

/** Finds files and folders by their names in the workspace and in all places that the sidebar of Files shows. */
export function useFilesNamed(words: string): { files: readonly MenuFile[]; isLooking: boolean } {
  const places = useComputerPlaces()
  const pinned = usePinnedPlaces()
  // Never goes stale, so mounting the menu again reuses the cached answer.
  const { data: workspace } = useQuery({ ...rpcClient.workspaces.folder.queryOptions(), staleTime: Number.POSITIVE_INFINITY })
  const folders = useMemo(() => {
    const output = places?.pinned.filter(({ kind }) => kind === 'output') ?? []
    const shown = [...output, ...pinned, ...(places?.volumes ?? [])].map(({ path }) => path)
    // The set drops repeats and keeps the first place: workspace `/w`, output `/w/out` and pinned
    // `/w` give `/w`, `/w/out`. Sources that haven't loaded add nothing.
    return Array.from(new Set([...(workspace?.path ? [workspace.path] : []), ...shown]))
  }, [pinned, places, workspace])
  const found = useFoundNames({ each: 'item', folders, hidden: useAtomValue(hiddenFilesAtom), ownOnly: true, words })
  const { folders: foundFolders, isLooking, paths } = found
  const files = useMemo(() => {
    const areFolders = new Set(foundFolders)
    // Spreading `false` adds no key, so `isFolder` is absent on files, as its type demands.
    return paths.map((path): MenuFile => ({ path, name: nameOf(path), ...(areFolders.has(path) && { isFolder: true }) }))
  }, [foundFolders, paths])
  return { files, isLooking }
}
