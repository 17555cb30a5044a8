import { randomBytes } from 'node:crypto'
import type { WebSocket } from 'ws'
import { captureFor } from '../../base/capture-exception.ts'
import { isPageWork } from '../../guests/commands/page-work.ts'
import type { OfSession } from '../chat-tabs/contracts.ts'
import { programTabId, tabIdOfProgram } from '../tab-ids.ts'
import { answerTo, CdpRefusal, methodNotFound, parseCdpMessage, type CdpParams, type CdpRequest, type CdpSend } from './cdp-messages.ts'
import { BLANK, bringBack, openTab, type ProxyTab } from './open-tab.ts'
import type { BridgeServices } from './services.ts'
import { createLocalFileGate } from './target-session/local-file-gate.ts'
import { isLocalAddress, isOwnPageOfBrowser, notYourFile, notYourPage } from './target-session/addresses.ts'
import { openTargetSession, type TargetSession } from './target-session/session.ts'

const capture = captureFor('cdp-bridge')

/** A program that reads nothing any more must not fill the memory with what a busy page tells. */
const MAX_UNREAD_BYTES = 256 * 1024 * 1024

/** A tab that the client attached itself to. */
type Attached = {
  tab: ProxyTab
  /** Of our making; it stays when the tab's page has to be brought back. */
  sessionId: string
  session?: TargetSession
  opening?: Promise<TargetSession | undefined>
}

/** The blank tabs in which sessions begin, by session: its next connection takes up the same one. */
const startTabs = new Map<string, string>()

/**
 * Serves an agent's browser program until it leaves. To the program, the page tabs of its chat are all of a browser: it lists, opens and
 * closes them through the window, and works in each by a session of its own.
 */
