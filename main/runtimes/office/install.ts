import { existsSync, readFileSync } from 'node:fs'
import { readdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { z } from 'zod'
import { tryToRemoveFolder } from '../build-once.ts'
import { installRelease, type Progress, type ReleaseInstall } from '../releases/install-release.ts'
import type { Release } from '../releases/release.ts'
import { runHeld } from './held-run.ts'
import type { OfficeInstall } from './office-install.ts'
import { profileKeepsSettings, profileUrl, writeProfileTemplate } from './profile.ts'
import { INSTALL_RECORD, officeRoot, PINNED_RELEASE, PROFILE_FOLDER, versionDir } from './release.ts'
import { unpackDebTarball } from './unpack/debian-packages.ts'
import { macSignatureProblem, unpackDmg } from './unpack/disk-image.ts'
import { unpackMsi } from './unpack/windows-package.ts'

/** `soffice` is relative to the version's folder, with `/`. */
const InstallRecordSchema = z.object({ soffice: z.string(), version: z.string() })

/** The pinned LibreOffice; undefined if it isn't installed. */
export function downloadedOffice({ version }: Release = PINNED_RELEASE): OfficeInstall | undefined {
  const folder = versionDir(version)
  const record = recordIn(folder)
  const soffice = record && path.join(folder, record.soffice)
  if (!soffice || !existsSync(soffice)) return undefined
  return { soffice, profileTemplate: path.join(folder, PROFILE_FOLDER), source: 'downloaded', version }
}

function recordIn(folder: string): z.infer<typeof InstallRecordSchema> | undefined {
  try {
    return InstallRecordSchema.parse(JSON.parse(readFileSync(path.join(folder, INSTALL_RECORD), 'utf8')))
  } catch {
    // Nothing is installed there, or the install was interrupted.
    return undefined
  }
}

type InstallServices = Pick<ReleaseInstall, 'freeBytes'> & { release?: Release }

/** Downloads the pinned LibreOffice for this computer. Rejects with the reason, in words for the agent. */
export const installOffice = (progress: Progress, { release = PINNED_RELEASE, ...services }: InstallServices = {}): Promise<void> =>
  installRelease({
    ...services,
    release,
    root: officeRoot(),
    isInstalled: () => downloadedOffice(release) !== undefined,
    unpack: (file, folder) => makeReady(file, folder, release.version),
    progress,
  })

async function makeReady(file: string, folder: string, version: string): Promise<void> {
  await unpack(file, folder)
  const soffice = await findSoffice(folder)
  if (!soffice) throw new Error('the unpacked build has no soffice')
  if (process.platform === 'darwin') await checkSignature(path.join(folder, soffice.slice(0, soffice.indexOf('/Contents/'))))
  await warmUp({ soffice: path.join(folder, soffice), template: path.join(folder, PROFILE_FOLDER), staging: folder })
  await writeFile(path.join(folder, INSTALL_RECORD), `${JSON.stringify({ soffice, version })}\n`)
}

function unpack(download: string, staging: string): Promise<void> {
  if (download.endsWith('.dmg')) return unpackDmg(download, staging)
  return download.endsWith('.msi') ? unpackMsi(download, staging) : unpackDebTarball(download, staging)
}

async function checkSignature(app: string) {
  const problem = await macSignatureProblem(app)
  if (problem) throw new Error(`the app is not TDF's, signed and unchanged: ${problem}`)
}

/** The first start is slow on a slow disk, and a virus scanner may check each of the thousands of files. */
const WARM_UP_TIMEOUT_MS = 5 * 60_000
const SHOWN_OUTPUT = 2000

type WarmUp = { soffice: string; template: string; staging: string }

/**
 * Starts a new build once, which proves that it runs on this computer. Leaves behind the profile that all runs copy. Rejects with
 * LibreOffice's own message if it doesn't start.
 */
async function warmUp({ soffice, staging, template }: WarmUp): Promise<void> {
  await writeProfileTemplate(template)
  const args = [`-env:UserInstallation=${profileUrl(template)}`, '--headless', '--norestore', '--nologo', '--terminate_after_init']
  const { exitCode, output } = await runHeld({ program: soffice, args, folder: staging, timeoutMs: WARM_UP_TIMEOUT_MS })
  if (exitCode !== 0) throw new Error(`LibreOffice did not start (exit ${exitCode}): ${output.trim().slice(0, SHOWN_OUTPUT)}`)
  if (!profileKeepsSettings(template)) await writeProfileTemplate(template)
  await tryToRemoveFolder(path.join(template, 'user', 'temp'))
}

const PROGRAM: Partial<Record<NodeJS.Platform, RegExp>> = {
  darwin: /(?:^|\/)[^/]+\/Contents\/MacOS\/soffice$/,
  win32: /(?:^|\/)program\/soffice\.exe$/i,
}
const PROGRAM_ELSEWHERE = /(?:^|\/)program\/soffice$/

/** The path of the program in an unpacked build, relative and with `/`. If several match, the one closest to the top. */
export async function findSoffice(folder: string, platform: NodeJS.Platform = process.platform): Promise<string | undefined> {
  const entries = await readdir(folder, { recursive: true }).catch(() => [])
  const depthOf = (place: string) => place.split('/').length
  return entries
    .map((entry) => entry.split(path.sep).join('/'))
    .filter((entry) => (PROGRAM[platform] ?? PROGRAM_ELSEWHERE).test(entry))
    .toSorted((one, other) => depthOf(one) - depthOf(other))[0]
}
