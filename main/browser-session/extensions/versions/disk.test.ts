import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { developer, derOf, idOf, makePackage } from '../packages/signed-package.fixture.ts'
import type { CheckedPackage } from '../packages/verify-package.ts'
import { describeVersion } from './describe.ts'
import { addVersion, clearAside, restoreReplacedVersions, readInstalls, removeInstall, removeOtherVersions } from './disk.ts'

/** The process is killed after this many changes to the disk. */
let steps = Infinity
let taken = 0
/** Makes it fail to move a new version into place. */
let isRefused = false
vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof import('node:fs/promises')>()
  const counted = <Call extends (...args: never[]) => Promise<unknown>>(call: Call) =>
    (async (...args: Parameters<Call>) => {
      if (++taken > steps) return new Promise(() => {})
      return call(...args)
    }) as unknown as Call
  const rename: typeof real.rename = async (from, to) => {
    if (isRefused && /aside.[\da-f-]{36}$/.test(String(from))) throw new Error('The disk is full')
    return real.rename(from, to)
  }
  return { ...real, rename: counted(rename), rm: counted(real.rm), mkdir: counted(real.mkdir), writeFile: counted(real.writeFile) }
})

const ID = idOf(developer)

function newExtensionsDir() {
  const folder = mkdtempSync(path.join(tmpdir(), 'extensions-'))
  onTestFinished(() => {
    steps = Infinity
    isRefused = false
    rmSync(folder, { recursive: true, force: true })
  })
  return path.join(folder, 'extensions')
}

async function packed(version: string, mark = '', manifest: object = {}): Promise<CheckedPackage> {
  const text = JSON.stringify({ name: 'A', version, manifest_version: 3, ...manifest })
  const { bytes } = await makePackage({ files: { 'manifest.json': text, 'mark.txt': mark, 'last.txt': 'whole' } })
  // The checks have their own tests.
  return { archive: bytes.subarray(12 + new DataView(bytes.buffer).getUint32(8, true)), key: derOf(developer) }
}

async function versionsOf(extensionsDir: string) {
  const installs = await readInstalls(extensionsDir)
  return installs?.get(ID)?.map(({ path: folder, version }) => {
    expect(readFileSync(path.join(folder, 'last.txt'), 'utf8')).toBe('whole')
    return `${version} ${readFileSync(path.join(folder, 'mark.txt'), 'utf8')}`
  })
}

test('versions are stored side by side, newest first, and others are deleted, finally the whole extension', async () => {
  const extensionsDir = newExtensionsDir()
  expect(await readInstalls(extensionsDir)).toEqual(new Map())
  const older = await addVersion(extensionsDir, ID, await packed('1.9', 'first'))
  const newer = await addVersion(extensionsDir, ID, await packed('1.10', 'second'))
  expect(older.path).toBe(path.join(extensionsDir, ID, '1.9_0'))
  mkdirSync(path.join(extensionsDir, 'Temp'))
  mkdirSync(path.join(extensionsDir, ID, '7_0'))
  expect(Array.from((await readInstalls(extensionsDir)) ?? [])).toEqual([[ID, [newer, older]]])
  await addVersion(extensionsDir, ID, await packed('1.9', 'again'))
  expect(await versionsOf(extensionsDir)).toEqual(['1.10 second', '1.9 again'])
  await removeOtherVersions([newer, older], [null, newer])
  expect(await versionsOf(extensionsDir)).toEqual(['1.10 second'])
  await removeInstall(extensionsDir, ID)
  expect(await readInstalls(extensionsDir)).toEqual(new Map())
  expect(readdirSync(`${extensionsDir}-aside`)).toEqual([])
  rmSync(extensionsDir, { recursive: true })
  writeFileSync(extensionsDir, '')
  expect(await readInstalls(extensionsDir)).toBeNull()
})

