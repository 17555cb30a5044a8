import { randomBytes } from 'node:crypto'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { mayRunOwnScript } from '../command/own-scripts.ts'
import { isInTurn } from '../during-turns.ts'
import { workOf } from '../program/at-work.ts'
import type { CdpParams, CdpSend } from './cdp-messages.ts'
import type { ProxyTab } from './chat-targets.ts'
import { bringBack } from './open-tab.ts'
import type { BridgeServices } from './services.ts'
import { openTargetSession, type TargetSession } from './target-session/session.ts'
import { createPageScripts, type PageScripts } from './target-session/page-scripts.ts'
import type { Settings } from './target-session/settings.ts'

const capture = captureFor('cdp-bridge')

/** The client's next command may use what the last one found in the page, which ends with the session. */
const IDLE_MS = 1000

/** A tab that the client is attached to. */
export type AttachedTab = {
  tab: ProxyTab
  /** Made by the bridge. It outlives the tab's page, which may move to another window or be unloaded and brought back. */
  sessionId: string
  settings: Settings
  scripts: PageScripts
  /** How many of the client's commands the page is working on. */
  running: number
  /** How often the client has attached. It attaches a second time while it records the page. */
  uses: number
  session?: TargetSession
  opening?: Promise<TargetSession | undefined>
}

type AttachedTabsInput = {
  services: BridgeServices
  of: OfSession
  send: CdpSend
  /** Called when the tab's page has gone. */
  onDetach: (entry: AttachedTab) => void
  onPageChanged: (entry: AttachedTab) => void
}

/** The tabs that one connection is attached to. Each one's DevTools session opens with its first command. */
export function createAttachedTabs({ of, onDetach, onPageChanged, send, services }: AttachedTabsInput) {
  const attached = new Map<string, AttachedTab>()
  /** The client sets download behavior for the whole browser, so tabs that open later get it too. */
  let downloads: CdpParams | undefined
  const isHeld = (entry: AttachedTab) => attached.get(entry.tab.tabId) === entry
  const allowDownloads = (session: TargetSession, params: CdpParams) => session.command('Browser.setDownloadBehavior', params)

  async function open(entry: AttachedTab): Promise<TargetSession | undefined> {
    const { scripts, sessionId, settings, tab } = entry
    if (!(await bringBack(services, of.chatId, tab.tabId)) || !isHeld(entry)) return undefined
    const session = await openTargetSession({
      browser: services.browser(),
      tabs: services.tabs,
      targetId: tab.tabId,
      sessionId,
      settings,
      scripts,
      mayRunOwnScript: () => mayRunOwnScript(of.sessionId),
      opening,
      work: () => workOf(of.sessionId),
      send,
      readLayout: () => services.layoutOf(of),
      onDetach() {
        delete entry.session
        delete entry.opening
        if (isHeld(entry)) onDetach(entry)
      },
      onPageChanged: () => onPageChanged(entry),
    })
    if (!isHeld(entry)) {
      session.end()
      return undefined
    }
    entry.session = session
    // The program doesn't ask for the title of a tab that it opened by address, so send it now.
    onPageChanged(entry)
    if (downloads) allowDownloads(session, downloads).catch(() => {})
    return session
  }

  /** Whether the pages have been closed to the session's programs since the scripts left them. */
  let areScriptsOut = false
  let openings = 0
  function opening(): number | undefined {
    if (areScriptsOut && isInTurn(of)) {
      areScriptsOut = false
      openings += 1
    }
    return areScriptsOut ? undefined : openings
  }
  /** Also takes them from pages in which something goes on after the turn, such as a recording. A chat that goes on by itself keeps them. */
  function takeScriptsOut() {
    if (isInTurn(of)) return
    areScriptsOut = true
    for (const { scripts } of attached.values()) scripts.takeOut()
  }

  let resting: NodeJS.Timeout | undefined
  /** Whether a turn has ended since the client last did something in one. Commands in the background may go on. */
  let isTurnOver = false
  function rest() {
    isTurnOver = true
    clearTimeout(resting)
    resting = setTimeout(() => {
      // An agent that has gone on by itself finds its pages as they were.
      if (!isInTurn(of)) attached.forEach(endSession)
    }, IDLE_MS).unref()
  }
  /** The next command opens another session, in which everything is set again. */
  function endSession(entry: AttachedTab) {
    // A recording would end with its session.
    if (!entry.session || entry.running > 0 || entry.uses > 1) return
    entry.session.end()
    delete entry.session
    delete entry.opening
  }

  return {
    isHeld,
    has: (tabId: string) => attached.has(tabId),
    attach(tab: ProxyTab): AttachedTab {
      const fresh = () => ({
        tab,
        sessionId: randomBytes(16).toString('hex').toUpperCase(),
        settings: new Map(),
        scripts: createPageScripts(),
        running: 0,
        uses: 0,
      })
      const entry = attached.get(tab.tabId) ?? fresh()
      entry.uses += 1
      attached.set(tab.tabId, entry)
      return entry
    },
    /** Returns the id of the session that ended. */
    detach(tabId: string): string | undefined {
      const entry = attached.get(tabId)
      attached.delete(tabId)
      entry?.session?.end()
      return entry?.sessionId
    },
    /** The tab that a session id belongs to, be it the tab's own session or that of a frame in its page. */
    ownerOf: (id: string) => Array.from(attached.values()).find(({ session, sessionId }) => sessionId === id || session?.owns(id)),
    /** The session of the tab's page. Brings an unloaded page back first; returns nothing if that fails. */
    sessionOf(entry: AttachedTab): Promise<TargetSession | undefined> {
      const opening = (entry.opening ??= open(entry).catch((error: unknown) => {
        if (services.browser().getTargetMeta(entry.tab.tabId)) capture(error)
        return undefined
      }))
      void opening.then((session) => !session && entry.opening === opening && delete entry.opening)
      return opening
    },
    /** Call when a turn of the chat or of one of its tasks has ended. Takes what the client has set out of the pages, until its next command there. */
    turnEnded() {
      setTimeout(takeScriptsOut, IDLE_MS).unref()
      rest()
    },
    /** Counts the client's command in the tab's page while it runs. */
    async during(entry: AttachedTab, work: Promise<unknown>): Promise<void> {
      clearTimeout(resting)
      entry.running += 1
      try {
        await work
      } finally {
        entry.running -= 1
        isTurnOver &&= !isInTurn(of)
        if (isTurnOver) rest()
      }
    },
    setDownloads: async (params: CdpParams): Promise<void> => {
      downloads = params
      const sessions = Array.from(attached.values()).flatMap(({ session }) => session ?? [])
      await Promise.allSettled(sessions.map((session) => allowDownloads(session, params)))
    },
    endAll() {
      clearTimeout(resting)
      const sessions = Array.from(attached.values()).flatMap(({ session }) => session ?? [])
      attached.clear()
      for (const session of sessions) session.end()
    },
  }
}
