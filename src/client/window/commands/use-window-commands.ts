import { useStore } from 'jotai'
import { useEffect, useEffectEvent } from 'react'
import { flushSync } from 'react-dom'
import { installUndoKeys } from '../../kit/undo/install-undo-keys.ts'
import { currentOs } from '../../../shared/os-conventions.ts'
import { chordInPage } from '../../../shared/window-chords.ts'
import { useStripActions } from '../../common/tabs/app-tabs/use-app-tabs.ts'
import { useWindowCommand, windowCommands } from '../../common/base/rpc/command-stream.ts'
import { heldByModal, isWindowHeld } from '../../common/tabs/held-by-modal.ts'
import { stepSurfaceAt } from '../../common/tabs/own-history.ts'
import type { Direction } from '../../common/tabs/page-chords.ts'
import { windowActions, type ViewHandlers } from './window-actions.ts'
import { OWN_CHORDS, runWindowChord, type OwnChordId } from './window-chords.ts'

/** Handles the window's shortcuts and the mouse's thumb buttons. Use it once, in the app window. */
export function useWindowCommands(handlers: ViewHandlers): void {
  const store = useStore()
  const appTabs = useStripActions()
  // What the shortcut opens is rendered at once, so that the person's next key already goes there.
  const run = useEffectEvent((chord: OwnChordId) => flushSync(() => runWindowChord(chord, windowActions({ appTabs, handlers, store }))))
  const step = useEffectEvent((direction: Direction, pressed: Element | undefined) => {
    if (!heldByModal(direction, pressed, store) && !(pressed && stepSurfaceAt(direction, pressed))) handlers[direction]()
  })
  useWindowCommand('searchChats', () => {
    if (!isWindowHeld(store)) handlers.search()
  })

  useEffect(installUndoKeys, [])
  useEffect(() => {
    const given = new AbortController()
    const { signal } = given
    for (const chord of OWN_CHORDS)
      signal.addEventListener(
        'abort',
        windowCommands.onChord(chord, () => run(chord)),
      )
    addEventListener(
      'mouseup',
      (event) => {
        const direction = THUMB_BUTTONS.get(event.button)
        if (!direction) return
        event.preventDefault()
        event.stopPropagation()
        step(direction, event.target instanceof Element ? event.target : undefined)
      },
      { capture: true, signal },
    )
    // Listen before editors do. They ignore a key whose default action was prevented.
    addEventListener(
      'keydown',
      (event) => {
        const chord = chordOfKey(event)
        if (!chord) return
        event.preventDefault()
        if (!event.repeat) windowCommands.take({ type: 'chord', chord })
      },
      { capture: true, signal },
    )
    return () => given.abort()
  }, [])
}

const THUMB_BUTTONS: ReadonlyMap<number, Direction> = new Map([
  [3, 'back'],
  [4, 'forward'],
])

/** The shortcut for a key press, if the main process leaves that one to the window. */
const chordOfKey = ({ altKey: alt, code, ctrlKey: control, key, keyCode, metaKey: meta, shiftKey: shift }: KeyboardEvent) =>
  chordInPage({ alt, code, control, key, keyCode, meta, shift }, currentOs())
