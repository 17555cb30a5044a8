import { createHash, randomUUID } from 'node:crypto'
import { createReadStream, existsSync, readFileSync } from 'node:fs'
import { mkdir, open, readdir, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { pipeline } from 'node:stream/promises'
import { isProcessAlive } from '@tesselwick/shared/processes/running-process.ts'
import { z } from 'zod'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { removeAbandoned, tryToRemoveFolder, swapInto } from '../build-once.ts'
import { withMachineLock } from '../machine-lock.ts'
import type { NoOffice, OfficeInstall } from './office-install.ts'
import {
  INSTALL_RECORD,
  isVersionFolder,
  lockFile,
  officeArtifact,
  officeDownloadUrl,
  officeRoot,
  PINNED_RELEASE,
  PROFILE_FOLDER,
  versionDir,
  type OfficeArtifact,
  type OfficeRelease,
} from './release.ts'
import { unpackDebTarball } from './unpack/debian-packages.ts'
import { macSignatureProblem, unpackDmg } from './unpack/disk-image.ts'
import { unpackMsi } from './unpack/windows-package.ts'
import { runHeld } from './held-run.ts'
import { profileKeepsSettings, profileUrl, writeProfileTemplate } from './profile.ts'

export type Progress = (line: string) => void

/** `soffice` is relative to the version's folder, with `/`. */
const InstallRecordSchema = z.object({ soffice: z.string(), version: z.string() })

/** Long enough for a download, unpacking and a first start on a slow connection and disk. */
const WAIT_FOR_OTHER_MS = 75 * 60_000
const LOOK_AGAIN_MS = 2000

/** The pinned LibreOffice; undefined if it isn't installed. */
export function downloadedOffice({ version }: OfficeRelease = PINNED_RELEASE): OfficeInstall | undefined {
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

/** Downloads the pinned LibreOffice for this computer, or waits if somebody else is doing so. */
export async function installPinned(release: OfficeRelease, progress: Progress): Promise<OfficeInstall | NoOffice> {
  if (Object.keys(release.artifacts).length === 0) return { reason: 'this build of Tesselwick downloads none' }
  const artifact = officeArtifact(release)
  if (!artifact) return { reason: `TDF builds no LibreOffice for ${process.platform} on ${process.arch}` }
  await mkdir(officeRoot(), { recursive: true })
  const install = async () => downloadedOffice(release) ?? (await downloadAndUnpack(release, artifact, progress))
  const until = performance.now() + WAIT_FOR_OTHER_MS
  for (let isTold = false; performance.now() < until; isTold = true) {
    const installed = await withMachineLock(lockFile(), install)
    if (installed) return installed
    if (!isTold) progress('Another Tesselwick window is installing LibreOffice; waiting for it.')
    await pause(LOOK_AGAIN_MS, undefined, { ref: false })
    const others = downloadedOffice(release)
    if (others) return others
  }
  return { reason: 'another install did not finish' }
}

async function downloadAndUnpack(release: OfficeRelease, artifact: OfficeArtifact, progress: Progress): Promise<OfficeInstall> {
  const { version } = release
  const startedAt = performance.now()
  await removeLeftovers()
  const tag = `${process.pid}-${randomUUID()}`
  const download = path.join(officeRoot(), `.download-${tag}-${path.posix.basename(artifact.file)}`)
  const staging = path.join(officeRoot(), `.${version}.building-${tag}`)
  const megabytes = Math.round(artifact.bytes / 1_000_000)
  try {
    progress(`Downloading LibreOffice ${version} (${megabytes} MB), once for this computer…`)
    await downloadFile({
      url: officeDownloadUrl(release, artifact),
      file: download,
      maxBytes: artifact.bytes,
      onTenth: (received) => progress(`  ${Math.floor((received * 100) / artifact.bytes)}% of ${megabytes} MB`),
    })
    // Check this before anything reads the file.
    const digest = await sha256Of(download)
    if (digest !== artifact.sha256) throw new Error(`the download's SHA-256 is ${digest}, not the pinned ${artifact.sha256}`)
    progress('Unpacking…')
    await unpack(download, staging)
    await rm(download, { force: true })
    const soffice = await findSoffice(staging)
    if (!soffice) throw new Error('the unpacked build has no soffice')
    if (process.platform === 'darwin') await checkSignature(path.join(staging, soffice.slice(0, soffice.indexOf('/Contents/'))))
    await warmUp({ soffice: path.join(staging, soffice), template: path.join(staging, PROFILE_FOLDER), staging })
    await writeFile(path.join(staging, INSTALL_RECORD), `${JSON.stringify({ soffice, version })}\n`)
    await swapInto(staging, versionDir(version), () => downloadedOffice(release) !== undefined)
    progress(`Installed LibreOffice ${version} in ${Math.round((performance.now() - startedAt) / 1000)}s.`)
  } finally {
    await Promise.all([tryToRemoveFolder(download), tryToRemoveFolder(staging)])
  }
  const installed = downloadedOffice(release)
  if (!installed) throw new Error('the install was not where it was put')
  await removeOtherVersions(version)
  return installed
}

function unpack(download: string, staging: string): Promise<void> {
  if (download.endsWith('.dmg')) return unpackDmg(download, staging)
  return download.endsWith('.msi') ? unpackMsi(download, staging) : unpackDebTarball(download, staging)
}

async function checkSignature(app: string) {
  const problem = await macSignatureProblem(app)
  if (problem) throw new Error(`the app is not TDF's, signed and unchanged: ${problem}`)
}

/** Removes what the installs of ended processes left behind. */
async function removeLeftovers() {
  const root = officeRoot()
  await removeAbandoned(root)
  for (const name of await readdir(root)) {
    const owner = /^\.download-(\d+)-/.exec(name)?.[1]
    if (owner && !isProcessAlive(Number(owner))) await tryToRemoveFolder(path.join(root, name))
  }
}

async function removeOtherVersions(version: string) {
  for (const name of await readdir(officeRoot()))
    if (isVersionFolder(name) && name !== version) await tryToRemoveFolder(path.join(officeRoot(), name))
}

/** Long enough for several hundred megabytes on a slow connection. */
const DOWNLOAD_TIMEOUT_MS = 60 * 60_000

type Download = {
  url: string
  file: string
  /** The download is stopped beyond this size. */
  maxBytes: number
  /** Called with the number of bytes received, after each tenth. */
  onTenth: (received: number) => void
}

async function downloadFile({ file, maxBytes, onTenth, url }: Download): Promise<void> {
  const response = await fetch(url, { signal: AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS) }).catch((error: unknown) => {
    throw new Error(`could not reach ${new URL(url).host} (${causeOf(error)})`)
  })
  if (!response.ok || !response.body) throw new Error(`the download failed with HTTP ${response.status}`)
  const total = Number(response.headers.get('content-length')) || 0
  const handle = await open(file, 'w')
  try {
    let [received, lastTenth] = [0, 0]
    for await (const chunk of response.body) {
      received += chunk.length
      if (received > maxBytes) throw new Error(`the download is longer than the pinned ${maxBytes} bytes`)
      await handle.writeFile(chunk)
      const tenth = total ? Math.floor((received * 10) / total) : 0
      if (tenth <= lastTenth || tenth >= 10) continue
      lastTenth = tenth
      onTenth(received)
    }
  } finally {
    await handle.close()
  }
}

function causeOf(error: unknown): string {
  const cause = error instanceof Error ? (error.cause ?? error) : error
  return messageOf(cause)
}

async function sha256Of(file: string): Promise<string> {
  const hash = createHash('sha256')
  await pipeline(createReadStream(file), hash)
  return hash.digest('hex')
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
