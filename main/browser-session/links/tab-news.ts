import { createPublisher } from '@tesselwick/shared/publisher.ts'
import type { TabNews } from '../../../src/shared/browser/asked-tabs.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { publisher } from '../../base/publisher.ts'

const capture = captureFor('tab-news')

type Here = { windowId: string | undefined; isHere: (targetId: string) => boolean }

/** Yields what a window's pages do to their tabs, from now on. `isHere` tells which pages are the window's. */
export async function* tabNewsFor({ isHere, windowId }: Here, signal: AbortSignal): AsyncGenerator<TabNews, void, void> {
  const told = createPublisher<{ news: TabNews }>((error) => capture(error))
  const news = told.subscribe('news', signal)
  const tell = (one: Extract<TabNews, { targetId: string }>) => isHere(one.targetId) && told.publish('news', one)
  const stops = [
    publisher.subscribe('browser.open-in-new-tab', (asked) => tell({ type: 'open', ...asked })),
    publisher.subscribe('browser.page-came-forward', ({ targetId }) => tell({ type: 'show', targetId })),
    publisher.subscribe('browser.page-closed-itself', ({ targetId }) => tell({ type: 'close', targetId })),
    publisher.subscribe('browser.page-became-download', ({ targetId }) => tell({ type: 'becameDownload', targetId })),
    // The tab may be gone by now.
    publisher.subscribe('browser.download-ended', ({ targetId: _tab, windowId: its, ...end }) => {
      if (its === windowId) told.publish('news', { type: 'downloadEnded', ...end })
    }),
  ]
  try {
    yield* news
  } finally {
    for (const stop of stops) stop()
  }
}