export function handleTaskCdpClient(socket: WebSocket, of: OfSession, services: BridgeServices): void {
  const { browser, tabs } = services
  const { chatId, sessionId: ownSession } = of
  const connectionKey = `${chatId}/${ownSession}`
  const contextId = `context-${chatId}`
  const announced = new Map<string, ProxyTab>()
  const attached = new Map<string, Attached>()
  let startTab: string | undefined
  let hasStarted = false
  let attachesItself = false
  let downloads: CdpParams | undefined
  let version: unknown
  let isClosed = false
  let queue = Promise.resolve()

  const send: CdpSend = (message) => {
    if (socket.readyState !== socket.OPEN) return
    if (socket.bufferedAmount > MAX_UNREAD_BYTES) socket.terminate()
    else socket.send(JSON.stringify(message))
  }
  /** One after another, in the order of their arrival: no list is made while a tab opens. */
  const inTurn = (step: () => Promise<unknown>) => {
    queue = queue.then(step).then(() => {}, capture)
  }
  const readLayout = () => services.layoutOf(of)

  // ---- The chat's tabs

  /** Where the tab's page is now; a page that has been nowhere yet may say where it was made. */
  function addressOf({ tabId, url }: Pick<ProxyTab, 'tabId' | 'url'>): string {
    const address = browser().getTargetUrl(tabId) || url
    return !address || address.startsWith(BLANK) ? BLANK : address
  }
  async function listTabs(): Promise<ProxyTab[]> {
    const listed = await tabs.chatPageTabs(chatId)
    const isThere = ({ tabId }: ProxyTab) => browser().getTargetMeta(tabId) !== null
    const found =
      listed?.map(({ targetId, title, url }) => ({ tabId: targetId, title, url })) ?? Array.from(announced.values()).filter(isThere)
    const lastAct = ({ tabId }: ProxyTab) => tabs.lastActOf(tabId, ownSession) ?? -1
    return found.map((tab) => ({ ...tab, url: addressOf(tab) })).toSorted((one, other) => lastAct(other) - lastAct(one))
  }
  async function infosOf(shown: readonly ProxyTab[]) {
    const live = new Map((await browser().listTargets()).map((target) => [target.id, target]))
    return shown.map(({ tabId, title, url }) => ({
      targetId: programTabId(tabId),
      type: 'page',
      title: live.get(tabId)?.title ?? title,
      url: addressOf({ tabId, url }),
      attached: attached.has(tabId),
      canAccessOpener: false,
      browserContextId: contextId,
    }))
  }
  const infoOf = async (tab: ProxyTab) => (await infosOf([tab]))[0]

  async function announce(tab: ProxyTab) {
    const isNew = !announced.has(tab.tabId)
    announced.set(tab.tabId, tab)
    if (!isNew) return
    send({ method: 'Target.targetCreated', params: { targetInfo: await infoOf(tab) } })
    if (!attachesItself || attached.has(tab.tabId)) return
    const { sessionId } = attach(tab)
    send({ method: 'Target.attachedToTarget', params: { sessionId, targetInfo: await infoOf(tab), waitingForDebugger: false } })
  }
  function detach({ sessionId, session, tab: { tabId } }: Attached) {
    attached.delete(tabId)
    session?.end()
    send({ method: 'Target.detachedFromTarget', params: { sessionId, targetId: programTabId(tabId) } })
  }
  function forget(tabId: string) {
    const entry = attached.get(tabId)
    if (entry) detach(entry)
    if (announced.delete(tabId)) send({ method: 'Target.targetDestroyed', params: { targetId: programTabId(tabId) } })
  }

  async function reconcile(): Promise<ProxyTab[]> {
    let list = await listTabs()
    if (!hasStarted && !list.some(({ tabId }) => tabs.lastActOf(tabId, ownSession) !== undefined)) {
      const kept = list.find(({ tabId, url }) => tabId === startTabs.get(connectionKey) && url === BLANK)
      const start = kept ?? (await openTab(services, of).catch(noStart))
      if (start) {
        startsIn(start)
        list = [start, ...list.filter(({ tabId }) => tabId !== start.tabId)]
      }
    }
    hasStarted = true
    for (const tabId of Array.from(announced.keys())) if (!list.some((tab) => tab.tabId === tabId)) forget(tabId)
    for (const tab of list) await announce(tab)
    return list
  }
  function noStart(error: unknown) {
    if (!(error instanceof CdpRefusal)) capture(error)
    return undefined
  }
  function startsIn({ tabId }: ProxyTab) {
    startTab = tabId
    startTabs.set(connectionKey, tabId)
  }
  /** The session has gone on to another tab. */
  async function closeStartTab() {
    const tabId = startTab
    startTab = undefined
    if (tabId === undefined || addressOf({ tabId, url: BLANK }) !== BLANK) return
    startTabs.delete(connectionKey)
    forget(tabId)
    await tabs.closeTab(chatId, tabId)
  }

  async function createTarget({ url: asked }: CdpParams) {
    const url = typeof asked === 'string' && asked !== '' && asked !== BLANK ? asked : undefined
    if (url !== undefined) {
      if (isOwnPageOfBrowser(url)) throw notYourPage(url)
      const files = createLocalFileGate({ currentUrl: () => undefined, readLayout })
      if (isLocalAddress(url) && !(await files.mayOpen(url))) throw notYourFile(url)
    }
    const isFirst = !announced.size
    const tab = await openTab(services, of, url)
    await announce(tab)
    if (isFirst && url === undefined) startsIn(tab)
    else await closeStartTab()
    return { targetId: programTabId(tab.tabId) }
  }

  // ---- Working in a tab

  function attach(tab: ProxyTab): Attached {
    const entry = attached.get(tab.tabId) ?? { tab, sessionId: randomBytes(16).toString('hex').toUpperCase() }
    attached.set(tab.tabId, entry)
    return entry
  }
  const isHeld = (entry: Attached) => !isClosed && attached.get(entry.tab.tabId) === entry

  /** The tab's page, brought back first where it was unloaded. Nothing where there is none any more. */
  function sessionOf(entry: Attached): Promise<TargetSession | undefined> {
    entry.opening ??= open(entry).then(
      (session) => {
        if (!session) delete entry.opening
        return session
      },
      (error: unknown) => {
        delete entry.opening
        if (browser().getTargetMeta(entry.tab.tabId)) capture(error)
        return undefined
      },
    )
    return entry.opening
  }
  async function open(entry: Attached): Promise<TargetSession | undefined> {
    const { sessionId, tab } = entry
    if (!(await bringBack(services, chatId, tab.tabId)) || !isHeld(entry)) return undefined
    const session = await openTargetSession({
      browser: browser(),
      tabs,
      targetId: tab.tabId,
      sessionId,
      send,
      readLayout,
      onDetach() {
        if (isClosed) return
        forget(tab.tabId)
        // Where another page took its place, the client has to attach itself anew.
        inTurn(async () => !isClosed && browser().getTargetMeta(tab.tabId) && announce(tab))
      },
      onPageChanged: () =>
        inTurn(async () => isHeld(entry) && send({ method: 'Target.targetInfoChanged', params: { targetInfo: await infoOf(tab) } })),
    })
    if (!isHeld(entry)) return void session.end()
    entry.session = session
    if (downloads) session.command('Browser.setDownloadBehavior', downloads).catch(() => {})
    return session
  }

  // ---- What the browser itself is asked

  async function tabOf(targetId: unknown): Promise<ProxyTab> {
    const tabId = tabIdOfProgram(String(targetId))
    const tab = (await listTabs()).find((one) => one.tabId === tabId)
    if (!tab) throw new CdpRefusal(`Target ${String(targetId)} is not one of this chat's tabs`)
    return tab
  }
  /** The tab that is meant, or else the one that the session used last. */
  async function liveTab({ targetId }: CdpParams): Promise<ProxyTab> {
    const live = (await listTabs()).filter(({ tabId }) => browser().getTargetMeta(tabId))
    const tab = live.find(({ tabId }) => typeof targetId === 'string' && tabId === tabIdOfProgram(targetId)) ?? live.at(0)
    if (!tab) throw new CdpRefusal('This chat has no tab open.')
    return tab
  }
  const ofBrowser: Record<string, (params: CdpParams, from: Attached | undefined) => unknown> = {
    'Target.activateTarget': () => ({}),
    async 'Target.attachToTarget'({ targetId }) {
      const tab = await tabOf(targetId)
      await announce(tab)
      return { sessionId: attach(tab).sessionId }
    },
    'Target.detachFromTarget'({ sessionId }) {
      const entry = Array.from(attached.values()).find((one) => one.sessionId === sessionId)
      if (entry) detach(entry)
    },
    async 'Target.closeTarget'({ targetId }) {
      const { tabId } = await tabOf(targetId)
      const success = await tabs.closeTab(chatId, tabId)
      if (success) forget(tabId)
      return { success }
    },
    'Target.createBrowserContext': () => ({ browserContextId: contextId }),
    'Target.disposeBrowserContext': () => ({ browserContextId: contextId }),
    'Target.createTarget': createTarget,
    'Target.getTargetInfo': async ({ targetId }, from) => ({ targetInfo: await infoOf(from?.tab ?? (await tabOf(targetId))) }),
    'Target.getTargets': async () => ({ targetInfos: await infosOf(await reconcile()) }),
    async 'Target.setAutoAttach'({ autoAttach }) {
      attachesItself = autoAttach === true
      await reconcile()
    },
    async 'Target.setDiscoverTargets'() {
      await reconcile()
    },
    async 'Browser.setDownloadBehavior'(params) {
      downloads = params
      const open = Array.from(attached.values()).flatMap(({ session }) => session ?? [])
      await Promise.allSettled(open.map((session) => session.command('Browser.setDownloadBehavior', params)))
    },
    // The program asks before each of its commands whether the browser still answers.
    async 'Browser.getVersion'(params) {
      const isThere = Array.from(attached.keys()).some((tabId) => browser().getTargetMeta(tabId))
      const tabId = isThere && version ? undefined : (await liveTab(params)).tabId
      version ??= tabId && (await browser().sendCommand(tabId, 'Browser.getVersion'))
      return version
    },
    'Browser.getWindowForTarget': async (params) => (await liveTab(params), { windowId: 1, bounds: {} }),
    async 'Browser.setContentsSize'(params) {
      const { tabId } = await liveTab(params)
      const asked = browser().requestGuestSurface(tabId, { width: Number(params['width']), height: Number(params['height']) })
      if (!asked.ok) throw new CdpRefusal(asked.error)
    },
  }

  async function askBrowser({ method, params, sessionId }: CdpRequest): Promise<unknown> {
    if (Object.hasOwn(ofBrowser, method)) return ofBrowser[method](params, sessionId === undefined ? undefined : ownerOf(sessionId))
    // Any other reaches the person's whole browser, whichever page it is sent to.
    throw method.startsWith('Browser.') ? new CdpRefusal(`${method} is not available here.`) : methodNotFound()
  }
  const ownerOf = (id: string) => Array.from(attached.values()).find(({ session, sessionId }) => session?.owns(id) ?? sessionId === id)

  // ---- The connection

  function take(request: CdpRequest): void {
    const { method, params, sessionId } = request
    const isOfBrowser = sessionId === undefined || (method.startsWith('Target.') && method !== 'Target.setAutoAttach')
    if (isOfBrowser) return inTurn(async () => send(await answerTo(request, askBrowser(request))))
    void runInTab(request, sessionId, method, params).catch(capture)
  }
  async function runInTab(request: CdpRequest, sessionId: string, method: string, params: CdpParams): Promise<void> {
    const refuse = async (words: string) => send(await answerTo(request, Promise.reject(new CdpRefusal(words))))
    const entry = ownerOf(sessionId)
    if (!entry) return refuse(`No session ${sessionId}`)
    // It would take the person's eyes from what they look at.
    if (method === 'Page.bringToFront') return send(await answerTo(request, Promise.resolve()))
    const { tabId } = entry.tab
    if (isPageWork(method, params)) {
      tabs.noteTabCommand(tabId, of)
      if (startTab !== undefined && startTab !== tabId) inTurn(closeStartTab)
    }
    const session = entry.session ?? (await sessionOf(entry))
    return session ? session.run(request) : refuse(`Tab ${tabId} is closed; there is no page to act on.`)
  }

  const stopAnnouncing = tabs.registerTabAnnouncer(of, (tabId) =>
    inTurn(async () => {
      const tab = isClosed ? undefined : (await listTabs()).find((one) => one.tabId === tabId)
      if (tab) await announce(tab)
    }),
  )
  socket.on('message', (data) => {
    const request = parseCdpMessage(data)
    if (request) take(request)
  })
  socket.on('error', () => {}) // "close" follows.
  socket.on('close', () => {
    isClosed = true
    stopAnnouncing()
    for (const { session } of attached.values()) session?.end()
    attached.clear()
  })
}
