import { rmSync } from 'node:fs'
import { removeFolderLeftEmpty } from '@tesselwick/workspace/lib/files/found-files.ts'
import type { DraftFile } from './draft-file.ts'
import { draftFolderItems, pastedIntoOthers, type FoundDraftFile } from './draft-folders.ts'

type ThrowingAway = FoundDraftFile & {
  draft: Pick<DraftFile, 'id' | 'context'>
  root: string
  moveToTrash: (place: string) => Promise<void>
  /** Hears of everything that stays, since the trash would not take it. */
  onLeft: (place: string, error: unknown) => void
}

/** The draft's file goes at once, or this throws; what went with it goes to the trash, and the folder if nothing else is in it. */
export function throwDraftAway({ dir, draft, file, moveToTrash, onLeft, root }: ThrowingAway): Promise<void> {
  const others = pastedIntoOthers(dir, draft.id, root)
  const items = draftFolderItems(dir, draft, root).filter((item) => !others.has(item.path))
  rmSync(file, { force: true })
  return (async () => {
    for (const item of items) {
      try {
        await moveToTrash(item.path)
      } catch (error) {
        onLeft(item.path, error)
      }
    }
    await removeFolderLeftEmpty(dir)
  })()
}
