import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import type { FolderOperation } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { statsAt } from '../../permissions/places/host-paths.ts'
import { ruleRefusal } from '../../permissions/rules/folder-refusals.ts'
import { reachOf } from '../../permissions/rules/reach.ts'
import type { Layout } from '../contracts.ts'
import { canonicalPathInChat, hostPathIn, linkTargetMapper, mountsOf, resolveHostPath, shellPathIn, shellPathWithin } from './layout.ts'
import { hostPathOf, normalizePath, shellPath } from './spelling.ts'

export type RefusalOptions = {
  isDirectory?: boolean
  asks?: boolean
  /** Also refuses to read something that isn't there, so that the answer doesn't tell whether it is. */
  evenIfMissing?: boolean
}

/**
 * Why a program that runs as the person may not use a path given by the agent; undefined if it may. Such a program follows links out of
 * their folder, so this also judges where the path leads.
 */
export function unsandboxedOperandRefusal(
  layout: Layout,
  shellPathGiven: string,
  op: FolderOperation,
  options: RefusalOptions = {},
): string | undefined {
  const hostPath = hostPathIn(layout, shellPathGiven)
  const asNamed = pathRefusal(layout, shellPathGiven, op, options)
  if (asNamed) return asNamed
  const canonical = canonicalPathInChat(layout, hostPath)
  if (canonical === null) return `${JSON.stringify(shellPathGiven)} can't be followed to where it leads. Use the path it stands for.`
  return canonical === path.resolve(hostPath) ? undefined : pathRefusal(layout, shellPath(canonical), op, options)
}

/** Why the agent may not use a path as written, whether it is in a mount or not; undefined if it may. */
export function pathRefusal(layout: Layout, shellPathGiven: string, op: FolderOperation, options: RefusalOptions = {}): string | undefined {
  const held = resolveHostPath(layout, shellPathGiven)
  if (!held) return outsideFolderRefusal(layout, shellPathGiven, op, options)
  const isDirectory = statsAt(held.hostPath)?.isDirectory() ?? false
  const spell = (hostPath: string) => shellPathIn(layout, hostPath)
  return ruleRefusal({ hostPath: held.hostPath, op, rules: layout.rules, spell, isDirectory, ...options })
}

/**
 * Returns a check for whether the agent may read what is really at a host path. If the chat knows something else by that path, as in `/tmp`, it
 * may not.
 */
export function mayReadIn(layout: Layout): (real: string) => boolean {
  const meant = linkTargetMapper(layout)
  return (real) => (meant?.(real) ?? real) === real && pathRefusal(layout, shellPath(real), 'read') === undefined
}

/** The folders of the system's programs, which all programs must be able to read. */
const SYSTEM_FOLDERS =
  process.platform === 'win32'
    ? [
        process.env['SystemRoot'] ?? 'C:\\Windows',
        process.env['ProgramFiles'] ?? 'C:\\Program Files',
        process.env['ProgramFiles(x86)'] ?? 'C:\\Program Files (x86)',
      ]
    : ['/usr', '/bin', '/sbin', '/lib', '/lib64', '/System', '/Library/Developer', '/opt/homebrew']

/** Where the interpreter looks for its own commands. */
export const SHELL_PATH_DIRS = ['/usr/bin', '/bin']

/** Why the agent may not use a path outside every mount; undefined if it may. Refusals by the rules come first. */
export function outsideFolderRefusal(
  layout: Layout,
  shellPathGiven: string,
  op: FolderOperation,
  { asks, evenIfMissing = false }: RefusalOptions = {},
): string | undefined {
  const wanted = normalizePath(shellPathGiven)
  const hostPath = hostPathOf(wanted)
  const reach = reachOf(layout.rules, hostPath, op)
  if (reach.level !== 'never' && op !== 'write') {
    if (SHELL_PATH_DIRS.includes(path.posix.dirname(wanted))) return undefined
    if (mountsOf(layout).some(({ shellRoot }) => wanted !== shellRoot && shellPathWithin(wanted, shellRoot) !== null)) return undefined
  }
  if (process.platform === 'win32' && !/^\/(?:[a-z](?:\/|$)|\/)/i.test(wanted))
    return `${shellPathGiven} is on no drive. On Windows a path starts with its drive, like /c/Users.`
  if (reach.level !== 'never' && op === 'read' && SYSTEM_FOLDERS.some((folder) => isAtOrIn(folder, hostPath))) return undefined
  const isUnruledRead = process.platform === 'win32' && reach.level === 'allow' && !reach.rule
  if (reach.level === 'allow' && !isUnruledRead) return undefined
  const found = statsAt(hostPath)
  if (!found && !evenIfMissing && op === 'read' && reach.level !== 'never') return undefined
  return ruleRefusal({
    hostPath,
    op,
    rules: layout.rules,
    spell: shellPath,
    reach: reach.level === 'allow' ? { ...reach, level: 'ask' } : reach,
    isDirectory: found?.isDirectory() ?? false,
    onDisk: true,
    ...(asks !== undefined && { asks }),
  })
}
