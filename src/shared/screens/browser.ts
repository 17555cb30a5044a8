import { pathOf } from './address.ts'
import { screenKind } from './screen-kind.ts'

/** The start page of the built-in browser. */
export const browser = screenKind({ path: '/browser', read: () => ({ kind: 'browser' as const }), besideChats: true })

/** A group of pages with its own tab in the window's strip. */
export const site = screenKind({ path: '/sites/$id', read: ({ parameters: { id } }) => ({ kind: 'site' as const, id }) })

export const BROWSER_HREF = browser.path
export const siteHref = (id: string) => pathOf(site.path, { id })
