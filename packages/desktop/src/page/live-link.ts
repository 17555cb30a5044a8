import { LINK_NAME, type LivePageLink } from './link.ts'

const found = (globalThis as { [LINK_NAME]?: LivePageLink })[LINK_NAME]
if (!found) throw new Error('This page was not opened by the app')

/** This page's link to the main process. */
export const link: LivePageLink = found
