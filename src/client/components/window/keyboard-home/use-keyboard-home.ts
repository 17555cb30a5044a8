import { useEffect } from 'react'
import { isKeyboardInList } from '../chat-list/keyboard-hold.ts'
import { installKeyboardHome } from './install-keyboard-home.ts'
import { focusScreenHome } from './screen-home.ts'

/** Keeps the keyboard with the screen on show, and takes it along to another one. `screen` is the tab that is up and its address. */
export function useKeyboardHome(screen: string): void {
  useEffect(installKeyboardHome, [])
  useEffect(() => {
    // Who walks the chats or the tabs by keys goes on walking.
    if (!isKeyboardInList() && !document.activeElement?.matches('[role=tab]:focus-visible')) focusScreenHome({ leaving: true })
  }, [screen])
}
