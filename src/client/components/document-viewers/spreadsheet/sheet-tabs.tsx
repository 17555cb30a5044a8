/*
 * Draws one button for each sheet handed in and keeps no state of its own: `active` says which is
 * chosen, and a click is answered through `onSelect`.
 */
import type { XlsxWorkbookTab } from '@extend-ai/react-xlsx'
import { cn } from '../../../lib/cn.ts'

/**
 * `active` and what `onSelect` is given are a tab's own `index`, not its place in `tabs`: with the
 * indexes 0 and 2, the second button answers 2.
 */
type SheetTabsProps = { active: number; onSelect: (index: number) => void; tabs: readonly XlsxWorkbookTab[] }

/** The sheets of a workbook, at its foot. */
export const SheetTabs = ({ active, onSelect, tabs }: SheetTabsProps) => (
  <div aria-label="Sheets" className="flex h-8 flex-none items-center gap-0.5 overflow-x-auto border-t border-border px-2" role="tablist">
    {tabs.map(({ id, index, name }) => (
      <button
        aria-selected={index === active}
        className={cn(
          'h-6 flex-none rounded-sm px-2 text-xs outline-none focus-visible:ring-3 focus-visible:ring-ring/50 focus-visible:ring-inset',
          index === active ? 'bg-accent font-medium' : 'text-soft-foreground hover:bg-muted',
        )}
        key={id}
        onClick={() => onSelect(index)}
        role="tab"
        type="button"
      >
        {name}
      </button>
    ))}
  </div>
)
