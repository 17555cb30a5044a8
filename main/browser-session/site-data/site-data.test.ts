import { createMemoryDesktop } from '@tesselwick/desktop/memory/memory-desktop.ts'
import { expect, test, vi } from 'vitest'
import { createSiteData, SITE_STORAGES } from './clear-browsing-data.ts'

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
