import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import { guests } from './registry.ts'

/** The titles of pages that ask to be kept because they may contain unsaved input. Covers one window, or all. */
export async function pagesWithEntries(window?: Pick<AppWindow, 'id'>): Promise<string[]> {
  const pages = guests.records().filter(({ contents, entry }) => !entry.closing && (!window || contents.window.id === window.id))
  const named = pages.map(async ({ contents }) => {
    const { address, title } = contents.state()
    return (await contents.holdsEntries().catch(() => false)) ? [title.trim() || address] : []
  })
  return (await Promise.all(named)).flat()
}
