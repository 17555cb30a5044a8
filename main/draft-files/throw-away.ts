import { rmSync } from 'node:fs'
import { removeFolderLeftEmpty } from '@tesselwick/workspace/lib/files/found-files.ts'
import type { DraftFile } from './draft-file.ts'
import { draftFolderItems, pastedIntoOthers, type FoundDraftFile } from './draft-folders.ts'

type ThrowingAway = FoundDraftFile & {
  draft: Pick<DraftFile, 'id' | 'context'>
  root: string
  moveToTrash: (place: string) => Promise<void>
  /** Called for everything that stays because it couldn't be moved to the trash. */
  onLeft: (place: string, error: unknown) => void
}

/** Deletes the draft's file at once, or throws. Moves its attachments to the trash, and the folder too if nothing else is in it. */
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
