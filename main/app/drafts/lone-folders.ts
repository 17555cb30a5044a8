import { statSync } from 'node:fs'
import path from 'node:path'
import { DRAFT_FILE_NAME } from '../../draft-files/draft-file.ts'
import { idOfFolder, loneFoldersIn } from '../../draft-files/draft-folders.ts'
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
