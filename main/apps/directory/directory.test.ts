import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { APP_CATEGORIES } from '../../../src/shared/apps/categories.ts'
import type { AppManifestOf } from '../../../src/shared/apps/manifest.ts'
import { logger } from '../../base/logger.ts'
import { publisher } from '../../base/publisher.ts'
import { givePlatform, startLoopbackPlatform, type LoopbackPlatform } from '../../platform/platform.fixture.ts'
import { openKeysForTest } from '../../base/keys/key-protector.fixture.ts'
import { openAppsForTest } from '../records/apps.fixture.ts'
import { builtInCatalog } from './built-in.ts'
import { catalogMarksOf } from './catalog-marks.ts'
import { applyServedAppCatalog, forgetServedAppCatalog, getAppCatalog } from './directory.ts'
import { APP_FAMILIES, AppCatalogEntrySchema, type AppCatalogEntry } from './entry.ts'
import { applyKeptAppCatalog, fetchAppCatalog } from './fetch.ts'
import { catalogApiSignInClient, catalogEntryAt, catalogEntryForApp, catalogRegisteredClient, publicServiceOfApp } from './lookup.ts'
import { findServicesByMeaning } from './search-by-meaning.ts'
import { appMeaningRequest, pickMeant, searchDirectory } from './search.ts'
import { manifestOfService } from './service-manifest.ts'
import { catalogWayIn } from './way-in.ts'

const LATER = '2999-01-01T00:00:00Z'
const service = (slug: string, given: object = {}) => ({
  slug,
  name: slug,
  domain: `${slug}.test`,
  tagline: '',
  description: '',
  category: 'mail',
  ...given,
})
const entry = (slug: string, given?: object): AppCatalogEntry => AppCatalogEntrySchema.parse(service(slug, given))
const serve = (...entries: object[]) => applyServedAppCatalog({ revision: LATER, entries })

beforeEach(forgetServedAppCatalog)

test('the services included in the app can be listed, found and set up', () => {
  const { entries } = builtInCatalog
  expect(new Set(entries.map(({ slug }) => slug)).size).toBe(entries.length)
  expect(entries.filter((each) => searchDirectory(entries, each.name)[0] !== each)).toEqual([])
  expect(entries.filter(({ category }) => APP_CATEGORIES.every(({ id }) => id !== category))).toEqual([])
  expect(entries.filter(({ family }) => family !== undefined && !Object.hasOwn(APP_FAMILIES, family))).toEqual([])
  expect(entries.filter((each) => !manifestOfService(each))).toEqual([])
  const ways = entries.map((each) => ({ each, way: catalogWayIn(each) }))
  expect(ways.filter(({ each, way }) => each.interfaces.length > 0 && way.kind === 'web')).toEqual([])
})

test('the apps of a Mac are offered only there', async () => {
  openAppsForTest()
  const apples = builtInCatalog.entries.filter(({ family }) => family === 'apple')
  expect(await catalogMarksOf(apples, 'linux')).toEqual([])
  expect(await catalogMarksOf(apples, 'darwin')).toHaveLength(apples.length)
})

test('a downloaded directory replaces the built-in one, except for entries that this build cannot read', () => {
  const published = vi.spyOn(publisher, 'publish')
  expect(applyServedAppCatalog({ entries: [] })).toBe('unreadable')
  expect(serve({ slug: 'unknown' }, [])).toBe('unreadable')
  expect(applyServedAppCatalog({ revision: '2001-01-01', entries: [service('post')] })).toBe('older')
  expect(published).not.toHaveBeenCalled()
  for (let time = 0; time < 2; time++) expect(serve(service('post'), { slug: 'gmail', name: 7 }, { slug: 'unknown' })).toBe('used')
  expect(published.mock.calls).toEqual([['app.catalogChanged', null]])
  expect(getAppCatalog()).toEqual([entry('post'), builtInCatalog.entries.find(({ slug }) => slug === 'gmail')])
})

test('an address belongs to the closest product on its host, by complete parts of its path', () => {
  serve(
    service('office', { domain: 'all.test' }),
    service('mail', { domain: 'mail.test', home: 'https://all.test/mail/' }),
    service('docs', { domain: 'docs.test', home: 'https://shared.test/docs' }),
    service('sheets', { domain: 'sheets.test', home: 'https://shared.test/sheets' }),
  )
  const found = (address: string) => catalogEntryAt(address)?.slug
  expect(found('https://all.test/mail/u/2?a=b')).toBe('mail')
  expect(found('https://all.test/mailbox')).toBe('office')
  expect(found('https://mail.test/help')).toBe('mail')
  expect(found('https://shared.test/')).toBeUndefined()
  expect(found('all.test')).toBeUndefined()
})

