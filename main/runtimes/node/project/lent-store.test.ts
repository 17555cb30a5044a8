/*
 * Checks that a project's modules record gets its own store back after another was lent, that runs
 * in one project take turns, and that packages pinned by a lockfile end up in pnpm's setting for
 * exceptions. Each test starts from createProject, which writes a modules record and makes the
 * runtime folder that holds the notes about lent stores. A crash is played by saving the record
 * and the note in the middle of a run and writing them back afterwards.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { mountSilent } from '../../../base/disks/mount-silent.fixture.ts'
import { lookingAtDisks } from '../../../base/disks/silent-disks.ts'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { findOnDisk } from '../../../files/disk/find-on-disk.ts'
import { createChatDisk } from '../../../shell/file-system/chat-disk.fixture.ts'
import { aloneIn, giveBackStores, withLentStore } from './lent-store.ts'
import { modulesRecord } from './modules-record.ts'
import { pinnedPackagesSetting } from './pinned-packages.ts'

/**
 * The recorded store lies outside `chats-store`, so withLentStore really lends instead of calling
 * the run with no settings.
 */
function createProject() {
  const disk = createChatDisk()
  const project = disk.at('app')
  const file = disk.write(path.join(project, 'node_modules/.modules.yaml'), 'storeDir: /persons/v10\nskipped: [a@1.0.0]\n')
  const { runtimeDir } = getWorkspaceConfig()
  mkdirSync(runtimeDir, { recursive: true })
  return { disk, file, project, runtimeDir, store: disk.at('chats-store') }
}

test('the person’s store is back in the record after a failed run, and after a crash at the next start', async () => {
  const { disk, file, project, runtimeDir, store } = createProject()
  const notes = path.join(runtimeDir, 'sandbox/lent-stores')
  const crashed: [string, string][] = []
  // Runs while the store is lent. The record names no hoist pattern, so the setting falls back to
  // an empty list.
  const run = async (settings: Record<string, string>) => {
    expect(modulesRecord(project).storeDir).toBe(path.join(store, 'v11'))
    expect(settings['pnpm_config_hoist_pattern']).toBe('[]')
    for (const held of [file, ...readdirSync(notes).map((name) => path.join(notes, name))]) crashed.push([held, readFileSync(held, 'utf8')])
    throw new Error('pnpm has failed')
  }
  await expect(withLentStore(project, store, run)).rejects.toThrow('pnpm has failed')
  // The record is JSON after the rewrite. `skipped` survives although the schema doesn't list it,
  // because writeStoreDir spreads the raw record.
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ storeDir: '/persons/v10', skipped: ['a@1.0.0'] })

  for (const [held, text] of crashed) disk.write(held, text)
  await giveBackStores(runtimeDir)
  expect(modulesRecord(project).storeDir).toBe('/persons/v10')
  // The record was saved first and stays; the note came second and goes once the store is given
  // back.
  expect(crashed.map(([held]) => existsSync(held))).toEqual([true, false])
})

test('the app starts while the disk with such a project never answers', { tags: 'as-root' }, async () => {
  const { disk, runtimeDir, store } = createProject()
  onTestFinished(lookingAtDisks.from(findOnDisk).give())
  const server = disk.at('Server')
  mountSilent(server)
  const lent = { project: path.join(server, 'app'), store, storeDir: '/persons/v10' }
  // giveBackStores takes any name that ends in `.json`, so this note needs no hash of its project.
  const note = disk.write(path.join(runtimeDir, 'sandbox/lent-stores/app.json'), JSON.stringify(lent))
  const start = performance.now()
  await giveBackStores(runtimeDir)
  // The note has to outlast this start, because it holds the store to put back once the disk
  // answers again.
  expect(existsSync(note)).toBe(true)
  // Whoever touches the disk waits for half a minute, until it is taken away.
  expect(performance.now() - start).toBeLessThan(20_000)
})

test('runs in one project wait for each other', async () => {
  const { project } = createProject()
  const steps: string[] = []
  const run = (name: string) => () =>
    new Promise<void>((resolve) => {
      steps.push(`${name} begins`)
      // The 50 ms give the other run time to begin. Without the lock, `other begins` would come
      // before `one ends`.
      setTimeout(() => resolve(void steps.push(`${name} ends`)), 50)
    })
  await Promise.all([aloneIn(project, run('one')), aloneIn(project, run('other'))])
  expect(steps).toEqual(['one begins', 'one ends', 'other begins', 'other ends'])
})

test('what the lockfile names is exempt from the waiting time, besides the project’s own exceptions', () => {
  const { disk, project } = createProject()
  expect(pinnedPackagesSetting(project)).toEqual({})
  // Only the keys indented by two spaces under `packages` count. The one under `snapshots` comes
  // after that section has ended.
  const lockfile = `importers:
  .:
    dependencies:
      left: { specifier: ^1.0.0, version: 1.0.0 }
packages:

  '@a/b@1.0.0-beta.1':
    resolution: {integrity: sha512-abc}

  left@1.0.0:
    resolution: {integrity: sha512-abc}

snapshots:

  left@1.0.0(right@2.0.0): {}
`
  disk.write(path.join(project, 'pnpm-lock.yaml'), lockfile)
  disk.write(path.join(project, 'pnpm-workspace.yaml'), 'minimumReleaseAgeExclude: ["@me/*"]\n')
  // The project's own exceptions come first, then the lockfile's names in their order there,
  // without quotes.
  const setting = pinnedPackagesSetting(project)['pnpm_config_minimum_release_age_exclude'] ?? ''
  expect(JSON.parse(setting)).toEqual(['@me/*', '@a/b@1.0.0-beta.1', 'left@1.0.0'])
})
