import { FADE_PX } from './edge-fade.ts'
import { tabsIn } from './standing.ts'

/** What a scrolled tab keeps free at each end of its row, beside the fade. */
const SCROLL_ROOM = 8

function tabIn(row: ParentNode, key: string): HTMLElement | null {
  return row.querySelector<HTMLElement>(`[data-tab-key="${CSS.escape(key)}"]`)
}

/** Scrolls a tab clear of its row's ends. */
export function showTab(row: HTMLElement, key: string, behavior: ScrollBehavior = 'instant'): void {
  const tab = tabIn(row, key)
  if (!tab) return
  const kept = SCROLL_ROOM + FADE_PX
  const left = tab.offsetLeft - kept
  const right = tab.offsetLeft + tab.offsetWidth + kept
  if (left < row.scrollLeft) row.scrollTo({ behavior, left })
  else if (right > row.scrollLeft + row.clientWidth) row.scrollTo({ behavior, left: right - row.clientWidth })
}

/** Moves the keyboard from a tab to the next or previous one of its row, around the ends. */
export function focusSiblingTab(tab: HTMLElement, direction: 1 | -1): void {
  const tabs = tabsIn(tab.closest('[role=tablist]') ?? tab)
  tabs.at((tabs.indexOf(tab) + direction) % tabs.length)?.focus()
}

/** Lights a tab for a moment: something came up in it that was asked for, rather than in a new one. */
export function flashStripTab(key: string): void {
  const tab = tabIn(document, key)
  if (!tab) return
  // An attribute, which drawing the tab again leaves alone. Reading the layout between lets a light that still runs start over.
  tab.removeAttribute('data-tab-flash')
  tab.getBoundingClientRect()
  tab.setAttribute('data-tab-flash', '')
  const ended = ({ animationName }: AnimationEvent) => {
    if (animationName !== 'tab-flash') return
    tab.removeAttribute('data-tab-flash')
    tab.removeEventListener('animationend', ended)
  }
  tab.addEventListener('animationend', ended)
}
