import { nameOf } from '../../../../shared/host-path.ts'
import { api } from '../../../lib/bridge-api.ts'
import { pathCrumbs, type Volume } from '../../folder-trail/crumbs.ts'
import { useComputerVolumes } from '../../folder-trail/use-computer-volumes.ts'

/** A folder as a question names it: a disk by its bare name, all else in quotation marks. */
export function folderName(path: string, { home, volumes = [] }: { home?: string; volumes?: readonly Volume[] } = {}): string {
  const name = pathCrumbs(path, { home, volumes }).at(-1)?.label ?? nameOf(path)
  return volumes.some((volume) => volume.path === path) ? name : `“${name}”`
}

export const useFolderName = (path: string): string => folderName(path, { home: api?.homeDir, volumes: useComputerVolumes() })
