import { pathModuleFor } from '../../permissions/places/host-paths.ts'
import type { Found } from '../disk/looks.ts'
import type { FolderServices } from './services.ts'

/** The first bytes of every Finder alias file. */
const ALIAS_MAGIC = 'book'
/** Leaves room for an alias with its own icon. */
const ALIAS_MAX_BYTES = 5_000_000

type AliasServices = Pick<FolderServices, 'disk' | 'platform' | 'resolveAlias'>

/** Follows the Finder's aliases on a path. Parts that can't be followed stay as they are. */
export async function resolveThroughAliases(hostPath: string, services: AliasServices): Promise<string> {
  if (!services.resolveAlias) return hostPath
  const found = await examined(hostPath, services)
  if (found) return (found.kind === 'file' && (await aliasTarget(hostPath, found.size, services))) || hostPath
  // Nothing exists at the path as written, but a part of it may be an alias to a folder.
  const paths = pathModuleFor(services.platform)
  const { root } = paths.parse(hostPath)
  let walked = root
  for (const name of hostPath.slice(root.length).split(paths.sep).filter(Boolean)) {
    const step = paths.join(walked, name)
    const there = await examined(step, services)
    if (!there) return hostPath
    walked = (there.kind === 'file' && (await aliasTarget(step, there.size, services))) || step
  }
  return walked
}

async function aliasTarget(hostPath: string, size: number, services: AliasServices): Promise<string | undefined> {
  return (await mayBeAlias(hostPath, size, services)) ? services.resolveAlias?.(hostPath) : undefined
}

/** Rules out nearly every file without asking the Finder. */
async function mayBeAlias(hostPath: string, size: number, { disk }: Pick<FolderServices, 'disk'>): Promise<boolean> {
  if (size > ALIAS_MAX_BYTES || size < ALIAS_MAGIC.length) return false
  const start = await disk.look('firstBytes', { at: hostPath, count: ALIAS_MAGIC.length }).catch(() => '')
  return start === ALIAS_MAGIC
}

const examined = (at: string, { disk }: AliasServices): Promise<Found | undefined> => disk.look('examine', { at }).catch(() => undefined)
