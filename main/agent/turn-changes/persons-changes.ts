import path from 'node:path'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import { followMoves } from '../../base/files/moves.ts'
import { realPathThroughMissing } from '../../base/files/moves/moved-path.ts'
import { followPersonsFiles } from '../../base/files/persons-files.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../../base/workspace-config.ts'

type Follower = (place: string) => void
const followers = new Set<Follower>()
let isFollowing = false

/**
 * Learns what the person makes, saves, moves and deletes through the app directly in one of the workspace's folders, such as
 * "Projects/Garden", so that it isn't attributed to a turn that runs at the same time.
 */
export function followPersonsSetup(follower: Follower): () => void {
  if (!isFollowing) {
    isFollowing = true
    followPersonsFiles(({ at }) => tell(at))
    followMoves({ after: ({ by, from, to }, undone) => (by === 'person' && !undone ? [from, to].forEach(tell) : undefined) })
  }
  followers.add(follower)
  return () => void followers.delete(follower)
}

function tell(at: string) {
  // The person can also save a file while no workspace is open.
  if (!followers.size || !hasWorkspaceConfig()) return
  const place = belowRoot(at)
  if (place?.length === 2) followers.forEach((follower) => follower(place.join('/')))
}

/** The steps that lead from the workspace's folder to a path. Undefined if it is elsewhere. */
function belowRoot(at: string): string[] | undefined {
  const { rootDir } = getWorkspaceConfig()
  const below = hostPathWithin(rootDir, at) ?? hostPathWithin(path.dirname(realPathThroughMissing(path.join(rootDir, 'entry'))), at)
  return below?.split('/').slice(1)
}
