/*
 * Runs the extension service against an in-memory browser, with one signed package already on
 * disk. The first half replaces the browser while the service runs and expects the extension to be
 * loaded once in each. The second half calls the `add` procedure as a window would and checks the
 * messages that reach the person.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { call } from '@orpc/server'
import { createMemoryExtensions, type MemoryExtensions } from '@tesselwick/desktop/memory/memory-extensions.ts'
import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ProcedureContext } from '../../base/procedures.ts'
import { developer, idOf, makePackage, storeKey } from './packages/signed-package.fixture.ts'
import { verifyPackage } from './packages/verify-package.ts'
import { createExtensionProcedures } from './procedures.ts'
import { createRunningExtensions } from './start.ts'
import { addVersion } from './versions/disk.ts'

test('installed extensions are loaded once into each running browser, and requests from windows say why they fail', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'extensions-start-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const id = idOf(developer)
  const { bytes, named } = await makePackage({ files: { 'manifest.json': '{ "name": "A", "version": "1", "manifest_version": 3 }' } })
  await addVersion(path.join(folder, 'extensions'), id, await verifyPackage(bytes, named, storeKey))

  let browser: MemoryExtensions | undefined
  // Reads `browser` anew on each call, so assigning the variable is enough to start or replace the
  // browser. Until then there is none.
  const desktop = () => browser && { browser: { version: 'Chrome/1' } as never, capabilities: { extensions: browser } }
  const fetch = vi.fn<typeof globalThis.fetch>(async () => Response.json({ response: { app: [] } }))
  // Only the first request fails; later ones get an answer without extensions. `createWebStore`
  // takes the global `fetch` when it is created, so the stub has to come first.
  vi.stubGlobal('fetch', fetch.mockRejectedValueOnce(new TypeError('fetch failed')))
  onTestFinished(() => void vi.unstubAllGlobals())
  const running = createRunningExtensions({ browserDir: () => folder, desktop, tabs: { openTabAsked: async () => ({}) as Guest } })
  const procedures = createExtensionProcedures(running)
  vi.useFakeTimers({ toFake: ['setTimeout', 'setInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  onTestFinished(running.startBrowserExtensions())
  // Called while no browser runs, which must neither throw nor prevent loading later.
  running.keepLoaded()
  browser = createMemoryExtensions()
  vi.advanceTimersByTime(10_000)
  // `vi.waitFor` below has to wait for real file access, so the clock goes back to normal first.
  vi.useRealTimers()
  for (const _ of [1, 2]) {
    running.keepLoaded()
    await vi.waitFor(() => expect(browser?.list().map((extension) => extension.id)).toEqual([id]))
    expect(browser.done).toHaveLength(1)
    // A new, empty browser: the second round must load the extension again, and again only once.
    browser = createMemoryExtensions()
  }
  const add = (address: string) => call(procedures.add, { address }, { context: {} as ProcedureContext })
  // The order of these calls matters. This address is refused without a request, which leaves the
  // single failing `fetch` for the next call and the empty answer for the last.
  await expect(add('https://other.test/')).rejects.toMatchObject({
    code: 'UNKNOWN',
    message: 'This is not the address of an extension in the Chrome Web Store',
  })
  await expect(add(id)).rejects.toThrow('The Chrome Web Store can’t be reached')
  await expect(add(id)).rejects.toThrow('The store has no package for it')
})
