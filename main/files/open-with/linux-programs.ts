import { FILES_ENTRY, PACKAGE_ENTRY } from '@tesselwick/desktop/launches/link-scheme.ts'
import { SCHEMES } from '@tesselwick/shared/app-links.ts'
import { readWhole } from '@tesselwick/workspace/lib/files/read-whole.ts'
import { homedir } from 'node:os'
import path from 'node:path'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { HELPER, printed } from './helper-output.ts'
import type { AssociatedProgram, Opened, SystemPrograms, SystemProgramsServices } from './system-programs.ts'

type Services = Pick<SystemProgramsServices, 'environment' | 'run' | 'storeIcon'>

/** Finds programs through their desktop files. */
export function createLinuxPrograms(services: Services): SystemPrograms {
  const { environment: env, run } = services
  const ask = async (program: string, ...args: string[]) => {
    const outcome = await run(program, args, { ...HELPER, env })
    // An exit code only means that the tool has no answer.
    return outcome.code === null ? printed(outcome) : outcome.stdout.trim()
  }

  async function* typesOf(opened: Opened): AsyncGenerator<string | undefined, void> {
    if ('scheme' in opened) return yield `x-scheme-handler/${opened.scheme}`
    if (opened.isFolder) return yield 'inode/directory'
    // Judge by the name first. The type found in a short file says nothing about others with its extension.
    const told = await ask('gio', 'info', '-a', 'standard::fast-content-type', opened.path).catch(() => '')
    const named = /standard::fast-content-type: (\S+)/.exec(told)?.[1]
    yield named
    // A program that opens plain text can open every kind of text.
    if (named?.startsWith('text/')) yield 'text/plain'
    yield await ask('xdg-mime', 'query', 'filetype', opened.path)
  }

  /** All programs for a type, best first. The tool's titles are translated, so only its indented lines count. */
  const allFor = async (type: string) => (await ask('gio', 'mime', type)).match(/(?<=^\s+)\S.*\.desktop$/gm) ?? []

  return {
    async associated(opened) {
      let isBehindThisApp = false
      for await (const type of typesOf(opened)) {
        if (!type) continue
        const chosen = (await ask('xdg-mime', 'query', 'default', type)).split(';').filter(Boolean)
        isBehindThisApp ||= OWN_ENTRIES.has(chosen[0])
        for (const id of isBehindThisApp ? [...chosen, ...(await allFor(type))] : chosen) {
          const program = OWN_ENTRIES.has(id) ? undefined : await describeProgram(id, services)
          if (program) return { ...program, isBehindThisApp }
        }
      }
      return null
    },
  }
}

/** The desktop files with which this app is installed, and with which it opens its own links. */
const OWN_ENTRIES: ReadonlySet<string> = new Set([
  FILES_ENTRY,
  PACKAGE_ENTRY,
  ...Array.from(SCHEMES, (scheme) => scheme.replace(':', '.desktop')),
])

/** Reads a program's desktop file, such as `firefox.desktop`. */
async function describeProgram(id: string, { environment, storeIcon }: Services): Promise<AssociatedProgram | undefined> {
  if (id.includes('/')) return undefined
  const folders = dataFolders(environment)
  // A dash in the id may stand for a subfolder.
  const names = [id, id.replace('-', '/')]
  const file = await firstFile(folders.flatMap((folder) => names.map((name) => path.join(folder, 'applications', name))))
  if (!file) return undefined
  const entry = readDesktopEntry(file.content.toString())
  const icon = entry.Icon ? await firstFile(linuxIconCandidates(entry.Icon, folders)) : undefined
  const iconUrl = icon ? await storeIcon(icon.content, icon.at.endsWith('.svg') ? 'svg' : 'png') : null
  return { appName: entry.Name || path.basename(id, '.desktop'), appPath: file.at, bundleId: null, iconUrl }
}

/** The values in the file's main group, without translations. */
function readDesktopEntry(text: string): Record<string, string | undefined> {
  const [, group = ''] = /^\[Desktop Entry\][^\n]*\n([\s\S]*?)(?=^\[|$(?![\s\S]))/m.exec(text) ?? []
  return Object.fromEntries(Array.from(group.matchAll(/^(\w+)\s*=\s*(.*?)\s*$/gm), ([, key, value]) => [key, value]))
}

/** The person's own folder first. */
function dataFolders({ XDG_DATA_HOME, XDG_DATA_DIRS, HOME = homedir() }: Services['environment']): string[] {
  return [XDG_DATA_HOME || path.join(HOME, '.local/share'), ...(XDG_DATA_DIRS || '/usr/local/share:/usr/share').split(':').filter(Boolean)]
}

/** Best first, for the size at which icons are drawn. */
const HICOLOR_SIZES = ['128x128', '256x256', '96x96', '64x64', '72x72', '48x48', '512x512', '32x32', '24x24', '16x16']

/** The files that may hold the icon named by an `Icon=` value, in the theme that every program installs its icons into. */
export function linuxIconCandidates(icon: string, folders: readonly string[]): string[] {
  if (path.isAbsolute(icon)) return /\.(?:png|svg)$/.test(icon) ? [icon] : []
  const apps = (size: string) => `icons/hicolor/${size}/apps`
  const inAll = (places: readonly string[], type: string) =>
    folders.flatMap((folder) => places.map((place) => path.join(folder, place, `${icon}.${type}`)))
  return [...inAll([...HICOLOR_SIZES.map(apps), 'pixmaps'], 'png'), ...inAll([apps('scalable'), 'pixmaps'], 'svg')]
}

async function firstFile(files: readonly string[]): Promise<{ at: string; content: Buffer } | undefined> {
  for (const at of files) {
    try {
      return { at, content: await readWhole(at) }
    } catch (error) {
      if (!ABSENT.has(codeOf(error) ?? '')) throw error
    }
  }
  return undefined
}
const ABSENT = new Set(['ENOENT', 'ENOTDIR', 'EACCES', 'EISDIR', 'ELOOP', 'ENAMETOOLONG'])
