import { useEffect, useRef } from 'react'
import { isKeyboardInList } from './keyboard-hold.ts'
import { installKeyboardHome } from './install-keyboard-home.ts'
import { focusScreenHome } from './screen-home.ts'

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
