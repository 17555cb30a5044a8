/*
 * Drives the updater and the feed port against a local HTTP server and a temporary cache folder,
 * so that checks, downloads and resumed downloads use actual requests and files. `createScene`
 * gives a test its own server, cache and updater. The test then changes the shared `feed` object,
 * which the server reads at each request, to decide what happens next. Installing is replaced by a
 * function that records the bytes it was given. Published statuses collect in `told`, while
 * `until` polls the current one.
 */
import { createHash, randomBytes } from 'node:crypto'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { UpdateStatus } from '../../../src/shared/updates.ts'
import { publisher } from '../../base/publisher.ts'
import { createFeedPort } from './feed-port.ts'
import { createAppUpdater, type UpdaterHooks } from './updater.ts'

const SIZE = 300_000
const ARTIFACTS = new Map<string, Buffer>()
/**
 * `set` returns the map, so the random bytes of a version are made once and then reused. The hash
 * in the feed, the download and the expected install therefore agree across tests.
 */
const artifactOf = (version: string) => ARTIFACTS.get(version) ?? ARTIFACTS.set(version, randomBytes(SIZE)).get(version)!
const sha512 = (bytes: Buffer) => createHash('sha512').update(bytes).digest('base64')

/** A local feed with one release at a time, and an app of version 1.0.0 that follows it. */
async function createScene(given: { hooks?: Partial<UpdaterHooks>; freeBytes?: () => Promise<number> } = {}) {
  const feed = {
    version: '1.2.0' as string | undefined,
    /** Replaces the response to a request for the build. */
    send: undefined as ((response: ServerResponse, rest: Buffer) => void) | undefined,
    isDown: false,
    /** The next request for the build is refused. */
    refuses: false,
    /** What the feed says about the build, if that is wrong. */
    claims: {} as { name?: string; size?: number },
    downloads: [] as { version: string; from: number }[],
  }
  const server = createServer(({ url = '', headers }, response) => {
    // Closes the connection without a response, so the client sees a network failure and not a
    // status code.
    if (feed.isDown) return void response.destroy()
    if (url.endsWith('.yml')) {
      // Any other channel or system gets a 404, and so does a feed whose `version` is undefined.
      if (url !== '/releases/latest-linux.yml' || !feed.version) return void response.writeHead(404).end()
      // A test can falsify the name and the size. The hash remains that of the 300,000 bytes
      // actually served.
      const { name = `Tesselwick-${feed.version}-x64.AppImage`, size = SIZE } = feed.claims
      return void response.end(
        `version: ${feed.version}\nfiles:\n  - url: ${name}\n    sha512: ${sha512(artifactOf(feed.version))}\n    size: ${size}\n`,
      )
    }
    // The version comes from the requested name and not from `feed.version`, so a build can still
    // be fetched after the feed has moved on.
    const version = /-([\d.]+)-x64/.exec(url)![1]
    // `bytes=100000-` gives 100000. Without a range header the build is sent from 0.
    const from = Number(/bytes=(\d+)-/.exec(headers.range ?? '')?.[1] ?? 0)
    // Noted before the refusal below, so `downloads` counts refused requests too.
    feed.downloads.push({ version, from })
    if (feed.refuses) {
      feed.refuses = false
      return void response.writeHead(503).end()
    }
    // Continuing at 100,000 is answered with 206 and `bytes 100000-299999/300000`; the last
    // position is one less than the size.
    response.writeHead(from ? 206 : 200, from ? { 'content-range': `bytes ${from}-${SIZE - 1}/${SIZE}` } : {})
    const rest = artifactOf(version).subarray(from)
    if (feed.send) feed.send(response, rest)
    else response.end(rest)
  })
  // Port 0 lets the system pick a free one, so that scenes don't compete for the same port.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  // `close` alone waits for open connections to end, such as one whose response a test has left
  // unfinished.
  onTestFinished(() => server.close().closeAllConnections())
  const { port } = server.address() as AddressInfo

  const cacheRoot = mkdtempSync(path.join(tmpdir(), 'updates-'))
  const pending = path.join(cacheRoot, 'cache/pending')
  const installed: string[] = []
  const requested: (string | undefined)[] = []
  // Reads the file during the install, so that later changes in the cache can't alter what the
  // tests compare.
  const install = vi.fn<(file: string) => Promise<void>>(async (file) => void installed.push(readFileSync(file, 'base64')))
  const updaterPort = createFeedPort({
    feed: () => ({ url: `http://127.0.0.1:${port}/releases`, channel: 'latest', cacheDirName: 'cache' }),
    channel: () => undefined,
    installer: () => ({ extension: '.AppImage', install }),
    cacheRoot,
    runningVersion: '1.0.0',
    noteRequest: (version) => void requested.push(version),
    platform: 'linux',
    arch: 'x64',
    tryAgainMs: 1,
    freeBytes: given.freeBytes,
  })
  const withdrawQuit = vi.fn<() => void>()
  // The test's hooks are spread last, so they override the defaults given here.
  const updater = createAppUpdater(updaterPort, { runningVersion: '1.0.0', withdrawQuit, ...given.hooks })
  const told: UpdateStatus[] = []
  onTestFinished(publisher.subscribe('updates.status', ({ status }) => void told.push(status)))
  const until = (type: UpdateStatus['type']) => vi.waitFor(() => expect(updater.status()?.type).toBe(type))
  // Leaves out the record that lies beside the download. Throws if `pending` doesn't exist, so an
  // empty list also means that the folder is there.
  const files = () => readdirSync(pending).filter((name) => name !== 'update-info.json')
  const stage = async () => {
    await updater.checkForUpdates()
    await until('downloaded')
  }
  return { feed, files, install, installed, pending, requested, stage, told, until, updater, withdrawQuit }
}

