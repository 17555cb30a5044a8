import { createPublisher } from '@tesselwick/shared/publisher.ts'
import type { TabNews } from '../../../src/shared/browser/asked-tabs.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { publisher } from '../../base/publisher.ts'

const capture = captureFor('tab-news')

/** What the pages for which `isHere` holds do to their tabs, from now on. */
export async function* tabNewsFor(isHere: (targetId: string) => boolean, signal: AbortSignal): AsyncGenerator<TabNews, void, void> {
  const told = createPublisher<{ news: TabNews }>((error) => capture(error))
  const news = told.subscribe('news', signal)
  const tell = (one: TabNews) => isHere(one.targetId) && told.publish('news', one)
  const stops = [
    publisher.subscribe('browser.open-in-new-tab', (asked) => tell({ type: 'open', ...asked })),
    publisher.subscribe('browser.page-closed-itself', ({ targetId }) => tell({ type: 'close', targetId })),
    publisher.subscribe('browser.page-became-download', ({ targetId }) => tell({ type: 'becameDownload', targetId })),
  ]
  try {
    yield* news
  } finally {
    for (const stop of stops) stop()
  }
}