test('a service on the person’s own host keeps its name in the directory, but not the public one’s pages', () => {
  serve(service('forge', { home: 'https://app.forge-suite.test', interfaces: [{ format: 'mcp', endpoint: 'https://mcp.other.test/mcp' }] }))
  const publicAt = (url: string) => publicServiceOfApp('forge', { type: 'web', url })?.slug
  const own = ['https://forge.test/a', 'https://team.forge.test', 'https://app.forge-suite.test/x', 'https://mcp.other.test']
  expect(own.map(publicAt)).toEqual(own.map(() => 'forge'))
  const others = ['https://forge.home.test', 'https://notforge.test', 'https://forge.test.evil.test', 'http://127.0.0.1:3000']
  expect(others.map(publicAt)).toEqual(others.map(() => undefined))
  expect(catalogEntryForApp('forge', { type: 'web', url: 'https://forge.home.test' })?.slug).toBe('forge')
})

test('an app finds its service, and a sign-in client is only used for its own address', () => {
  const client = { auth: 'oauth-client', clientId: 'ours' }
  const api = { format: 'rest', endpoint: 'https://api.all.test/v1/', authorizationEndpoint: 'https://all.test/auth', ...client }
  serve(
    service('first', { interfaces: [{ ...api, scope: 'first' }] }),
    service('second', {
      interfaces: [
        { ...api, scope: 'second' },
        { format: 'mcp', endpoint: 'https://mcp.second.test/mcp', ...client },
      ],
    }),
  )
  const mcp = { type: 'mcp', url: 'https://mcp.second.test/mcp/', auth: { kind: 'oauth' } } as const
  expect(catalogEntryForApp('work', mcp)?.slug).toBe('second')
  expect(catalogEntryForApp('work', { ...mcp, service: 'first' })?.slug).toBe('first')
  expect(catalogEntryForApp('work', { type: 'web', url: 'https://first.test/a' })?.slug).toBe('first')
  expect(catalogRegisteredClient(mcp.url)).toMatchObject({ clientId: 'ours', service: 'second' })
  expect(catalogRegisteredClient('https://mcp.second.test.evil.test/mcp')).toBeUndefined()
  const app: AppManifestOf<'api'> = {
    type: 'api',
    url: 'https://api.all.test/v1',
    auth: { kind: 'oauth' },
    test: { path: '/', method: 'GET' },
  }
  expect(catalogApiSignInClient('second', app)).toEqual({
    authorizationEndpoint: 'https://all.test/auth',
    clientId: 'ours',
    scope: 'second',
    service: 'second',
  })
  expect(catalogApiSignInClient('second', { ...app, url: 'https://api.evil.test/v1' })).toBeUndefined()
})

test('a search shows matching names before other matches', () => {
  const entries = [
    entry('notes', { name: 'Big Notes', tagline: 'Like Post Box', use: 9 }),
    entry('box', { name: 'Post Box', use: 1 }),
    entry('letters', { aliases: ['Boxer'], use: 2 }),
    entry('parcel', { name: 'The Box', use: 3 }),
    entry('inbox', { use: 4 }),
    entry('manual', { aliases: ['Box Manual'], tagline: 'box words', tier: 'hidden', use: 8 }),
  ]
  const found = (query: string) => searchDirectory(entries, query).map(({ slug }) => slug)
  expect(found(' BOX ')).toEqual(['box', 'letters', 'parcel', 'inbox', 'notes'])
  expect(found('post box')).toEqual(['box', 'notes'])
  expect(found('box manual')).toEqual(['manual'])
  expect(found('')).toEqual(['notes', 'inbox', 'parcel', 'letters', 'box'])
  expect(found('box fax')).toEqual([])
  expect(Object.keys(appMeaningRequest('letters', entries).questions)).not.toContain('manual')
  expect(pickMeant({ a: { noul: 0.6 }, b: { noul: 0.95 }, c: { noul: 0.7 }, d: { choice: 'yes' } })).toEqual(['b', 'c'])
  expect(pickMeant({ a: { noul: 0.4 } })).toEqual([])
})

test('if a model is available, services are also found by meaning', async () => {
  serve(service('mail'), service('notes'))
  const slugs = async (answer: () => Promise<Record<string, { noul: number }>>) =>
    (await findServicesByMeaning('where letters come', { surface: 'apps' }, answer)).map(({ slug }) => slug)
  expect(await slugs(async () => ({ notes: { noul: 0.7 }, mail: { noul: 0.9 }, gone: { noul: 1 } }))).toEqual(['mail', 'notes'])
  expect(await slugs(() => Promise.reject(new Error('nobody')))).toEqual([])
})