test('a release is downloaded automatically and installed when the person asks, and two clicks have one result', async () => {
  const { feed, installed, requested, stage, told, updater } = await createScene()
  await stage()
  // Ignores the order and any repeats, since `downloading` may be published many times.
  expect(told.map(({ type }) => type)).toEqual(expect.arrayContaining(['checking', 'available', 'downloading', 'downloaded']))
  expect(updater.facts()).toMatchObject({ type: 'ready', version: '1.2.0' })
  // Checking again leaves the update ready, and doesn't download anything twice.
  await updater.checkForUpdates()
  expect(updater.status()).toEqual({ type: 'downloaded', version: '1.2.0' })

  // The second call begins before the first has ended. Both report success, yet the installer must
  // have run once.
  const outcomes = await Promise.all([updater.quitAndInstall(), updater.quitAndInstall()])
  expect(outcomes).toEqual([{ type: 'installing' }, { type: 'installing' }])
  expect(installed).toEqual([artifactOf('1.2.0').toString('base64')])
  // A click after the install has been handed over gets the same answer, and `requested` still has
  // a single entry.
  expect(await updater.quitAndInstall()).toEqual({ type: 'installing' })
  expect(requested).toEqual(['1.2.0'])
  expect(feed.downloads).toHaveLength(1)
  expect(updater.status()).toEqual({ type: 'installing', notifyUser: true })
})

test('if a newer release appears at the click, that one is installed', async () => {
  const { feed, files, installed, stage, updater } = await createScene()
  await stage()
  // Changed after 1.2.0 was staged, so 1.3.0 can only be found if the click checks the feed again.
  feed.version = '1.3.0'
  expect(await updater.quitAndInstall()).toEqual({ type: 'installing' })
  expect(installed).toEqual([artifactOf('1.3.0').toString('base64')])
  // The build of 1.2.0 must be gone from the cache as well, not just passed over.
  expect(files()).toEqual(['Tesselwick-1.3.0-x64.AppImage'])
})

test('a release that takes too long to download can be installed later, and nothing is installed now', async () => {
  const { feed, install, stage, until, updater } = await createScene({ hooks: { downloadWaitMs: 100 } })
  await stage()
  feed.version = '1.3.0'
  // Set once the server has sent the first 1000 bytes. Until it is called, the response stays
  // open, which keeps the download running beyond the 100 ms that the click waits.
  let finish = () => {}
  feed.send = (response, rest) => {
    response.write(rest.subarray(0, 1000))
    finish = () => response.end(rest.subarray(1000))
  }
  expect(await updater.quitAndInstall()).toEqual({ type: 'deferred', version: '1.3.0' })
  expect(install).not.toHaveBeenCalled()
  // The deferred download was not aborted, so the rest of the same response completes it and the
  // next click can install it.
  finish()
  await until('downloaded')
  expect(await updater.quitAndInstall()).toEqual({ type: 'installing' })
})

