import { pathOf } from './address.ts'
import { screenKind } from './screen-kind.ts'

/** The built-in browser's start. */
export const browser = screenKind({ path: '/browser', read: () => ({ kind: 'browser' as const }), besideChats: true })

/** A group of pages that stands in the window's strip by itself. */
export const site = screenKind({ path: '/sites/$id', read: ({ parameters: { id } }) => ({ kind: 'site' as const, id }) })

export const BROWSER_HREF = browser.path
export const siteHref = (id: string) => pathOf(site.path, { id })
