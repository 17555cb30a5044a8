import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { useState } from 'react'
import { browserTargetOf, type BrowserTargetId } from '../../../../shared/browser/targets.ts'
import { cn } from '../../../kit/tools/cn.ts'
import type { PageTab } from '../../tabs/model/window-tab.ts'
import { useDrivenTab } from '../agent-in-page/driven-page.ts'
import { usePagePicture } from './use-page-picture.ts'

/** A live picture of the page that a session is working on. The key resets it when the session moves to another tab. */
export function LivePagePicture({ sessionId }: { sessionId: SessionId }) {
  const tab = useDrivenTab(sessionId)
  return tab && <PageShot key={tab.id} tab={tab} targetId={browserTargetOf(tab.id)} />
}

type PageShotProps = { tab: Pick<PageTab, 'id' | 'openedUrl' | 'url'>; targetId: BrowserTargetId }

/** The picture of one tab's page. The first one fades in, and later ones replace it at once. */
function PageShot({ tab, targetId }: PageShotProps) {
  const picture = usePagePicture(tab.id, targetId, tab.url ?? tab.openedUrl)
  const [isDrawn, setDrawn] = useState(picture !== undefined)
  if (isDrawn && picture === undefined) setDrawn(false)
  return (
    picture !== undefined && (
      <img
        alt=""
        className={cn('w-full transition-opacity duration-200', !isDrawn && 'opacity-0')}
        data-slot="page-shot"
        draggable={false}
        onLoad={() => setDrawn(true)}
        src={picture}
      />
    )
  )
}
