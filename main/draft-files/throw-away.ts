import path from 'node:path'
import { removeFolderLeftEmpty } from '@tesselwick/workspace/lib/files/found-files.ts'
import { rmSync } from '../base/files/own-data.ts'
import { readDraftFile, type DraftFile } from './draft-file.ts'
import { draftFolderItems, draftNamesIn, pastedIntoOthers, type FoundDraftFile } from './draft-folders.ts'

type Leaving = FoundDraftFile & { draft: Pick<DraftFile, 'id' | 'context' | 'send'>; root: string }
type Clearing = {
  dir: string
  items: readonly string[]
  moveToTrash: (place: string) => Promise<void>
  /** Called for everything that stays because it couldn't be moved to the trash. */
  onLeft: (place: string, error: unknown) => void
}

/** Returns what to move to the trash, in this order, when the person discards a draft: its words and attachments. */
export function placesOfDraft({ dir, draft, file, root }: Leaving): string[] {
  const isAlone = draftNamesIn(dir).every((name) => readDraftFile(path.join(dir, name))?.id === draft.id)
  return isAlone ? [dir] : [...ownItems(dir, draft, root), file]
}

/**
 * Deletes the draft's file, or throws. Returns its attachments, which nobody needs any more. After a message that another device asked to
 * send, attachments stay: they may have come too late for it.
 */
export function deleteDraftFile({ dir, draft, file, root }: Leaving): string[] {
  const items = draft.send === undefined ? ownItems(dir, draft, root) : []
  rmSync(file, { force: true })
  return items
}

function ownItems(dir: string, draft: Leaving['draft'], root: string): string[] {
  const others = pastedIntoOthers(dir, draft.id, root)
  return draftFolderItems(dir, draft, root).flatMap((item) => (others.has(item.path) ? [] : item.path))
}

/** Moves what is left of a deleted draft to the trash, and deletes the folder if nothing else is in it. */
export async function clearDraftFolder({ dir, items, moveToTrash, onLeft }: Clearing): Promise<void> {
  for (const item of items) {
    try {
      await moveToTrash(item)
    } catch (error) {
      onLeft(item, error)
    }
  }
  await removeFolderLeftEmpty(dir)
}
