import type { TypedPath } from '../../lib/typed-path/typed-path.ts'
import type { LocatedPath } from './services.ts'

/** What the menu says of a typed path: that it is still being looked for, or why nothing opened. */
export type TypedPathNote = { typed: string; notice?: string }

type Services = {
  locate: (path: TypedPath, onSlow: () => void) => Promise<LocatedPath>
  tell: (note: TypedPathNote | undefined) => void
}

/** Opens typed paths, one look at a time for the same words. */
export function createTypedPathOpener({ locate, tell }: Services) {
  let looking: string | undefined
  return async function open(path: TypedPath | undefined, finish: (found: { isFile: boolean; path: string }) => void): Promise<void> {
    if (!path || looking === path.typed) return
    const { typed } = path
    looking = typed
    const isCurrent = () => looking === typed
    const located = await locate(path, () => isCurrent() && tell({ typed })).catch((): LocatedPath => ({
      kind: 'failed',
      notice: `Couldn’t look for “${path.shown}”.`,
    }))
    // Other words were looked for since.
    if (!isCurrent()) return
    looking = undefined
    if ('notice' in located) tell({ typed, notice: located.notice })
    else {
      tell(undefined)
      finish({ isFile: located.kind === 'file', path: located.path })
    }
  }
}
