import { readlink, stat } from 'node:fs/promises'
import path from 'node:path'
import { isBelow } from '@tesselwick/shared/host-path-within.ts'
import { copyOwnFile } from '@tesselwick/workspace/lib/files/copy-file.ts'
import { makeFolderInData } from '@tesselwick/workspace/lib/files/data-folder.ts'
import { chatAttachmentsDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { CHAT_FOLDER_NAMES, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { inWorkspacePath } from '@tesselwick/workspace/lib/records/format/workspace-paths.ts'
import type { DataPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { z } from 'zod'
import { mkdir, readdir, rm, symlink, writeFile } from '../base/files/own-data.ts'
import { noteUnfinished } from '../base/files/unfinished-writes.ts'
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

const inPlace = (sent: readonly (SentFolder | UploadedFile)[]): string[] =>
  sent.flatMap((each) => ('path' in each && !isInDraftFolder(each.path) ? each.path : []))

type AttachedFiles = DataPart<'attachments'>['data']['files']

/** What a message takes along. */
export type TakenAlong = {
  /** The entries of its `data-attachments` part. */
  files: AttachedFiles
  folders: SentFolder[]
  /** The paths of everything that wasn't copied. */
  inPlace: { files: string[]; folders: string[] }
  /** Deletes the copies. Call this if the message isn't sent after all, or they would fill the disk unseen. */
  discard: () => Promise<void>
}

/** Copies that are being made. Several messages to a chat may be taking things along at once, and each needs names of its own. */
const underWay = new Set<string>()

/**
 * Prepares the files and folders of a message. If one can't go along, rejects with a `NotTakenError` and leaves no copies behind. So it does
 * if `signal` is aborted, with that reason.
 */
export async function takeAlong(
  { files = [], folders = [] }: { files?: readonly UploadedFile[]; folders?: readonly SentFolder[] },
  recordFolder: string,
  signal?: AbortSignal,
): Promise<TakenAlong> {
  const attachments = chatAttachmentsDir(recordFolder)
  const copies: string[] = []
  /** Until all copies are complete, there can't be a message that needs one of them. */
  const notes: (() => void)[] = []
  const discard = async () => {
    for (const copy of copies) await rm(copy, { force: true, recursive: true })
  }
  const copied = async (name: string, write: (copy: string) => Promise<void>): Promise<string> => {
    const reserved = Array.from(underWay).flatMap((at) => (path.dirname(at) === attachments ? path.basename(at) : []))
    const copy = path.join(attachments, getUniqueFilename([attachments], sanitizeFilename(name), new Set(reserved)))
    underWay.add(copy)
    copies.push(copy)
    notes.push(noteUnfinished(copy))
    try {
      await write(copy)
    } finally {
      underWay.delete(copy)
    }
    return copy
  }
  if ([...files, ...folders].some((each) => !('path' in each) || isInDraftFolder(each.path))) await makeFolderInData(attachments)
  const taking = createTaking()
  try {
    const takenFiles = await taking.each(files, async (file): Promise<AttachedFiles[number]> => {
      if ('path' in file && !isInDraftFolder(file.path)) {
        const { filename, mimeType = getMimeType(filename), path: filePath } = file
        return entryOf({ filename, filePath: inWorkspacePath(filePath, getWorkspaceConfig().rootDir) ?? filePath, mimeType }, filePath)
      }
      const copy = await copied(file.filename, async (to) => {
        // Never overwrite anything, nor follow a link that was created meanwhile.
        if ('path' in file) await copyOwnFile(file.path, to, { signal })
        else await writeFile(to, Buffer.from(file.content, 'base64'), { flag: 'wx' })
      })
      const filename = path.basename(copy)
      return entryOf({ filename, filePath: `${CHAT_FOLDER_NAMES.attachments}/${filename}`, mimeType: getMimeType(filename) }, copy)
    })
    const takenFolders = await taking.each(folders, async (folder) => {
      if (!isInDraftFolder(folder.path)) return folder
      return { ...folder, path: await copied(path.basename(path.resolve(folder.path)), (to) => copyFolder(folder.path, to, signal)) }
    })
    signal?.throwIfAborted()
    taking.finish()
    return { files: takenFiles, folders: takenFolders, inPlace: { files: inPlace(files), folders: inPlace(folders) }, discard }
  } catch (error) {
    await discard()
    throw error
  } finally {
    for (const forget of notes) forget()
  }
}

async function entryOf(
  entry: Pick<AttachedFiles[number], 'filename' | 'filePath' | 'mimeType'>,
  at: string,
): Promise<AttachedFiles[number]> {
  const { mtimeMs, size } = await stat(at)
  return { ...entry, agentPath: shellPath(at), modifiedAt: mtimeMs, size }
}

async function copyFolder(from: string, to: string, signal: AbortSignal | undefined): Promise<void> {
  await mkdir(to)
  for (const entry of await readdir(from, { withFileTypes: true })) {
    const [source, copy] = [from, to].map((folder) => path.join(folder, entry.name))
    try {
      if (entry.isDirectory()) await copyFolder(source, copy, signal)
      else if (entry.isSymbolicLink()) await symlink(await readlink(source), copy)
      else await copyOwnFile(source, copy, { signal })
    } catch (error) {
      // The file may be a temporary one of a program that has finished saving by now.
      if (codeOf(error) !== 'ENOENT') throw error
    }
  }
}
