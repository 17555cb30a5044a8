/*
 * Runs the icon lookup, the storing of page icons and the handler for windows against simulated
 * sites, a temporary folder and a clock that moves only when a test sets it. Each test builds its
 * own world with `setUp` and may then change the service's answer or the time in `state`. An
 * icon's body is plain text, so comparing it shows which icon won. Counts of requests and
 * measurements show what came from the store. Stale icons are refreshed in the background, so
 * tests poll for the result.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { Theme } from './icon-store.ts'
import { rememberPageIcon } from './page-icon.ts'
import { siteIconFor, type SiteIconServices } from './site-icon.ts'
import { createSiteIconHost } from './site-icon-host.ts'
import { createInternet } from './sites.fixture.ts'

const HOUR_MS = 60 * 60 * 1000
const DAY_MS = 24 * HOUR_MS
type Answer = ReturnType<Parameters<typeof createInternet>[0]['answers']>

const png = (body: string, headers = {}): Answer => ({ headers: { 'content-type': 'image/png', ...headers }, body })
const svg = (body: string): Answer => ({ headers: { 'content-type': 'image/svg+xml' }, body })
const NONE: Answer = { status: 404 }

/**
 * Finds icons on a small simulated internet. `proxy` is the response of the service that finds icons. The text of an SVG says on which
 * backgrounds it is visible.
 */
async function setUp(given: { proxy?: Answer; sites?: Record<string, Answer> } = {}) {
  // The answers and the clock read this object at each call, so a test can change `proxy` or `now`
  // halfway.
  const state = { sites: {}, now: 0, measures: 0, ...given }
  const dir = path.join(mkdtempSync(path.join(tmpdir(), 'icons-')), 'site-icons')
  onTestFinished(() => rmSync(path.dirname(dir), { recursive: true, force: true, maxRetries: 5 }))
  const { asked, web } = await createInternet({
    // The service gives the same answer whatever host it is asked about. Other requests are
    // matched by their full address.
    answers: ({ hostname, href }) => (hostname.endsWith('gstatic.com') ? state.proxy : (state.sites as Record<string, Answer>)[href]),
  })
  const services: SiteIconServices = {
    ...web,
    dir,
    now: () => state.now,
    async isLegible(bytes, theme) {
      state.measures++
      return Buffer.from(bytes).toString().includes(theme)
    },
  }
  const icon = async (host = 'shop.com', theme: Theme = 'light') => {
    const found = await siteIconFor(host, theme, services)
    return found && Buffer.from(found.bytes).toString()
  }
  // Pages are opened in the light theme here, so only the `page-light` slot is filled. Dark
  // lookups reach it by falling back to the other theme's slot.
  const opens = (pageUrl: string, ...iconUrls: string[]) => rememberPageIcon({ iconUrls, pageUrl, theme: 'light' }, services)
  // The folder doesn't exist until something is written, which counts as empty.
  const stored = () => readdir(dir).catch(() => [])
  return { asked, icon, opens, services, state, stored }
}

test('an unreachable service says nothing about a site, and its answer "none" is remembered for a while', async () => {
  const { asked, icon, services, state, stored } = await setUp()
  const host = createSiteIconHost(() => services)
  const request = { method: 'GET', path: 'Shop.com', query: new URLSearchParams(), headers: {}, signal: new AbortController().signal }
  const status = async () => ((await host({ ...request, body: (async function* () {})() })) as { status?: number }).status

  // No answer, a server error and an HTML page all count as failed, so the lookup throws, the
  // handler answers 503 and no record is written.
  for (const proxy of [undefined, { status: 500 }, { headers: { 'content-type': 'text/html' }, body: 'Sign in' }]) {
    state.proxy = proxy
    await expect(icon()).rejects.toThrow('Could not reach the favicon proxy for shop.com')
    expect(await status()).toBe(503)
  }
  expect(await stored()).toEqual([])

  state.proxy = NONE
  expect(await status()).toBe(404)
  const times = asked.length
  state.proxy = png('late')
  expect(await icon()).toBeUndefined()
  expect(asked.length).toBe(times)
  // The "none" was recorded at 0 and holds while its age is below a day, so at exactly one day the
  // service is asked again.
  state.now = DAY_MS
  expect(await icon()).toBe('late')
  expect(await status()).toBeUndefined()
})

test('a found icon is stored, shown even when it is old, and kept if nobody knows it any more', async () => {
  const { asked, icon, state } = await setUp({ proxy: png('first') })
  // The second call gets the pending promise of the first from `refreshing`, hence one request.
  expect(await Promise.all([icon(), icon()])).toEqual(['first', 'first'])
  expect(asked.length).toBe(1)

  // Eight days exceed the seven of `FOUND_TTL_MS`: the old bitmap is returned at once, while the
  // refresh fails behind it without changing the record.
  state.now = 8 * DAY_MS
  state.proxy = undefined
  expect(await icon()).toBe('first')
  await expect.poll(() => asked.length).toBe(2)
  state.proxy = png('second')
  expect(await icon()).toBe('first')
  await expect.poll(() => icon()).toBe('second')

  state.proxy = NONE
  const times = asked.length
  // A response that was still on its way renews the icon once.
  const askedLater = async () => {
    // A refresh that gets through resets the record's time, so each try has to age the icon anew.
    state.now += 8 * DAY_MS
    expect(await icon()).toBe('second')
    return asked.length
  }
  await expect.poll(askedLater).toBeGreaterThan(times)
  // On "none", `fetchAndKeep` still finds the stored bytes and records them as found.
  expect(await icon()).toBe('second')
})

