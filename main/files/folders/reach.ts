import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import type { ComputerAccess } from '../../../src/shared/computer-folder-patch.ts'
import { folderReach } from '../../permissions/grants/folder-reach.ts'
import { effectiveFolderAccess } from '../../permissions/grants/folder-access.ts'
import { shellPath } from '../../shell/paths/spelling.ts'

type ReachedRoot = { root: string; shellRoot: string; grant: 'read-write' | 'read-only' }

/** The folders that a chat can reach. The app's own data in them is excluded path by path. */
export async function chatView(chatId: string): Promise<{ roots: ReachedRoot[] }> {
  const folders = Object.keys(await folderReach(chatId))
  return { roots: folders.map((root) => ({ root, shellRoot: shellPath(root), grant: 'read-write' })) }
}

/** What a chat may do with a path, as the closest folder around it says. Only for paths that the disk has answered for. */
export function accessIn(roots: readonly ReachedRoot[], hostPath: string): ComputerAccess | undefined {
  const [closest] = roots
    .flatMap((root) => {
      const below = hostPathWithin(root.root, hostPath)
      return below === null ? [] : [{ ...root, below }]
    })
    .toSorted((one, other) => other.root.length - one.root.length)
  if (!closest) return undefined
  const { below, grant, root, shellRoot } = closest
  return {
    access: effectiveFolderAccess({ access: grant, path: hostPath }),
    shellPath: below === '/' ? shellRoot : `${shellRoot.replace(/\/$/, '')}${below}`,
    root,
  }
}

export async function computerAccess(chatId: string, hostPath: string): Promise<ComputerAccess | undefined> {
  return accessIn((await chatView(chatId)).roots, hostPath)
}
