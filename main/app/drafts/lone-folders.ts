import { existsSync, statSync } from 'node:fs'
import path from 'node:path'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { ulid } from 'ulid'
import { isArrivingName } from '../../draft-files/arriving.ts'
import { DRAFT_FILE_NAME, type DraftFile } from '../../draft-files/draft-file.ts'
import { draftFolderItems, idOfFolder, loneFoldersIn } from '../../draft-files/draft-folders.ts'
import type { DraftNotes } from './draft-notes.ts'
import type { Found } from './draft-reader.ts'

/** A folder with files for a message, but without a draft file. */
export type LoneFolder = { dir: string; since: number }

/** Returns a function that finds these folders and tells since when each has been like that. */
export function followLoneFolders(rootDir: string): () => LoneFolder[] {
  let known = new Map<string, number>()
  return () => {
    known = new Map(loneFoldersIn(rootDir).map((dir) => [dir, known.get(dir) ?? lastChanged(dir)]))
    return Array.from(known, ([dir, since]) => ({ dir, since }))
  }
}

/** Returns when something last came into the folder, or left it. The app may not have run then. */
const lastChanged = (dir: string) => Math.min(Date.now(), statSync(dir, { throwIfNoEntry: false })?.ctimeMs ?? Infinity)

/** Returns the draft as which such a folder is shown. Its file doesn't exist until the person changes the draft. */
export function draftOfLoneFolder({ dir, since }: LoneFolder): Found {
  const at = new Date(since)
  const form = { id: idOfFolder(dir), created: at, updated: at, words: '' }
  return { dir, file: path.join(dir, DRAFT_FILE_NAME), form, hasNewId: false, isLone: true }
}

type Late = { lateAfterMs: number; notes: DraftNotes; rootDir: string }

/**
 * If the files came too late for a message that this computer sent for another device, returns a reply to take them to the same chat. No other
 * computer knows of that message, so only this one writes the reply.
 */
export function replyFromLoneFolder({ dir, since }: LoneFolder, { lateAfterMs, notes, rootDir }: Late): DraftFile | undefined {
  const chat = notes.chatOf(path.basename(dir))
  if (!chat || Date.now() - since < lateAfterMs || !existsSync(path.join(workspaceLayout(rootDir).chatsDir, chat))) return undefined
  const now = new Date()
  const reply = { id: ulid(), chat, created: now, updated: now, words: '' }
  const isComplete = draftFolderItems(dir, reply, rootDir).some((item) => !isArrivingName(path.basename(item.path)))
  return isComplete ? reply : undefined
}
