import path from 'node:path'
import { userDirs } from '@tesselwick/desktop/system/user-dirs.ts'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { z } from 'zod'

const KnownFolderSchema = z.enum(['desktop', 'documents', 'downloads', 'pictures', 'music', 'videos', 'public', 'templates'])
type KnownFolder = z.infer<typeof KnownFolderSchema>
export const KnownFoldersSchema = z.partialRecord(KnownFolderSchema, z.string())
/** The folders where people keep their things, as far as the system says where they are. The others have their English names. */
export type KnownFolders = z.infer<typeof KnownFoldersSchema>

export type System = { environment?: Record<string, string | undefined>; home: string; platform: NodeJS.Platform; run: RunProgram }

/**
 * Asks the system where it keeps the person's folders: under a translated name on Linux, or often in OneDrive on Windows. Undefined if it
 * doesn't answer. A Mac only translates the names that it shows.
 */
export async function knownFolders(system: System): Promise<KnownFolders | undefined> {
  const known = await askSystem(system)
  if (known) lastKnown.set(system.home, Object.values(known))
  return known
}

const lastKnown = new Map<string, string[]>()
/** The folders that the system last named in this run, for a check that can't wait for it. */
export const lastKnownFolders = (home: string): readonly string[] => lastKnown.get(home) ?? []

/**
 * Where Windows may have put the folders if it can't be asked. Below the home folder they have their English names, but OneDrive takes them
 * over under translated ones, so any folder in it may be one of them.
 */
export const syncedFolders = (environment: Record<string, string | undefined>): string[] =>
  Array.from(new Set(['OneDrive', 'OneDriveConsumer', 'OneDriveCommercial'].flatMap((name) => environment[name] || [])))

async function askSystem({ environment = {}, home, platform, run }: System): Promise<KnownFolders | undefined> {
  if (platform === 'win32') return windowsFolders({ environment, home, run })
  if (platform !== 'linux') return {}
  try {
    return await userDirs(home, environment)
  } catch {
    return undefined
  }
}

const SHELL_FOLDERS = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders'
const KEY_OF_SHELL_FOLDER = new Map<string, KnownFolder>([
  ['Desktop', 'desktop'],
  ['Personal', 'documents'],
  ['{374DE290-123F-4565-9164-39C4925E467B}', 'downloads'],
  ['My Pictures', 'pictures'],
  ['My Music', 'music'],
  ['My Video', 'videos'],
])

/** Lists the same values as `reg.exe` does, in the same form. */
const LIST_IN_UNICODE =
  '[Console]::OutputEncoding = [Text.Encoding]::UTF8; ' +
  `$key = Get-Item -LiteralPath 'Registry::${SHELL_FOLDERS.replace('HKCU', 'HKEY_CURRENT_USER')}'; ` +
  '$key.GetValueNames() | ForEach-Object { "    $_    REG_SZ    $($key.GetValue($_))" }'

async function windowsFolders({ environment, home, run }: Required<Omit<System, 'platform'>>): Promise<KnownFolders | undefined> {
  const listed = await run('reg.exe', ['query', SHELL_FOLDERS], { timeoutMs: 5000 })
  if (listed.code === 0 && /^\p{ASCII}*$/u.test(listed.stdout)) return shellFoldersOf(listed.stdout, home, environment)
  // It writes other letters, as in Japanese names, in one of many old encodings. PowerShell can do better, but takes a second.
  const { code, stdout } = await run('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', LIST_IN_UNICODE], {
    timeoutMs: 30_000,
  })
  return code === 0 ? shellFoldersOf(stdout, home, environment) : undefined
}

/** Parses the registry's answer, which has one line for each value. */
function shellFoldersOf(answer: string, home: string, environment: Record<string, string | undefined> = {}): KnownFolders {
  const variables = new Map(Object.entries({ ...environment, USERPROFILE: home }).map(([name, value]) => [name.toUpperCase(), value]))
  const found = answer.split(/\r?\n/).flatMap((line) => {
    const [, name, folder] = /^\s+(.+?)\s+REG_(?:EXPAND_)?SZ\s+(.+?)\s*$/.exec(line) ?? []
    const key = KEY_OF_SHELL_FOLDER.get(name)
    const place = folder?.replace(/%([^%]+)%/g, (written, variable: string) => variables.get(variable.toUpperCase()) ?? written)
    return key && place && path.win32.isAbsolute(place) && !isAtOrIn(place, home, 'win32') ? [[key, place]] : []
  })
  return Object.fromEntries(found) as KnownFolders
}
