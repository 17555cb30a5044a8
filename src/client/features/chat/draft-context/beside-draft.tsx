/*
 * Gathers the window's tabs and one unsent draft, and renders the chip row above a new chat's box
 * from them. The draft's group picks its own tabs out of the window state, and useDraftChips turns
 * these and the draft into items, a way to leave one out, and a suggestion. ContextChips draws
 * them and reports clicks back. Edits to the draft go through one callback, while files and
 * folders that are taken go to the composer through onAttach.
 */
import { useAtomValue, useSetAtom } from 'jotai'
import { useCallback, useContext, useMemo } from 'react'
import type { Draft, DraftPath } from '../../../../shared/drafts.ts'
import { chatHref } from '../../../../shared/screen-routes.ts'
import { draftGroupOf } from '../../../../shared/tab-groups.ts'
import { updateDraftAtom } from '../../../common/base/drafts.ts'
import { captureException } from '../../../common/base/capture.ts'
import { useIsFloating } from '../../../common/tabs/floating.ts'
import { WindowContext } from '../../../common/tabs/context.ts'
import { setPaneOpen } from '../../../common/tabs/openers/group-panes.ts'
import { tabsIn } from '../../../common/tabs/model/group-model.ts'
import { useWindowTabActions } from '../../../common/tabs/window-tabs/use-window-tabs.ts'
import { windowTabsAtom } from '../../../common/tabs/window-tabs/window-tabs-atom.ts'
import { ContextChips } from './context-chips.tsx'
import { linesOfItem, type ContextItem, type TabItem } from './context-item.ts'
import { withContextLines } from './context-lines.ts'
import { finderOfAtom, useTabInView } from './in-view.ts'
import { shownTabAtom } from './left-out.ts'
import { useDraftChips } from './use-draft-chips.ts'

type BesideDraftProps = { draft: Draft; onAttach: (items: readonly DraftPath[]) => void }

/**
 * Shown above the box of a new chat: its tabs, and what else will be sent with it. In a small window, also offers what is behind that
 * window.
 */
export function BesideDraft({ draft, onAttach }: BesideDraftProps) {
  const state = useAtomValue(windowTabsAtom)
  const group = draftGroupOf(draft.id)
  const band = useMemo(() => tabsIn(state, group), [group, state])
  const { close, select } = useWindowTabActions()
  const updateDraft = useSetAtom(updateDraftAtom)
  const { id } = draft
  // Takes a function of the draft instead of a finished draft, so callers needn't hold a current
  // copy. A rejected save goes to captureException, because nobody awaits this promise.
  const change = useCallback(
    (update: (draft: Draft) => Draft) => void updateDraft({ id, update }).catch(captureException),
    [id, updateDraft],
  )
  const inView = useTabInView()
  const isFloating = useIsFloating()
  const { items, leaveOut, suggestion } = useDraftChips({
    allTabs: state.tabs,
    band,
    closeTab: close,
    draft,
    finderOf: useAtomValue(finderOfAtom),
    inView: isFloating ? inView : undefined,
    onChange: change,
  })
  const window = useContext(WindowContext)
  const selected = useAtomValue(shownTabAtom)(group)?.id
  // Files and folders become attachments in the composer. A web page or an app screen has no
  // items, so it is added to the draft's context as a link line, and withContextLines skips a line
  // that is already there.
  const take = (item: TabItem) => (item.items ? onAttach(item.items) : change((now) => withContextLines(now, linesOfItem(item))))
  const show = (item: ContextItem) => {
    // Chats must be handled first, since only the other kind of item has a tab to read below.
    if (item.kind === 'chat') return window?.openScreen(chatHref(item.chat))
    return item.tab.kind === 'page' ? window?.openPage(item.tab.url ?? '') : window?.openScreen(item.tab.href)
  }
  // Without this, ContextChips would still render its labelled group with no chips in it.
  if (!items.length && !suggestion) return null
  return (
    <ContextChips
      band={{
        group,
        onSelect: (tab) => {
          select(tab)
          setPaneOpen(group, true)
        },
        ...(selected !== undefined && { selectedId: selected }),
      }}
      items={items}
      offered={suggestion && { item: suggestion, onTake: () => take(suggestion) }}
      onLeaveOut={leaveOut}
      onShow={show}
    />
  )
}
