/*
 * Finds a LibreOffice already installed on the computer, checks that its release line is recent
 * enough and gets a profile template ready for it. Each platform has its own lookup, and they all
 * give a path and a version. Only the search along the PATH starts the program, so only it can
 * also learn the build. What the program told is kept in a module-wide map, so later calls skip
 * that slow start.
 */
import { existsSync, realpathSync, statSync } from 'node:fs'
import { mkdtemp } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { appPath } from '@tesselwick/shared/processes/start-program.ts'
import { textAt } from '@tesselwick/shared/processes/text-at.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { runProgram } from '../../base/run-program.ts'
import { tryToRemoveFolder } from '../build-once.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'
import { runHeld } from './held-run.ts'
import type { OfficeInstall } from './office-install.ts'
import { isProfileOf, profileKeepsSettings, profileUrl, writeProfileTemplate } from './profile.ts'
import { atLeastLine, officeRoot, OWN_PROFILE_FOLDER } from './release.ts'

type Candidate = Pick<OfficeInstall, 'soffice' | 'version'> & { build?: string }

const ASK_TIMEOUT_MS = 30_000

/** The person's own LibreOffice, if it is recent enough. */
export async function findOwnOffice(minimum?: string): Promise<OfficeInstall | undefined> {
  const candidate = await ownOfficeCandidate()
  // Without `minimum`, `atLeastLine` falls back to 7.4: a 7.3.7 is refused, a 7.4.1 accepted.
  if (!candidate || !atLeastLine(candidate.version, minimum)) return undefined
  const { build, soffice, version } = candidate
  const profileTemplate = path.join(officeRoot(), OWN_PROFILE_FOLDER)
  // The template is rewritten only if a setting in it has changed or another build made it. Where
  // no build is known, as on macOS and Windows, `isProfileOf` returns true and the settings alone
  // decide.
  if (!profileKeepsSettings(profileTemplate) || !isProfileOf(profileTemplate, build)) await writeProfileTemplate(profileTemplate, build)
  return { soffice, profileTemplate, source: 'own', version }
}

function ownOfficeCandidate(): Promise<Candidate | undefined> | Candidate | undefined {
  if (process.platform === 'darwin') return macOwnOffice(['/Applications', path.join(os.homedir(), 'Applications')])
  return process.platform === 'win32' ? windowsOwnOffice() : pathOwnOffice()
}

export function macOwnOffice(folders: readonly string[]): Candidate | undefined {
  for (const folder of folders) {
    const contents = path.join(folder, 'LibreOffice.app', 'Contents')
    const version = /<key>CFBundleShortVersionString<\/key>\s*<string>([^<]*)<\/string>/.exec(
      textAt(path.join(contents, 'Info.plist')),
    )?.[1]
    const soffice = path.join(contents, 'MacOS', 'soffice')
    // Both the version and the program must be there, or the next folder is tried.
    if (version && existsSync(soffice)) return { soffice, version }
  }
  return undefined
}

/** Looks in the registry: asking the program itself would open a window. */
export async function windowsOwnOffice(run = runProgram, isThere = existsSync): Promise<Candidate | undefined> {
  const query = async (...args: string[]) => (await run('reg', ['query', ...args], { timeoutMs: ASK_TIMEOUT_MS })).stdout
  // Matches the value's type, because the name that `reg` shows for a default value depends on the
  // language of Windows. The rest of the line is the folder, spaces included.
  const folder = /REG_SZ[ \t]+(.*)$/m.exec(await query('HKLM\\SOFTWARE\\LibreOffice\\UNO\\InstallPath', '/ve'))?.[1]?.trim()
  if (!folder) return undefined
  const subkeys = await query('HKLM\\SOFTWARE\\LibreOffice\\LibreOffice')
  const lines = [...subkeys.matchAll(/\\LibreOffice\\(\d+\.\d+)\s*$/gm)].flatMap(([, line]) => line ?? [])
  // The newest line comes first. Parts are compared as numbers, so 24.10 goes before 24.8, which
  // sorting as text would reverse.
  const version = lines.toSorted((one, other) => (atLeastLine(one, other) ? -1 : 1))[0]
  const soffice = path.win32.join(folder, 'soffice.exe')
  return version && isThere(soffice) ? { soffice, version } : undefined
}

const USUAL_PLACE = '/usr/lib/libreoffice/program/soffice'

async function pathOwnOffice(): Promise<Candidate | undefined> {
  // Skips the app's own programs, which come first on the PATH. The `soffice` there only starts the one found here.
  const bin = whereItIs(runtimeLayout(getWorkspaceConfig().runtimeDir).bin)
  // Both sides are resolved, so a link to the app's folder is left out too. If the app's wrapper
  // were taken for the person's LibreOffice, the next wrapper written would start itself.
  const folders = appPath()
    .split(path.delimiter)
    .filter((each) => whereItIs(each) !== bin)
  for (const soffice of [...folders.map((folder) => path.join(folder, 'soffice')), USUAL_PLACE]) {
    const told = existsSync(soffice) ? await sofficeVersion(soffice) : undefined
    if (told) return { soffice, ...told }
  }
  return undefined
}

function whereItIs(folder: string): string {
  try {
    return realpathSync(folder)
  } catch {
    // The folder doesn't exist.
    return path.resolve(folder)
  }
}

/** Keyed by the program and its time of change. Every command needs the version, and the program takes a while to tell it. */
const versions = new Map<string, Omit<Candidate, 'soffice'>>()

async function sofficeVersion(soffice: string): Promise<Omit<Candidate, 'soffice'> | undefined> {
  // The time of change makes an update in the same place count as a new program.
  const key = `${soffice}\0${statSync(soffice, { throwIfNoEntry: false })?.mtimeMs}`
  const known = versions.get(key)
  if (known) return known
  // A throwaway profile keeps the question from being passed to a LibreOffice that is already
  // running.
  const folder = await mkdtemp(path.join(os.tmpdir(), 'office-version-'))
  try {
    const args = [`-env:UserInstallation=${profileUrl(path.join(folder, 'profile'))}`, '--headless', '--version']
    const { output } = await runHeld({ program: soffice, args, folder, timeoutMs: ASK_TIMEOUT_MS })
    const [, version, build] = /^LibreOffice\w*\s+(\d+(?:\.\d+)+)(?:[ \t]+(\S+))?/m.exec(output) ?? []
    // A failed answer isn't remembered, so the next call asks again.
    if (!version) return undefined
    const told = { version, ...(build && { build }) }
    versions.set(key, told)
    return told
  } finally {
    await tryToRemoveFolder(folder)
  }
}
