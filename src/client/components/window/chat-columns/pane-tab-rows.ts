import { isHomeTab, type WindowTab } from '../tab-model/window-tab.ts'
import type { TabMenuRow } from '../tab-menu-items.tsx'
import type { WindowContextValue } from '../context.ts'

type PaneTabActions = {
  close: (id: string) => void
  openNew: () => void
  select: (id: string) => void
  /** Absent outside an app window. */
  window: Pick<WindowContextValue, 'openPage' | 'openScreen'> | null
}

/** What a right click offers beside a chat: on one of its tabs, or next to them. */
export function paneTabRows(tab: WindowTab | undefined, tabs: readonly WindowTab[], actions: PaneTabActions): TabMenuRow[] {
  const { close, openNew, select, window } = actions
  const newTab = { label: 'New tab', run: openNew }
  if (!tab) return [newTab]
  const closeAll = (others: readonly WindowTab[]) => () => {
    // Else each that closes would bring up its neighbour.
    select(tab.id)
    for (const { id } of others) close(id)
  }
  const others = tabs.filter((one) => one !== tab)
  const after = tabs.slice(tabs.indexOf(tab) + 1)
  const address = tab.kind === 'page' ? tab.url : tab.href
  const open = tab.kind === 'page' ? window?.openPage : window?.openScreen
  return [
    newTab,
    ...(open && address !== undefined && !isHomeTab(tab)
      ? [
          { label: 'Open in a tab of the window', run: () => open(address, { newTab: true }) },
          { label: 'Open in new window', run: () => open(address, { newWindow: true }) },
        ]
      : []),
    'separator',
    { label: 'Close', run: () => close(tab.id) },
    { label: 'Close others', isDisabled: !others.length, run: closeAll(others) },
    { label: 'Close those to the right', isDisabled: !after.length, run: closeAll(after) },
  ]
}
