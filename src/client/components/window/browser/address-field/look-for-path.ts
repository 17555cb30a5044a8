import type { locateTypedPath, LocatedTypedPath } from '../../../../lib/typed-path/locate-typed-path.ts'
import type { TypedPath } from '../../../../lib/typed-path/typed-path.ts'
import type { FieldOpeners } from './rows.tsx'

/** What is known of the typed path that was looked for last: that this takes long, or that it led nowhere. */
export type PathLook = { typed: string; missed?: Extract<LocatedTypedPath, { kind: 'failed' | 'missing' }> }

type Services = { locate: typeof locateTypedPath; tell: (look: PathLook | undefined) => void }

/** Opens typed paths, one look at a time for the same words. */
export function createPathLooks({ locate, tell }: Services) {
  let looking: string | undefined
  return {
    /** What was looked for is not wanted any more. */
    forget() {
      looking = undefined
    },
    async look(path: TypedPath, { openFile, openFolder }: Pick<FieldOpeners, 'openFile' | 'openFolder'>): Promise<void> {
      const { typed } = path
      if (looking === typed) return
      looking = typed
      const isCurrent = () => looking === typed
      const failed = { kind: 'failed' as const, path: path.shown }
      const located = await locate(path, { onSlow: () => isCurrent() && tell({ typed }) }).catch(() => failed)
      if (!isCurrent()) return
      looking = undefined
      if (located.kind === 'missing' || located.kind === 'failed') return tell({ typed, missed: located })
      tell(undefined)
      if (located.kind === 'file') openFile(located.path)
      else openFolder(located.path)
    },
  }
}
