/*
 * Finds, downloads and installs releases from a web folder, as a set of steps that
 * `createReleasePort` calls. `configureFeed` has to run first, since `find` and `isActive` go by
 * the settings that it stores. What `find` returns as newer is the input of `fetchArtifact`, whose
 * staged file in turn goes to `installStagedUpdate`. The checksum from the release file links
 * these steps: it decides whether a download is needed, whether two releases are the same and what
 * the installer is given.
 */
import { mkdir, readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { isNewer } from '@tesselwick/shared/version-order.ts'
import { logger as appLogger } from '../../base/logger.ts'
import { writeWholeFile } from '../../base/files/write-whole-file.ts'
import { readText } from '../../base/files/read-text.ts'
import { diskFailure, downloadFile } from './feed/download.ts'
import { fetchTrusted, trustedAddress, type FeedSettings } from './feed/feed-settings.ts'
import {
  releaseArtifactFor,
  artifactName,
  parseRelease,
  releaseFileName,
  type FeedRelease,
  type ReleaseArtifact,
} from './feed/release-file.ts'
import type { Installer, StagedUpdate } from './installer.ts'
import { publishedSha512, rejectedStagedArtifact, sha512Of } from './linux/checksum.ts'
import { StagedUpdateRejectedError, type UpdaterPort } from './port.ts'
import { createReleasePort, type Fetching, type NoteRequest } from './release-port.ts'

const ASK_LIMIT_MS = 30_000
const MAX_RELEASE_FILE_BYTES = 1024 * 1024

type FeedPortOptions = {
  /** Undefined in a build that doesn't update itself. Read before every check. */
  feed: () => FeedSettings | undefined
  /** The channel that the person chose. */
  channel: () => string | undefined
  /** Called only once, because how the app was installed doesn't change while it runs. */
  installer: () => Promise<Installer | undefined> | Installer | undefined
  cacheRoot: string
  runningVersion: string
  noteRequest: NoteRequest
  platform?: NodeJS.Platform
  arch?: string
  tryAgainMs?: number
  freeBytes?: (folder: string) => Promise<number>
}

/**
 * Carries the settings that the release was found with, so that a later `configureFeed` can't make
 * the download use another server or cache folder.
 */
type Found = { info: FeedRelease; artifact: ReleaseArtifact; feed: FeedSettings }

/** Fetches updates from a plain folder on a web server: a small file for each channel, and the builds that it names. */
export function createFeedPort(options: FeedPortOptions): UpdaterPort {
  const { runningVersion, noteRequest, platform = process.platform, arch = process.arch, tryAgainMs, freeBytes } = options
  const logger = appLogger.scope('appUpdater:feed')
  let feed: FeedSettings | undefined
  let installer: Promise<Installer | undefined> | undefined
  // Keeps the promise and not its result, so calls that overlap share one lookup, and an answer of
  // undefined is remembered too.
  const installerNow = () => (installer ??= Promise.resolve(options.installer()))

  async function newestRelease({ url, channel }: FeedSettings): Promise<FeedRelease | undefined> {
    // The person's channel goes before the one of the build. With `beta` on Linux and arm64 the
    // name is `beta-linux-arm64.yml`. Encoding it below keeps a slash in a channel's name from
    // leading to another folder.
    const name = releaseFileName(options.channel() ?? channel, platform, arch)
    const address = trustedAddress(encodeURIComponent(name), folderOf(url))
    const response = await fetchTrusted(address, { signal: AbortSignal.timeout(ASK_LIMIT_MS) }).catch((cause: unknown) => {
      throw new Error('Couldn’t check for updates. Check your connection, then try again.', { cause })
    })
    // Nothing has been published on this channel yet.
    if (response.status === 404) {
      // The body isn't needed, and leaving it unread would keep the connection occupied.
      await response.body?.cancel()
      return undefined
    }
    if (!response.ok) throw new Error(`Couldn’t check for updates: the server answered ${response.status}.`)
    try {
      return parseRelease(await readText(response, MAX_RELEASE_FILE_BYTES))
    } catch (cause) {
      throw new Error('The server’s answer about updates couldn’t be read.', { cause })
    }
  }

  async function fetchArtifact({ info, artifact, feed: from }: Found, { signal, onProgress }: Fetching): Promise<StagedUpdate> {
    const folder = path.join(options.cacheRoot, from.cacheDirName, 'pending')
    await mkdir(folder, { recursive: true, mode: 0o700 })
    const name = safeName(artifactName(artifact.url))
    const file = path.join(folder, name)
    // The partial file is kept as well, because `downloadFile` continues from its length.
    await removeOthers(folder, [name, `${name}.part`])
    // A file that can't be hashed, for example because it doesn't exist yet, counts as not there.
    // One with the right checksum is used again without asking the server.
    const isThere = (await sha512Of(file).catch(() => undefined)) === artifact.sha512
    // The hashing doesn't watch the signal, so a cancellation during it is noticed here, before
    // anything is requested or prepared.
    signal.throwIfAborted()
    if (!isThere) {
      // An absolute `artifact.url` replaces the feed's folder as the base, so the result has to
      // pass the https check again.
      const address = trustedAddress(artifact.url, folderOf(from.url))
      await downloadFile({
        ask: (how) => fetchTrusted(address, how),
        to: file,
        digest: artifact.sha512,
        size: artifact.size,
        freeBytes,
        onProgress,
        signal,
        tryAgainMs,
      })
    }
    // Runs for a file that was already there too. If it throws, no record is written, so the
    // record names only a build that is complete and prepared.
    await (await installerNow())?.prepare?.(file)
    writeWholeFile(path.join(folder, 'update-info.json'), JSON.stringify({ fileName: name, version: info.version }))
    return { file, info }
  }

  async function installStagedUpdate(staged: StagedUpdate | undefined) {
    if (!staged || (await rejectedStagedArtifact(staged, { platform, logger })) !== undefined) throw new StagedUpdateRejectedError()
    const { file, info } = staged
    // The checksum comes from the release's information and not from the file, so the installer
    // can compare the two.
    const [own, sha512] = [await installerNow(), publishedSha512(info, file)]
    if (!own || sha512 === undefined) throw new Error('This version of Tesselwick can’t be updated.')
    try {
      await own.install(file, sha512)
    } catch (error) {
      // Only a rejected file is deleted, which makes the next fetch download it anew. After other
      // failures it stays, and `fetchArtifact` recognizes it by its checksum.
      if (error instanceof StagedUpdateRejectedError) await rm(file, { force: true })
      throw diskFailure(error) ?? error
    }
  }

  return createReleasePort<Found, StagedUpdate>({
    configureFeed() {
      feed = options.feed()
    },
    isActive: async () => feed !== undefined && (await installerNow()) !== undefined,
    // Finding out how the app was installed takes a while, so skip it in builds that don't update themselves.
    asksForPassword: async () => (options.feed() && (await installerNow())?.asksForPassword) ?? false,
    noteRequest,
    // Has three results: `newer` with all that the download needs, `newest` alone if that release
    // isn't newer than the running one, and an undefined `newest` if there is no feed or nothing
    // is published. A newer release without a fitting artifact is an error, so that it isn't
    // mistaken for being up to date.
    async find() {
      const info = feed && (await newestRelease(feed))
      if (!feed || !info || !isNewer(info.version, runningVersion)) return { newest: info }
      const extension = (await installerNow())?.extension
      const artifact = extension && releaseArtifactFor(info, extension, arch)
      if (!artifact) throw new Error(`Version ${info.version} has nothing to install on this computer.`)
      return { newer: { info, artifact, feed } }
    },
    infoOf: ({ info }) => info,
    // Compares contents and not versions, so a build that was published again under the same
    // version counts as another one.
    isSame: ({ artifact: one }, { artifact: other }) => one.sha512 === other.sha512,
    fetch: fetchArtifact,
    install: installStagedUpdate,
  })
}

const folderOf = (url: string) => (url.endsWith('/') ? url : `${url}/`)

/** Makes sure that the feed can't name a file outside its folder. */
function safeName(name: string): string {
  // The name was decoded before, so an encoded slash is a real one here: `%2e%2e%2fx` arrives as
  // `../x` and is refused for its first dot. An empty name fails too, since the first character is
  // required.
  if (!/^[^./\\][^/\\\0]*$/.test(name)) throw new Error(`An update cannot be called "${name}".`)
  return name
}

/** Otherwise builds that were downloaded but never installed would pile up, and their record would be taken for the new one's. */
async function removeOthers(folder: string, kept: readonly string[]) {
  for (const name of await readdir(folder)) {
    if (!kept.includes(name)) await rm(path.join(folder, name), { recursive: true, force: true })
  }
}
