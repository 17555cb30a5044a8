import { existsSync, mkdirSync, rmSync, symlinkSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import path from 'node:path'
import { homeDataLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { isOnLocalDisk } from '../../base/disks/local-disk.ts'
import { describeShutFolder, isWritable, shutPlaceIn } from '../workspaces/folder-checks/shut-place.ts'
import { APP_NAME } from './build.ts'
import { isRootInAnothersHome, userDataFolder } from './user-data-folder.ts'

/**
 * How many levels of each folder in the app's data are checked. This is deep enough to find what a start as root leaves behind, but skips
 * what grows with use.
 */
const LEVELS = { '.': 1, machines: 2, browser: 2 }

/**
 * Returns why the app can't store its data on this computer and what to do about it, or undefined if it can. Starting anyway would lose the
 * person's work, or show them an app without their chats and sign-ins.
 */
export function whyNotStart(): string | undefined {
  if (isRootInAnothersHome())
    return `Start ${APP_NAME} without sudo. You couldn't open the files it makes as root in ${homedir()} afterwards.`
  const folder = userDataFolder()
  // If the folder doesn't exist yet, check the one in which it will be created.
  let nearest = folder
  while (!existsSync(nearest) && path.dirname(nearest) !== nearest) nearest = path.dirname(nearest)
  const shut =
    shutPlaceIn(nearest, 0) ??
    Object.entries(LEVELS)
      .map(([room, levels]) => shutPlaceIn(path.join(folder, room), levels))
      .find(Boolean)
  if (!shut) {
    const lacks = process.platform === 'linux' && !isOnLocalDisk(nearest) && whatDiskLacks(nearest)
    return lacks
      ? `${APP_NAME} can't start: the disk with ${nearest} has no ${lacks}, which the browser that draws the windows needs. Set USER_DATA_DIR to a folder on this computer's own disk, then start again.`
      : undefined
  }
  const { dataDir } = homeDataLayout()
  return `${APP_NAME} can't start: ${describeShutFolder(shut, [nearest, ...(shutPlaceIn(dataDir, 0) ? [dataDir] : [])])}`
}

const SQLITE_BUSY = 5

/**
 * Returns what a browser needs for its profile and some servers' disks don't have. Without locks, the browser would start but never open a
 * window.
 */
export function whatDiskLacks(folder: string): 'links' | 'locks' | undefined {
  const own = path.join(folder, `.tried-${process.pid}`)
  try {
    symlinkSync('nothing', own)
  } catch (error) {
    return ['EPERM', 'ENOTSUP', 'EOPNOTSUPP'].includes((error as NodeJS.ErrnoException).code ?? '') ? 'links' : undefined
  }
  rmSync(own)
  // Loaded only here, because other starts don't need it yet.
  const { DatabaseSync } = process.getBuiltinModule('node:sqlite')
  const file = new DatabaseSync(own)
  try {
    file.exec('BEGIN EXCLUSIVE')
    return undefined
  } catch (error) {
    return (error as { errcode?: number }).errcode === SQLITE_BUSY ? 'locks' : undefined
  } finally {
    file.close()
    rmSync(own, { force: true })
  }
}

/**
 * Makes sure that there is a writable temporary folder, because the browser, agents' programs and the app itself all fail without one.
 * Returns a message for the person if something is wrong.
 */
export function settleTemporaryFolder(): string | undefined {
  const given = tmpdir()
  if (process.platform === 'win32' || isWritable(given)) return undefined
  const own = path.join(userDataFolder(), 'temporary')
  const usable = ['/tmp', '/var/tmp'].find(isWritable) ?? own
  if (usable === own) mkdirSync(own, { recursive: true, mode: 0o700 })
  process.env.TMPDIR = usable
  return `The temporary folder ${given} can't be written, so ${APP_NAME} uses ${usable}.`
}
