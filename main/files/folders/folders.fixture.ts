/*
 * Gives a test its own temporary home and services, and deletes the home when that test finishes;
 * `given` is spread last, so a test can replace single services, such as the disk.
 */
import { mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { onTestFinished } from 'vitest'
import { createDisk } from '../disk/disk.ts'
import { userDataViewRule } from '../view-rule.ts'
import { folderServices, type FolderServices } from './services.ts'

/** Creates a home folder that contains the app's data, with the services that read its folders. */
export function createHome(given: Partial<FolderServices> = {}) {
  // The system's temporary folder may itself lie behind a link, and tests compare whole paths.
  const home = realpathSync(mkdtempSync(path.join(tmpdir(), 'home-')))
  const disk = createDisk()
  onTestFinished(() => {
    disk.end()
    rmSync(home, { recursive: true, force: true })
  })
  const viewRule = () => userDataViewRule({ home, userDataDir: path.join(home, 'app-data') })
  const services = folderServices({ disk, viewRule, home, accessOf: async () => undefined, ...given })
  return { at: (...names: string[]) => path.join(home, ...names), home, services }
}
