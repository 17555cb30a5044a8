import { randomUUID } from 'node:crypto'
import { mkdir, readdir } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { isProcessAlive } from '@tesselwick/shared/processes/running-process.ts'
import type { AtStake, EndingScope } from '../../../src/shared/at-stake-words.ts'
import { removeAbandoned, swapInto, tryToRemoveFolder } from '../build-once.ts'
import { withMachineLock } from '../machine-lock.ts'
import { downloadFile, megabytes, type Download } from './download.ts'
import { addressOf, artifactOf, isVersionFolder, lockIn, type Release } from './release.ts'

export type Progress = (line: string) => void

export type ReleaseInstall = Pick<Download, 'freeBytes' | 'signal'> & {
  release: Release
  /** Holds a folder for each version. */
  root: string
  isInstalled: () => boolean
  /** Unpacks the file, whose digest is right, into a folder that doesn't exist yet, and makes it ready to run. */
  unpack: (file: string, folder: string) => Promise<void>
  /** Called once the version is in its place, before earlier ones are removed. */
  onPlaced?: () => void
  progress: Progress
}

/** Long enough for a download, unpacking and a first start on a slow connection and disk. */
const WAIT_FOR_OTHER_MS = 75 * 60_000
const LOOK_AGAIN_MS = 2000

/** Keyed by the folder for the program. */
const running = new Map<string, { name: string; work: Promise<void> }>()

/** The programs that are being installed right now. */
export const releaseInstalls = ({ kind }: EndingScope): AtStake[] =>
  kind === 'app' ? Array.from(running.values(), ({ name }) => ({ kind: 'install', name, fate: 'continues' })) : []

/**
 * Installs a release for this computer. Everybody who asks meanwhile waits for the same install, but only the first gets progress reports.
 * Rejects with the reason, in words for the agent.
 */
export function installRelease(install: ReleaseInstall): Promise<void> {
  const { release, root } = install
  const known = running.get(root)
  if (known) return known.work
  const work = installHere(install).finally(() => running.delete(root))
  running.set(root, { name: release.name, work })
  return work
}

/** Waits if another process is installing the same. */
async function installHere(install: ReleaseInstall): Promise<void> {
  const { isInstalled, progress, release, root, signal } = install
  await mkdir(root, { recursive: true })
  const until = performance.now() + WAIT_FOR_OTHER_MS
  for (let isTold = false; performance.now() < until; isTold = true) {
    await withMachineLock(lockIn(root), async () => isInstalled() || (await downloadAndUnpack(install)))
    if (isInstalled()) return
    if (!isTold) progress(`Another Tesselwick window is installing ${release.name}; waiting for it.`)
    await pause(LOOK_AGAIN_MS, undefined, { ref: false, ...(signal && { signal }) })
    if (isInstalled()) return
  }
  throw new Error('another install did not finish')
}

async function downloadAndUnpack({
  freeBytes,
  isInstalled,
  onPlaced,
  progress,
  release,
  root,
  signal,
  unpack,
}: ReleaseInstall): Promise<void> {
  const { name, version } = release
  const artifact = artifactOf(release)
  if (!artifact) throw new Error(`there is no ${name} for ${process.platform} on ${process.arch}`)
  const startedAt = performance.now()
  await removeLeftovers(root)
  const tag = `${process.pid}-${randomUUID()}`
  const file = path.join(root, `.download-${tag}-${path.posix.basename(artifact.file)}`)
  const staging = path.join(root, `.${version}.building-${tag}`)
  try {
    progress(`Downloading ${name} ${version}${artifact.bytes ? ` (${megabytes(artifact.bytes)} MB)` : ''}, once for this computer…`)
    await downloadFile({
      ...artifact,
      url: addressOf(release, artifact),
      file,
      freeBytes,
      signal,
      onTenth: (received, total) => progress(`  ${Math.floor((received * 100) / total)}% of ${megabytes(total)} MB`),
    })
    progress('Unpacking…')
    await unpack(file, staging)
    await swapInto(staging, path.join(root, version), isInstalled)
    progress(`Installed ${name} ${version} in ${Math.round((performance.now() - startedAt) / 1000)}s.`)
  } finally {
    await Promise.all([tryToRemoveFolder(file), tryToRemoveFolder(staging)])
  }
  if (!isInstalled()) throw new Error('the install was not where it was put')
  onPlaced?.()
  for (const other of await readdir(root)) if (isVersionFolder(other) && other !== version) await tryToRemoveFolder(path.join(root, other))
}

/** Removes what the installs of ended processes left behind. */
async function removeLeftovers(root: string) {
  await removeAbandoned(root)
  for (const name of await readdir(root)) {
    const owner = /^\.download-(\d+)-/.exec(name)?.[1]
    if (owner && !isProcessAlive(Number(owner))) await tryToRemoveFolder(path.join(root, name))
  }
}
