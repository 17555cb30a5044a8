import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import type { ComputerAccess, FileEntry } from '../../../src/shared/computer-folder-patch.ts'
import { nameOfPath } from '../../../src/shared/host-path.ts'
import { getMimeType } from '../../uploads/mime-type.ts'
import { isRefusedByName } from '../view-rule.ts'
import { accessIn, chatView } from './reach.ts'
import type { FolderServices } from './services.ts'

type DescribedFile = Required<Pick<FileEntry, 'kind' | 'name' | 'path' | 'createdAt' | 'modifiedAt' | 'changedAt' | 'size' | 'mimeType'>>

/** Few at once: files on a dead disk block some of the threads that look at disks, and others need the rest. */
const AT_ONCE = 4

/** Describes one file. Returns undefined if there is none, or if it is the app's own data. */
async function describeFile(path: string, { disk, platform, viewRule }: FolderServices): Promise<DescribedFile | undefined> {
  const rule = viewRule()
  if (isRefusedByName(path, rule, platform)) return undefined
  const found = await disk.look('examine', { at: path }).catch(() => undefined)
  if (found?.kind !== 'file') return undefined
  const real = await disk.look('realPath', { at: path }).catch(() => undefined)
  if (real === undefined || isRefusedByName(real, rule, platform)) return undefined
  const { changedAt, createdAt, modifiedAt, size } = found
  const name = nameOfPath(path)
  return { kind: 'file', name, path, createdAt, modifiedAt, changedAt, size, mimeType: getMimeType(name) }
}

/** Describes files in the order given, with what a chat may do with each. Leaves out those that no longer open. */
export async function describeComputerFiles(
  { chatId, paths }: { chatId: string; paths: readonly string[] },
  services: FolderServices,
): Promise<(DescribedFile & { access?: ComputerAccess })[]> {
  const [{ roots }, files] = await Promise.all([chatView(chatId), fewAtOnce(paths, AT_ONCE, (path) => describeFile(path, services))])
  return files.flatMap((file) => {
    const access = file && accessIn(roots, file.path)
    return file ? [{ ...file, ...(access && { access }) }] : []
  })
}
