import { useEffect, useRef } from 'react'
import { holdTyping, leaveHeldTyping } from '@tesselwick/desktop/page/hold-typing.ts'
import { isTypingTarget } from '../tools/is-typing-target.ts'
import { isKeyboardInList, letGoOfList } from './keyboard-hold.ts'
import { installKeyboardHome } from './install-keyboard-home.ts'
import { notePress } from './person-writes.ts'
import { focusScreenHome, LETTERS_WAIT_MS } from './screen-home.ts'

/** Keeps the focus in the visible screen, and moves it along to another one. `screen` is the selected tab with its address. */
export function useKeyboardHome(screen: string): void {
  const shown = useRef('')
  useEffect(installKeyboardHome, [])
  useEffect(() => {
    const next = screen.replace(/\?.*/s, '')
    // When an HTML file's page goes to another file, the tab follows it and the page keeps the focus. Once hidden, the page loses the focus
    // by itself.
    const isInPage = next === shown.current && document.activeElement?.matches('[data-guest]') === true
    shown.current = next
    // If the person is moving through chats or tabs by keyboard, leave the focus there.
    if (!isInPage && !isKeyboardInList() && !document.activeElement?.matches('[role=tab]:focus-visible')) focusScreenHome({ leaving: true })
  }, [screen])
}

/**
 * Opens or selects a screen for a shortcut, and takes the focus along from wherever it is: a small window, the list of chats or the row of
 * tabs. This also leads back to a screen that is already visible.
 */
export function takeKeyboardAlong(open: () => void, onSettled?: () => void): void {
  letGoOfList()
  leaveHeldTyping()
  notePress()
  open()
  // By then, the screen is the selected one.
  queueMicrotask(() => focusScreenHome({ leaving: true, onSettled }))
}

/** The same for a click or Enter in a list. What the person types until the screen has the focus is inserted there. */
export function takeTypingAlong(open: () => void): void {
  const letGoOfLetters = holdTyping({ isFor: isTypingTarget, withinMs: LETTERS_WAIT_MS })
  // A text that gets the focus gets the letters a moment later.
  takeKeyboardAlong(open, () => void setTimeout(letGoOfLetters))
}
