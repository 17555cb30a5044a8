import type { Logger } from '@tesselwick/shared/logger.ts'
import { createPublisher } from '@tesselwick/shared/publisher.ts'
import { GUEST_ADDRESS } from '../page/guest-address.ts'
import type { PageNews } from '../page/watch-page.ts'
import type { Guest, GuestEvents, Guests } from '../types/guests.ts'
import { REPORT_NAME, reportFrom, runExpression, takePicture, type FreshPage, type OwnWindow } from './app-window.ts'
import { clickAt, elementOf, pressKey, typeText } from './guest-typing.ts'
import type { Pipe, Session } from './pipe.ts'
import type { WindowsRoom } from './windows.ts'

/** A page makes a guest and has it claimed at about the same time. */
const CLAIM_WAIT_MS = 10_000
const WINDOW_LOOK_MS = 50
/** With the focus in a guest, the browser would open windows for these, or close the app's. */
const BROWSER_CHORDS = ['t', 'n', 'w', 'Shift+t', 'Shift+n', 'Shift+w'].flatMap((key) => [`Control+${key}`, `Meta+${key}`])

export type GuestsRoom = {
  guests: Guests
  attached(page: FreshPage): void
  changed(info: { targetId: string; url: string; title: string; parentId?: string }): void
  gone(targetId: string, isCrashed: boolean): void
}

/** A guest's page from its first moment on. */
type Held = FreshPage & {
  id?: string
  window?: OwnWindow
  address: string
  title: string
  frames: Map<string, Session>
  hearers: Set<Parameters<Guest['onCommandEvent']>[0]>
  news: ReturnType<typeof createPublisher<GuestEvents>>
  guest?: Guest
}

