/*
 * Supplies a draft's chips and keeps the draft's saved context in step with its tabs. The chips
 * and the suggestion are computed on each render from the tabs and the draft, while an effect
 * writes changes back through `onChange`. Both ways of changing the draft pass a function, so they
 * work on the draft as it is when the change is applied.
 */
import { useEffect, useRef } from 'react'
import type { Draft } from '../../../../shared/drafts.ts'
import { draftGroupOf } from '../../../../shared/tab-groups.ts'
import type { WindowTab } from '../../../common/tabs/model/window-tab.ts'
import { contextFollowingBand } from './band-lines.ts'
import type { ContextItem, FinderOf, TabItem } from './context-item.ts'
import { lineKeyOf } from './context-lines.ts'
import { bandTabLines, draftContextItems, draftSuggestionOf } from './draft-context.ts'

type ChangeDraft = (change: (draft: Draft) => Draft) => void
type DraftChipsInput = {
  allTabs: readonly WindowTab[]
  /** The draft's own tabs. */
  band: readonly WindowTab[]
  closeTab: (id: string) => void
  draft: Draft
  finderOf: FinderOf
  /** What the window shows behind the draft. */
  inView: WindowTab | undefined
  onChange: ChangeDraft
}

type DraftChips = { items: ContextItem[]; suggestion: TabItem | undefined; leaveOut: (item: ContextItem) => void }

/** A draft's chips, and one to offer. */
export function useDraftChips({ allTabs, band, closeTab, draft, finderOf, inView, onChange }: DraftChipsInput): DraftChips {
  const group = draftGroupOf(draft.id)
  const shown = { allTabs, band, draft, finderOf, group }
  useBandContext({ band, draft, group, onChange })
  return {
    items: draftContextItems(shown),
    suggestion: draftSuggestionOf({ ...shown, inView }),
    // The chip of an owned tab goes away by closing the tab. Any other chip is removed by dropping
    // its line from the saved context.
    leaveOut: (item) =>
      item.kind === 'tab' && item.owned ? closeTab(item.tab.id) : onChange((now) => withContext(now, (key) => key !== item.key)),
  }
}

function withContext({ context = [], ...draft }: Draft, isKept: (key: string) => boolean): Draft {
  const kept = context.filter((line) => isKept(lineKeyOf(line)))
  // With no lines left, `context` is omitted instead of being stored as an empty array.
  return kept.length ? { ...draft, context: kept } : draft
}

const noFinder: FinderOf = () => undefined

/**
 * Saves what a draft's tabs show in its file, so that other computers have it too. What is selected in them is only read when the message
 * is sent.
 */
function useBandContext({ band, draft, group, onChange }: Pick<DraftChipsInput, 'band' | 'draft' | 'onChange'> & { group: string }): void {
  const seen = useRef({ draft: '', keys: new Map<string, readonly string[]>() })
  useEffect(() => {
    const held = new Set(draft.attached?.map(lineKeyOf))
    const lines = new Map(bandTabLines({ band, finderOf: noFinder, group }, held).map((each) => [each.tab.id, each.lines]))
    // Keys remembered for another draft don't count, so switching drafts starts from an empty map.
    const before = seen.current.draft === draft.id ? seen.current.keys : new Map<string, readonly string[]>()
    const context = contextFollowingBand(draft.context ?? [], lines, before)
    // A tab that yields no lines at the moment keeps its earlier keys: after `['a']`, an empty
    // result still remembers `['a']`.
    const keysOf = (tab: string) => (lines.get(tab)?.length ? lines.get(tab)?.map(lineKeyOf) : before.get(tab)) ?? []
    seen.current = { draft: draft.id, keys: new Map(Array.from(lines.keys(), (tab) => [tab, keysOf(tab)])) }
    // An empty array is truthy and clears the field, whereas undefined saves nothing. That matters
    // because saving changes `draft`, which runs this effect again.
    if (context) onChange(({ context: _before, ...now }) => (context.length ? { ...now, context } : now))
  }, [band, draft, group, onChange])
}
