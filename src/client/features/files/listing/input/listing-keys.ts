import type { KeyboardEvent as ListingKeyboardEvent } from 'react'
import { currentOs } from '../../../../../shared/os-conventions.ts'
import type { ListingEntry } from '../contracts.ts'
import { isPicture, type Listing } from '../listing.ts'
import { listingCommandOf, type Direction, type Leap, type ListingCommand } from '../../../../common/files/listing/listing-commands.ts'
import { extendSelected, selectedPathsOf, selectExactly } from '../../../../common/files/listing/selection.ts'
import { beginsWith, isTypingAhead, NO_TYPE_AHEAD, typeAhead } from '../../../../common/files/listing/type-ahead.ts'
import type { LookControls } from './look-controls.ts'
import { isModifier, type Renaming } from './renaming.ts'

/** Elements that handle keys themselves. */
const OTHERS = 'input, textarea, select, [contenteditable]:not([contenteditable="false"]), [role="tablist"], [role="combobox"]'

/** What a key goes on doing while it is held down. Everything else takes a press of its own, so that a resting finger changes one thing. */
const GOES_ON: ReadonlySet<ListingCommand['type']> = new Set(['leap', 'move', 'space', 'type-ahead'])

/** What acts on the selected files. */
const ACTS_ON_SELECTED: ReadonlySet<ListingCommand['type']> = new Set([
  'copy',
  'copy-path',
  'cut',
  'duplicate',
  'open',
  'rename',
  'return',
  'trash',
])

