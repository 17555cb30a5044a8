import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import { guests } from './registry.ts'

/** The names of the pages, of one window or of all, that ask to be kept since they may hold what the person entered. */
export async function pagesWithEntries(window?: Pick<AppWindow, 'id'>): Promise<string[]> {
  const pages = guests.records().filter(({ contents, entry }) => !entry.closing && (!window || contents.window.id === window.id))
  const named = pages.map(async ({ contents }) => {
    const { address, title } = contents.state()
    // One that is on its way out holds nothing any more.
    return (await contents.holdsEntries().catch(() => false)) ? [title.trim() || address] : []
  })
  return (await Promise.all(named)).flat()
}
