import { rm, stat } from 'node:fs/promises'
import path from 'node:path'
import type { DraftPath } from '../../src/shared/drafts.ts'
import { readDraftFile } from '../draft-files/draft-file.ts'
import { draftFilesIn, draftFolderItems, pastedIntoOthers } from '../draft-files/draft-folders.ts'
import type { SentFolder, UploadedFile } from './uploads.ts'

type WithDraft = { files: UploadedFile[]; folders: SentFolder[]; sent: DraftPath[] }

/** What a message is sent with, and whatever else lies in its draft's folder. `sent` is what can go from there once the message has it. */
export async function withDraftFolder(given: {
  files?: readonly UploadedFile[]
  folders?: readonly SentFolder[]
  /** The draft's id. */
  fromDraft?: string
  rootDir: string
}): Promise<WithDraft> {
  const files = Array.from(given.files ?? [])
  const folders = Array.from(given.folders ?? [])
  const { fromDraft, rootDir } = given
  if (fromDraft === undefined) return { files, folders, sent: [] }
  const named = new Set([...files.flatMap((file) => ('path' in file ? [file.path] : [])), ...folders.map((folder) => folder.path)])
  const sent = new Map<string, DraftPath>()
  for (const { dir, file } of draftFilesIn(rootDir)) {
    const draft = readDraftFile(file)
    if (draft?.id !== fromDraft) continue
    const others = pastedIntoOthers(dir, fromDraft, rootDir)
    for (const item of draftFolderItems(dir, draft, rootDir)) {
      if (!others.has(item.path)) sent.set(item.path, item)
      if (named.has(item.path)) continue
      named.add(item.path)
      if (item.kind === 'folder') folders.push({ path: item.path })
      else files.push({ filename: path.basename(item.path), path: item.path, size: (await stat(item.path)).size })
    }
  }
  return { files, folders, sent: Array.from(sent.values()) }
}

/** Takes what was sent out of the draft's folder; the chat has copies. Answers what could not be taken. */
export async function removeSentFromDraft(sent: readonly DraftPath[]): Promise<DraftPath[]> {
  const removed = await Promise.allSettled(sent.map((item) => rm(item.path, { force: true, recursive: item.kind === 'folder' })))
  return sent.filter((_, index) => removed[index].status === 'rejected')
}
