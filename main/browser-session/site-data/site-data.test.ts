import { createMemoryDesktop } from '@tesselwick/desktop/memory/memory-desktop.ts'
import { expect, test, vi } from 'vitest'
import { createSiteData, SITE_STORAGES } from './clear-browsing-data.ts'

test('signing out of a page ends the sign-in on all sites that share it, and on no other', async () => {
  const session = createMemoryDesktop().capabilities.partitions.open('pages')
  const domains = ['.google.com', 'accounts.google.com', '.youtube.com', 'google.com.example.org', 'example.org']
  for (const domain of domains) await session.cookies.set({ name: 'id', value: '', domain, path: '/' })
  const siteData = createSiteData({ forgetDecisions: () => {}, session: () => session })
  await siteData.signOut(['https://mail.google.com/mail'])
  expect(await siteData.amounts()).toEqual({ cookieSites: ['example.org'] })
  const origins = ['https://mail.google.com', 'https://google.com', 'https://accounts.google.com', 'https://youtube.com']
  expect(session.cleared).toEqual(origins.map((origin) => ({ kinds: SITE_STORAGES, origin })))
})

test('sites are counted by their owners, and deleted together with the person’s decisions about them', async () => {
  const session = createMemoryDesktop().capabilities.partitions.open('pages')
  const domains = ['.example.com', 'accounts.example.com', 'example.org', 'ada.github.io', 'localhost', '']
  for (const [index, domain] of domains.entries()) await session.cookies.set({ name: `${index}`, value: '', domain, path: '/' })
  const forgetDecisions = vi.fn<() => void>()
  const siteData = createSiteData({ forgetDecisions, session: () => session })
  expect(await siteData.amounts()).toEqual({ cookieSites: ['example.com', 'ada.github.io', 'example.org', 'localhost'] })
  await siteData.clearBrowsingData({ cache: true, siteData: false })
  expect(forgetDecisions).not.toHaveBeenCalled()
  await siteData.clearBrowsingData({ cache: true, siteData: true })
  expect(session.cleared).toEqual([{ kinds: ['cache'] }, { kinds: SITE_STORAGES }, { kinds: ['cache'] }])
  expect([await siteData.amounts(), forgetDecisions.mock.calls.length]).toEqual([{ cookieSites: [] }, 1])
})
