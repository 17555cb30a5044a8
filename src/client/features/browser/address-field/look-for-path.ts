import type { locateTypedPath, LocatedTypedPath } from '../../../common/files/typed-path/locate-typed-path.ts'
import type { TypedPath } from '../../../common/files/typed-path/typed-path.ts'
import type { FieldOpeners } from './rows.tsx'

/** What is known about the last typed path that was looked up: that it takes a while, or that nothing was found. */
export type PathLook = { typed: string; missed?: Extract<LocatedTypedPath, { kind: 'failed' | 'missing' }> }

type Services = { locate: typeof locateTypedPath; tell: (look: PathLook | undefined) => void }

/** Opens typed paths. The same text is looked up only once at a time. */
export function createPathLooks({ locate, tell }: Services) {
  let looking: string | undefined
  return {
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
