import path from 'node:path'
import { removeFolderLeftEmpty } from '@tesselwick/workspace/lib/files/found-files.ts'
import { rmSync } from '../base/files/own-data.ts'
import { readDraftFile, type DraftFile } from './draft-file.ts'
import { draftFolderItems, draftNamesIn, pastedIntoOthers, type FoundDraftFile } from './draft-folders.ts'

type ThrowingAway = FoundDraftFile & {
  draft: Pick<DraftFile, 'id' | 'context' | 'send'>
  root: string
  moveToTrash: (place: string) => Promise<void>
  /** Called for everything that stays because it couldn't be moved to the trash. */
  onLeft: (place: string, error: unknown) => void
}

/** Moves a draft that the person discards to the trash, with its words and attachments. */
export async function moveDraftToTrash({ dir, draft, file, moveToTrash, root }: Omit<ThrowingAway, 'onLeft'>): Promise<void> {
  const isAlone = draftNamesIn(dir).every((name) => readDraftFile(path.join(dir, name))?.id === draft.id)
  if (isAlone) return moveToTrash(dir)
  const others = pastedIntoOthers(dir, draft.id, root)
  for (const item of draftFolderItems(dir, draft, root)) if (!others.has(item.path)) await moveToTrash(item.path)
  await moveToTrash(file)
}

/**
 * Deletes the draft's file at once, or throws. Moves its attachments to the trash, and deletes the folder if nothing else is in it. After a
 * message that another device asked to send, attachments stay: they may have come too late for it.
 */
export function throwDraftAway({ dir, draft, file, moveToTrash, onLeft, root }: ThrowingAway): Promise<void> {
  const others = pastedIntoOthers(dir, draft.id, root)
  const items = draft.send === undefined ? draftFolderItems(dir, draft, root).filter((item) => !others.has(item.path)) : []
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
