import type { Guest } from '@tesselwick/desktop/types/guests.ts'

/** Replaces a page with another address in its folder, so that Back leads to neither of them twice. */
export async function replacePage(guest: Guest, address: string): Promise<void> {
  if (guest.state().isCrashed) return guest.load(address)
  const { hash, pathname, search } = new URL(address)
  const ends: (() => void)[] = []
  try {
    await new Promise<void>((resolve, reject) => {
      ends.push(
        guest.on('navigated', (page) => !page.isWithinPage && page.address === address && resolve()),
        guest.on('failed', ({ isMainFrame, name }) => isMainFrame && reject(new Error(name))),
        guest.on('gone', () => reject(new Error('The page is gone'))),
      )
      const expression = `location.replace(${JSON.stringify(pathname + search + hash)})`
      guest.command('Runtime.evaluate', { expression }).catch(reject)
    })
  } finally {
    for (const end of ends) end()
  }
}
