import { mkdir, readdir, readlink, rm, stat, symlink, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { isBelow } from '@tesselwick/shared/host-path-within.ts'
import { copyToNewFile } from '@tesselwick/workspace/lib/files/copy-file.ts'
import { makeFolderInData } from '@tesselwick/workspace/lib/files/data-folder.ts'
import { chatAttachmentsDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { CHAT_FOLDER_NAMES, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { inWorkspacePath } from '@tesselwick/workspace/lib/records/format/workspace-paths.ts'
import type { DataPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { z } from 'zod'
import { getWorkspaceConfig } from '../base/workspace-config.ts'
import { shellPath } from '../shell/paths/spelling.ts'
import { getUniqueFilename, sanitizeFilename } from './file-names.ts'
import { getMimeType } from './mime-type.ts'
import { createTaking } from './taken-along.ts'

// Makes sure that the agent can open what the person sends later and on every computer that shares the workspace. Data without a file, and
// everything in a draft's folder, is copied to the chat's records. Files from other places stay there.

const named = { filename: z.string().min(1), mimeType: z.string().optional() }
export const UploadedFileSchema = z.union([z.object({ ...named, path: z.string().min(1) }), z.object({ ...named, content: z.base64() })])
export type UploadedFile = z.infer<typeof UploadedFileSchema>
export type SentFolder = { path: string }

/** Whether a path is in a draft's folder, which is removed after its message was sent. */
const isInDraftFolder = (target: string): boolean => isBelow(workspaceLayout(getWorkspaceConfig().rootDir).draftsDir, target)

/** Returns the paths of everything that is sent without being copied. */
export const inPlace = (sent: readonly (SentFolder | UploadedFile)[]): string[] =>
  sent.flatMap((each) => ('path' in each && !isInDraftFolder(each.path) ? each.path : []))

type AttachedFiles = DataPart<'attachments'>['data']['files']

/**
 * Saves the files of a message. Returns the entries for its `data-attachments` part. If one can't be saved, rejects with a `NotTakenError`
 * and leaves no copies behind.
 */
export async function writeUploadedAttachments(files: readonly UploadedFile[], recordFolder: string): Promise<AttachedFiles> {
  if (!files.length) return []
  const attachments = chatAttachmentsDir(recordFolder)
  await makeFolderInData(attachments)
  const copies: string[] = []
  const taking = createTaking()
  const entries = await taking.each(files, async (file): Promise<AttachedFiles[number]> => {
    if ('path' in file && !isInDraftFolder(file.path)) {
      const { filename, mimeType = getMimeType(filename), path: filePath } = file
      return entryOf({ filename, filePath: inWorkspacePath(filePath, getWorkspaceConfig().rootDir) ?? filePath, mimeType }, filePath)
    }
    const filename = getUniqueFilename([attachments], sanitizeFilename(file.filename))
    const copy = path.join(attachments, filename)
    copies.push(copy)
    // Never overwrite anything, nor follow a link that was created meanwhile.
    if ('path' in file) await copyToNewFile(file.path, copy)
    else await writeFile(copy, Buffer.from(file.content, 'base64'), { flag: 'wx' })
    return entryOf({ filename, filePath: `${CHAT_FOLDER_NAMES.attachments}/${filename}`, mimeType: getMimeType(filename) }, copy)
  })
  await finishOrRemove(taking, copies)
  return entries
}

async function finishOrRemove(taking: ReturnType<typeof createTaking>, copies: readonly string[]) {
  try {
    taking.finish()
  } catch (error) {
    for (const copy of copies) await rm(copy, { force: true, recursive: true })
    throw error
  }
}

async function entryOf(
  entry: Pick<AttachedFiles[number], 'filename' | 'filePath' | 'mimeType'>,
  at: string,
): Promise<AttachedFiles[number]> {
  const { mtimeMs, size } = await stat(at)
  return { ...entry, agentPath: shellPath(at), modifiedAt: mtimeMs, size }
}

/** Returns the folders as a message records them. Copies those that are in a draft's folder. Rejects with a `NotTakenError` if that fails. */
export async function copyDraftFolders(folders: readonly SentFolder[], recordFolder: string): Promise<SentFolder[]> {
  if (!folders.some((folder) => isInDraftFolder(folder.path))) return Array.from(folders)
  const attachments = chatAttachmentsDir(recordFolder)
  await makeFolderInData(attachments)
  const copies: string[] = []
  const taking = createTaking()
  const sent = await taking.each(folders, async (folder) => {
    if (!isInDraftFolder(folder.path)) return folder
    const copy = path.join(attachments, getUniqueFilename([attachments], sanitizeFilename(path.basename(path.resolve(folder.path)))))
    copies.push(copy)
    await copyFolder(folder.path, copy)
    return { ...folder, path: copy }
  })
  await finishOrRemove(taking, copies)
  return sent
}

async function copyFolder(from: string, to: string): Promise<void> {
  await mkdir(to)
  for (const entry of await readdir(from, { withFileTypes: true })) {
    const [source, copy] = [from, to].map((folder) => path.join(folder, entry.name))
    try {
      if (entry.isDirectory()) await copyFolder(source, copy)
      else if (entry.isSymbolicLink()) await symlink(await readlink(source), copy)
      else await copyToNewFile(source, copy)
    } catch (error) {
      // The file may be a temporary one of a program that has finished saving by now.
      if (codeOf(error) !== 'ENOENT') throw error
    }
  }
}