test('the SVG of an icon replaces the bitmap in themes where it is visible', async () => {
  const origin = 'https://cdn.shop.com/mark.svg'
  const { icon, state } = await setUp({ proxy: png('bitmap', { 'content-location': origin }), sites: { [origin]: svg('light mark') } })
  // The first lookup can already return the SVG, since `fetchAndKeep` waits up to 1.5 seconds for
  // it.
  expect(await icon()).toBe('light mark')
  expect(await icon('shop.com', 'dark')).toBe('bitmap')
  expect(await Promise.all([icon(), icon(), icon('shop.com', 'dark')])).toEqual(['light mark', 'light mark', 'bitmap'])
  // Five lookups need one measurement per theme. A recorded `false` counts as known too, since
  // `??` only passes over null and undefined.
  expect(state.measures).toBe(2)
})

test('a site’s SVG comes from its front page, and until that is loaded from the first page with one', async () => {
  const site = (name: string) => `https://www.shop.com/${name}.svg`
  const sites = Object.fromEntries(['mail', 'maps', 'front', 'new'].map((name) => [site(name), svg(`light dark ${name}`)]))
  const { icon, opens, state } = await setUp({ proxy: png('bitmap'), sites })
  expect(await opens('https://www.shop.com/mail', site('mail'))).toBe(true)
  expect(await opens('https://www.shop.com/maps', site('maps'))).toBe(false)
  expect(await icon('help.shop.com')).toBe('light dark mail')
  expect(await opens('https://www.shop.com/', site('front'))).toBe(true)
  // A front page's SVG stands for 24 hours, even if that page names another.
  expect(await opens('https://www.shop.com/', site('new'))).toBe(false)
  state.now = 30 * DAY_MS
  // Other pages never replace a front page's SVG, however old it is.
  expect(await opens('https://www.shop.com/maps', site('maps'))).toBe(false)
  expect(await icon('help.shop.com', 'dark')).toBe('light dark front')
  expect(await opens('https://www.shop.com/', site('new'))).toBe(true)

  // The SVG was stored at day 30. At 23 hours a front page without an SVG leaves it alone; at 24
  // it is deleted.
  state.now += 23 * HOUR_MS
  await opens('https://www.shop.com/', 'https://www.shop.com/i.png')
  expect(await icon()).toBe('light dark new')
  state.now += HOUR_MS
  await opens('https://www.shop.com/', 'https://www.shop.com/i.png')
  expect(await icon()).toBe('bitmap')
})

test('a page’s bitmap is only used for a site without any other icon', async () => {
  const at = (name: string) => `https://shop.com/${name}`
  const sites = { [at('large.png')]: png('x'.repeat(1024 * 1024 + 1)), [at('small.png')]: png('small') }
  const { icon, opens, state } = await setUp({ proxy: NONE, sites })
  // The missing SVG is "unavailable", so the bitmaps are tried in order, and the oversized one is
  // passed over.
  const named = [at('gone.svg'), at('large.png'), at('small.png')]
  expect(await opens(at('page'), ...named)).toBe(true)
  expect(await icon()).toBe('small')
  expect(await opens(at('page'), ...named)).toBe(false)
  state.now = 30 * DAY_MS
  await icon()
  expect(await icon()).toBe('small')
})

test('the service is never told what stands before a site’s name, and a host’s own icon comes from its opened pages', async () => {
  const sites = { 'https://mail.shop.com/i.png': png('mail') }
  const { asked, icon, opens } = await setUp({ proxy: png('shop'), sites })
  expect(await Promise.all(['shop.com', 'www.shop.com', 'the-secret.shop.com', 'mail.shop.com'].map((host) => icon(host)))).toEqual(
    Array.from({ length: 4 }, () => 'shop'),
  )
  // All four hosts belong to one site, so they share a single request that names only `shop.com`.
  expect(asked.map((url) => new URL(url).searchParams.get('url'))).toEqual(['https://shop.com'])
  expect(await opens('https://mail.shop.com/inbox', 'https://mail.shop.com/i.png')).toBe(true)
  expect([await icon('mail.shop.com'), await icon('help.shop.com')]).toEqual(['mail', 'shop'])
  // The host's own record is younger than seven days, so its bitmap isn't fetched again.
  expect(await opens('https://mail.shop.com/inbox', 'https://mail.shop.com/i.png')).toBe(false)
})

test('hosts that are not on the internet are never sent to the service', async () => {
  const { asked, icon, opens } = await setUp({ proxy: png('icon') })
  for (const host of ['localhost', 'nas', 'wiki.corp', 'printer.local', '192.168.1.1', '8.8.8.8', '../x.com', 'a b.com', '']) {
    expect(await icon(host)).toBeUndefined()
    expect(await opens(`http://${host}/`, `http://${host}/i.png`)).toBe(false)
  }
  // The host is fine here; the icons are dropped because neither address is http or https.
  expect(await opens('https://shop.com/', 'data:image/png;base64,AA', 'file:///i.png')).toBe(false)
  expect(asked).toEqual([])
})
