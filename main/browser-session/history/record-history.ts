import { messageOf } from '@tesselwick/shared/message-of.ts'
import { logger } from '../../base/logger.ts'
import type { NavigationSnapshot } from './classify-commit.ts'
import type { PageHistory, Visit } from './page-history.ts'
import { createTabRecorder, type TabRecorder } from './tab-recorder.ts'

export type HistoryRecordingServices = {
  store: () => Pick<PageHistory, 'addVisit' | 'setFavicon' | 'setTitle'>
  /** When an agent last opened a page's tab or worked in it, in milliseconds. */
  agentActivityAt?: (targetId: string) => number | undefined
  /** Whether visits to that address are recorded at all. */
  keepsHistory?: (url: string) => boolean
  /** Whether a sign-in to the app itself starts or ends at that address, and whether one is in progress. */
  signInAt?: (url: string) => boolean
  signInPending?: () => boolean
  now?: () => number
}

type RecordedPage = {
  targetId: string
  /** When an agent last sent the page a command, and when the person last clicked or typed in it. 0 if never. */
  agentCommandAt?: () => number
  personInputAt?: () => number
}

export type HistoryRecording = {
  /** Creates a page's recorder. Pass `history` for a page that is already open. */
  recordHistory: (page: RecordedPage, history?: NavigationSnapshot) => TabRecorder
  /** Call before the next load of an address if the person typed it. */
  noteTypedPage: (url: string) => void
  /** Call before the next load of that address in that page if it only restores an earlier one. */
  noteRestored: (targetId: string, url: string) => void
}

/** How long after an agent's action a page's navigation can still be its result. */
const AGENT_NAVIGATION_TAIL_MS = 3000
/** If a typed page hasn't loaded by then, the person gave up on it. */
const TYPED_WITHIN_MS = 60_000

/** Records the history of every page. Errors here never affect a page. */
export function createHistoryRecording(services: HistoryRecordingServices): HistoryRecording {
  const { agentActivityAt, keepsHistory = () => true, now = Date.now, signInAt = () => false, signInPending = () => false } = services
  const typed = createNotes(now, TYPED_WITHIN_MS)
  const restored = createNotes(now)

  return {
    noteTypedPage: (url) => typed.note(url),
    noteRestored: (targetId, url) => restored.note(url, targetId),
    recordHistory({ agentCommandAt, personInputAt, targetId }, history) {
      function actorOf(startedAt: number): Visit['actor'] {
        const agentAt = Math.max(agentCommandAt?.() ?? 0, agentActivityAt?.(targetId) ?? 0)
        // The navigation belongs to whoever last acted in the page.
        return agentAt >= startedAt - AGENT_NAVIGATION_TAIL_MS && agentAt >= (personInputAt?.() ?? 0) ? 'agent' : 'user'
      }
      /** What can't be written is missing from the history. The recorder goes on. */
      function attempt<Value>(work: () => Value): Value | undefined {
        try {
          return work()
        } catch (error) {
          logger.error(`history not recorded targetId=${targetId} error=${messageOf(error)}`)
          return undefined
        }
      }
      const guarded =
        <Told extends unknown[]>(tell: (recorder: TabRecorder, ...told: Told) => void) =>
        (...told: Told) =>
          attempt(() => tell(recorder, ...told))
      const own: TabRecorder = {
        start: guarded((to, url) => to.start(url)),
        redirect: guarded((to, url) => to.redirect(url)),
        commit: guarded((to, commit) => to.commit(commit)),
        commitSameDocument: guarded((to, commit) => to.commitSameDocument(commit)),
        failed: guarded((to, url) => to.failed(url)),
        title: guarded((to, title, isExplicit) => to.title(title, isExplicit)),
        favicon: guarded((to, address) => to.favicon(address)),
        stoppedLoading: guarded((to) => to.stoppedLoading()),
        settle: guarded((to, fresh) => to.settle(fresh)),
      }
      const recorder = createTabRecorder({
        actorOf,
        keepsHistory,
        now,
        signInAt,
        signInPending,
        store: {
          addVisit: (visit) => attempt(() => services.store().addVisit(visit)),
          setFavicon: (visits, favicon) => attempt(() => services.store().setFavicon(visits, favicon)),
          setTitle: (visits, title) => attempt(() => services.store().setTitle(visits, title)),
        },
        takeRestored: (url) => restored.take(url, targetId),
        takeTyped: (url) => typed.take(url),
      })
      if (history) own.settle(history)
      return own
    },
  }
}

/** Addresses whose next load is special, each noted once. */
function createNotes(now: () => number, withinMs = Number.POSITIVE_INFINITY) {
  const notes = new Map<string, number>()
  // The browser reports pages without the fragment.
  const keyOf = (url: string, page = '') => `${page} ${URL.parse(url)?.href.split('#', 1)[0] ?? url}`
  return {
    note(url: string, page?: string) {
      for (const [key, at] of notes) if (now() - at > withinMs) notes.delete(key)
      notes.set(keyOf(url, page), now())
    },
    take(url: string, page?: string): boolean {
      const key = keyOf(url, page)
      const at = notes.get(key)
      notes.delete(key)
      return at !== undefined && now() - at <= withinMs
    },
  }
}