export function createGuests({ browser, session: sessionOf, end }: Pipe, windows: WindowsRoom, logger: Logger): GuestsRoom {
  const held = new Map<string, Held>()
  /** Those who wait for a guest, and those who are waited for, by window and id. */
  const claims = new Map<string, (one: Held) => void>()
  const keyOf = (window: string, id: string) => `${window} ${id}`
  let chords = BROWSER_CHORDS

  function hear(one: Held, said: PageNews) {
    if (said.kind === 'chord') one.news.publish('chord', { chord: said.chord })
    if (one.window && (said.kind === 'focus' || said.kind === 'blur')) windows.focusMoved(one.window, one.targetId, said.kind === 'focus')
  }

  /** The person's keys may go to a frame of another site, which has a session of its own. */
  function watchFrame(one: Held, frame: Session, frameId?: string) {
    frame.onAny((event, params) => one.hearers.forEach((hearer) => hearer(event, params, frameId)))
    frame.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name === REPORT_NAME) hear(one, JSON.parse(payload) as PageNews)
    })
    frame.tell('Page.enable')
    reportFrom(frame, { keepsLinks: false, chords })
    frame.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const inner = sessionOf(sessionId)
      one.frames.set(targetInfo.targetId, inner)
      watchFrame(one, inner, targetInfo.targetId)
    })
    frame.on('Target.detachedFromTarget', ({ sessionId }) => {
      // A frame that goes to another site has its next session by then.
      for (const [id, inner] of one.frames) if (inner === sessionOf(sessionId)) one.frames.delete(id)
      end(sessionId)
    })
    frame.tell('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter: [{ type: 'iframe' }] })
    frame.tell('Runtime.runIfWaitingForDebugger')
  }

  /** Lets the page live: until here nothing loaded or ran in it. */
  async function release(one: Held, id: string, window: OwnWindow): Promise<Guest> {
    one.guest = createGuest(one, id, window)
    one.session.tell('Fetch.disable')
    one.session.tell('Emulation.setScriptExecutionDisabled', { value: false })
    // The page's process has changed. Left before this answer, the next one would tell none of its events.
    await one.session.send('Page.enable')
    return one.guest
  }

  function changed({ targetId, url, title, parentId }: Parameters<GuestsRoom['changed']>[0]) {
    const one = held.get(targetId)
    if (!one) return
    Object.assign(one, { address: url, title })
    // It learns its window and its first address one after the other.
    if (one.id !== undefined || !url.startsWith(GUEST_ADDRESS)) return
    if (!parentId) return void setTimeout(lookAgain, WINDOW_LOOK_MS, targetId).unref()
    one.window = windows.byTarget(parentId)
    one.id = decodeURIComponent(url.slice(GUEST_ADDRESS.length))
    if (one.window) claims.get(keyOf(one.window.id, one.id))?.(one)
  }
  /** Where the address came first, the browser does not tell of the window. */
  function lookAgain(targetId: string) {
    browser.send('Target.getTargetInfo', { targetId }).then(
      ({ targetInfo }) => changed(targetInfo),
      () => {}, // It is gone.
    )
  }

  /** One that nobody claims leaves its window. Markup of others does not carry the app's mark. */
  function removeUnclaimed({ id, targetId, guest, window }: Held) {
    if (guest || !held.has(targetId)) return
    const unmarked = `document.querySelectorAll('controlledframe:not([data-guest])').forEach((frame) => frame.remove())`
    const expression = id === undefined ? unmarked : `${elementOf(id)}?.remove()`
    for (const each of window ? [window] : windows.all()) void each.run(expression).catch(() => {}) // It closed, and its guests with it.
  }

  return {
    guests: {
      claim(window, id) {
        const waiting = Array.from(held.values()).find((one) => one.id === id && one.window?.id === window.id)
        if (waiting?.window) return Promise.resolve(waiting.guest ?? release(waiting, id, waiting.window))
        return new Promise((resolve, reject) => {
          const key = keyOf(window.id, id)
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
      setChords(next) {
        chords = next
      },
    },
    attached(page) {
      const news = createPublisher<GuestEvents>((error, name) => logger.error(`A listener of a guest's "${name}" failed`, error))
      const one: Held = { ...page, address: '', title: '', frames: new Map(), hearers: new Set(), news }
      held.set(page.targetId, one)
      // Markup of others could have made it. It lives once the app claims it.
      page.session.tell('Emulation.setScriptExecutionDisabled', { value: true })
      page.session.tell('Fetch.enable', { patterns: [{ urlPattern: '*' }] })
      watchFrame(one, page.session)
      setTimeout(removeUnclaimed, CLAIM_WAIT_MS, one).unref()
    },
    changed,
    gone(targetId, isCrashed) {
      const one = held.get(targetId)
      if (!one) return
      held.delete(targetId)
      if (one.window) windows.focusMoved(one.window, targetId, false)
      if (isCrashed) one.news.publish('crashed', undefined)
      else one.news.publish('gone', undefined)
    },
  }
}

function createGuest(one: Held, id: string, window: OwnWindow): Guest {
  const { session, news, frames } = one
  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.parentId) return
    one.address = frame.url
    if (frame.unreachableUrl) news.publish('failed', { address: frame.unreachableUrl, code: -2, name: 'ERR_FAILED', isMainFrame: true })
    else news.publish('navigated', { address: frame.url, status: 0, isWithinPage: false })
  })
  session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
    if (frameId !== one.targetId) return
    one.address = url
    news.publish('navigated', { address: url, status: 0, isWithinPage: true })
  })
  return {
    id,
    window,
    targetId: one.targetId,
    state: () => ({
      address: one.address,
      title: one.title,
      icons: [],
      isLoading: false,
      stage: 'idle',
      canGoBack: false,
      canGoForward: false,
      isAudible: false,
      isMuted: false,
      isFullScreen: false,
      hasFocus: false,
      isCrashed: false,
    }),
    history: notYet,
    step: notYet,
    openSession: notYet,
    smallPicture: notYet,
    find: notYet,
    stopFind: notYet,
    print: notYet,
    mute: notYet,
    answerDialog: notYet,
    refuseWindow: notYet,
    processId: notYet,
    openDeveloperTools: notYet,
    async command(method, params = {}, frame) {
      const to = frame === undefined ? session : frames.get(frame)
      if (!to) throw new Error(`${method}: the frame is gone`)
      return to.sendAny(method, params)
    },
    onCommandEvent(listener) {
      one.hearers.add(listener)
      return () => void one.hearers.delete(listener)
    },
    async load(address) {
      const { errorText } = await session.send('Page.navigate', { url: address })
      if (errorText && errorText !== 'net::ERR_ABORTED') throw new Error(`${address}: ${errorText}`)
    },
    type: (text) => typeText(session, text, (frameId) => frames.get(frameId)),
    pressKey: (key) => pressKey(session, window, id, key),
    click: (place) => clickAt(session, window, id, place),
    picture: (area) => takePicture(session, (work) => window.whileDrawing(work), area),
    savePage: async () => (await session.send('Page.captureSnapshot', { format: 'mhtml' })).data,
    async close() {
      await runExpression(window.session, `${elementOf(id)}?.remove()`)
    },
    on: (name, listener) => news.subscribe(name, listener),
  }
}

const notYet = () => Promise.reject(new Error('Guests do not do this yet'))
