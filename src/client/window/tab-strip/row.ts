import { FADE_PX } from './edge-fade.ts'
import { tabsIn } from './standing.ts'

/** The space to leave between a tab and the end of its row when scrolling to it, in addition to the fade. */
const SCROLL_ROOM = 8

function tabIn(row: ParentNode, key: string): HTMLElement | null {
  return row.querySelector<HTMLElement>(`[data-tab-key="${CSS.escape(key)}"]`)
}

/** Scrolls a row until a tab is fully visible. */
export function showTab(row: HTMLElement, key: string, behavior: ScrollBehavior = 'instant'): void {
  const tab = tabIn(row, key)
  if (!tab) return
  const kept = SCROLL_ROOM + FADE_PX
  const left = tab.offsetLeft - kept
  const right = tab.offsetLeft + tab.offsetWidth + kept
  if (left < row.scrollLeft) row.scrollTo({ behavior, left })
  else if (right > row.scrollLeft + row.clientWidth) row.scrollTo({ behavior, left: right - row.clientWidth })
}

/** Moves the focus to the next or previous tab in a row. After the last comes the first. */
export function focusSiblingTab(tab: HTMLElement, direction: 1 | -1): void {
  const tabs = tabsIn(tab.closest('[role=tablist]') ?? tab)
  tabs.at((tabs.indexOf(tab) + direction) % tabs.length)?.focus()
}

/** Highlights a tab briefly, because something that the person opened is shown there and not in a new tab. */
export function flashStripTab(key: string): void {
  const tab = tabIn(document, key)
  if (!tab) return
  // Use an attribute, because re-rendering the tab doesn't remove it. Reading the layout in between restarts a highlight that is still
  // running.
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
