import { useEffect } from 'react'
import { browserTargetOf } from '../../../../shared/browser/targets.ts'
import { useElement } from '../../../kit/hooks/use-element.ts'
import { leaveKeyboardTo } from '../../../common/pages/pool.ts'
import { useIsFloating } from '../../../common/tabs/floating.ts'
import { registerKeyboardHome } from '../../../kit/keyboard-focus/screen-home.ts'
import { Bare } from '../../../common/tabs/bare.tsx'
import { usePageSlot } from '../../../common/tabs/use-page-slot.ts'
import type { PageTab } from '../../../common/tabs/model/window-tab.ts'
import type { OuterHistory } from '../../../common/tabs/tab-steps.ts'
import { PageMenuButton } from '../page-view/page-menu-button.tsx'
import { PageAddressRow } from './page-address-row.tsx'
import { FLOATING_LAYER, usePageHost } from './page-hosts.ts'
import { usePagePlace } from './use-page-place.ts'

/** The selected page of a group, below its address row. The window draws the page itself. */
export function PageItem({ before, tab }: { before?: OuterHistory; tab: PageTab }) {
  const [host, hostRef] = useElement()
  const isFloating = useIsFloating()
  usePageSlot(isFloating ? null : host, false, true)
  usePageHost(tab.group ?? '', isFloating && host ? { into: host, isActive: true, layer: FLOATING_LAYER } : undefined)
  // Beside a chat, the focus belongs to the chat.
  const isScreen = before !== undefined
  usePagePlace(host, browserTargetOf(tab.id), isScreen)
  useEffect(
    () => (host && isScreen ? registerKeyboardHome(host, () => leaveKeyboardTo(browserTargetOf(tab.id))) : undefined),
    [host, isScreen, tab.id],
  )
  return (
    <Bare
      head={
        <PageAddressRow tab={tab} {...(before && { before })}>
          <PageMenuButton tab={tab} />
        </PageAddressRow>
      }
    >
      <div className="size-full" data-keyboard-home={isScreen ? '' : undefined} ref={hostRef} />
    </Bare>
  )
}
