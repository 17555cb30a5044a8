import path from 'node:path'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { isArrivingName } from '../../draft-files/arriving.ts'
import { DRAFT_FILE_NAME } from '../../draft-files/draft-file.ts'
import { idOfFolder } from '../../draft-files/draft-folders.ts'
import type { DraftDisk } from './draft-disk.ts'
import type { DraftNotes } from './draft-notes.ts'
import type { Found } from './draft-reader.ts'

/** A folder with files for a message, but without a draft file. */
export type LoneFolder = { dir: string; since: number }

/** Returns a function that finds these folders and tells since when each has been like that. */
export function followLoneFolders(rootDir: string, disk: DraftDisk): () => Promise<LoneFolder[]> {
  let known = new Map<string, number>()
  return async () => {
    const found = await disk.do('loneFoldersIn', rootDir)
    // Something may have come into the folder, or left it, while the app didn't run.
    known = new Map(found.map(({ changedAt, dir }) => [dir, known.get(dir) ?? Math.min(Date.now(), changedAt)]))
    return Array.from(known, ([dir, since]) => ({ dir, since }))
  }
}

type Lateness = { disk: DraftDisk; lateAfterMs: number; loneAfterMs: number; notes?: DraftNotes | undefined; rootDir: string }

/**
 * Returns the draft as which such a folder is shown once its draft file should have come. Files that came too late for a message which this
 * computer sent for another device are shown earlier, as a reply to the same chat. No draft file exists until the person changes the draft:
 * the other device may use the folder's name again, and the files are then those of its next message.
 */
export async function draftOfLoneFolder(
  { dir, since }: LoneFolder,
  { disk, lateAfterMs, loneAfterMs, notes, rootDir }: Lateness,
): Promise<Found | undefined> {
  const sentTo = notes?.chatOf(path.basename(dir))
  const chat = sentTo && (await disk.do('isThere', path.join(workspaceLayout(rootDir).chatsDir, sentTo))) ? sentTo : undefined
  const at = new Date(since)
  const form = { id: idOfFolder(dir), created: at, updated: at, words: '', ...(chat && { chat }) }
  const isLate = chat && (await disk.do('items', dir, form, rootDir)).some((item) => !isArrivingName(path.basename(item.path)))
  if (Date.now() - since < (isLate ? lateAfterMs : loneAfterMs)) return undefined
  return { dir, file: path.join(dir, DRAFT_FILE_NAME), form, hasNewId: false, isLone: true }
}
