import path from 'node:path'
import type { LostFolder, LostReason } from '@tesselwick/shared/setup.ts'
import { readJsonRecord } from '@tesselwick/workspace/lib/files/json-record.ts'
import { identityFile } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { findAround } from '../../base/files/found-by-identity.ts'
import { getUserDataDir } from '../launch/user-data-folder.ts'
import { isFull } from './folder-checks/free-space.ts'
import { mayMendIdentity, mendIdentity } from './damaged-identity.ts'
import { isInTrash, placesNear } from './finding/places-near.ts'
import { isSamePlace } from './folder-checks/path-key.ts'
import { hearOtherDisks, hearWorkspaces } from './hear-workspaces.ts'
import { hasWorkspaceIdentity, readWorkspaceIdentity } from './identity.ts'
import { problemWith } from './opening/launch-verdict.ts'
import { reachWorkspaceRecord } from './placing/reach-record.ts'
import { readRegistry } from './registry/registry.ts'
import { getWorkspaceRun, hasWorkspaceRun } from './run.ts'

type OtherWorkspace = { id: string; name: string; path: string }
/** `others` are workspaces that can be opened instead, the most recently used first. */
type LostWorkspace = LostFolder & {
  id: string
  name: string
  others: OtherWorkspace[]
  /** Its identity is damaged, and only its id is known. The person may open it nevertheless. */
  opensAnyway: boolean
}

function lostHere(): { id: string; lost: LostFolder } | undefined {
  const run = hasWorkspaceRun() ? getWorkspaceRun() : undefined
  return run?.kind === 'unplaced' && run.lost ? { id: run.id, lost: run.lost } : undefined
}

export function readLostFolder(): LostWorkspace | null {
  const found = lostHere()
  if (!found) return null
  const { id, lost } = found
  const others = readRegistry(getUserDataDir())
    .workspaces.filter((entry) => entry.id !== id && hasWorkspaceIdentity(entry.path) && !problemWith(entry.path))
    .toSorted((one, other) => (other.lastOpenedAt ?? 0) - (one.lastOpenedAt ?? 0))
  return {
    ...lost,
    id,
    name: path.basename(lost.path),
    opensAnyway: problemWith(lost.path)?.reason === 'damaged' && mayMendIdentity(damagedHere(found)),
    others: others.map((entry) => ({ id: entry.id, name: readWorkspaceIdentity(entry.path).name, path: entry.path })),
  }
}

/**
 * Finds a folder nearby that has the lost workspace's id, and so its chats. It may be the lost one or a copy, which only the person can tell.
 */
export async function findLostNearby(): Promise<Pick<OtherWorkspace, 'name' | 'path'> | null> {
  const { id, lost } = lostHere() ?? {}
  const wanted = readRegistry(getUserDataDir()).workspaces.find((entry) => entry.id === id)?.workspaceId
  if (!lost || wanted === undefined) return null
  await hearOtherDisks()
  const isIt = async (place: string) => {
    const read = await readJsonRecord(identityFile(place))
    return read.kind === 'read' && read.record.id === wanted && !isInTrash(place) && !isSamePlace(place, lost.path)
  }
  for (const was of placesNear(lost.path)) {
    const found = await findAround({ was, isFolder: true, isNear: true }, isIt)
    if (found !== undefined && !problemWith(found)) return { name: readWorkspaceIdentity(found).name, path: found }
  }
  return null
}

/**
 * Checks whether the lost folder can be opened again. Unplugging a disk may leave an empty folder behind, where a new workspace would be
 * created, so the lost workspace must really be there. With `anyway`, only its id has to be known.
 */
export async function reachLostFolder({ anyway }: { anyway: boolean }): Promise<{ kind: 'ready' } | { kind: 'lost'; reason: LostReason }> {
  const found = lostHere()
  const folder = found?.lost.path ?? ''
  const reached = await reachWorkspaceRecord(folder)
  if (reached.kind === 'lost') return reached
  // It may have been silent when the app started.
  await hearWorkspaces(getUserDataDir())
  if (found && problemWith(folder)?.reason === 'damaged') mendIdentity(damagedHere(found), anyway)
  const reason = problemWith(folder)?.reason ?? whyNotOpen(folder, found?.id)
  return reason ? { kind: 'lost', reason } : { kind: 'ready' }
}

const damagedHere = ({ id, lost }: { id: string; lost: LostFolder }) => ({ folder: lost.path, id, userDataDir: getUserDataDir() })

function whyNotOpen(folder: string, id: string | undefined): LostReason | undefined {
  const wanted = readRegistry(getUserDataDir()).workspaces.find((entry) => entry.id === id)?.workspaceId
  const isThere = hasWorkspaceIdentity(folder) && (wanted === undefined || readWorkspaceIdentity(folder).id === wanted)
  if (!isThere) return 'emptied'
  return isFull(folder) ? 'unwritable' : undefined
}
