/*
 * Checks how an app gets its icon, from judging a file to serving a picture. `checkAppIcon` and
 * `appSiteFor` are called with plain values, and `createAppIcons` gets fake services, so the order
 * of its sources shows in the result. The last test writes real files into a test registry,
 * because the directory's icons are looked up and served from disk.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import type { AppManifest } from '../../../src/shared/apps/manifest.ts'
import { openAppsForTest } from '../records/apps.fixture.ts'
import { createAppIcons, type AppIconServices } from './app-icons.ts'
import { appSiteFor } from './app-site.ts'
import { checkAppIcon } from './check-app-icon.ts'
import { catalogIconFor, handleDirectoryIconRequest } from './directory-icons.ts'

/**
 * Makes just what `checkPng` reads: the 8-byte signature, the width at byte 16 and the height at
 * byte 20. That takes 24 bytes, and a greater length pads the file with zeros.
 */
function png(width: number, height: number, length = 24) {
  const bytes = Buffer.alloc(length)
  Buffer.from('89504e470d0a1a0a', 'hex').copy(bytes)
  bytes.writeUInt32BE(width, 16)
  bytes.writeUInt32BE(height, 20)
  return bytes
}

// The 2 MB picture has a good shape, so it shows that the size limit comes first: 2097152 / 1024 =
// 2048 KB. In the SVG with mixed separators, 24.0 and 24 are equal because they are compared as
// numbers.
test.each([
  [png(256, 256), 'icon.png'],
  [png(256, 256, 2 * 1024 * 1024), 'the icon is 2048 KB; keep it under 1 MB.'],
  [png(256, 128), 'the PNG is 256x128; an icon is square.'],
  [png(16, 16), 'the PNG is 16px; an icon needs at least 128px, or draw it as an SVG.'],
  [png(1, 1).subarray(0, 12), 'the PNG is cut off.'],
  ['<?xml version="1.0"?><SVG id="a"\nviewbox=\'0,0, 24.0 24\'>', 'icon.svg'],
  ['<svg viewBox="0 0 24 12">', "the SVG's viewBox is 24x12; an icon is square."],
  ['<svg width="24" height="24">', 'the SVG has no viewBox, so it cannot scale.'],
  ['<!-- <svg viewBox="0 0 1 1"> -->', 'icon.svg'],
  ['<svgs>', 'the file is neither a PNG nor an SVG.'],
])('a file is judged as an icon: %#', (file, said) => {
  const checked = checkAppIcon(typeof file === 'string' ? Buffer.from(file) : file)
  expect('error' in checked ? checked.error : checked.fileName).toBe(said)
})

test('an app shows its own icon, or else its Mac app’s, or else its service’s', async () => {
  const store = vi.fn<AppIconServices['store']>(async (_, extension) => `own.${extension}`)
  const own = { fileName: 'icon.svg' as const, bytes: Buffer.from('<svg/>') }
  const given = { directoryIcon: async () => 'service', macAppIcon: async () => 'mac', ownIcon: async () => own, store }
  const manifest: AppManifest = {
    type: 'mcp-local',
    runtime: 'node',
    package: 'a',
    auth: { kind: 'none' },
    macApp: 'a.b',
    service: 'gmail',
  }
  const app = { slug: 'a', manifest }

  const icons = createAppIcons(given)
  // The first store fails, so the app falls back to its service's icon and not to its Mac app's,
  // although it has one.
  store.mockResolvedValueOnce(null)
  expect(await icons.iconFor(app)).toEqual({ icon: 'service' })
  expect(await Promise.all([icons.iconFor(app), icons.iconFor({ ...app, slug: 'b' })])).toEqual([{ icon: 'own.svg' }, { icon: 'own.svg' }])
  // One call was the failed store, which wasn't remembered. The other served both apps, since
  // their icons have the same name and bytes.
  expect(store).toHaveBeenCalledTimes(2)
  const none = { ...given, ownIcon: () => Promise.reject(new Error('unreadable')) }
  expect(await createAppIcons(none).iconFor(app)).toEqual({ icon: 'mac' })
  expect(await createAppIcons({ ...none, macAppIcon: async () => null }).iconFor(app)).toEqual({ icon: 'service' })
  expect(await createAppIcons(none).iconFor({ slug: 'a', manifest: { type: 'web', url: 'https://a.test' } })).toEqual({})
})

test('an app without an icon uses that of its website', () => {
  const site = (url: string, service?: string) => appSiteFor('a', { type: 'mcp', url, auth: { kind: 'none' }, service })
  expect(site('https://mcp.a.test/x')).toBe('https://a.test')
  expect(site('http://mcp.a.test')).toBeUndefined()
  expect(site('https://mcp.notion.com/mcp', 'notion')).toBe('https://notion.so')
  // The manifest names a service, but its address is on another host, so the address decides.
  expect(site('https://notes.own.test', 'notion')).toBe('https://notes.own.test')
})

test('windows can load the icons of services, but nothing else from their folder', async () => {
  const { registryDir } = openAppsForTest()
  const folder = path.join(registryDir, 'app-icons')
  mkdirSync(folder, { recursive: true })
  // Written before the first lookup, because `catalogIconFor` lists a folder once and wouldn't
  // notice a later file.
  writeFileSync(path.join(folder, 'gmail.svg'), '<svg/>')
  // Lies one level above the served folder, so that `../other.svg` would find a real file if names
  // could contain a path.
  writeFileSync(path.join(registryDir, 'other.svg'), '<svg/>')
  expect(await catalogIconFor({ slug: 'gmail' })).toBe('tesselwick://directory-icon/gmail.svg')
  expect(await catalogIconFor({ slug: 'slack' })).toBeUndefined()
  const ask = async (name: string) =>
    handleDirectoryIconRequest({ method: 'GET', path: name } as Parameters<typeof handleDirectoryIconRequest>[0])
  expect(await ask('gmail.svg')).toMatchObject({ body: Buffer.from('<svg/>'), headers: { 'content-type': 'image/svg+xml' } })
  expect(await Promise.all(['../other.svg', 'slack.svg'].map(ask))).toEqual([{ status: 404 }, { status: 404 }])
})
