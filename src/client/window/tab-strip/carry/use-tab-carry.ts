import { useStore } from 'jotai'
import { useMemo } from 'react'
import type { CarryEnd, Point } from '../../../../shared/tab-carry.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { appTabsAtom } from '../../../common/tabs/app-tabs/app-tabs-atom.ts'
import type { Store } from '../../../common/tabs/app-tabs/walk-tab.ts'
import type { TabDragHandlers } from '../drag-tab.ts'
import { isOffRow } from '../off-row.ts'
import { settleTabMove, tabStanding } from './move-tab.ts'

type Reported = { isOffRow: boolean; point: Point }

/** Lets strip tabs be dragged out of their row. Once outside, the main process carries them. */
export function useTabCarry(): TabDragHandlers {
  const store = useStore()
  return useMemo(() => createTabCarry(store), [store])
}

function createTabCarry(store: Store): Required<TabDragHandlers> {
  let press: PointerEvent | undefined
  /** Where the drag started in the window. With a fast pointer, the tab is already far away when it is first noticed outside the row. */
  let grab: Point = { x: 0, y: 0 }
  let pointInTab = 0
  let isOff = false
  let carried: ReturnType<typeof startCarry> | undefined

  return {
    onTabDragStart(_key, down, held) {
      press = down
      grab = { x: down.screenX - screenX, y: down.screenY - screenY }
      pointInTab = held
      isOff = false
      carried = undefined
    },
    onTabDrag(key, event) {
      const strip = document.querySelector('[data-app-tab-strip] [role=tablist]')?.getBoundingClientRect()
      if (!strip || !press) return false
      const first = { x: press.clientX, y: press.clientY }
      // Calculate with the window's position at the start of the drag. A window that follows the pointer would always have its row below
      // it.
      const now = { x: first.x + event.screenX - press.screenX, y: first.y + event.screenY - press.screenY }
      isOff = isOffRow({ path: [first, now], strip, wasOff: isOff, windowWidth: innerWidth })
      const reported = { isOffRow: isOff, point: { x: event.screenX, y: event.screenY } }
      if (carried) carried.report(reported)
      else if (isOff) carried = startCarry(store, key, { ...reported, grab, pointInTab })
      // The only tab of a window moves together with the window.
      return isOff && store.get(appTabsAtom).tabs.length > 1
    },
    async onTabDragEnd(key, event) {
      const end = await carried?.end(event instanceof PointerEvent && event.type === 'pointerup' ? undefined : { canceled: true })
      if (end) settleTabMove(store, key, end)
    },
  }
}

/** Carries one tab. Updates are sent one at a time, and only the latest waiting one is kept. */
function startCarry(store: Store, key: string, from: Reported & { grab: Point; pointInTab: number }) {
  const moving = tabStanding(store, key)
  const isOnlyTab = store.get(appTabsAtom).tabs.length === 1
  let waiting: Reported | undefined
  let sending: Promise<unknown> = moving
    ? rpcClient.window.tabCarry.begin.call({ ...from, isOnlyTab, moving }).catch(() => undefined)
    : Promise.resolve()
  let isSending = false

  async function send() {
    isSending = true
    await sending
    while (waiting) {
      const next = waiting
      waiting = undefined
      await rpcClient.window.tabCarry.update.call(next).catch(() => undefined)
    }
    isSending = false
  }
  return {
    report(next: Reported) {
      waiting = next
      if (!isSending) sending = send()
    },
    async end({ canceled = false } = {}): Promise<CarryEnd> {
      await sending
      return rpcClient.window.tabCarry.end.call({ canceled }).catch((): CarryEnd => 'none')
    },
  }
}
