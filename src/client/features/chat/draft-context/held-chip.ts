/*
 * Turns a tab into the chip stored with a message, preferring its paths, then a page's title and
 * address, then a screen's title and href.
 */
import type { SentChip } from '@tesselwick/workspace/lib/session-message/data-parts/sent-with-message.ts'
import { screenPresentation } from '../../../common/screen-names/window-screens.tsx'
import type { ScreenNames } from '../../../common/screen-names/window-screen.ts'
import type { TabItem } from './context-item.ts'

/** The chip of a tab in the form that a sent message stores. */
export function heldChipOf({ items, tab }: Pick<TabItem, 'items' | 'tab'>, names: ScreenNames = {}): SentChip {
  // An empty `items` falls through to the tab itself, just as a missing one does.
  if (items?.length) return { kind: 'paths', items: Array.from(items) }
  if (tab.kind === 'page') return { kind: 'page', title: tab.title || 'Page', url: tab.url ?? 'about:blank' }
  return { kind: 'screen', title: screenPresentation(tab.href, names).title, url: tab.href }
}
