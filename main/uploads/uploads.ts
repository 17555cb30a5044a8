import { mkdir, readdir, readlink, stat, symlink, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { isBelow } from '@tesselwick/shared/host-path-within.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { copyToNewFile } from '@tesselwick/workspace/lib/files/copy-file.ts'
import { makeFolderInData } from '@tesselwick/workspace/lib/files/data-folder.ts'
import { chatAttachmentsDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { CHAT_FOLDER_NAMES, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { inWorkspacePath } from '@tesselwick/workspace/lib/records/format/workspace-paths.ts'
import type { DataPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { fileSystemError, TypedError } from '@tesselwick/workspace/lib/typed-error.ts'
import { z } from 'zod'
import { getWorkspaceConfig } from '../base/workspace-config.ts'
import { shellPath } from '../shell/paths/spelling.ts'
import { getUniqueFilename, sanitizeFilename } from './file-names.ts'
import { getMimeType } from './mime-type.ts'

// What the person sends along with a message opens for the agent later, on any computer that shares the
// workspace: bytes, and whatever lies in a draft's folder, are copied beside the chat's records. A file
// from anywhere else stays where it lies.

const named = { filename: z.string().min(1), mimeType: z.string().optional() }
export const UploadedFileSchema = z.union([
  // A file that a draft brought back is sent as it is now: nobody knows its size from when it was picked.
  z.object({ ...named, path: z.string().min(1), size: z.number().int().nonnegative().optional() }),
  z.object({ ...named, content: z.base64(), size: z.number().int().nonnegative().optional() }),
])
export type UploadedFile = z.infer<typeof UploadedFileSchema>
type PathUpload = Extract<UploadedFile, { path: string }>
export type SentFolder = { path: string }

type PreparedFile = {
  file: UploadedFile
  /** The name that it is recorded under. */
  filename: string
  /** Where its bytes are on this computer, or will be. */
  filePath: string
  inPlace: boolean
  mimeType: string
  /** The path that the message keeps. */
  storedPath: string
}

type FileSystemFailure = InstanceType<typeof TypedError.FileSystem>

/** Whether a path lies in the folder of a draft, which goes once its message is sent. */
const isInDraftFolder = (target: string): boolean => isBelow(workspaceLayout(getWorkspaceConfig().rootDir).draftsDir, target)

/** The places of what is sent from where it lies. */
export const inPlace = (sent: readonly (SentFolder | UploadedFile)[]): string[] =>
  sent.flatMap((each) => ('path' in each && !isInDraftFolder(each.path) ? each.path : []))

/** Whether a file still is what the person picked. */
async function validatePathUpload({ filename, path: file, size }: PathUpload): Promise<Result<void, FileSystemFailure>> {
  const refuse = (message: string) => fail(new TypedError.FileSystem(message))
  if (!path.isAbsolute(file)) return refuse(`Uploaded file path is not absolute: ${filename}`)
  if (path.basename(file) !== filename) return refuse(`Uploaded file path does not match filename: ${filename}`)
  try {
    const found = await stat(file)
    if (!found.isFile()) return refuse(`Uploaded path is not a file: ${file}`)
    return size === undefined || found.size === size ? ok() : refuse(`Uploaded file size changed since it was picked: ${filename}`)
  } catch (error) {
    return fail(fileSystemError(error))
  }
}

/** Settles where each file goes. The first that fails is answered; nothing after it is looked at. */
async function prepareUploadedFiles(
  files: readonly UploadedFile[],
  recordFolder: string,
): Promise<Result<PreparedFile[], FileSystemFailure>> {
  const attachments = chatAttachmentsDir(recordFolder)
  try {
    await makeFolderInData(attachments)
  } catch (error) {
    return fail(fileSystemError(error))
  }
  const reserved = new Set<string>()
  const prepared: PreparedFile[] = []
  for (const file of files) {
    if ('path' in file) {
      const valid = await validatePathUpload(file)
      if (!valid.ok) return valid
      if (!isInDraftFolder(file.path)) {
        const { filename, mimeType = getMimeType(filename), path: filePath } = file
        const storedPath = inWorkspacePath(filePath, getWorkspaceConfig().rootDir) ?? filePath
        prepared.push({ file, filename, filePath, inPlace: true, mimeType, storedPath })
        continue
      }
    }
    const filename = getUniqueFilename([attachments], sanitizeFilename(file.filename), reserved)
    reserved.add(filename)
    prepared.push({
      file,
      filename,
      filePath: path.join(attachments, filename),
      inPlace: false,
      mimeType: getMimeType(filename),
      storedPath: `${CHAT_FOLDER_NAMES.attachments}/${filename}`,
    })
  }
  return ok(prepared)
}

type Attached = { files: readonly UploadedFile[]; recordFolder: string }
type AttachedFiles = DataPart<'attachments'>['data']['files']

/** Keeps the files of a message and answers how its `data-attachments` part names them. */
export async function writeUploadedAttachments({ files, recordFolder }: Attached): Promise<Result<AttachedFiles, FileSystemFailure>> {
  const prepared: Result<PreparedFile[], FileSystemFailure> = files.length ? await prepareUploadedFiles(files, recordFolder) : ok([])
  if (!prepared.ok) return prepared
  const entries: AttachedFiles = []
  for (const { file, filename, filePath, inPlace, mimeType, storedPath } of prepared.value) {
    try {
      // Neither takes the place of anything, nor follows a link that was put there meanwhile.
      if (!inPlace && 'path' in file) await copyToNewFile(file.path, filePath)
      if ('content' in file) await writeFile(filePath, Buffer.from(file.content, 'base64'), { flag: 'wx' })
      const { mtimeMs, size } = await stat(filePath)
      entries.push({ agentPath: shellPath(filePath), filename, filePath: storedPath, mimeType, modifiedAt: mtimeMs, size })
    } catch (error) {
      return fail(fileSystemError(error))
    }
  }
  return ok(entries)
}

/** The folders as a message records them: one that lies in a draft's folder is copied whole. Rejects when that fails. */
export async function copyDraftFolders(folders: readonly SentFolder[], recordFolder: string): Promise<SentFolder[]> {
  if (!folders.some((folder) => isInDraftFolder(folder.path))) return Array.from(folders)
  const attachments = chatAttachmentsDir(recordFolder)
  await makeFolderInData(attachments)
  const reserved = new Set<string>()
  const sent: SentFolder[] = []
  for (const folder of folders) {
    if (!isInDraftFolder(folder.path)) {
      sent.push(folder)
      continue
    }
    const name = getUniqueFilename([attachments], sanitizeFilename(path.basename(path.resolve(folder.path))), reserved)
    reserved.add(name)
    const copy = path.join(attachments, name)
    await copyFolder(folder.path, copy)
    sent.push({ ...folder, path: copy })
  }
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
      // A program that saves beside a file has put the new one in its place by now.
      if (codeOf(error) !== 'ENOENT') throw error
    }
  }
}
