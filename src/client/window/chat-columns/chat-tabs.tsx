import { useAtomValue } from 'jotai'
import { useCallback, useSyncExternalStore, type CSSProperties } from 'react'
import { PanelLeft } from 'lucide-react'
import { NEW_TAB_HREF } from '../../../shared/screen-routes.ts'
import { paneOpenByGroupAtom, setPaneOpen } from '../../common/tabs/openers/group-panes.ts'
import { late } from '../../kit/ui/late.tsx'
import { GroupItem } from '../tab-content/group-item.tsx'
import { selectedTabIn, tabsIn } from '../../common/tabs/model/group-model.ts'
import { useWindowTabActions } from '../../common/tabs/window-tabs/use-window-tabs.ts'
import { windowTabsAtom } from '../../common/tabs/window-tabs/window-tabs-atom.ts'
import { PaneTabs } from './pane-tabs.tsx'
import { cssWidthOfShare, paneFillsRow, panePress, paneShareAtom } from '../../common/tabs/pane-widths.ts'
import { Button } from '../../kit/ui/button.tsx'
import { ToolbarTooltip } from '../../kit/ui/toolbar-tooltip.tsx'

const RightPane = late(async () => (await import('./right-pane.tsx')).RightPane)

function useGroupTabs(group = '') {
  const state = useAtomValue(windowTabsAtom)
  const isOpen = useAtomValue(paneOpenByGroupAtom)[group] ?? false
  const up = selectedTabIn(state, group)
  return { isShowing: isOpen && up !== undefined, tabs: tabsIn(state, group), up }
}

type ChatTabsToggleProps = {
  /** If there is neither a chat nor a draft yet, creates what the tabs will belong to. */
  group: string | (() => string)
}

/**
 * The button at the end of the chat's head, or of the tabs once they are open. It is the same in both places, so that it stays under the
 * pointer and keeps the focus. The row that contains the chat and its tabs must be `relative`.
 */
export const ChatTabsCorner = (props: ChatTabsToggleProps) => (
  <div className="absolute top-0 right-2 z-10 flex h-(--bar-height) items-center">
    <ChatTabsToggle {...props} />
  </div>
)

/** Shows and hides the tabs of a chat or draft. */
export function ChatTabsToggle({ group: given }: ChatTabsToggleProps) {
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

export const useIsShowingTabs = (group: string | undefined): boolean => useGroupTabs(group).isShowing

/** Whether the tabs of a chat or draft cover its conversation, because the row has room for only one of them. */
export function useIsCovered(group: string | undefined, row: HTMLElement | null): boolean {
  const isShowing = useIsShowingTabs(group)
  const fills = useFillsRow(row)
  return isShowing && fills
}

type ChatTabsProps = {
  group: string
  /** Missing until the row has been drawn. */
  row: HTMLElement | null
  /** The button that hides the tabs lies over the end of their strip. */
  hasToggle?: boolean
}

/** The tabs beside the conversation of a chat or draft. */
export function ChatTabs({ group, hasToggle = false, row }: ChatTabsProps) {
  const { isShowing, tabs, up } = useGroupTabs(group)
  const fills = useFillsRow(row)
  const share = useAtomValue(paneShareAtom)
  const reserved = fills ? '100%' : cssWidthOfShare(share)
  const leave = () => setPaneOpen(group, false)
  return (
    // Its place is kept free until the pane is loaded, so that the chat has its width from the first frame.
    <div className="flex-none empty:w-(--reserved)" style={{ '--reserved': isShowing ? reserved : '0px' } as CSSProperties}>
      {row && (
        // In a small window, Escape leaves the window.
        <RightPane fills={fills} isOpen={isShowing} onEscape={fills && hasToggle ? leave : undefined} paneKey={group} row={row}>
          <PaneTabs group={group} hasToggle={hasToggle} onLeave={fills ? leave : undefined} tabs={tabs} up={up} />
          {up && <GroupItem up={up} />}
        </RightPane>
      )}
    </div>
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
