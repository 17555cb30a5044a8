/*
 * Mounts what a window needs for web pages: the tabs, the full-screen note, the drawing, and the
 * handler of requests for tabs. The last one needs the browser tabs, which load late, so it
 * appears only once they are there.
 */
import { useEffect, useState } from 'react'
import { late } from '../../kit/ui/late.tsx'
import { lateBrowserTabs } from '../../common/tabs/openers/browser-tabs.ts'
import type { Openers } from '../../common/tabs/openers/openers.ts'
import { usePageThumbnailHousekeeping } from '../../common/pages/pictures/use-page-thumbnail-housekeeping.ts'
import { PageDrawing } from './panel/page-drawing.tsx'
import { useTabNews } from './tab-news.ts'
import { BrowserTabs } from './tabs/browser-tabs.tsx'
import { WindowTabRequests } from './window-tab-requests.ts'

const FullScreenNote = late(async () => (await import('./full-screen-note.tsx')).FullScreenNote)

/** Everything that a window does for web pages. */
export function WindowPages({ openers }: { openers: Openers }) {
  // Takes the tabs at once if they have loaded already; otherwise the effect sets them later.
  const [tabs, setTabs] = useState(lateBrowserTabs.now())
  useEffect(() => lateBrowserTabs.whenThere(() => setTabs(lateBrowserTabs.now())), [])
  useTabNews(openers)
  usePageThumbnailHousekeeping()
  return (
    <>
      <BrowserTabs />
      <FullScreenNote />
      <PageDrawing />
      {tabs && <WindowTabRequests openers={openers} pages={tabs} />}
    </>
  )
}
