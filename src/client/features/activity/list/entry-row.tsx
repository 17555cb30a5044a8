/*
 * Draws one row of the activity list: a button with icon, title and context that opens the
 * details, and beside it the time, which gives way to a menu button on hover or keyboard focus.
 * `rowOf` finds the words for both kinds of entry, actions and turns. The list decides which row
 * is reached; that row takes part in the Tab order, and `focusActivityRow` finds it by the
 * attributes set here.
 */
import { memo, useState, type ReactNode } from 'react'
import { folderOf } from '../../../../shared/host-path.ts'
import { osConventions } from '../../../../shared/os-conventions.ts'
import { PathWords } from '../../../common/files/trail/path-words.tsx'
import { cn } from '../../../kit/tools/cn.ts'
import { CLOCK_TIME } from '../../../kit/tools/format-time.ts'
import { dropdownMenuComponents } from '../../../kit/ui/menu-components.ts'
import { MoreMenu } from '../../../kit/ui/more-menu.tsx'
import { focusQuietly } from '../../../kit/keyboard-focus/focus-quietly.ts'
import { EntryIcon, TurnContext } from '../marks.tsx'
import { actionText, fileOfPage } from '../row-words.ts'
import type { ListedEntry } from '../timeline/timeline.ts'
import { turnParts, type ModelName } from '../timeline/turn-row.ts'
import { timesOf } from './lines.ts'
import { RowMenu, type RowMenuItem } from './menus.tsx'

/**
 * Must run after the reached row was rendered with its tabindex of 0. `[data-place]` rules out the
 * row's menu button, which has the same tabindex. The list does its own scrolling, hence
 * `preventScroll`.
 */
export const focusActivityRow = (list: HTMLElement | null) =>
  list?.querySelector<HTMLElement>('[data-place][tabindex="0"]')?.focus({ preventScroll: true })

/**
 * The memo compares these by identity, so `menuOf` and `onOpen` should stay the same functions
 * between renders.
 */
type EntryRowProps = {
  entry: ListedEntry
  menuOf: (entry: ListedEntry) => readonly RowMenuItem[]
  modelName: ModelName
  isOpen: boolean
  isReached: boolean
  onOpen: (entry: ListedEntry) => void
  /**
   * The index among the list's lines. It is written to `data-place`, where the list's context menu
   * reads it back.
   */
  place: number
}

/** Memoized so that rows that stay on screen don't render again while the list scrolls. */
export const EntryRow = memo(function EntryRow({ entry, isOpen, isReached, menuOf, modelName, onOpen, place }: EntryRowProps) {
  // Mounts the menu button only once it may be needed. It never turns false again, because
  // unmounting the button when the pointer leaves would take an open menu with it.
  const [wasPointedAt, setPointedAt] = useState(false)
  const { context, title } = rowOf(entry, modelName)
  const times = timesOf(entry)
  // Shared by the row's button and its menu button, so Tab reaches both in the reached row and
  // neither in the others.
  const tabIndex = isReached ? 0 : -1
  // The time is made invisible rather than removed, so it keeps its space. An open menu also keeps
  // it hidden, even after the pointer has moved away. For an action that stands for 3 entries, the
  // second line ends in ' · 3 times', or is just '3 times' without a context.
  return (
    <div
      className={cn('group flex size-full items-center rounded-md', isOpen ? 'bg-brand-soft' : 'hover:bg-accent')}
      onPointerEnter={() => setPointedAt(true)}
    >
      <button
        aria-expanded={isOpen}
        className="flex h-full min-w-0 flex-1 items-center gap-3 rounded-md pl-2 text-left -outline-offset-3"
        data-place={place}
        onClick={({ currentTarget }) => {
          // A click doesn't move the focus here by itself, but the arrow keys should continue from this row.
          if (document.activeElement !== currentTarget) focusQuietly(currentTarget)
          onOpen(entry)
        }}
        tabIndex={tabIndex}
        type="button"
      >
        <span className="grid w-5 shrink-0 place-items-center text-muted-foreground">
          <EntryIcon entry={entry} />
        </span>
        <span className="min-w-0 flex-1">
          <span className="block truncate font-medium" dir="auto">
            {title}
          </span>
          <span className={cn('block truncate text-xs tabular-nums', isOpen ? 'text-soft-foreground' : 'text-muted-foreground')}>
            {context}
            {times > 1 && `${context ? ' · ' : ''}${times} times`}
          </span>
        </span>
      </button>
      <span className="relative flex h-full w-18 shrink-0 items-center justify-end pr-2">
        <time
          className={cn(
            'text-xs tabular-nums group-has-focus-visible:invisible group-hover:invisible group-has-data-[state=open]:invisible',
            isOpen ? 'text-soft-foreground' : 'text-muted-foreground',
          )}
        >
          {CLOCK_TIME.format(entry.at)}
        </time>
        {(isReached || wasPointedAt) && (
          <MoreMenu
            className="absolute right-1 opacity-0 group-has-focus-visible:opacity-100 group-hover:opacity-100 data-[state=open]:opacity-100"
            label={title}
            tabIndex={tabIndex}
          >
            <RowMenu {...dropdownMenuComponents} items={menuOf(entry)} />
          </MoreMenu>
        )}
      </span>
    </div>
  )
})

function rowOf(entry: ListedEntry, modelName: ModelName): { context: ReactNode; title: string } {
  if (entry.kind === 'action') {
    const { context, title } = actionText(entry.action, osConventions())
    // For a page that stands for a file, the folder holding that file replaces the usual context.
    const path = fileOfPage(entry.action)
    return { context: path === undefined ? context : <PathWords path={folderOf(path)} />, title }
  }
  const parts = turnParts(entry.turn, modelName)
  return { context: <TurnContext parts={parts} />, title: parts.title }
}