test('an interrupted download continues where it stopped', async () => {
  const { feed, stage, files } = await createScene()
  // Works for one response: it clears itself, and has the following request refused with a 503.
  feed.send = (response, rest) => {
    feed.refuses = true
    feed.send = undefined
    // The 50 ms let the client take in what was written before the connection breaks. The exact
    // position expected below depends on that.
    response.write(rest.subarray(0, 100_000), () => setTimeout(() => response.destroy(), 50))
  }
  await stage()
  // The first request starts at 0 and breaks off at 100,000. The second asks for the rest and is
  // refused, and the third asks from the same position, so a refusal doesn't cost the part already
  // saved.
  expect(feed.downloads.map(({ from }) => from)).toEqual([0, 100_000, 100_000])
  expect(files()).toEqual(['Tesselwick-1.2.0-x64.AppImage'])
})

test('a partial download from an earlier run is only continued if it is the same build', async () => {
  const { feed, files, pending, stage } = await createScene()
  mkdirSync(pending, { recursive: true })
  // Has the name of a partial download of this release, but holds zeros where the build has random
  // bytes.
  writeFileSync(path.join(pending, 'Tesselwick-1.2.0-x64.AppImage.part'), Buffer.alloc(1000))
  await stage()
  // Continued at 1000, the file reaches the right length but begins with the zeros, so its hash is
  // wrong and the build is fetched again from 0.
  expect(feed.downloads.map(({ from }) => from)).toEqual([1000, 0])
  expect(files()).toEqual(['Tesselwick-1.2.0-x64.AppImage'])
})

test.each([
  {
    name: 'never gets whole',
    send: (response: ServerResponse, rest: Buffer) => void response.write(rest.subarray(0, 10), () => response.destroy()),
    message: 'The download was interrupted. Check for updates to resume it.',
  },
  {
    name: 'is not what was published',
    // Has the right length, so the size gives nothing away and the content has to be checked.
    send: (response: ServerResponse, rest: Buffer) => void response.end(Buffer.alloc(rest.length)),
    message: 'What was downloaded isn’t the update that was published. Check for updates to try again.',
  },
  {
    name: 'does not fit on the disk',
    // Far less than the 300,000 bytes that the feed announces.
    freeBytes: async () => 1000,
    message: 'There isn’t enough free space on the disk for the update.',
  },
])('a download that $name is explained in one sentence, and nothing is installed', async ({ send, freeBytes, message }) => {
  const { feed, files, install, until, updater } = await createScene({ freeBytes })
  // Where a case has a `send`, it stays set, so that further attempts meet the same response and
  // the updater has to give up.
  feed.send = send
  await updater.checkForUpdates({ notify: true })
  await until('error')
  expect(updater.status()).toEqual({ type: 'error', message, notifyUser: true })
  // A `.part` file may stay for a later attempt. What must not appear is a file under the build's
  // final name.
  expect(files().filter((name) => !name.endsWith('.part'))).toEqual([])
  expect(updater.facts()).toEqual({ type: 'none' })
  // The click tries once more. It fails, or reports that the download is still running.
  expect(['failed', 'deferred']).toContain((await updater.quitAndInstall()).type)
  expect(install).not.toHaveBeenCalled()
})

// The sizes are one byte off the 300,000 served, or far beyond any free space. In the fourth name,
// `%2F` decodes to a slash, so `..%2Fapp` would lead out of its folder. The fifth is a full
// address without encryption, on a host other than the feed's.
test.each([
  ['a smaller build than it has', { size: SIZE - 1 }, /isn’t the update that was published/],
  ['a larger build than it has', { size: SIZE + 1 }, /interrupted|shorter file/],
  ['a build larger than any disk', { size: 1e15 }, /isn’t enough free space/],
  ['a build in another folder', { name: 'new/..%2Fapp-1.2.0-x64.AppImage' }, /cannot be called/],
  ['a build that comes in the clear', { name: 'http://feed.example/app-1.2.0-x64.AppImage' }, /https only|interrupted/],
])('a feed with %s writes nothing to the disk', async (_name, claims, message) => {
  const { feed, files, until, updater } = await createScene()
  feed.claims = claims
  await updater.checkForUpdates({ notify: true })
  await until('error')
  expect(updater.status()).toMatchObject({ message: expect.stringMatching(message) as string })
  // Partial files are tolerated here too; the check is that no build was completed.
  expect(files().filter((name) => !name.endsWith('.part'))).toEqual([])
})

