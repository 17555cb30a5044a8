import { randomUUID } from 'node:crypto'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { createPublisher } from '@tesselwick/shared/publisher.ts'
import type { Protocol } from 'devtools-protocol'
import { GUEST_ADDRESS } from '../../page/guest-address.ts'
import { CHORD_LINE, type DragNews, type ElementNews, type PressedChord } from '../../page/guest-news.ts'
import type { Guest, GuestEvents, Guests } from '../../types/guests.ts'
import type { PageEnd } from '../../types/health.ts'
import type { FreshPage, OwnWindow } from '../app-window.ts'
import type { LocalFiles } from '../partitions/local-files.ts'
import type { Pipe } from '../pipe.ts'
import type { WindowsRoom } from '../windows.ts'
import { createGuest, type OwnGuest } from './guest.ts'
import { guestElementExpression, callElementMethod } from './guest-elements.ts'
import { watchParts } from './guest-parts.ts'
import { isClaimed, type GuestCompanion, type GuestPart, type HeldGuest } from './held-guest.ts'
import { answerChord } from './keyboard.ts'

/** A page creates a guest and has it claimed at about the same time. */
const CLAIM_WAIT_MS = 10_000
const WINDOW_LOOK_MS = 50
const ANSWER_WAIT_MS = 10_000
/** How many windows opened by one page may wait for their elements. */
const MOST_WAITING = 10
/** The browser's own dialog. Only the browser itself can open it: neither pages nor agents get to this address. */
const PRINT_DIALOG = 'chrome://print/'
/** While a guest has the focus, the browser would open its own windows for these, or close the app's. */
const BROWSER_CHORDS = ['t', 'n', 'w', 'Shift+t', 'Shift+n', 'Shift+w'].flatMap((key) => [`Control+${key}`, `Meta+${key}`])

/** A page that hangs from the start answers nothing. It still becomes a guest, so that it can be closed or reloaded. */
const inTime = (answer: Promise<unknown>): Promise<unknown> => withinTimeout(answer, ANSWER_WAIT_MS)

export type GuestsRoom = {
  guests: Guests
  /** Lets a companion take part in each guest that is claimed from now on. */
  accompany(companion: GuestCompanion): void
  attached(page: FreshPage, info: { openerId?: string }): void
  changed(info: { targetId: string; url: string; parentId?: string }): void
  crashed(targetId: string, end: PageEnd): void
  gone(targetId: string): void
  /** The browser ended, and every page with it. */
  end(): void
}

