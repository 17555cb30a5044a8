import { settledWithin } from '@tesselwick/shared/bounded-waits.ts'
import { z } from 'zod'
import { browserTargetOf } from '../../../shared/browser/targets.ts'
import { getGuest } from './pool.ts'
import { screenPresentation } from '../screen-names/window-screens.tsx'
import { tabsIn, type WindowTabs } from '../tabs/model/group-model.ts'
import type { WindowTab } from '../tabs/model/window-tab.ts'

/** What a message includes about the page on screen. */
type PageRead = {
  tab: string
  /** All tabs of the same group, including this one. */
  tabs: { id: string; title: string; url: string }[]
  title: string
  url: string
  /** The field that has the focus. */
  focus?: string
  selection?: string
  /** The page didn't answer, so nothing is known of its focus and selection. */
  unread?: true
}

const SELECTION_MAX = 4000
/** A page that shows a dialog or is stuck in a loop never answers. */
const READ_WITHIN_MS = 2000

const PageWordsSchema = z.object({ selection: z.string(), focus: z.string().optional() })

/** Runs in the page. Reads the selected text and the label of the focused field. */
const READ_PAGE_WORDS = `(() => {
  const field = document.activeElement
  const isField = field && (field.matches('input:not([type=password]), textarea, select') || field.isContentEditable)
  const isText = isField && typeof field.selectionStart === 'number'
  const selection = isText ? field.value.slice(field.selectionStart, field.selectionEnd) : String(getSelection() ?? '')
  const names = isField
    ? [field.labels?.[0]?.textContent, ...['aria-label', 'placeholder', 'title', 'name', 'id'].map((name) => field.getAttribute(name))]
    : []
  const focus = names.map((name) => (name ?? '').replace(/\\s+/g, ' ').trim()).find(Boolean)?.slice(0, 80)
  return focus ? { selection, focus } : { selection }
})()`

const isBlank = (address: string | undefined) => !address || address === 'about:blank'

const summaryOf = (tab: WindowTab) =>
  tab.kind === 'page'
    ? { id: tab.id, title: tab.title ?? '', url: tab.url ?? 'about:blank' }
    : { id: tab.id, title: screenPresentation(tab.href).title, url: tab.href }

/** Reads the current page of a tab. If the page doesn't answer soon, only its title and address are known. */
export async function readPage(state: WindowTabs, tabId: string | undefined): Promise<PageRead | undefined> {
  const tab = state.tabs.find(({ id }) => id === tabId)
  if (tab?.kind !== 'page') return undefined
  const guest = getGuest(browserTargetOf(tab.id))
  const shown = guest?.url()
  const url = isBlank(shown) ? tab.url : shown
  if (!url) return undefined
  const read: PageRead = {
    tab: tab.id,
    tabs: (tab.group === undefined ? [tab] : tabsIn(state, tab.group)).map(summaryOf),
    title: guest?.title() || tab.title || '',
    url,
  }
  if (!guest) return read
  const { data } = PageWordsSchema.safeParse(await settledWithin(guest.run(READ_PAGE_WORDS), READ_WITHIN_MS))
  if (!data) return { ...read, unread: true }
  const selection = data.selection.trim().slice(0, SELECTION_MAX)
  return { ...read, ...(selection && { selection }), ...(data.focus !== undefined && { focus: data.focus }) }
}