/** Handles the keys pressed in a listing, like the system's own file manager. */
export function createListingKeys(listing: Listing, renaming: Renaming, look: LookControls) {
  let typed = NO_TYPE_AHEAD
  /** The row that the typed letters have selected. */
  let landedOn: string | null = null

  /** `pressedAt` is the time of the key press, because a busy window handles it late. */
  function type(char: string, pressedAt: number): boolean {
    const next = typeAhead({ char, entries: listing.nav.rows, now: pressedAt, state: typed })
    typed = next.state
    if (next.match) moveTo(next.match)
    landedOn = next.match?.path ?? null
    return true
  }

  /** Whether the selected row is only near the typed name, because no file has that name, or no longer. */
  const isOnlyNear = () =>
    landedOn !== null && listing.getState().selection.lead === landedOn && !beginsWith(listing.leadRow?.name ?? '', typed.typed)

  function moveTo(entry: ListingEntry): void {
    listing.selectAndPrefetchEntry(entry)
    listing.standOn(entry.path)
  }

  function move(direction: Direction, extend: boolean): boolean {
    // If the selected row was deleted, continue from where it was.
    const beside = listing.leadRow ? null : listing.nav.besideGone(listing.getState().selection.lead)
    const next = beside && (direction === 'up' || direction === 'left' ? beside.above : beside.below)
    if (next && listing.entryAt(next.path)) {
      moveTo(next)
      return true
    }
    if (!extend && (direction === 'left' || direction === 'right') && listing.isOnPicture) return showPicture(direction)
    const to = listing.nav.current?.move(direction) ?? false
    if (typeof to === 'boolean') return to
    if (!extend || !to.order) {
      moveTo(to.entry)
      return true
    }
    const isBack = direction === 'up' || direction === 'left'
    const at = to.order.indexOf(to.entry)
    const isSelectable = ({ path }: ListingEntry) => !listing.isHeading(path)
    const end = isBack ? to.order.slice(0, at + 1).findLast(isSelectable) : to.order.slice(at).find(isSelectable)
    if (end) extendTo(end, to.order)
    return true
  }

  /** Goes to the picture before or after the open one, in the order in which the folder shows them. */
  function showPicture(direction: 'left' | 'right'): boolean {
    const { rows } = listing.nav
    const at = rows.findIndex(({ path }) => path === listing.getState().selection.lead)
    const next = direction === 'right' ? rows.slice(at + 1).find(isPicture) : rows.slice(0, Math.max(0, at)).findLast(isPicture)
    if (next) moveTo(next)
    return true
  }

  function extendTo({ path }: ListingEntry, rows: readonly ListingEntry[]): void {
    const order = rows.map((row) => row.path)
    listing.commit(extendSelected(listing.getState().selection, path, order))
    listing.standOn(listing.getState().selection.lead ?? path)
  }

  function leap(to: Leap, extend: boolean): boolean {
    const { rows } = listing.nav
    const entry = rows[to === 'first' ? 0 : to === 'last' ? rows.length - 1 : pageFrom(to)]
    if (!entry) return false
    if (extend) extendTo(entry, rows)
    else moveTo(entry)
    return true
  }

  /** The index of the row one page above or below the selected one. -1 if the view doesn't know the position of its rows. */
  function pageFrom(to: 'page-up' | 'page-down'): number {
    const { rows } = listing.nav
    const topOf = listing.nav.current?.topOf
    const height = listing.viewport.current?.clientHeight
    if (!topOf || !height) return -1
    const lead = listing.getState().selection.lead
    const from = Math.max(
      0,
      rows.findIndex(({ path }) => path === lead),
    )
    const tops = rows.map((_, index) => topOf(index))
    const inLine = from - tops.indexOf(tops[from])
    const first =
      to === 'page-up'
        ? tops.findIndex((top) => top > tops[from] - height)
        : tops.indexOf(tops.findLast((top) => top < tops[from] + height) ?? tops[from])
    return Math.min(first + inLine, rows.length - 1)
  }

  /**
   * Calls the handler with the selected entries. Returns false if there is no handler or nothing is selected, so that others can handle the
   * key.
   */
  function give(answer: ((entries: readonly ListingEntry[]) => void) | undefined): boolean {
    const { picked } = listing
    if (!answer || !picked.length) return false
    answer(picked)
    return true
  }

  function run(command: ListingCommand, pressedAt: number): boolean {
    const { props, showsHidden } = listing.drawn
    const lead = listing.leadRow
    switch (command.type) {
      case 'select-all': {
        const paths = listing.nav.rows.map(({ path }) => path)
        listing.commit(selectExactly(listing.getState().selection, paths))
        return true
      }
      case 'move':
        return move(command.direction, command.extend)
      case 'leap':
        return leap(command.to, command.extend)
      case 'type-ahead':
        return type(command.char, pressedAt)
      case 'open':
        if (lead) listing.open(lead)
        return lead !== undefined
      case 'return':
      case 'rename':
        if (!lead || !props.onRenameCommit || selectedPathsOf(listing.getState().selection).length > 1) return false
        renaming.start(lead.path)
        return true
      case 'space':
        if (!lead || !props.onQuickLook) return false
        props.onQuickLook(lead, listing.elementOf(lead.path))
        return true
      case 'parent':
        listing.walkToParent()
        return true
      case 'copy':
        return give(props.onCopy)
      case 'cut':
        return give(props.onCut)
      case 'copy-path':
        return give(props.onCopyPath)
      case 'duplicate':
        return give(props.onDuplicate)
      case 'trash':
        return give(props.onTrash)
      case 'move-here':
        props.onMoveHere?.()
        return props.onMoveHere !== undefined
      case 'new-folder':
        if (!props.onNewFolder) return false
        renaming.expectField()
        props.onNewFolder()
        return true
      case 'toggle-hidden':
        look.setShowsHidden(!showsHidden)
        return true
    }
  }

  /** Handles a key pressed in Quick Look, which covers the listing and has the focus. The arrow keys still move the selection. */
  function onLookKey(event: KeyboardEvent): void {
    const { target } = event
    if (event.defaultPrevented || !(target instanceof Element) || listing.root.current?.contains(target) || target.closest(OTHERS)) return
    const command = listingCommandOf(event, currentOs())
    if (command?.type === 'move' && run(command, event.timeStamp)) event.preventDefault()
  }

  function onKeyDown(event: ListingKeyboardEvent): void {
    const { target } = event
    const root = listing.root.current
    const isRunning = isTypingAhead(typed, event.timeStamp)
    const command = listingCommandOf(event, currentOs())
    const typesOn = command?.type === 'type-ahead' || (command?.type === 'space' && isRunning)
    // Whoever types a name and goes on at once means that file, and no other. A new name or a text that follows is then for nothing, too.
    const isForNoFile = isRunning && command !== null && ACTS_ON_SELECTED.has(command.type) && isOnlyNear()
    if (!typesOn && !isModifier(event) && !isForNoFile) typed = NO_TYPE_AHEAD
    // While the person types a name, Backspace is meant to delete a letter, not to leave the folder.
    if (isRunning && event.key === 'Backspace') event.preventDefault()

    // React also passes on events from a row's menus and panels, which are rendered elsewhere in the page.
    if (event.defaultPrevented || !command || !(target instanceof Element) || !root?.contains(target)) return
    if (target.closest(OTHERS)) return
    const isOnRows = target === root || target.closest('[data-file-system-listing]') !== null
    if (!isOnRows && command.type !== 'move' && command.type !== 'select-all') return
    if (isForNoFile || (event.repeat && !GOES_ON.has(command.type))) return event.preventDefault()
    if (renaming.resume()) return event.preventDefault()
    if (ACTS_ON_SELECTED.has(command.type) && renaming.postpone(() => run(command, event.timeStamp))) return event.preventDefault()
    if (command.type === 'space' && isRunning) {
      // Otherwise the space would open a preview or start playback.
      event.stopPropagation()
      event.preventDefault()
      type(' ', event.timeStamp)
    } else if (run(command, event.timeStamp)) event.preventDefault()
    if (GOES_ON.has(command.type)) listing.chosen(event.repeat)
  }
  return { onKeyDown, onLookKey }
}