test('a build that was changed on the disk is refused and downloaded again', async () => {
  const { files, install, pending, stage, updater, withdrawQuit } = await createScene()
  await stage()
  // Done after the download was verified, so the change can only be noticed by checking the file
  // again at the install.
  writeFileSync(path.join(pending, files()[0]), 'something else')
  const message = expect.stringContaining("doesn't match the one that was published") as string
  expect(await updater.quitAndInstall()).toEqual({ type: 'failed', message })
  expect(updater.status()).toMatchObject({ type: 'error', message, notifyUser: true })
  // The refused file is deleted, the installer was never called, and the quit is withdrawn once so
  // that the app goes on running.
  expect([files(), install.mock.calls, withdrawQuit.mock.calls.length]).toEqual([[], [], 1])
  // Reaches `downloaded` only by fetching the build again, since the refused file is no longer
  // there.
  await stage()
  expect(await updater.quitAndInstall()).toEqual({ type: 'installing' })
})

test('without a connection, a downloaded update can still be installed', async () => {
  const { feed, stage, told, updater } = await createScene()
  await stage()
  // Makes the check at the click fail. With a build already staged, that must neither stop the
  // install nor be published as an error.
  feed.isDown = true
  expect(await updater.quitAndInstall()).toEqual({ type: 'installing' })
  expect(told.map(({ type }) => type)).not.toContain('error')
})

test('a failed installation does not change the app, and can be repeated', async () => {
  const restore = vi.fn<() => void>()
  const { install, requested, stage, updater, withdrawQuit } = await createScene({ hooks: { farewell: async () => restore } })
  await stage()
  // Fails a single time; the second click gets the scene's usual function again.
  install.mockRejectedValueOnce(new Error('The folder is read-only'))
  expect(await updater.quitAndInstall()).toEqual({ type: 'failed', message: 'The folder is read-only' })
  // The farewell is undone and the quit withdrawn, once each. The `undefined` after 1.2.0 takes
  // back the noted request, because that install didn't happen.
  expect([restore.mock.calls.length, withdrawQuit.mock.calls.length, requested]).toEqual([1, 1, ['1.2.0', undefined]])
  expect(updater.facts()).toMatchObject({ type: 'ready' })
  expect(await updater.quitAndInstall()).toEqual({ type: 'installing' })
})

test('canceling the quit keeps the update ready, and a restart by the person replaces an automatic one', async () => {
  const confirmQuit = vi.fn<() => Promise<boolean>>(async () => false)
  const { install, stage, updater } = await createScene({ hooks: { confirmQuit } })
  await stage()
  expect(await updater.quitAndInstall()).toEqual({ type: 'quit-canceled' })
  expect(updater.status()).toEqual({ type: 'downloaded', version: '1.2.0' })

  confirmQuit.mockResolvedValue(true)
  // Brings a `confirm` of its own that refuses, while `confirmQuit` now agrees. The person's call
  // starts before this one has ended and must not share its outcome, or it would report
  // `quit-canceled` too.
  const byItself = updater.quitAndInstall({ type: 'automatic', confirm: () => false })
  const byPerson = updater.quitAndInstall()
  expect([await byItself, await byPerson]).toEqual([{ type: 'quit-canceled' }, { type: 'installing' }])
  expect(install).toHaveBeenCalledOnce()
})

// The app runs 1.0.0. An undefined version makes the server answer 404, which must count as having
// no release, not as a failed check.
test.each([
  ['an older release', '0.9.0'],
  ['the running one', '1.0.0'],
  ['nothing yet', undefined],
])('if the feed has %s, there is nothing to install', async (_name, version) => {
  const { feed, updater } = await createScene()
  feed.version = version
  await updater.checkForUpdates({ notify: true })
  expect(updater.status()).toEqual({ type: 'not-available', notifyUser: true })
  expect(await updater.quitAndInstall()).toEqual({ type: 'no-update' })
})
