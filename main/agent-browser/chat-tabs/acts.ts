import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import type { Act, OwedPopup, TabNews } from './contracts.ts'

/** How many tabs' acts are kept. The tab that has gone longest without one is dropped first. */
export const KEPT_ACT_TABS = 500
/** A page that keeps doing the same thing has nothing new to say. */
const MAX_PAGE_NEWS = 5
/** How far back a session is told of others' work in a tab that is new to it. */
export const FIRST_LOOK_MS = 5 * 60_000

type ActsServices = {
  personInputAt: (targetId: string) => number | undefined
}

export type Acts = ReturnType<typeof createActs>

/** Records who last did what in which tab, and what each session has yet to be told. Kept in memory only. */
export function createActs({ personInputAt }: ActsServices) {
  /** The tab with the latest command comes last. */
  const actsByTab = new Map<string, Map<SessionId, Act>>()
  const owed = new Map<SessionId, Map<string, TabNews>>()
  const popupsOwed = new Map<SessionId, OwedPopup[]>()
  const pageNewsOwed = new Map<SessionId, Set<string>>()
  const announcers = new Set<OfSession & { announce: () => void }>()

  const lastActOf = (targetId: string, sessionId: SessionId) => actsByTab.get(targetId)?.get(sessionId)?.at

  function noteTabCommand(targetId: string, { chatId, sessionId }: OfSession, now = Date.now()): void {
    const acts = actsByTab.get(targetId) ?? new Map<SessionId, Act>()
    actsByTab.delete(targetId)
    actsByTab.set(targetId, acts)
    for (const oldest of actsByTab.keys()) {
      if (actsByTab.size <= KEPT_ACT_TABS) break
      forgetTab(oldest)
    }
    const mine = acts.get(sessionId)?.at
    const since = mine ?? now - FIRST_LOOK_MS
    const agents = Array.from(acts.values()).filter((act) => act.sessionId !== sessionId && act.at > since)
    const personAt = mine === undefined ? 0 : laterThan(mine, personInputAt(targetId))
    acts.set(sessionId, { at: now, chatId, sessionId })
    if (!agents.length && !personAt) return
    const news = owed.get(sessionId) ?? new Map<string, TabNews>()
    owed.set(sessionId, news.set(targetId, joined(news.get(targetId), { agents, personAt, targetId })))
  }

  function forgetTab(targetId: string): void {
    actsByTab.delete(targetId)
    for (const [sessionId, news] of owed) if (news.delete(targetId) && !news.size) owed.delete(sessionId)
    for (const [sessionId, popups] of popupsOwed) {
      const left = popups.filter(({ from, tabId }) => from !== targetId && tabId !== targetId)
      if (left.length) popupsOwed.set(sessionId, left)
      else popupsOwed.delete(sessionId)
    }
  }

  return {
    noteTabCommand,
    lastActOf,
    forgetTab,
    actsIn: (targetId: string): Act[] => Array.from(actsByTab.get(targetId)?.values() ?? []).toSorted((one, other) => other.at - one.at),
    tabsActedInBy: (sessionId: SessionId): string[] =>
      Array.from(actsByTab)
        .flatMap(([targetId, acts]) => ({ at: acts.get(sessionId)?.at, targetId }))
        .filter((tab): tab is { at: number; targetId: string } => tab.at !== undefined)
        // Of two commands in the same millisecond, the later one moved its tab to the end.
        .toReversed()
        .toSorted((one, other) => other.at - one.at)
        .map(({ targetId }) => targetId),
    takeTabNews(sessionId: SessionId): TabNews[] {
      const news = Array.from(owed.get(sessionId)?.values() ?? [])
      owed.delete(sessionId)
      return news
    },
    takenOverFrom(targetId: string, sessionId: SessionId): boolean {
      const mine = lastActOf(targetId, sessionId)
      if (mine === undefined) return false
      const others = Array.from(actsByTab.get(targetId)?.values() ?? []).filter((act) => act.sessionId !== sessionId)
      return others.some(({ at }) => at > mine) || laterThan(mine, personInputAt(targetId)) > 0
    },
    noteOwedPopup: (sessionId: SessionId, popup: OwedPopup): void =>
      void popupsOwed.set(sessionId, [...(popupsOwed.get(sessionId) ?? []), popup]),
    takePopups(sessionId: SessionId): OwedPopup[] {
      const popups = popupsOwed.get(sessionId) ?? []
      popupsOwed.delete(sessionId)
      return popups
    },
    notePageNews(sessionId: SessionId, news: string): void {
      const all = pageNewsOwed.get(sessionId) ?? new Set()
      if (all.size < MAX_PAGE_NEWS) pageNewsOwed.set(sessionId, all.add(news))
    },
    takePageNews(sessionId: SessionId): string[] {
      const all = Array.from(pageNewsOwed.get(sessionId) ?? [])
      pageNewsOwed.delete(sessionId)
      return all
    },
    registerTabAnnouncer(of: OfSession, announce: () => void): () => void {
      const registered = { ...of, announce }
      announcers.add(registered)
      return () => void announcers.delete(registered)
    },
    announceTabs({ chatId, sessionId }: Pick<OfSession, 'chatId'> & Partial<OfSession>): void {
      for (const to of Array.from(announcers))
        if (to.chatId === chatId && (sessionId === undefined || to.sessionId === sessionId)) to.announce()
    },
  }
}

const laterThan = (mine: number, at: number | undefined) => (at !== undefined && at > mine ? at : 0)

/** Merges two pieces of news about a tab, with only each session's latest act. */
function joined(before: TabNews | undefined, { agents, personAt, targetId }: TabNews): TabNews {
  const acts = new Map([...(before?.agents ?? []), ...agents].map((act) => [act.sessionId, act]))
  const person = Math.max(before?.personAt ?? 0, personAt ?? 0)
  return {
    agents: Array.from(acts.values()).toSorted((one, other) => other.at - one.at),
    ...(person > 0 && { personAt: person }),
    targetId,
  }
}