export function createGuests(pipe: Pipe, windows: WindowsRoom, files: LocalFiles, logger: Logger): GuestsRoom {
  const { browser } = pipe
  const held = new Map<string, HeldGuest>()
  const own = new Map<HeldGuest, OwnGuest>()
  const companions: GuestCompanion[] = []
  /** Callers that wait for a guest, by window and id. */
  const claims = new Map<string, (one: HeldGuest) => void>()
  const keyOf = (window: OwnWindow, id: string) => `${window.id} ${id}`
  /** Returns the files that the person is dragging out of one of the windows. */
  let draggedFiles: (() => readonly string[]) | undefined
  let chords = BROWSER_CHORDS
  let unusedChords: string[] = []
  /** Pages can write into their consoles, too. Without this secret they can't fake a chord. */
  const chordLine = `${CHORD_LINE}${randomUUID()} `

  const byId = (window: OwnWindow, id: string) => Array.from(held.values()).find((one) => one.id === id && one.window === window)
  const ownOf = (window: OwnWindow, id: string) => {
    const one = byId(window, id)
    return one && own.get(one)
  }

  windows.onFocus((targetId) => {
    for (const [one, made] of own) if (one.targetId !== targetId) made.lostFocus()
  })
  windows.onGuestNews((window, text) => {
    const news = JSON.parse(text) as ElementNews | DragNews
    if (news.kind === 'drag') follow(window, news)
    else if (news.kind === 'adopted') adopt(window, news)
    else if (news.kind === 'permission') void permit(window, news)
    else if (news.kind === 'chord') hearChord(byId(window, news.id), news.line)
    else if (news.kind !== 'opens' || nameOpened(window, news)) ownOf(window, news.id)?.hearElement(news)
  })

  /** A page's windows open in the order in which its element reports them. One click could open thousands, so most of those are refused. */
  function nameOpened(window: OwnWindow, opens: ElementNews & { kind: 'opens' }) {
    const { id, request } = opens
    const opener = byId(window, id)
    const waiting = Array.from(held.values()).filter((each) => each.opener === opener && !each.guest)
    const one = waiting.find((each) => !each.request)
    if (one) one.request = request
    // The browser doesn't say who opened a window that may not know its opener, for example when the person opens a link in a new tab.
    opens.isApart = !one
    const isWelcome = waiting.length - waiting.filter((each) => !each.request).length <= MOST_WAITING
    if (!isWelcome) callElementMethod(window, id, `settle(${JSON.stringify(request)}, false)`)
    return isWelcome
  }
  function follow(window: OwnWindow, { key }: DragNews) {
    draggedFiles = key === undefined ? undefined : () => window.handedFiles(key)
    for (const one of held.values()) if (one.guest) passFiles(one)
  }
  /** The guests of all windows take part, so that the person can drag files from one window to another. */
  function passFiles({ id, window }: HeldGuest) {
    if (window && id !== undefined) callElementMethod(window, id, `passFiles(${draggedFiles !== undefined})`)
  }
  function adopt(window: OwnWindow, { id, request }: ElementNews & { kind: 'adopted' }) {
    const one = Array.from(held.values()).find((each) => each.request === request && each.opener?.window === window)
    if (one) arrive(one, { window, id, partition: one.opener?.partition ?? '' })
  }
  async function permit(window: OwnWindow, { id, request, permission, address }: ElementNews & { kind: 'permission' }) {
    const one = byId(window, id)
    let isAllowed = false
    for (const companion of companions)
      isAllowed ||= one !== undefined && isClaimed(one) && (await companion.permission(one, { permission, address }).catch(() => false))
    callElementMethod(window, id, `settle(${JSON.stringify(request)}, ${isAllowed})`)
  }

  function hearChord(one: HeldGuest | undefined, line: string) {
    if (!one?.window || !line.startsWith(chordLine)) return
    const { at, chord, key } = JSON.parse(line.slice(chordLine.length)) as PressedChord
    const answer = async () => {
      const held: Promise<unknown>[] = []
      one.news.publish('chord', { chord, hold: (work) => void held.push(work) })
      await Promise.allSettled(held)
    }
    void answerChord(one.window, answer, { at, key })
  }

  function arrive(one: HeldGuest, known: { window: OwnWindow; id: string; partition: string }) {
    Object.assign(one, known)
    claims.get(keyOf(known.window, known.id))?.(one)
  }

  /** Lets the page run. Until here, nothing has loaded or run in it. */
  async function release(one: HeldGuest, id: string, window: OwnWindow): Promise<Guest> {
    const { session, opener } = one
    // The guest's element, and those of the windows that it opens, have much to report.
    window.watch()
    const made = createGuest(one, { id, window, pipe, windows, files, draggedFiles: () => draggedFiles?.() ?? [], logger })
    own.set(one, made)
    one.guest = made.guest
    if (draggedFiles) passFiles(one)
    if (opener) {
      await show(one, id, window)
      return made.guest
    }
    session.tell('Fetch.disable')
    session.tell('Emulation.setScriptExecutionDisabled', { value: false })
    for (const part of one.parts.values()) tellCompanions(one, part)
    // The page's process has changed. If the page is left before this answer, the next one reports none of its events.
    await inTime(session.send('Page.enable'))
    return made.guest
  }
  /**
   * A window that a page opened accepts no commands before its first document, which would load without them. So an empty document takes
   * its place, by a session of its own, and makes way once the page has accepted the commands. The window keeps its opener and referrer.
   */
  async function show(one: HeldGuest, id: string, window: OwnWindow) {
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId: one.targetId, flatten: true })
    const holder = pipe.session(sessionId)
    const asked = new Promise<Protocol.Fetch.RequestPausedEvent>((resolve) => holder.on('Fetch.requestPaused', resolve))
    // A service worker would answer before that.
    holder.tell('Network.enable')
    holder.tell('Network.setBypassServiceWorker', { bypass: true })
    await holder.send('Fetch.enable', { patterns: [{ urlPattern: '*', resourceType: 'Document' }] })
    one.session.tell('Fetch.disable')
    for (const part of one.parts.values()) tellCompanions(one, part)
    callElementMethod(window, id, 'adopt()')
    const taken = inTime(one.session.send('Page.enable'))
    const first = await Promise.race([asked, taken.then(() => undefined)])
    // The data of a submitted form can't be sent again.
    const isHeld = first?.request.method === 'GET'
    if (isHeld) {
      own.get(one)?.standIn()
      const responseHeaders = [{ name: 'content-type', value: 'text/html' }]
      await holder.send('Fetch.fulfillRequest', { requestId: first.requestId, responseCode: 200, responseHeaders, body: '' })
      await taken
    }
    browser.tell('Target.detachFromTarget', { sessionId })
    // Sent over DevTools, this command would reload the whole window.
    if (isHeld) callElementMethod(window, id, 'reload()')
    else void taken.then(() => own.get(one)?.catchUp())
    await taken
  }
  function tellCompanions(one: HeldGuest, part: GuestPart) {
    own.get(one)?.hearPart(part)
    if (isClaimed(one)) for (const companion of companions) companion.attached(one, part)
  }

  /** If the address was set before the listener, the browser sends no event for it, so ask. */
  function lookAgain(targetId: string) {
    browser.send('Target.getTargetInfo', { targetId }).then(
      ({ targetInfo }) => changed(targetInfo),
      () => {}, // The page has closed.
    )
  }
  function changed({ targetId, url, parentId }: Parameters<GuestsRoom['changed']>[0]) {
    const one = held.get(targetId)
    if (!one || one.id !== undefined) return
    if (url === PRINT_DIALOG && !parentId && !one.opener) return letGo(one)
    // A guest learns its window and its first address one after the other.
    if (!url.startsWith(GUEST_ADDRESS)) return
    if (!parentId) return void setTimeout(lookAgain, WINDOW_LOOK_MS, targetId).unref()
    const window = windows.byTarget(parentId)
    const [id = '', partition = ''] = url.slice(GUEST_ADDRESS.length).split('/').map(decodeURIComponent)
    if (window) arrive(one, { window, id, partition })
  }

  /** Leaves a page to the browser. It has loaded without its scripts. */
  function letGo({ session, targetId }: HeldGuest) {
    held.delete(targetId)
    session.tell('Fetch.disable')
    session.tell('Emulation.setScriptExecutionDisabled', { value: false })
    session.tell('Page.reload')
    browser.tell('Target.detachFromTarget', { targetId })
  }

  /** Removes a guest that nobody claims from its window. Elements that come from foreign markup don't carry the app's mark. */
  function removeUnclaimed({ id, targetId, guest, window }: HeldGuest) {
    if (guest || !held.has(targetId)) return
    const unmarked = `document.querySelectorAll('controlledframe:not([data-guest])').forEach((frame) => frame.remove())`
    const expression = id === undefined ? unmarked : `${guestElementExpression(id)}?.remove()`
    for (const each of window ? [window] : windows.all()) void each.run(expression).catch(() => {}) // The window has closed, and its pages with it.
  }

  return {
    guests: {
      claim(window, id) {
        const waiting = Array.from(held.values()).find((one) => one.id === id && one.window?.id === window.id)
        if (waiting?.window) return Promise.resolve(waiting.guest ?? release(waiting, id, waiting.window))
        return new Promise((resolve, reject) => {
          const key = `${window.id} ${id}`
          const timer = setTimeout(() => {
            claims.delete(key)
            reject(new Error(`The window made no guest "${id}"`))
          }, CLAIM_WAIT_MS)
          claims.set(key, (one) => {
            clearTimeout(timer)
            claims.delete(key)
            if (one.window) resolve(release(one, id, one.window))
          })
        })
      },
      of: (id) => Array.from(held.values()).find(({ guest }) => guest?.id === id)?.guest,
      setChords(next, unused) {
        chords = next
        unusedChords = unused
      },
    },
    accompany: (companion) => void companions.push(companion),
    attached({ session, targetId }, { openerId }) {
      const opener = openerId === undefined ? undefined : held.get(openerId)
      const news = createPublisher<GuestEvents>((error, name) => logger.error(`A listener of a guest's "${name}" failed`, error))
      const one: HeldGuest = {
        targetId,
        session,
        parts: new Map(),
        hearers: new Set(),
        pretending: new Set(),
        formLoads: new Set(),
        news,
        opener,
        isWithoutWorkers: opener?.isWithoutWorkers ?? false,
      }
      held.set(targetId, one)
      watchParts(one, pipe, {
        chords,
        unusedChords,
        chordLine,
        attached: (part) => tellCompanions(one, part),
        heard: (part, said, frame) => own.get(one)?.hearPage(part, said, frame),
      })
      // Foreign markup could have created this guest. Its scripts only run once the app claims it.
      if (!opener) session.tell('Emulation.setScriptExecutionDisabled', { value: true })
      session.tell('Fetch.enable', { patterns: [{ urlPattern: '*' }] })
      session.tell('Runtime.runIfWaitingForDebugger')
      // A page is paused until the window that it opens has started.
      if (opener) for (const part of opener.parts.values()) part.session.tell('Runtime.runIfWaitingForDebugger')
      else setTimeout(removeUnclaimed, CLAIM_WAIT_MS, one).unref()
    },
    changed,
    crashed(targetId, end) {
      const one = held.get(targetId)
      if (one) own.get(one)?.crashed(end)
    },
    gone,
    end: () => held.keys().forEach(gone),
  }

  function gone(targetId: string) {
    const one = held.get(targetId)
    if (!one) return
    held.delete(targetId)
    if (one.window) windows.focusMoved(one.window, targetId, false)
    own.get(one)?.gone()
    own.delete(one)
  }
}