test('a version that is refused, or cannot be moved into place, does not change what was there', async () => {
  const extensionsDir = newExtensionsDir()
  await addVersion(extensionsDir, ID, await packed('1.0', 'first'))
  const old = await packed('1.0', 'second', { manifest_version: 2 })
  await expect(addVersion(extensionsDir, ID, old)).rejects.toThrow('made for older browsers')
  const asking = await packed('1.0', 'second', { permissions: ['tabs'] })
  const refusal = ({ permissions }: { permissions: string[] }) => `asks for ${permissions.join()}`
  await expect(addVersion(extensionsDir, ID, asking, refusal)).rejects.toThrow('asks for tabs')
  isRefused = true
  await expect(addVersion(extensionsDir, ID, asking)).rejects.toThrow('The disk is full')
  expect(await versionsOf(extensionsDir)).toEqual(['1.0 first'])
  expect(readdirSync(`${extensionsDir}-aside`)).toEqual([])
})

test('whenever the app is killed during an update, the next start has a complete version and no leftovers', async () => {
  const packages = { old: await packed('1.0', 'old'), same: await packed('1.0', 'new'), next: await packed('2.0', 'new') }
  const template = newExtensionsDir()
  const { manifest } = await addVersion(template, ID, packages.old)
  const seen = new Set<string>()
  for (const [name, added] of Object.entries({ same: packages.same, next: packages.next })) {
    for (let killedAfter = 0, isDone = false; !isDone; killedAfter++) {
      const extensionsDir = newExtensionsDir()
      cpSync(template, extensionsDir, { recursive: true })
      const before = { manifest, path: path.join(extensionsDir, ID, '1.0_0'), version: '1.0' }
      taken = 0
      steps = killedAfter
      const updating = addVersion(extensionsDir, ID, added).then((version) => removeOtherVersions([before, version], [version]))
      isDone = await Promise.race([updating.then(() => true), vi.waitUntil(() => taken > steps, { interval: 1 }).then(() => false)])
      steps = Infinity
      await restoreReplacedVersions(extensionsDir)
      const versions = await versionsOf(extensionsDir)
      await clearAside(extensionsDir)
      expect(readdirSync(path.dirname(extensionsDir))).toEqual(['extensions'])
      seen.add(`${name}: ${versions?.join()}`)
    }
  }
  expect(Array.from(seen)).toEqual(['same: 1.0 old', 'same: 1.0 new', 'next: 1.0 old', 'next: 2.0 new,1.0 old', 'next: 2.0 new'])
})

test('a version is described in its own language, with an icon from its own files', async () => {
  const folder = newExtensionsDir()
  const write = (name: string, text: string) => {
    mkdirSync(path.dirname(path.join(folder, name)), { recursive: true })
    writeFileSync(path.join(folder, name), text)
  }
  write('_locales/de/messages.json', '{ "appName": { "message": "Notizen" }, "other": { "message": "x" } } // end')
  write('128.svg', '<svg/>')
  write('../outside.png', 'secret')
  const manifest = {
    name: '__MSG_APPNAME__',
    description: 'Für __MSG_appName__ und __MSG_none__',
    default_locale: 'de',
    icons: { 128: '/128.svg', 16: '16.png', 256: '256.png', 48: '48.png' },
  }
  const describe = (fields: object) =>
    describeVersion({ path: folder, manifest: { ...manifest, ...fields } as unknown as Parameters<typeof describeVersion>[0]['manifest'] })
  expect(await describe({})).toEqual({
    name: 'Notizen',
    description: 'Für Notizen und __MSG_none__',
    icon: `data:image/svg+xml;base64,${Buffer.from('<svg/>').toString('base64')}`,
  })
  expect(await describe({ default_locale: '../..', icons: { 16: '../outside.png' } })).toMatchObject({
    name: '__MSG_APPNAME__',
    icon: null,
  })
  expect(await describe({ icons: { 256: '128.svg' } })).toMatchObject({ icon: null })
})
