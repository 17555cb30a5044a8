import { cpSync } from 'node:fs'
import path from 'node:path'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { beforeEach, expect, test } from 'vitest'
import type { AppManifest } from '../../../src/shared/apps/manifest.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { findAppIcon, setAppIcon } from '../icons/own-icon.ts'
import { renameApp } from '../procedures/change-apps.ts'
import { appFingerprint } from './app-fingerprint.ts'
import { appFileOf, appKey, manifestHash } from './app-record.ts'
import { openAppsForTest } from './apps.fixture.ts'
import { appsStore, knownApps, subscribeApps, writeApps } from './apps-store.ts'
import { listApps, loadApp, readAppGuide, readAppSetup } from './read-apps.ts'
import { setAppAccount, writeApp, writeAppGuide, writeAppSetup } from './write-apps.ts'

let config: ReturnType<typeof openAppsForTest>
beforeEach(() => {
  config = openAppsForTest()
})

const notes: AppManifest = { type: 'mcp', url: 'https://mcp.notes.test/mcp', auth: { kind: 'oauth' } }
const site: AppManifest = { type: 'web', url: 'https://notes.test' }
const set = (slug: string, value: unknown) => writeApps(() => ({ ops: [{ t: 'set', key: appKey(slug), value }], result: undefined }))
const reasonOf = async (slug: string) => {
  const loaded = await loadApp(slug)
  return loaded.ok ? 'loaded' : [loaded.error.reason, loaded.error.message]
}

test('a record is read as an app, including fields of later builds', () => {
  const api = { id: ' mail ', type: 'api', url: 'https://api.test', auth: { kind: 'bearer' }, test: { path: '/me' }, colour: 'red' }
  expect(appFileOf(api, ' Read me \n')).toEqual({
    kind: 'app',
    app: {
      id: 'mail',
      guide: 'Read me',
      manifest: { type: 'api', url: 'https://api.test', auth: { kind: 'bearer' }, test: { path: '/me', method: 'GET' } },
      others: { colour: 'red' },
    },
  })
  for (const id of [undefined, 7, ' ']) expect(appFileOf({ ...api, id })).toEqual({ kind: 'none' })
  const message = '" Mail" is not an app id (lowercase letters, digits, and hyphens).'
  expect(appFileOf({ ...api, id: ' Mail' })).toEqual({ kind: 'invalid', id: ' Mail', message })
  const wrong = appFileOf({ ...api, auth: { kind: 'header' }, test: {} }, '', 'APP.md')
  expect(wrong).toMatchObject({ kind: 'invalid', message: expect.stringMatching(/^APP\.md is invalid: auth\.header: .+; test\.path: .+/) })
})

test('only fields about the connection change an app’s hash', () => {
  const same = { auth: { kind: 'oauth' as const }, account: 'robin', url: notes.url, type: 'mcp' as const }
  expect(manifestHash(same)).toBe(manifestHash(notes))
  expect(manifestHash({ ...notes, service: 'notion' })).not.toBe(manifestHash(notes))
})

test('apps are listed by name, and damaged ones are reported', async () => {
  await writeApp({ slug: 'zebra', name: 'Zebra', guide: '', manifest: site })
  await writeApp({ slug: 'apple', name: 'apple', guide: '', manifest: notes })
  await set('nameless', { guide: '', setup: site })
  await set('broken', { name: 'Broken', setup: { type: 'fax' } })
  const { apps, invalid } = await listApps()
  expect(apps.map(({ name }) => name)).toEqual(['apple', 'Zebra'])
  expect(apps[0]).toEqual({ slug: 'apple', name: 'apple', manifest: notes, manifestHash: manifestHash(notes) })
  expect(invalid).toEqual([
    { slug: 'broken', message: expect.stringMatching(/^The setup is invalid: type: /) },
    { slug: 'nameless', message: '"nameless" has no name.' },
  ])
  expect(await reasonOf('nameless')).toEqual(['not-found', 'No app is "nameless". `tesselwick app list` lists the apps set up here.'])
  expect(await reasonOf('broken')).toEqual(['invalid-manifest', invalid[0]?.message])
  expect(await reasonOf('../x')).toEqual(['invalid-slug', '"../x" is not an app id (lowercase letters, digits, and hyphens).'])
})

