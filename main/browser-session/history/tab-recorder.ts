import { classifyCommit, hasDroppedFirst, type NavigationSnapshot } from './classify-commit.ts'
import type { HiddenBy, PageHistory, Transition, Visit } from './page-history.ts'

type TabRecorderServices = {
  /** A visit that can't be written has no id. */
  store: Pick<PageHistory, 'setFavicon' | 'setTitle'> & { addVisit: (visit: Visit) => number | undefined }
  now: () => number
  /** Who causes a navigation that starts now. */
  actorOf: (startedAt: number) => Visit['actor']
  keepsHistory: (url: string) => boolean
  /** Whether a sign-in to the app itself starts or ends at that address, and whether one is in progress. */
  signInAt: (url: string) => boolean
  signInPending: () => boolean
  /** Whether this load restores what the tab showed before. Returns true once per note. */
  takeRestored: (url: string) => boolean
  /** Whether the person typed the address or opened a bookmark. Returns true once per note. */
  takeTyped: (url: string) => boolean
}

type Commit = { url: string; after: NavigationSnapshot }

/** Takes the navigation events of a tab's page, in order. */
export type TabRecorder = {
  /** A navigation to another document has started. */
  start: (url: string) => void
  redirect: (url: string) => void
  /** The main frame has a new document. `status` is the HTTP status, if any. */
  commit: (commit: Commit & { status?: number }) => void
  /** The page navigated within its document. */
  commitSameDocument: (commit: Commit) => void
  /** The main frame failed to load. Not called for a cancelled load. An error page may commit afterwards. */
  failed: (url: string) => void
  /** `isExplicit`: the page itself set the title. */
  title: (title: string, isExplicit: boolean) => void
  favicon: (address: string) => void
  stoppedLoading: () => void
  /** The history after the app has corrected it. */
  settle: (now: NavigationSnapshot) => void
}

/** What was recorded for one entry of the tab's history. */
type Entry = {
  /** The visits that share the page's title: the last one, and the redirects that led to it. */
  visits: readonly number[]
  transition: Transition
  actor: Visit['actor']
  hasFailed: boolean
}
type Load = { urls: readonly string[]; startedAt: number; actor: Visit['actor']; isTyped: boolean }

const FIRST_ERROR_STATUS = 400
/** A page that navigates on before it has loaded, or this soon after, was only a stop on the way. */
const PASSING_MS = 1000
/** Limits, because pages can set any address and title as often as they like. */
const MAX_ADDRESS_CHARS = 8192
const MAX_TITLE_CHARS = 1000

/**
 * Turns a tab's navigations into visits. Going back, reloading and restoring after a restart don't count as visits. Of a chain of
 * redirects, only the last page is shown.
 */
