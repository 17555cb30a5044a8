import { Cloud, HardDrive, House, MessageCircle, type LucideIcon } from 'lucide-react'
import { api } from '../../base/bridge-api.ts'
import { isInHome, isOwnPlace, volumeOf, type Volume } from './crumbs.ts'

const VOLUME_ICONS: Readonly<Record<string, LucideIcon>> = { chat: MessageCircle, cloud: Cloud }

/** The icon of the named place that contains a path, if there is one. */
export function placeIcon(path: string, volumes: readonly Volume[] = [], home = api?.homeDir): LucideIcon | undefined {
  const volume = volumeOf(path, volumes)
  if (volume && (!isInHome(path, home) || isOwnPlace(volume, home))) return VOLUME_ICONS[volume.kind] ?? HardDrive
  return isInHome(path, home) ? House : undefined
}
