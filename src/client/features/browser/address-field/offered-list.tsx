import { useEffect, useRef } from 'react'
import { CaretPanel } from '../../../kit/ui/caret-panel.tsx'
import type { OmnibarRow } from './rows.tsx'

type OfferedListProps = {
  /** The field that the list is placed under. */
  anchor: HTMLElement
  highlight: number
  id: string
  /** Says why there is nothing better to offer. */
  notice?: string
  onHighlight: (index: number) => void
  onRun: (row: OmnibarRow) => void
  rows: readonly OmnibarRow[]
}

/** The list of suggestions of the address field. The focus stays in the field. */
export function OfferedList({ anchor, highlight, id, notice, onHighlight, onRun, rows }: OfferedListProps) {
  const list = useRef<HTMLDivElement>(null)
  useEffect(() => {
    list.current?.querySelector('[aria-selected=true]')?.scrollIntoView({ block: 'nearest' })
  }, [highlight])
  return (
    <CaretPanel anchor={anchor} bounds={anchor} className="w-screen overflow-y-auto p-1 text-sm" side="bottom">
      {notice && (
        <p className="px-2 py-1 text-xs wrap-anywhere text-muted-foreground" role="status">
          {notice}
        </p>
      )}
      <div aria-label="Suggestions" id={id} ref={list} role="listbox">
        {rows.map((row, index) => (
          <div
            aria-selected={index === highlight}
            className="flex h-7 cursor-default items-center gap-2 rounded-sm px-2 select-none aria-selected:bg-accent [&>img]:size-4 [&>svg]:size-4 [&>svg]:shrink-0 [&>svg]:text-muted-foreground"
            id={`${id}-${index}`}
            key={row.id}
            onClick={() => onRun(row)}
            // Ignore rows that merely appear under a resting pointer.
            onPointerMove={({ movementX, movementY }) => index !== highlight && (movementX || movementY) && onHighlight(index)}
            role="option"
          >
            {row.icon}
            <span className="min-w-0 shrink truncate" dir="auto">
              {row.name}
            </span>
            {row.detail && <span className="min-w-0 flex-1 shrink-999 truncate text-xs text-muted-foreground">{row.detail}</span>}
          </div>
        ))}
      </div>
    </CaretPanel>
  )
}
