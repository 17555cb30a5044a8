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

// Makes sure that the agent can open what the person sends later and on every computer that shares the workspace. Data without a file, and
// everything in a draft's folder, is copied to the chat's records. Files from other places stay there.

const named = { filename: z.string().min(1), mimeType: z.string().optional() }
export const UploadedFileSchema = z.union([
  // The size is missing for files from a restored draft, which are sent in their current version.
  z.object({ ...named, path: z.string().min(1), size: z.number().int().nonnegative().optional() }),
  z.object({ ...named, content: z.base64(), size: z.number().int().nonnegative().optional() }),
])
export type UploadedFile = z.infer<typeof UploadedFileSchema>
type PathUpload = Extract<UploadedFile, { path: string }>
export type SentFolder = { path: string }

type PreparedFile = {
  file: UploadedFile
  /** The name under which the file is recorded. */
  filename: string
  /** Where the file's contents are or will be on this computer. */
  filePath: string
  inPlace: boolean
  mimeType: string
  storedPath: string
}

type FileSystemFailure = InstanceType<typeof TypedError.FileSystem>

/** Whether a path is in a draft's folder, which is removed after its message was sent. */
const isInDraftFolder = (target: string): boolean => isBelow(workspaceLayout(getWorkspaceConfig().rootDir).draftsDir, target)

/** Returns the paths of everything that is sent without being copied. */
export const inPlace = (sent: readonly (SentFolder | UploadedFile)[]): string[] =>
  sent.flatMap((each) => ('path' in each && !isInDraftFolder(each.path) ? each.path : []))

/** Checks that a file is still the one that the person picked. */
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

/** Decides where each file goes. Stops at the first error and returns it. */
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

/** Saves the files of a message. Returns the entries for its `data-attachments` part. */
export async function writeUploadedAttachments({ files, recordFolder }: Attached): Promise<Result<AttachedFiles, FileSystemFailure>> {
  const prepared: Result<PreparedFile[], FileSystemFailure> = files.length ? await prepareUploadedFiles(files, recordFolder) : ok([])
  if (!prepared.ok) return prepared
  const entries: AttachedFiles = []
  for (const { file, filename, filePath, inPlace, mimeType, storedPath } of prepared.value) {
    try {
      // Never overwrite anything, nor follow a link that was created meanwhile.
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

/** Returns the folders as a message records them. Copies those that are in a draft's folder, and rejects if that fails. */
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
      // The file may be a temporary one of a program that has finished saving by now.
      if (codeOf(error) !== 'ENOENT') throw error
    }
  }
}