export function createTabRecorder(services: TabRecorderServices): TabRecorder {
  const { actorOf, keepsHistory, now, signInAt, signInPending, store, takeRestored, takeTyped } = services
  let before: NavigationSnapshot | undefined
  /** In the order of the tab's history. Undefined for pages from before the recorder, or that aren't recorded. */
  let entries: (Entry | undefined)[] = []
  let load: Load | undefined
  /** The last failed load. Its error page may still come. */
  let failure: (Entry & { url: string }) | undefined
  let loadedAt: number | undefined
  let isSigningIn = false
  let shown: { title?: string; favicon?: string } = {}

  const current = () => before && entries[before.index]

  function begin(url: string): Load {
    const startedAt = now()
    const isTyped = takeTyped(url)
    return { urls: [url], startedAt, isTyped, actor: isTyped ? 'user' : actorOf(startedAt) }
  }

  /** Records a page and the redirects that led to it. Only the last one may be shown. */
  function write(urls: readonly string[], { fromVisit, hiddenBy, replaces, status, ...visit }: Omit<Visit, 'at' | 'url'>): number[] {
    const kept = urls.filter((url) => isKept(url) && keepsHistory(url))
    // If a page isn't recorded, neither is the way to it.
    if (kept.at(-1) !== urls.at(-1)) return []
    const at = now()
    const ids: number[] = []
    for (const [hop, url] of kept.entries()) {
      const isLast = hop === kept.length - 1
      const id = store.addVisit({
        ...visit,
        ...(isLast ? { hiddenBy, replaces, status } : { hiddenBy: 'redirect' }),
        url,
        at,
        isClientRedirect: visit.isClientRedirect && hop === 0,
        fromVisit: ids.at(-1) ?? fromVisit,
      })
      if (id !== undefined) ids.push(id)
    }
    return ids
  }

  function hidingOf(url: string, status: number, isTyped: boolean): HiddenBy | undefined {
    isSigningIn = signInAt(url) || (isSigningIn && !isTyped && signInPending())
    if (isSigningIn) return 'sign-in'
    return status >= FIRST_ERROR_STATUS ? 'failed' : undefined
  }

  /** Keeps `entries` in step with the tab's history. */
  function follow({ after, url }: Commit, entry: Entry | undefined) {
    if (before && hasDroppedFirst(before, after)) entries.shift()
    entries.length = after.length
    before = after
    // The blank page that a tab starts with isn't in any list.
    if (after.index < 0) return
    entries[after.index] = entry
    // The list may have been read after the next page had arrived.
    before = { ...after, urls: after.urls.map((own, index) => (index === after.index ? url : own)) }
  }

  function arrive(commit: Commit, { actor, isTyped, startedAt, urls }: Load, { isWithinPage = false, status = 0 }) {
    const { after, url } = commit
    const kind = classifyCommit(before, after, url)
    const last = current()
    const isBack = kind === 'reload' || kind === 'history-step'
    const again = isBack ? entries[after.index] : undefined
    if (isBack && !isTyped && !again?.hasFailed) return follow(commit, again)
    if (isWithinPage && !isTyped && isSamePage(before?.urls[before.index], url)) return follow(commit, last)

    const replaced = kind === 'replace' && !last?.hasFailed ? last : undefined
    const isPassing = !isTyped && (loadedAt === undefined || startedAt - loadedAt < PASSING_MS)
    const passed = isPassing ? replaced : undefined
    const inherited = passed ?? again ?? (isWithinPage ? replaced : undefined)
    const entry = { actor: passed?.actor ?? actor, transition: isTyped ? ('typed' as const) : (inherited?.transition ?? 'link') }
    const hiddenBy = hidingOf(url, status, isTyped)
    const visits = write(through(urls, url), {
      ...entry,
      isClientRedirect: passed !== undefined,
      fromVisit: isTyped || isBack ? undefined : last?.visits.at(-1),
      hiddenBy,
      replaces: replaced?.visits,
      status: status || undefined,
    })
    follow(commit, { ...entry, hasFailed: hiddenBy === 'failed', visits: [...(passed?.visits ?? []), ...visits] })
  }

  function give(what: 'favicon' | 'title') {
    const { visits = [] } = current() ?? {}
    const { [what]: text } = shown
    if (text === undefined || !visits.length) return
    if (what === 'title') store.setTitle(visits, text)
    else store.setFavicon(visits, text)
  }

  return {
    start(url) {
      const next = begin(url)
      // One navigation may start twice, for example if the page asks whether to leave it.
      load = load?.isTyped && load.urls[0] === url ? { ...load, startedAt: next.startedAt } : next
      failure = undefined
    },
    redirect(url) {
      load = load ? { ...load, urls: [...load.urls, url] } : begin(url)
    },
    commit({ after, status, url }) {
      const loaded = load ?? begin(url)
      const isErrorPage = !load && failure?.url === url
      if (isErrorPage) follow({ after, url }, failure)
      else if (takeRestored(url)) follow({ after, url }, undefined)
      else arrive({ after, url }, loaded, { status })
      load = failure = loadedAt = undefined
      shown = {}
    },
    commitSameDocument(commit) {
      arrive(commit, begin(commit.url), { isWithinPage: true })
      // If the title stays the same within a document, the page doesn't report it again.
      give('title')
      give('favicon')
    },
    failed(url) {
      const { actor, isTyped, urls } = load ?? begin(url)
      load = undefined
      const entry = { actor, transition: isTyped ? ('typed' as const) : ('link' as const) }
      const visits = write(through(urls, url), { ...entry, isClientRedirect: false, hiddenBy: 'failed' })
      failure = { ...entry, hasFailed: true, url, visits }
    },
    title(title, isExplicit) {
      if (!isExplicit || !title) return
      shown.title = title.slice(0, MAX_TITLE_CHARS)
      give('title')
    },
    favicon(address) {
      if (!isKept(address)) return
      shown.favicon = address
      give('favicon')
    },
    stoppedLoading() {
      loadedAt ??= now()
    },
    settle(fresh) {
      const dropped = before ? before.length - fresh.length : 0
      if (before && dropped > 0 && fresh.index === before.index - dropped) entries.splice(0, dropped)
      entries.length = fresh.length
      if (failure?.url === fresh.urls[fresh.index]) entries[fresh.index] = failure
      before = fresh
    },
  }
}

const through = (urls: readonly string[], url: string) => (urls.at(-1) === url ? urls : [...urls, url])

const isKept = (url: string) => url.length <= MAX_ADDRESS_CHARS && /^(?:https?|file):/i.test(url)

/** Whether two addresses differ only in the fragment. On some sites the fragment is a page of its own, such as "#/inbox" or "#!inbox". */
function isSamePage(from: string | undefined, to: string): boolean {
  const [page, place = ''] = to.split('#', 2)
  return from?.split('#', 1)[0] === page && !/^[!/]/.test(place) && !/#[!/]/.test(from ?? '')
}
