/*
 * Imitates a package's installs with folders and a symbolic link, and checks that the updater
 * offers a version put in place while the app runs. `NO_FEED` never has a release, so what is
 * offered comes from the release file behind `startFolder`. The watcher just starts a check; the
 * wrapped port then reads the version and reports it through its events.
 */
import { mkdirSync, mkdtempSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import type { UpdaterPort } from '../port.ts'
import { createAppUpdater } from '../updater.ts'
import { PACKAGE_FOLDER, watchSystemInstalls, withSystemInstalls } from './system-installs.ts'

const NO_FEED: UpdaterPort = {
  configureFeed() {},
  isActive: () => false,
  checkForUpdates: async () => undefined,
  downloadUpdate: () => Promise.reject(new Error('There is no feed')),
  install: () => Promise.reject(new Error('There is no feed')),
  listen() {},
}

test('if the system installs a new version over the running app, an update is offered that only needs a restart', async () => {
  const home = mkdtempSync(path.join(tmpdir(), 'installs-'))
  const startFolder = path.join(home, 'current')
  /** As the package does: a folder of its own for each version, and a link that changes to it at once. */
  const install = (version: string, folder = version) => {
    mkdirSync(path.join(home, folder, 'build'), { recursive: true })
    writeFileSync(path.join(home, folder, 'build/release.json'), JSON.stringify({ version }))
    // The link's target is relative, so it is resolved from `home`. Renaming over the old link
    // swaps it in one step, and `current` is never missing in between.
    symlinkSync(folder, path.join(home, 'next'))
    renameSync(path.join(home, 'next'), startFolder)
  }
  install('2.0.0')
  const [restart, noteRequest] = [vi.fn<() => void>(), vi.fn<(version?: string) => void>()]
  const updater = createAppUpdater(withSystemInstalls(NO_FEED, { runningVersion: '2.0.0', startFolder, restart, noteRequest }), {
    runningVersion: '2.0.0',
  })
  await updater.checkForUpdates()
  expect(updater.status()).toMatchObject({ type: 'inactive' })

  watchSystemInstalls(startFolder, () => void updater.checkForUpdates())
  // The release file already names 2.1.0, but the link leads to `PACKAGE_FOLDER`, which counts as
  // an install still under way, so nothing is offered yet.
  install('2.1.0', PACKAGE_FOLDER)
  await updater.checkForUpdates()
  expect(updater.status()).toMatchObject({ type: 'inactive' })
  install('2.1.0')
  await vi.waitFor(() => expect(updater.status()).toEqual({ type: 'downloaded', version: '2.1.0' }))
  // Another one, while the first still waits for a restart.
  install('2.2.0')
  await vi.waitFor(() => expect(updater.status()).toEqual({ type: 'downloaded', version: '2.2.0' }))
  expect(await updater.installAsksForPassword()).toBe(false)
  expect(await updater.quitAndInstall()).toEqual({ type: 'installing' })
  // The version is read again at the install, so the request names 2.2.0 and not the 2.1.0 offered
  // first.
  expect([restart.mock.calls, noteRequest.mock.calls]).toEqual([[[]], [['2.2.0']]])
})
