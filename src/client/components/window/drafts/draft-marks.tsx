/*
 * Draws a short row of marks for what goes with a draft. Tabs are gathered first, then context and
 * attachments, in one map by key, so a thing that is both open and named gets one mark.
 */
import { useAtomValue } from 'jotai'
import type { ReactNode } from 'react'
import type { Draft } from '../../../../shared/drafts.ts'
import { draftGroupOf } from '../../../../shared/tab-groups.ts'
import { includedItemsOf, targetKeyOf } from '../draft-context/context-item.ts'
import { isPathLine, lineKeyOf } from '../draft-context/context-lines.ts'
import { contextItemOf } from '../draft-context/draft-context.ts'
import { HeldMark, ItemMark } from '../draft-context/held-mark.tsx'
import { tabsIn } from '../tab-model/group-model.ts'
import { isHomeTab } from '../tab-model/window-tab.ts'
import { windowTabsAtom } from '../use-window-tabs/window-tabs-atom.ts'
import { MessageCircle } from 'lucide-react'

/** How many a row has room for. */
const ROW_MARKS = 4

/** What goes with a draft, each thing by its mark: its tabs, then what it names and what is attached to it. */
export function DraftMarks({ draft }: { draft: Draft }) {
  const state = useAtomValue(windowTabsAtom)
  // A map keeps the order of first insertion, which is the order in the row.
  const marks = new Map<string, ReactNode>()
  for (const tab of tabsIn(state, draftGroupOf(draft.id))) {
    // The first included item gives the key, in the form the lines below use. A tab without one
    // falls back to its target key.
    const [item] = includedItemsOf(tab) ?? []
    if (!isHomeTab(tab)) marks.set(item ? lineKeyOf(item) : targetKeyOf(tab), <HeldMark tab={tab} />)
  }
  for (const line of [...(draft.context ?? []), ...(draft.attached ?? [])]) {
    const key = lineKeyOf(line)
    // The lookup gets the tabs of the whole window, not just the draft's group.
    const item = contextItemOf(line, state.tabs)
    if (marks.has(key)) continue
    if (isPathLine(line)) marks.set(key, <ItemMark item={line} />)
    else marks.set(key, item?.kind === 'tab' ? <HeldMark tab={item.tab} /> : <MessageCircle className="shrink-0" size={16} />)
  }
  if (!marks.size) return null
  // With six marks, four are drawn and "+2" follows.
  return (
    <span className="flex shrink-0 items-center gap-1 text-muted-foreground" data-slot="draft-marks">
      {Array.from(marks.entries().take(ROW_MARKS), ([key, mark]) => (
        <span className="flex *:size-3.5" key={key}>
          {mark}
        </span>
      ))}
      {marks.size > ROW_MARKS && <span className="text-xs tabular-nums">+{marks.size - ROW_MARKS}</span>}
    </span>
  )
}
