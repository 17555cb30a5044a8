import { statSync } from 'node:fs'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { isInVersionsFolder } from '@tesselwick/shared/versions-folder.ts'
import { copyToNewFile } from '@tesselwick/workspace/lib/files/copy-file.ts'
import { atPlaceWithin } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { openFileAt } from '@tesselwick/workspace/lib/files/judged-file.ts'
import { withCode } from '@tesselwick/workspace/lib/files/own-file.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { keepLatest } from '../../src/shared/keep-latest.ts'
import { hasRoomForCopy } from '../base/disks/free-bytes.ts'
import { chmodSync, mkdir, mkdtemp, rm } from '../base/files/own-data.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../base/workspace-config.ts'
import { versionRecords } from './version-records.ts'

// A kept version must stay as it was, so other programs get a copy of it with its file's own name. The copies lie beside the chats' work
// folders, where agents can read them like the versions, but not change them.

export const copiesForOthers = (): string => path.join(getWorkspaceConfig().workFoldersDir, '.for-others')

const ANYBODY_WRITES = 0o222
const MOST_REMEMBERED = 200

type Copy = { at: string; stamp: string | undefined }
/** The copies that were made since the start. Nobody needs a second one of the same version while the first is untouched. */
const made = new Map<string, Promise<Copy>>()

type Wanted = {
  /** For a program that opens it. Whoever saves there is then asked for a place, where the file is found again. */
  isReadOnly?: boolean
  /** Rejects for a larger version. */
  mostBytes?: number
}

/** The path by which another program gets a file: the file's own, or that of a copy if it is a kept version. */
export async function pathForOthers(file: string, { isReadOnly = false, mostBytes = Infinity }: Wanted = {}): Promise<string> {
  if (!isInVersionsFolder(file) || !hasWorkspaceConfig() || !isAtOrIn(getWorkspaceConfig().workFoldersDir, file)) return file
  const key = `${isReadOnly} ${file}`
  const before = await made.get(key)?.catch(() => undefined)
  if (before?.stamp !== undefined && before.stamp === stampOf(before.at)) return before.at
  const copy = copyOf(file, { isReadOnly, mostBytes })
  keepLatest(made, key, copy, MOST_REMEMBERED)
  return (await copy).at
}

function stampOf(at: string): string | undefined {
  const stats = statSync(at, { throwIfNoEntry: false })
  return stats && [stats.ino, stats.size, stats.mtimeMs].join()
}

async function copyOf(version: string, { isReadOnly, mostBytes }: Required<Wanted>): Promise<Copy> {
  const { workFoldersDir } = getWorkspaceConfig()
  const name = await nameOf(version, workFoldersDir)
  return atPlaceWithin(workFoldersDir, version, async (place) => {
    await using from = await openFileAt(place)
    const { mode, size } = from.stats
    if (size > mostBytes) throw withCode('EFBIG', 'the version is too large')
    const folder = copiesForOthers()
    await mkdir(folder, { recursive: true, mode: 0o700 })
    if (!hasRoomForCopy(folder, size)) throw withCode('ENOSPC', 'there is no room for a copy')
    const own = await mkdtemp(`${folder}/`)
    const at = path.join(own, name)
    try {
      await atPlaceWithin(workFoldersDir, at, (to) => copyToNewFile(from, to))
      if (isReadOnly) chmodSync(at, mode & 0o777 & ~ANYBODY_WRITES)
    } catch (error) {
      await rm(own, { force: true, recursive: true })
      throw error
    }
    return { at, stamp: stampOf(at) }
  })
}

/** The name of the file that a version belongs to. */
async function nameOf(version: string, workFoldersDir: string): Promise<string> {
  const chatId = ChatIdSchema.safeParse(path.relative(workFoldersDir, version).split(path.sep)[0]).data
  const records = chatId === undefined ? [] : await versionRecords(chatId)
  return path.basename(records.find(({ copy }) => copy === version)?.file ?? version)
}
