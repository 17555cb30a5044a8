import { existsSync } from 'node:fs'
import { readdir, readFile, rm } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { userDirs } from '../system/user-dirs.ts'
import { ID_FILE } from './profile.ts'

/**
 * Removes the icons that the browser puts on a Linux desktop, unasked, whenever it installs the app in a new profile. Without the app behind
 * it, such an icon opens an empty window.
 */
export async function removeDesktopIcons(appName: string): Promise<void> {
  const home = homedir()
  const { desktop = path.join(home, 'Desktop') } = await userDirs(home)
  for (const name of await readdir(desktop).catch(() => [])) {
    if (!BROWSERS_NAME.test(name)) continue
    const icon = path.join(desktop, name)
    const text = await readFile(icon, 'utf8').catch(() => '')
    const profile = PROFILE.exec(text)?.[1]
    // The person's own browser can have installed an app of the same name.
    const isOurs = profile !== undefined && (existsSync(path.join(path.dirname(profile), ID_FILE)) || !existsSync(profile))
    if (isOurs && text.split('\n').includes(`Name=${appName}`)) await rm(icon, { force: true })
  }
}

const BROWSERS_NAME = /^chrome-[a-p]{32}-.*\.desktop$/
const PROFILE = /^Exec=.*--user-data-dir=(.+?)"? "?--profile-directory=/m
