import { mkdir, readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { isNewer } from '@tesselwick/shared/version-order.ts'
import { logger as appLogger } from '../../base/logger.ts'
import { writeWholeFile } from '../../base/write-whole-file.ts'
import { readText } from '../../providers/proxy/read-text.ts'
import { downloadFile } from './feed/download.ts'
import { trustedAddress, type FeedSettings } from './feed/feed-settings.ts'
import { artifactFor, artifactName, parseRelease, releaseFileName, type FeedRelease, type ReleaseArtifact } from './feed/release-file.ts'
import type { Installer, StagedUpdate } from './installer.ts'
import { publishedSha512, rejectedStagedArtifact, sha512Of } from './linux/checksum.ts'
import { StagedUpdateRejectedError, type UpdaterEvents, type UpdaterPort } from './port.ts'

const ASK_LIMIT_MS = 30_000
const MAX_RELEASE_FILE_BYTES = 1024 * 1024

export type FeedPortOptions = {
  /** None in a build that does not update itself. Read before every check. */
  feed: () => FeedSettings | undefined
  /** The one that the person chose. */
  channel: () => string | undefined
  installer: () => Promise<Installer | undefined> | Installer | undefined
  cacheRoot: string
  runningVersion: string
  /** The version that an install the person asked for is about to put in place; nothing when it fell through. */
  noteRequest: (version: string | undefined) => void
  platform?: NodeJS.Platform
  arch?: string
  tryAgainMs?: number
  freeBytes?: (folder: string) => Promise<number>
}

type Found = { info: FeedRelease; artifact: ReleaseArtifact }
type Running = { sha512: string; control: AbortController; done: Promise<void> }

/** Updates from a plain folder on a web server: a small file for each channel, and the builds that it names. */
export function createFeedPort(options: FeedPortOptions): UpdaterPort {
  const { runningVersion, noteRequest, platform = process.platform, arch = process.arch } = options
  const logger = appLogger.scope('appUpdater:feed')
  let events: UpdaterEvents | undefined
  let feed: FeedSettings | undefined
  let installer: Promise<Installer | undefined> | undefined
  let found: Found | undefined
  let running: Running | undefined
  let staged: StagedUpdate | undefined

  /** One that fits is found once: how the app came here does not change while it runs. */
  const installerNow = () => (installer ??= Promise.resolve(options.installer()))
  function configureFeed() {
    feed = options.feed()
  }

  async function newestRelease({ url, channel }: FeedSettings): Promise<FeedRelease | undefined> {
    const name = releaseFileName(options.channel() ?? channel, platform, arch)
    const address = trustedAddress(encodeURIComponent(name), folderOf(url))
    const response = await fetch(address, { cache: 'no-store', signal: AbortSignal.timeout(ASK_LIMIT_MS) }).catch((cause: unknown) => {
      throw new Error('Tesselwick could not ask for updates. Check your connection, then try again.', { cause })
    })
    trustedAddress(response.url)
    // Nothing was published on this channel yet.
    if (response.status === 404) {
      await response.body?.cancel()
      return undefined
    }
    if (!response.ok) throw new Error(`Tesselwick could not ask for updates: the server answered ${response.status}.`)
    try {
      return parseRelease(await readText(response, MAX_RELEASE_FILE_BYTES))
    } catch (cause) {
      throw new Error('What the server tells of updates could not be read.', { cause })
    }
  }

  async function check(): Promise<Found | FeedRelease | undefined> {
    if (!feed) return undefined
    const info = await newestRelease(feed)
    if (!info || !isNewer(info.version, runningVersion)) return info
    const extension = (await installerNow())?.extension
    const artifact = extension && artifactFor(info, extension, arch)
    if (!artifact) throw new Error(`Version ${info.version} has nothing to install on this computer.`)
    return { info, artifact }
  }

  function downloadUpdate(): Promise<void> {
    if (!found || !feed) return Promise.reject(new Error('There is no update to download'))
    const { sha512 } = found.artifact
    if (running?.sha512 === sha512) return running.done
    // A newer release takes the place of one that is still on its way.
    running?.control.abort()
    const control = new AbortController()
    const own: Running = { sha512, control, done: fetchUpdate(found, feed, control.signal) }
    running = own
    const isOver = () => {
      if (running === own) running = undefined
    }
    own.done.then(isOver, (error: unknown) => {
      isOver()
      if (!control.signal.aborted) events?.failed(asError(error), 'download')
    })
    return own.done
  }

  async function fetchUpdate({ info, artifact }: Found, { url, cacheDirName }: FeedSettings, signal: AbortSignal) {
    staged = undefined
    const folder = path.join(options.cacheRoot, cacheDirName, 'pending')
    await mkdir(folder, { recursive: true, mode: 0o700 })
    const name = safeName(artifactName(artifact.url))
    const file = path.join(folder, name)
    await removeOthers(folder, [name, `${name}.part`])
    const isThere = (await sha512Of(file).catch(() => undefined)) === artifact.sha512
    signal.throwIfAborted()
    if (!isThere) {
      // The name may stand for another build by now: what is there is replaced only by a whole one.
      let told = -1
      await downloadFile({
        tryAgainMs: options.tryAgainMs,
        freeBytes: options.freeBytes,
        address: trustedAddress(artifact.url, folderOf(url)),
        to: file,
        sha512: artifact.sha512,
        size: artifact.size,
        signal,
        onProgress(percent) {
          if (signal.aborted || Math.floor(percent) === told) return
          told = Math.floor(percent)
          events?.progress(told)
        },
      })
    }
    await (await installerNow())?.prepare?.(file)
    signal.throwIfAborted()
    writeWholeFile(path.join(folder, 'update-info.json'), JSON.stringify({ fileName: name, sha512: artifact.sha512 }))
    staged = { file, info }
    events?.downloaded(info)
  }

  async function installStagedUpdate(automatic: boolean) {
    const update = staged
    const rejected = await rejectedStagedArtifact(update, { platform, logger })
    if (rejected !== undefined || !update) {
      staged = undefined
      throw new StagedUpdateRejectedError()
    }
    const [own, sha512] = [await installerNow(), publishedSha512(update.info, update.file)]
    if (!own || sha512 === undefined) throw new Error('This copy of the app cannot be updated')
    if (!automatic) noteRequest(update.info.version)
    try {
      await own.install(update.file, sha512)
    } catch (error) {
      if (!automatic) noteRequest(undefined)
      if (error instanceof StagedUpdateRejectedError) {
        staged = undefined
        await rm(update.file, { force: true })
      }
      throw error
    }
  }

  return {
    configureFeed,
    isActive: async () => feed !== undefined && (await installerNow()) !== undefined,
    async checkForUpdates({ download }) {
      let answer: Awaited<ReturnType<typeof check>>
      try {
        answer = await check()
      } catch (error) {
        events?.failed(asError(error), 'check')
        throw error
      }
      if (!answer || !('artifact' in answer)) {
        events?.notAvailable()
        return answer && { isUpdateAvailable: false, updateInfo: answer }
      }
      found = answer
      events?.available(answer.info)
      return { isUpdateAvailable: true, updateInfo: answer.info, ...(download && { download: downloadUpdate() }) }
    },
    downloadUpdate,
    install: ({ automatic }) => installStagedUpdate(automatic),
    asksForPassword: async () => (await installerNow())?.asksForPassword ?? false,
    listen(given) {
      events = given
    },
  }
}

const folderOf = (url: string) => (url.endsWith('/') ? url : `${url}/`)
const asError = (error: unknown) => (error instanceof Error ? error : new Error(String(error)))

/** The feed names the file, and nothing outside its folder. */
function safeName(name: string): string {
  if (!/^[^./\\][^/\\\0]*$/.test(name)) throw new Error(`An update cannot be called "${name}"`)
  return name
}

/** Builds that were downloaded and never installed would pile up. */
async function removeOthers(folder: string, kept: readonly string[]) {
  for (const name of await readdir(folder)) {
    if (!kept.includes(name) && name !== 'update-info.json') await rm(path.join(folder, name), { recursive: true, force: true })
  }
}
