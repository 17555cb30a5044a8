import type { Guest } from '@tesselwick/desktop/types/guests.ts'

/**
 * Replaces a page with another address in its folder, so that Back leads to neither of them twice. Rejects if the guest has gone on to
 * another file, which stays.
 */
export async function replacePage(guest: Guest, address: string): Promise<void> {
  if (guest.state().isCrashed) return guest.load(address)
  const { hash, pathname, search } = new URL(address)
  const shown = new URL(guest.state().address).pathname
  const ends: (() => void)[] = []
  try {
    await new Promise<void>((resolve, reject) => {
      ends.push(
        guest.on('navigated', (page) => !page.isWithinPage && page.address === address && resolve()),
        guest.on('failed', ({ isMainFrame, name }) => isMainFrame && reject(new Error(name))),
        guest.on('gone', () => reject(new Error('The page is gone'))),
      )
      // By the time that this runs, the next page may be there.
      const expression = `location.pathname === ${JSON.stringify(shown)} && location.replace(${JSON.stringify(pathname + search + hash)})`
      guest.command('Runtime.evaluate', { expression }).then((answer) => {
        const { result } = answer as { result?: { value?: unknown } }
        if (result?.value === false) reject(new Error('The page has gone on to another file'))
      }, reject)
    })
  } finally {
    for (const end of ends) end()
  }
}
