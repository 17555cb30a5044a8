import { X } from 'lucide-react'
import { memo, type ReactNode } from 'react'
import { cn } from '../../kit/tools/cn.ts'
import type { TabDensity } from './strip-layout.ts'

export type StripTab = {
  key: string
  title: string
  icon: ReactNode
  /** The meaning of the icon, in words. */
  state?: string
}

type TabProps = StripTab & {
  density: TabDensity
  isDragging: boolean
  /** The tab is being carried in from another window. */
  isCarried: boolean
  isSelected: boolean
  /** Whether the Tab key reaches this tab. */
  isReached: boolean
}

/** A thin line between two unselected tabs. */
const SEPARATOR =
  'not-aria-selected:before:pointer-events-none not-aria-selected:before:absolute not-aria-selected:before:inset-y-1.75 not-aria-selected:before:-left-0.5 not-aria-selected:before:w-px not-aria-selected:before:bg-border [[aria-selected=true]+&]:before:hidden first:before:hidden'

/** One tab. The row handles its pointer and key events, so that a tab re-renders only when it looks different. */
export const Tab = memo(function Tab({
  density,
  icon,
  isCarried,
  isDragging,
  isReached,
  isSelected,
  state,
  tabKey,
  title,
}: Omit<TabProps, 'key'> & { tabKey: string }) {
  const isClosable = density === 'full' || (density === 'closable' && isSelected)
  return (
    <div
      aria-description={state}
      aria-label={title}
      aria-selected={isSelected}
      className={cn(
        'group/tab relative flex h-7 min-w-9 max-w-[190px] items-center gap-[7px] rounded-sm px-2.25 -outline-offset-3 @max-[1000px]/window:max-w-[150px]',
        density === 'mark' && 'justify-center px-0',
        isClosable && 'pr-1.25',
        isSelected ? 'bg-background text-foreground shadow-xs-soft' : ['hover:bg-accent', SEPARATOR],
        (isDragging || isCarried) && 'z-1',
        isDragging && 'before:hidden',
      )}
      data-held={isCarried || undefined}
      data-lifted={isDragging || isCarried || undefined}
      data-tab-key={tabKey}
      role="tab"
      tabIndex={isReached ? 0 : -1}
    >
      <span className="grid size-3.5 flex-none place-items-center [&_svg]:size-3.5">{icon}</span>
      {/* If there isn't space for both, the selected tab shows its close button and the others show their names. */}
      {(density === 'full' || (density === 'closable' && !isSelected)) && (
        <span className="min-w-0 flex-1 truncate" data-tab-name>
          {title}
        </span>
      )}
      {isClosable && (
        <button
          aria-label="Close tab"
          className={cn(
            'grid size-4.5 flex-none place-items-center rounded-xs text-muted-foreground hover:bg-accent hover:text-foreground',
            // Its place is always free, so that it never appears over the name and nothing moves.
            !isSelected && 'opacity-0 group-hover/tab:opacity-100 group-focus-visible/tab:opacity-100',
          )}
          data-close-tab
          tabIndex={-1}
          type="button"
        >
          <X size={12} />
        </button>
      )}
    </div>
  )
})
