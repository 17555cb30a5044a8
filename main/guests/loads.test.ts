import { expect, test, vi } from 'vitest'
import { navigateTarget, pageOnItsWay, restoreLastPage } from './loads.ts'

test('a tab’s last page is only restored while the tab is blank and nothing is loading', async () => {
  let url: string | undefined = 'about:blank#guest-a.1'
  let generation = 1
  const browser = {
    getTargetMeta: () => ({ generation }),
    getTargetUrl: () => url,
    loadPage: vi.fn<(targetId: string, address: string) => Promise<void>>(async () => {}),
    noteRestore: vi.fn<(targetId: string, address: string) => void>(),
  }
  const restore = (fallbackUrl?: string) => restoreLastPage(browser, { fallbackUrl, targetId: 'a' })
  const arrived = [pageOnItsWay('a'), pageOnItsWay('a')]
  arrived[0]!()
  arrived[0]!()
  await restore('http://site.test/')
  arrived[1]!()
  await restore('about:blank')
  await restore()
  expect(browser.loadPage).not.toHaveBeenCalled()

  await restore('http://site.test/')
  expect([browser.noteRestore.mock.calls, browser.loadPage.mock.calls]).toEqual([
    [['a', 'http://site.test/']],
    [['a', 'http://site.test/']],
  ])
  url = 'http://other.test/'
  await restore('http://site.test/')
  expect(browser.loadPage).toHaveBeenCalledOnce()
  url = 'about:blank'
  browser.loadPage.mockRejectedValueOnce(new Error('ERR_NAME_NOT_RESOLVED'))
  expect(await restore('http://site.test/')).toMatchObject({ ok: false })

  // The page crashed before it had loaded, and its replacement is blank.
  browser.loadPage.mockClear()
  const lost = pageOnItsWay('a')
  void navigateTarget(browser, { targetId: 'a', url: 'http://site.test/' })
  await restore('http://site.test/')
  expect(browser.loadPage).toHaveBeenCalledOnce()
  generation = 2
  await restore('http://site.test/')
  expect(browser.loadPage).toHaveBeenCalledTimes(2)
  lost()
})