const mcp = { format: 'mcp', endpoint: 'https://mcp.test' }
const rest = { format: 'rest', endpoint: 'https://api.test', keyPage: 'https://a.test/keys' }
const own = { clientId: 'ours', auth: 'oauth-client', authorizationEndpoint: 'https://a.test/auth' }
const localServer = { package: 'server', runtime: 'node' }
test.each([
  ['an open server', { interfaces: [{ ...mcp, auth: 'none' }] }, { kind: 'mcp', endpoint: 'https://mcp.test', auth: 'none' }],
  ['a server that signs in', { interfaces: [rest, { ...mcp, auth: 'oauth' }] }, { kind: 'mcp', endpoint: 'https://mcp.test' }],
  ['a server with a key', { interfaces: [{ ...mcp, auth: 'bearer', keyPage: 'https://a.test/keys' }] }, { kind: 'mcp', auth: 'bearer' }],
  ['a server whose key nobody gets', { interfaces: [{ ...mcp, auth: 'bearer' }], localServer }, { kind: 'local', package: 'server' }],
  ['an API that we sign in to', { interfaces: [{ ...rest, ...own }], localServer }, { kind: 'api', auth: 'oauth' }],
  ['an API with a key', { interfaces: [{ ...rest, auth: 'query:key' }] }, { kind: 'api', auth: 'query:key', keyPage: rest.keyPage }],
  [
    'clients of one’s own',
    {
      interfaces: [
        { ...rest, auth: 'oauth-client' },
        { ...mcp, auth: 'oauth-client' },
      ],
      signIn: 'https://a.test/in',
    },
    { kind: 'web', url: 'https://a.test', signIn: 'https://a.test/in' },
  ],
  ['a Mac app', { macApp: { bundleId: 'com.apple.Notes', name: 'Notes' } }, { kind: process.platform === 'darwin' ? 'mac-app' : 'web' }],
])('the connection to a service with %s', (_, given, way) => {
  openAppsForTest({ macAppsServer: { command: 'server', args: [] } })
  expect(catalogWayIn(entry('a', given))).toMatchObject(way)
})

test('a service is set up by its connection, unless nobody has said yet how to test it', () => {
  const withKey = { interfaces: [{ ...rest, auth: 'query:key' }] }
  expect(manifestOfService(entry('a', withKey))).toBeUndefined()
  expect(manifestOfService(entry('a', { ...withKey, apiGuide: { test: { path: '/me' } } }))).toEqual({
    type: 'api',
    url: 'https://api.test',
    auth: { kind: 'query', param: 'key' },
    test: { path: '/me', method: 'GET' },
    service: 'a',
  })
  expect(manifestOfService(entry('a', { localServer: { ...localServer, auth: 'env:KEY' } }))).toEqual({
    type: 'mcp-local',
    ...localServer,
    auth: { kind: 'env', envVar: 'KEY' },
    service: 'a',
  })
})

let platform: LoopbackPlatform | undefined
afterEach(async () => {
  vi.restoreAllMocks()
  await platform?.close()
  platform = undefined
})

test('the directory is fetched once for all callers, and again only if it has changed', async () => {
  const warned = vi.spyOn(logger, 'warn').mockReturnValue()
  const { machineDir } = openKeysForTest()
  openAppsForTest({ workspaceMachineDir: machineDir })
  const served = await startLoopbackPlatform()
  platform = served
  givePlatform({ apiBaseUrl: () => served.url })
  const tags = () => served.asked('/apps/catalog').map(({ headers }) => headers['if-none-match'])
  const answer = (revision: string, etag: string) =>
    served.answer('/apps/catalog', { body: { revision, entries: [service('post')] }, headers: { etag } })

  answer(LATER, '"1"')
  await Promise.all([fetchAppCatalog(), fetchAppCatalog()])
  expect(getAppCatalog()).toEqual([entry('post')])
  served.answer('/apps/catalog', { status: 304 })
  await fetchAppCatalog()
  answer('2001-01-01', '"2"')
  await fetchAppCatalog()
  served.answer('/apps/catalog', { status: 500 })
  await fetchAppCatalog()
  expect(tags()).toEqual([undefined, '"1"', '"1"', '"1"'])
  expect(warned.mock.calls.map(([words]) => words)).toEqual([
    'Kept the app directory as it was: the served one is older',
    'Could not fetch the app directory',
  ])

  forgetServedAppCatalog()
  applyKeptAppCatalog()
  expect(getAppCatalog()).toEqual([entry('post')])
})