test('an app that is set up again keeps the person’s and later builds’ changes', async () => {
  const notion = { slug: 'notes', name: 'Notes', guide: 'First', manifest: notes }
  expect(await writeApp(notion)).toBe('Notes')
  expect(await writeApp({ ...notion, slug: 'notes-2' })).toBe('Notes 2')
  await set('notes', { name: 'Mine', guide: 'Own words', pinned: true, setup: { ...notes, service: 'notion', colour: 'red' } })
  expect(await writeApp({ ...notion, manifest: site })).toBe('Mine')
  expect([await readAppGuide('notes'), await readAppSetup('notes')]).toEqual(['Own words', { ...site, colour: 'red' }])
  await writeApp({ ...notion, guide: 'Second', replacesGuide: true })
  await writeAppGuide('notes', ' ')
  expect(await readAppGuide('notes')).toBeNull()
  await writeApp(notion)
  expect(await readAppGuide('notes')).toBe('First')
  expect(await writeApps((store) => ({ ops: [], result: store.get(appKey('notes')) }))).toMatchObject({ name: 'Mine', pinned: true })
  await writeAppSetup('notes', { ...site, id: 'another' })
  expect(await readAppSetup('notes')).toEqual(site)
})

test('if an app cannot be saved, it stays as it was', async () => {
  await writeApp({ slug: 'notes', name: 'Notes', guide: '', manifest: notes })
  await expect(writeAppSetup('notes', { type: 'fax' })).rejects.toThrow('The setup is invalid: ')
  await expect(writeAppSetup('notes', { ...notes, url: 'file:///etc/passwd' })).rejects.toThrow('not a web address')
  await expect(writeAppGuide('none', 'x')).rejects.toThrow('No app is "none", so there is no guide to write.')
  await expect(writeAppSetup('none', site)).rejects.toThrow('No app is "none", so there is no setup to write.')
  await expect(setAppAccount('none', 'robin')).rejects.toThrow('No app is "none".')
  expect(await readAppSetup('notes')).toEqual(notes)
})

test('naming an app’s account changes nothing that sessions would have to be told', async () => {
  await writeApp({ slug: 'notes', name: 'Notes', guide: '', manifest: notes })
  const before = await appFingerprint('notes')
  expect(await setAppAccount('notes', 'robin')).toEqual({ ...notes, account: 'robin' })
  expect(await setAppAccount('notes')).toEqual(notes)
  expect(await appFingerprint('notes')).toBe(before)
  await writeAppGuide('notes', 'Ask by name.')
  expect(await appFingerprint('notes')).not.toBe(before)
})

test('simultaneous writes see each other’s changes, on every computer', async () => {
  let heard = 0
  const stop = await subscribeApps(() => heard++)
  const names = await Promise.all(
    ['one', 'two', 'Wrong', 'three'].map((slug) => writeApp({ slug, name: 'Mail', guide: '', manifest: site }).catch(() => 'refused')),
  )
  expect(names).toEqual(['Mail', 'Mail 2', 'refused', 'Mail 3'])
  expect(heard).toBe(3)
  stop()
  openAppsForTest({ rootDir: config.rootDir })
  expect(await knownApps()).toEqual(new Set(['one', 'two', 'three']))
  await writeAppGuide('one', 'From elsewhere')
  setWorkspaceConfig(config)
  await writeAppGuide('two', 'From here')
  expect([await readAppGuide('one'), await readAppGuide('two')]).toEqual(['From elsewhere', 'From here'])
})

test('a guide and a new name that two computers write at once both stay, in whichever order they arrive', async () => {
  await writeApp({ slug: 'notes', name: 'Notes', guide: 'Old', manifest: notes })
  const elsewhere = openAppsForTest()
  /** Copies what one computer wrote to the other's folder, like a sync service. */
  const bring = (from: WorkspaceConfig, to: WorkspaceConfig) => {
    const fileOf = ({ rootDir }: WorkspaceConfig) => path.join(workspaceLayout(rootDir).devicesDir, from.deviceId)
    cpSync(fileOf(from), fileOf(to), { recursive: true })
  }
  bring(config, elsewhere)
  await writeAppGuide('notes', 'Ask by name.')
  setWorkspaceConfig(config)
  await renameApp('notes', 'Work notes')
  bring(elsewhere, config)
  bring(config, elsewhere)
  for (const each of [config, elsewhere]) {
    setWorkspaceConfig(each)
    await (await appsStore()).look()
    expect((await appsStore()).get(appKey('notes'))).toEqual({ name: 'Work notes', guide: 'Ask by name.', setup: notes })
  }
})

test('an icon is deleted with its app, and not used for the next one with that name', async () => {
  await writeApp({ slug: 'notes', name: 'Notes', guide: '', manifest: notes })
  await setAppIcon('notes', { fileName: 'icon.svg', bytes: Buffer.from('<svg/>') })
  await writeAppSetup('notes', site)
  expect(await findAppIcon('notes')).toEqual({ fileName: 'icon.svg', bytes: Buffer.from('<svg/>') })
  await writeApps(() => ({ ops: [{ t: 'del', key: appKey('notes') }], result: undefined }))
  await writeApp({ slug: 'notes', name: 'Notes', guide: '', manifest: notes })
  expect(await findAppIcon('notes')).toBeUndefined()
})
