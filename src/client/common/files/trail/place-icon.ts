import { Cloud, HardDrive, House, type LucideIcon } from 'lucide-react'
import { api } from '../../base/bridge-api.ts'
import { isInHome, isOwnPlace, volumeOf, type Volume } from './crumbs.ts'

/** The icon of the named place that contains a path, if there is one. */
export function placeIcon(path: string, volumes: readonly Volume[] = [], home = api?.homeDir): LucideIcon | undefined {
  const volume = volumeOf(path, volumes)
  if (volume && (!isInHome(path, home) || isOwnPlace(volume, home))) return volume.kind === 'cloud' ? Cloud : HardDrive
  return isInHome(path, home) ? House : undefined
}
