import { expect, test } from 'vitest'
import { publisher } from '../../base/publisher.ts'
import { tabNewsFor } from './tab-news.ts'

test('a window only gets news about its own pages, and about how a download ended, even after its tab closed', async () => {
  const closed = new AbortController()
  const news = tabNewsFor({ isHere: (targetId) => targetId === 'mine', windowId: 'window' }, closed.signal)
  const first = news.next()
  const end = { filename: 'a.pdf', path: '/d/a.pdf' }
  publisher.publish('browser.page-closed-itself', { targetId: 'other' })
  publisher.publish('browser.download-ended', { ...end, windowId: 'elsewhere' })
  publisher.publish('browser.page-closed-itself', { targetId: 'mine' })
  publisher.publish('browser.download-ended', { ...end, windowId: 'window' })
  expect([(await first).value, (await news.next()).value]).toEqual([
    { type: 'close', targetId: 'mine' },
    { type: 'downloadEnded', ...end },
  ])
  closed.abort()
})
