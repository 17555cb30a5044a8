/*
 * Checks the text of the guides that apps start with, and what a chat is told when something
 * happens to an app. The guide tests hand plain manifests to `guideSkeleton` and use
 * `guidePlaceholdersLeft` to see which questions are still open. The last test goes through the
 * app records instead: `writeApp` stores an app, and `appEventOf` loads it again by its slug.
 */
import { beforeEach, expect, test } from 'vitest'
import type { AppManifest } from '../../../src/shared/apps/manifest.ts'
import { AppCatalogEntrySchema } from '../directory/entry.ts'
import { openAppsForTest } from '../records/apps.fixture.ts'
import { writeApp } from '../records/write-apps.ts'
import { appEventOf } from './app-event.ts'
import { GUIDE_PROMPTS, guidePlaceholdersLeft, guideSkeleton } from './guides.ts'

const api: AppManifest = { type: 'api', url: 'https://api.test', auth: { kind: 'bearer' }, test: { path: '/', method: 'GET' } }
const mcp: AppManifest = { type: 'mcp', url: 'https://mcp.test', auth: { kind: 'oauth' } }
const local = { type: 'mcp-local', package: 'server', auth: { kind: 'none' } } as const

test('a first guide says how to reach the app, and asks for what is still unknown', async () => {
  expect(await guideSkeleton(mcp)).toBe(
    "Reached through its MCP server at https://mcp.test: `tesselwick app tools <slug>` lists what it can do, `tesselwick app call <slug> <tool> '<json>'` runs one.\n",
  )
  expect(await guideSkeleton({ ...local, runtime: 'python' })).toMatch(/^Runs on this machine from the PyPI package server: /)
  // Without a directory entry nothing fills the gaps, so all three prompts are left, in the order
  // of `GUIDE_PROMPTS`.
  expect(guidePlaceholdersLeft(await guideSkeleton(api))).toEqual(Object.values(GUIDE_PROMPTS))
  // The description takes the place of the purpose and `apiGuide` gives the endpoints, so one of
  // the three prompts stays open: the conventions.
  const known = { slug: 'a', name: 'A', domain: 'a.test', tagline: '', description: 'It is A.', category: 'mail' }
  const guide = await guideSkeleton(api, AppCatalogEntrySchema.parse({ ...known, apiGuide: { endpoints: '- `GET /a`' } }))
  expect(guidePlaceholdersLeft(guide)).toEqual([GUIDE_PROMPTS.conventions])
  expect(guide).toMatch(/^It is A\.\n\nReached .+\n\n## Endpoints\n\n- `GET \/a`\n\n## Conventions\n\n.+\n$/)
})

test('a Mac app’s guide lists its tools with their arguments', async () => {
  const guide = await guideSkeleton({ ...local, runtime: 'bundled', package: 'apple-calendar' }, undefined, 'cal')
  expect(guide).toMatch(/^Calendar on this Mac, [^\n]+\n\n`tesselwick app call cal /)
  expect(guide).toMatch(
    /\n- add_event\(account\?, calendar\?, end\?, location\?, notes\?, start, title\): Add an event\. [^\n]+\n\nThe first time a chat uses Calendar, /,
  )
})

// Vitest runs this hook before the tests above as well. `void` drops the result, since Vitest
// would take a returned function for a cleanup.
beforeEach(() => void openAppsForTest())
test('a chat is told the state of an app, and where to sign in instead', async () => {
  const write = (slug: string, manifest: AppManifest) => writeApp({ slug, name: slug.toUpperCase(), guide: '', manifest })
  await write('notion', { ...mcp, url: 'https://mcp.notion.com/mcp', account: 'Private' })
  await write('site', { type: 'web', url: 'https://site.test' })
  // The account in the manifest isn't told, because `appEventOf` takes it from the app's
  // connection and none is made here.
  expect(await appEventOf('notion', { event: 'failed', detail: 'No', ended: 'refused' })).toEqual({
    event: 'failed',
    slug: 'notion',
    name: 'NOTION',
    detail: 'No',
    signIn: { ended: 'refused', web: 'https://www.notion.so' },
  })
  expect(await appEventOf('site', { event: 'failed' })).toEqual({ event: 'failed', slug: 'site', name: 'SITE', web: 'https://site.test' })
  // An app that cannot be loaded has no known name, so its slug stands in.
  expect(await appEventOf('gone', { event: 'failed' })).toEqual({ event: 'failed', slug: 'gone', name: 'gone' })
})
