import { existsSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import type { SystemApp } from '../types/system.ts'

type Environment = Record<string, string | undefined>

/** What a program's desktop file says of it, such as `firefox.desktop`. */
export function describeApp(id: string, environment: Environment): SystemApp | undefined {
  const folders = dataFolders(environment)
  // A dash may stand for a folder.
  const names = [id, id.replace('-', '/')]
  const file = folders.flatMap((folder) => names.map((name) => path.join(folder, 'applications', name))).find((one) => existsSync(one))
  if (!file || id.includes('/')) return undefined
  const entry = readDesktopEntry(readFileSync(file, 'utf8'))
  return { name: entry.Name ?? path.basename(id, '.desktop'), path: file, iconPath: entry.Icon && findIcon(entry.Icon, folders) }
}

/** The values of the file's main group, without translations. */
function readDesktopEntry(text: string): Record<string, string | undefined> {
  const [, group = ''] = /^\[Desktop Entry\][^\n]*\n([\s\S]*?)(?=^\[|$(?![\s\S]))/m.exec(text) ?? []
  return Object.fromEntries(Array.from(group.matchAll(/^(\w+)\s*=\s*(.*?)\s*$/gm), ([, key, value]) => [key, value]))
}

/** The person's own folder first. */
function dataFolders({ XDG_DATA_HOME, XDG_DATA_DIRS, HOME = homedir() }: Environment): string[] {
  return [XDG_DATA_HOME || path.join(HOME, '.local/share'), ...(XDG_DATA_DIRS || '/usr/local/share:/usr/share').split(':').filter(Boolean)]
}

const ICON_PLACES = ['scalable', '256x256', '128x128', '64x64', '48x48', '32x32']
  .map((size) => `icons/hicolor/${size}/apps`)
  .concat('pixmaps')

function findIcon(icon: string, folders: string[]): string | undefined {
  if (path.isAbsolute(icon)) return existsSync(icon) ? icon : undefined
  const files = folders.flatMap((folder) =>
    ICON_PLACES.flatMap((place) => ['svg', 'png'].map((type) => path.join(folder, place, `${icon}.${type}`))),
  )
  return files.find((file) => existsSync(file))
}
