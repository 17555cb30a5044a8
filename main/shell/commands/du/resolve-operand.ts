import path from 'node:path'
import { isThere } from '@tesselwick/shared/processes/is-there.ts'
import { reachOf } from '../../../permissions/rules/reach.ts'
import type { Layout } from '../../contracts.ts'
import { canonicalPathInChat, hostPathIn, resolveHostPath, shellPathWithin } from '../../paths/layout.ts'
import { outsideFolderRefusal } from '../../paths/refusals.ts'
import { hostPathOf, normalizePath } from '../../paths/spelling.ts'
import { operandRefusal } from '../operands.ts'

/** What `du` has to measure. `display` is the operand as the agent wrote it. */
export type DuOperand = { display: string } & (
  | { kind: 'path'; hostPath: string }
  | { kind: 'missing' }
  | { kind: 'refused'; refusal: string }
  /** A folder that exists only in the shell, and contains these. */
  | { kind: 'mounts'; children: { display: string; hostPath: string }[] }
)

/** Returns undefined if only the interpreter can answer. */
export function resolveOperand(layout: Layout, display: string, shellPathGiven: string): DuOperand | undefined {
  if (display === '') return { kind: 'missing', display }
  const wanted = normalizePath(shellPathGiven)
  // With a slash at the end, a link stands for the folder that it leads to.
  const follow = display.endsWith('/') && wanted !== '/'
  const refusal = operandRefusal(layout, wanted, { follow })
  if (refusal !== undefined) return { kind: 'refused', display, refusal }
  const onDisk = (): DuOperand => {
    const hostPath = hostPathIn(layout, wanted)
    const real = canonicalPathInChat(layout, hostPath, { follow: false })
    if (real === null || !isThere(real)) return { kind: 'missing', display }
    return { kind: 'path', display, hostPath: follow ? path.join(real, path.sep) : real }
  }
  if (resolveHostPath(layout, wanted)) return onDisk()
  const outside = outsideFolderRefusal(layout, wanted, 'read')
  if (outside !== undefined) return { kind: 'refused', display, refusal: outside }

  const inside = [layout.chat, ...layout.folders, ...layout.temp].flatMap((mount) => {
    const below = shellPathWithin(wanted, mount.shellRoot)
    return below === null || below === '/' ? [] : [{ mount, names: below.split('/').filter(Boolean) }]
  })
  // Closed folders inside are left out during the walk.
  if (process.platform !== 'win32' && reachOf(layout.rules, hostPathOf(wanted), 'read').level === 'allow') return onDisk()
  if (inside.length === 0 || inside.some(({ names }) => names.length > 1)) return undefined
  const children = new Map(
    inside.map(({ mount, names }) => {
      const shown = `${display.replace(/\/+$/, '')}/${names.join('/')}`
      return [shown, { display: shown, hostPath: canonicalPathInChat(layout, mount.hostRoot, { follow: false }) ?? mount.hostRoot }]
    }),
  )
  return { kind: 'mounts', display, children: [...children.values()].toSorted((one, other) => (one.display < other.display ? -1 : 1)) }
}
