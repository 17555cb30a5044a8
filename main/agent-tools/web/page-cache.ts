/** A page's text as it came, before anything is made of it: another call may want another form, or more of it. */
export type CachedPage = { url: string; finalUrl: string; contentType: string; body: string }

const MAX_CHARACTERS = 32 * 1024 * 1024
/** An agent that names no age wants the page as it is now, not as it was when the app was started days ago. */
const MAX_AGE_MS = 15 * 60_000

const pages = new Map<string, CachedPage & { storedAt: number }>()
let characters = 0

export function cachePage(page: CachedPage): void {
  forget(page.url)
  pages.set(page.url, { ...page, storedAt: Date.now() })
  characters += page.body.length
  for (const oldest of pages.keys()) {
    if (characters <= MAX_CHARACTERS) break
    forget(oldest)
  }
}

function forget(url: string) {
  characters -= pages.get(url)?.body.length ?? 0
  pages.delete(url)
}

export function readCachedPage(url: string): (CachedPage & { ageMs: number }) | undefined {
  const page = pages.get(url)
  const ageMs = page ? Date.now() - page.storedAt : 0
  // A clock that was set back tells no age.
  return page && ageMs >= 0 && ageMs < MAX_AGE_MS ? { ...page, ageMs } : undefined
}
