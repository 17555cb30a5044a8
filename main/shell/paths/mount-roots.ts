import { realpath } from 'node:fs/promises'
import path from 'node:path'
import { hostPathWithin, isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { mkdir } from '../../base/files/own-data.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import type { Layout, Mount, ShellFileSystem } from '../contracts.ts'
import { holdShared } from '../file-system/shared-folder.ts'
import { wrapCalls } from '../file-system/wrap-calls.ts'
import { keepListed } from './chat-temp.ts'
import { isAliased, mountsOf, shellPathWithin } from './layout.ts'
import { normalizePath, shellPath } from './spelling.ts'

/** A mounted folder that is a link: its own shell path, and that of its target. */
type MountLink = { from: string; to: string }

type Present = { mount: Mount; real: string }

/**
 * The folders from which a shell's file system is built. None of them is inside another, and a mount that is a link becomes a link to its
 * target. Creates the chat's work folder and its writable skill folders if they are missing. Other missing folders are left out.
 */
export async function mountRoots(layout: Layout): Promise<{ roots: Mount[]; links: MountLink[] }> {
  await keepListed(layout)
  const present = await presentMounts(layout)
  const named = present.filter(({ mount }) => !isAliased(mount))
  const leadsElsewhere = ({ mount, real }: Present) =>
    named.some((outer) => {
      const below = outer.mount === mount ? null : hostPathWithin(outer.mount.hostRoot, mount.hostRoot)
      return below !== null && below !== '/' && path.join(outer.real, below) !== real
    })
  const straight = named.filter((each) => !leadsElsewhere(each))
  const links: MountLink[] = []
  const mounts = present.map((each): Mount => {
    if (isAliased(each.mount) || straight.includes(each)) return each.mount
    const hostRoot = spelledInside(straight, each.real)
    const shellRoot = shellPath(hostRoot)
    if (shellRoot !== each.mount.shellRoot) links.push({ from: each.mount.shellRoot, to: shellRoot })
    return { ...each.mount, hostRoot, shellRoot }
  })
  const roots: Mount[] = []
  for (const mount of mounts.toSorted((one, other) => one.hostRoot.length - other.hostRoot.length)) {
    const isCovered = roots.some((root) => !isAliased(root) && isAtOrIn(root.hostRoot, mount.hostRoot))
    if (isAliased(mount) || !isCovered) roots.push(mount)
  }
  return { roots, links }
}

/** A real path in the spelling of the innermost mount that contains it. */
function spelledInside(straight: Present[], real: string): string {
  const [holder] = straight.filter((each) => isAtOrIn(each.real, real)).toSorted((one, other) => other.real.length - one.real.length)
  return holder ? path.join(holder.mount.hostRoot, hostPathWithin(holder.real, real) ?? '') : real
}

async function presentMounts(layout: Layout): Promise<Present[]> {
  const mounts = mountsOf(layout)
  const present = (await Promise.all(mounts.map(lookAt))).filter((found) => found !== undefined)
  const own = [layout.chat, ...layout.skills.filter((mount) => !mount.readOnly)]
  for (const mount of own) {
    if (present.some((each) => each.mount === mount)) continue
    const isHeld = present.some((each) => !each.mount.readOnly && isAtOrIn(each.mount.hostRoot, mount.hostRoot))
    if (mount !== layout.chat && isHeld) continue
    // If the folder can't be created, it is treated as missing below, and commands report that.
    await (mount === layout.chat ? mkdir(mount.hostRoot, { recursive: true }) : makeSkills(mount.hostRoot)).catch(() => {})
    const made = await lookAt(mount)
    if (made) present.push(made)
  }
  return present
}

/** Of all skill folders, only the workspace's own can be changed. */
async function makeSkills(folder: string) {
  holdShared(getWorkspaceConfig().rootDir, folder, { make: true })[Symbol.dispose]()
}

async function lookAt(mount: Mount): Promise<Present | undefined> {
  try {
    return { mount, real: await realpath(mount.hostRoot) }
  } catch {
    // It isn't on this computer, or no longer is.
    return undefined
  }
}

/** The same file system, with each linked mount available under its own name. The rules still decide about access. */
export function linkedFs(fs: ShellFileSystem, links: readonly MountLink[]): ShellFileSystem {
  if (links.length === 0) return fs
  const follow = (given: string) => {
    const wanted = normalizePath(given)
    for (const { from, to } of links) {
      const below = shellPathWithin(from, wanted)
      if (below !== null) return below === '/' ? to : `${to}${below}`
    }
    return given
  }
  return wrapCalls(fs, { paths: follow })
}
