import { useEffect, useRef } from 'react'
import { isKeyboardInList } from '../chat-list/keyboard-hold.ts'
import { installKeyboardHome } from './install-keyboard-home.ts'
import { focusScreenHome } from './screen-home.ts'

/** Keeps the keyboard with the screen on show, and takes it along to another one. `screen` is the tab that is up and its address. */
export function useKeyboardHome(screen: string): void {
  const shown = useRef('')
  useEffect(installKeyboardHome, [])
  useEffect(() => {
    const next = screen.replace(/\?.*/s, '')
    // The page of a file takes its tab along to the next file. Once it is out of sight, it leaves the keyboard by itself.
    const isInPage = next === shown.current && document.activeElement?.matches('[data-guest]') === true
    shown.current = next
    // Who walks the chats or the tabs by keys goes on walking.
    if (!isInPage && !isKeyboardInList() && !document.activeElement?.matches('[role=tab]:focus-visible')) focusScreenHome({ leaving: true })
  }, [screen])
}
