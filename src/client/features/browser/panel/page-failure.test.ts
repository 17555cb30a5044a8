import { createPublisher } from '@tesselwick/shared/publisher.ts'
import { expect, test, vi } from 'vitest'
import type { LastLoad } from '../../../../shared/browser/targets.ts'
import type { GuestWindowEvents } from '../../../common/pages/pool.ts'
import { withAutoOpen } from './auto-opens.ts'
import { watchFailures, type ChangeFailure, type PageFailure } from './page-failure.ts'

const PAGE = 'https://a.test/x'
type Scripted = { url?: string; isLoading?: boolean; last?: LastLoad; isEmpty?: boolean }

function watched({ isEmpty = false, isLoading = false, last, url = PAGE }: Scripted = {}) {
  const news = createPublisher<GuestWindowEvents>(() => {})
  const at = { url }
  let failure: PageFailure | undefined
  const change: ChangeFailure = (change) => void (failure = change(failure))
  watchFailures({
    change,
    lastLoad: async () => last,
    locate: (to) => (to.startsWith('file:') ? Promise.resolve({ kind: 'missing', path: '/gone.html' }) : undefined),
    guest: {
      targetId: 'a',
      isLoading: () => isLoading,
      on: (name, listener) => news.subscribe(name, listener),
      run: async (script) => (script.startsWith('performance') ? 503 : isEmpty),
      url: () => at.url,
    },
  })
  const fail = (errorCode: number, to = PAGE, isMainFrame = true) =>
    news.publish('did-fail-load', { errorCode, errorDescription: 'ERR_NAME', isMainFrame, url: to })
  return { at, change, fail, news, failure: () => failure }
}

test('a failed page says so until it navigates elsewhere, whatever the browser tries by itself', () => {
  const page = watched()
  page.fail(-3)
  page.fail(-105, PAGE, false)
  expect(page.failure()).toBeUndefined()
  page.fail(-201)
  expect(page.failure()).toMatchObject({ certificate: 'ERR_NAME', load: { errorCode: -201 }, url: PAGE })
  page.news.publish('did-start-loading', { url: PAGE })
  expect(page.failure()).toBeDefined()
  // A path typed meanwhile, which leads nowhere, is shown over it.
  page.change((below) => ({ targetId: 'a', typed: '~/gone', url: '~/gone', ...(below && { below }) }))
  page.news.publish('did-start-loading', { url: PAGE })
  expect(page.failure()).toMatchObject({ typed: '~/gone' })
  page.news.publish('did-start-loading', { url: 'https://b.test/' })
  // The browser's own error page is still there, and nothing is said of the new address yet.
  expect(page.failure()).toEqual({ targetId: 'a', url: 'https://b.test/' })
  page.news.publish('did-navigate', { httpResponseCode: 200, url: 'https://b.test/' })
  expect(page.failure()).toBeUndefined()
})

test('a server error is shown if its response contains nothing to read', async () => {
  const told = watched({ isEmpty: true })
  told.news.publish('did-navigate', { httpResponseCode: 404, url: PAGE })
  told.news.publish('did-stop-loading', {})
  await vi.waitFor(() => expect(told.failure()?.load).toEqual({ httpStatus: 404, url: PAGE }))
  told.news.publish('did-navigate', { httpResponseCode: 200, url: PAGE })
  expect(told.failure()).toBeUndefined()

  // The browser shows its own page for this error.
  told.fail(-379)
  told.news.publish('did-stop-loading', {})
  await vi.waitFor(() => expect(told.failure()?.load).toEqual({ httpStatus: 503, url: PAGE }))

  const read = watched({ isEmpty: false })
  read.news.publish('did-navigate', { httpResponseCode: 404, url: PAGE })
  read.news.publish('did-stop-loading', {})
  await new Promise((resolve) => setTimeout(resolve))
  expect(read.failure()).toBeUndefined()
})

test('a failure from before anybody looked is shown, but not that of another page', async () => {
  const last = { errorCode: -6, errorDescription: 'ERR_FILE_NOT_FOUND', url: 'file:///gone.html' }
  const there = watched({ last, url: last.url })
  const others = [watched({ last }), watched({ last, url: last.url, isLoading: true })]
  await vi.waitFor(() => expect(there.failure()).toMatchObject({ located: { kind: 'missing' }, url: last.url }))
  expect(others.map((page) => page.failure())).toEqual([undefined, undefined])
})

test('a page that disappears each time is left alone after the third', () => {
  let times: number[] | undefined = []
  for (const now of [0, 1000, 2000]) times = withAutoOpen(times ?? [], now)
  expect(withAutoOpen(times ?? [], 3000)).toBeUndefined()
  expect(withAutoOpen(times ?? [], 31_500)).toEqual([2000, 31_500])
})
