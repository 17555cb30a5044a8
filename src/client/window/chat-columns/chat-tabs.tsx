import { useAtomValue } from 'jotai'
import { useCallback, useSyncExternalStore } from 'react'
import { PanelLeft } from 'lucide-react'
import { NEW_TAB_HREF } from '../../../shared/screen-routes.ts'
import { paneOpenByGroupAtom, setPaneOpen } from '../../common/tabs/openers/group-panes.ts'
import { late } from '../../kit/ui/late.tsx'
import { GroupItem } from '../tab-content/group-item.tsx'
import { selectedTabIn, tabsIn } from '../../common/tabs/model/group-model.ts'
import { useWindowTabActions } from '../../common/tabs/window-tabs/use-window-tabs.ts'
import { windowTabsAtom } from '../../common/tabs/window-tabs/window-tabs-atom.ts'
import { PaneTabs } from './pane-tabs.tsx'
import { paneFillsRow, panePress } from './pane-widths.ts'
import { Button } from '../../kit/ui/button.tsx'
import { ToolbarTooltip } from '../../kit/ui/toolbar-tooltip.tsx'

const RightPane = late(async () => (await import('./right-pane.tsx')).RightPane)

function useGroupTabs(group = '') {
  const state = useAtomValue(windowTabsAtom)
  const isOpen = useAtomValue(paneOpenByGroupAtom)[group] ?? false
  const up = selectedTabIn(state, group)
  return { isShowing: isOpen && up !== undefined, tabs: tabsIn(state, group), up }
}

/** Shows and hides the tabs of a chat or draft. If there is neither yet, `group` creates what the tabs will belong to. */
export function ChatTabsToggle({ group: given }: { group: string | (() => string) }) {
  const known = typeof given === 'string' ? given : undefined
  const { isShowing, tabs, up } = useGroupTabs(known)
  const { openScreen, select } = useWindowTabActions()
  const toggle = () => {
    const press = panePress({ group: known, hasTabs: tabs.length > 0, isShowing, up })
    const group = typeof given === 'string' ? given : given()
    const newest = tabs.at(-1)
    if (press === 'select-newest' && newest) select(newest.id)
    if (press === 'new-tab') openScreen(NEW_TAB_HREF, { group, select: true })
    setPaneOpen(group, press !== 'shut')
  }
  return <PaneToggle isOpen={isShowing} onToggle={toggle} />
}

/** Whether the tabs of a chat or draft cover its conversation, because the row has room for only one of them. */
export function useIsCovered(group: string | undefined, row: HTMLElement | null): boolean {
  const { isShowing } = useGroupTabs(group)
  const fills = useFillsRow(row)
  return isShowing && fills
}

type ChatTabsProps = {
  group: string
  row: HTMLElement
  /** If there isn't room for both, the tabs also cover the conversation's header, including the button that hides them. */
  coversHead?: boolean
}

/** The tabs beside the conversation of a chat or draft. */
export function ChatTabs({ coversHead = false, group, row }: ChatTabsProps) {
  const { isShowing, tabs, up } = useGroupTabs(group)
  const fills = useFillsRow(row)
  return (
    <RightPane fills={fills} isOpen={isShowing} paneKey={group} row={row}>
      <PaneTabs end={coversHead && fills && isShowing && <ChatTabsToggle group={group} />} group={group} tabs={tabs} up={up} />
      {up && <GroupItem up={up} />}
    </RightPane>
  )
}

function useFillsRow(row: HTMLElement | null): boolean {
  const subscribe = useCallback(
    (onChange: () => void) => {
      const observer = new ResizeObserver(onChange)
      if (row) observer.observe(row)
      return () => observer.disconnect()
    },
    [row],
  )
  return useSyncExternalStore(subscribe, () => row !== null && row.clientWidth > 0 && paneFillsRow(row.clientWidth))
}

const PaneToggle = ({ isOpen, onToggle }: { isOpen: boolean; onToggle: () => void }) => (
  <ToolbarTooltip label={isOpen ? 'Hide tabs' : 'Show tabs'}>
    <Button aria-pressed={isOpen} onClick={onToggle} size="icon" type="button" variant="ghost-toolbar">
      <PanelLeft className="-scale-x-100" size={16} />
    </Button>
  </ToolbarTooltip>
)
