/*
 * Shows the open slash menu as a listbox at the typed slash, with headers between its groups. The
 * highlight belongs to the plugin's state: a pointer move dispatches a hover, and the new index
 * comes back through the props. What a choice does is up to the caller.
 */
import { useMemo } from 'react'
import type { EditorView } from '@milkdown/kit/prose/view'
import { CaretPanel, anchorAtPosition } from '../../../../kit/ui/caret-panel.tsx'
import { entryId, type MenuEntry } from './entries.ts'
import { MenuEntryButton, MenuGroupHeader } from './rows.tsx'
import { slashMenuKey, type SlashMenu, type SlashMenuMeta } from './slash-range.ts'

const LABELS = { action: 'Do', command: 'Do', skill: 'Skills', app: 'Apps' } as const

type SlashMenuPanelProps = {
  id: string
  view: EditorView
  state: SlashMenu
  highlighted: number | undefined
  entries: readonly MenuEntry[]
  /** The composer's frame, which limits the menu's width. */
  bounds?: HTMLElement | null
  onChoose: (entry: MenuEntry) => void
}

/** The menu that a typed slash opens, at the place where it was typed. */
export function SlashMenuPanel({ bounds, entries, highlighted, id, onChoose, state, view }: SlashMenuPanelProps) {
  const from = state.menu?.from
  // Tied to the slash and not to the caret, so the anchor stays while the query grows. Position 0
  // only fills in while there is no range.
  const anchor = useMemo(() => anchorAtPosition(view, from ?? 0), [view, from])
  const highlight = (index: number) => {
    view.dispatch(view.state.tr.setMeta(slashMenuKey, { type: 'hover', index } satisfies SlashMenuMeta))
  }
  return (
    <CaretPanel anchor={anchor} bounds={bounds} className="w-120 overflow-y-auto p-1" side="top">
      <div aria-label="Insert or do" id={id} role="listbox">
        {entries.map((entry, index) => {
          // Compares labels, so a command after an action begins no new group. Entries must come
          // grouped by kind, as menuEntries returns them, or a header and its key would occur
          // twice.
          const isFirst = index === 0 || LABELS[entries[index - 1].kind] !== LABELS[entry.kind]
          return [
            isFirst && LABELS[entry.kind] !== 'Do' && <MenuGroupHeader key={entry.kind} label={LABELS[entry.kind]} />,
            <MenuEntryButton
              entry={entry}
              id={entryId(id, index)}
              isHighlighted={index === highlighted}
              key={index}
              marksPointer={highlighted === undefined}
              onChoose={() => onChoose(entry)}
              onHighlight={() => highlight(index)}
              scrollsIntoView={state.scroll}
            />,
          ]
        })}
      </div>
    </CaretPanel>
  )
}
