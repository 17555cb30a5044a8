/*
 * Turns presses, clicks and double clicks on rows into events for a state machine, then applies
 * the effects it returns to the listing or to renaming. All events go through `send`, which keeps
 * one timer and one set of window listeners in step with the current state. Timeouts and
 * interruptions come back through it as events too.
 */
import type { MouseEvent, PointerEvent } from 'react'
import { commandKeyHeld, isMacOS } from '../../../../../shared/os-conventions.ts'
import { swallowSecondClick } from '../../../../kit/tools/leave-out-second-clicks.ts'
import type { RowGestures } from '../contracts.ts'
import type { Listing } from '../listing.ts'
import { selectedPathsOf } from '../../../../common/files/listing/selection.ts'
import { isModifier, type Renaming } from './renaming.ts'
import { GESTURE_IDLE, step, waitFor, type GestureEffect, type GestureEvent, type SelectionMode } from './row-gestures.ts'

type Keys = Pick<MouseEvent, 'ctrlKey' | 'metaKey' | 'shiftKey'>
/**
 * Shift wins when both keys are held, so Shift with the command key gives 'extend'.
 */
export const selectionModeOf = (event: Keys): SelectionMode | null => (event.shiftKey ? 'extend' : commandKeyHeld(event) ? 'toggle' : null)
/** On a Mac, Control-click opens the context menu. */
export const isContextClick = ({ ctrlKey }: Keys): boolean => ctrlKey && isMacOS()

/** Runs the state machine of the row gestures with real timers, and carries out its effects. */
export function createGestures(listing: Listing, renaming: Renaming): RowGestures & { stop: () => void } {
  let state = GESTURE_IDLE
  let timer: ReturnType<typeof setTimeout> | undefined
  let watch: AbortController | undefined
  /** The row that the person clicked last. What the app or a drag has selected isn't renamed by the first click on it. */
  let clicked: string | undefined

  // `order` is a function because only a selection with a mode needs the paths, so other effects
  // don't pay for listing them.
  function send(event: GestureEvent, order: () => readonly string[] = () => []): void {
    const next = step(state, event)
    // Compared by identity: an event that returns the same state object leaves the running timer
    // and the window listeners alone.
    if (next.state !== state) {
      state = next.state
      clearTimeout(timer)
      const wait = waitFor(state)
      if (wait !== undefined) timer = setTimeout(sendTimeout, wait)
      watchWindow()
    }
    for (const effect of next.effects) run(effect, order)
  }

  function sendTimeout(): void {
    // Read when the timer fires, not when it starts, because the selection may have changed during
    // the wait.
    const { selection } = listing.getState()
    send({ type: 'timeout', lead: selection.lead, selectionSize: selectedPathsOf(selection).length })
  }

  function run(effect: GestureEffect, order: () => readonly string[]): void {
    // The row may have left the listing while the timer ran. Its effect is then dropped.
    const entry = listing.entryAt(effect.path)
    if (!entry) return
    if (effect.type === 'rename') renaming.start(entry.path)
    else if (effect.type === 'select') {
      if (effect.mode) listing.selectWith(effect.mode, entry.path, order())
      else listing.selectAndPrefetchEntry(entry)
    } else {
      swallowSecondClick()
      listing.walk(entry.path, null, listing.isBesideFile)
    }
  }

  /** Anything that the person does next cancels the wait for renaming. */
  function watchWindow(): void {
    watch?.abort()
    if (state.after !== 'rename') return
    watch = new AbortController()
    // Capturing on the window hears the input before handlers further down can stop it.
    const options = { capture: true, passive: true, signal: watch.signal }
    const interrupt = () => send({ type: 'interrupt' })
    // A modifier pressed alone doesn't cancel the wait.
    window.addEventListener('keydown', (event) => isModifier(event) || interrupt(), options)
    window.addEventListener('wheel', interrupt, options)
    window.addEventListener('pointerdown', interrupt, options)
  }

  return {
    press(entry, event: PointerEvent, orderOf) {
      const { selection } = listing.getState()
      const selected = selectedPathsOf(selection)
      // `clicked` still names the row of the previous click here. On a row that a drag selected,
      // the first press therefore sends `renames: false`, and a press after that click can send
      // true.
      send(
        {
          type: 'press',
          path: entry.path,
          button: event.button,
          pointerType: event.pointerType,
          mode: selectionModeOf(event),
          isContextClick: isContextClick(event),
          isOnName: event.target instanceof Element && event.target.closest('[data-file-system-name]') !== null,
          renames: listing.drawn.props.onRenameCommit !== undefined && listing.hasKeyboard && clicked === entry.path,
          selection: { has: selected.includes(entry.path), size: selected.length },
        },
        () => orderOf().map(({ path }) => path),
      )
    },
    click(entry, event: MouseEvent, orderOf) {
      send(
        {
          type: 'click',
          path: entry.path,
          detail: event.detail,
          mode: selectionModeOf(event),
          isContextClick: isContextClick(event),
          walks: listing.isBesideFile && entry.kind === 'folder',
        },
        () => orderOf().map(({ path }) => path),
      )
      // Also set by a context click, though that doesn't count as choosing the row below.
      clicked = entry.path
      if (!isContextClick(event)) listing.chosen()
    },
    doubleClick: () => send({ type: 'double-click' }),
    stop() {
      clearTimeout(timer)
      watch?.abort()
    },
  }
}
