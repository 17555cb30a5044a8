import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { WebSocket } from 'ws'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { publisher } from '../../base/publisher.ts'
import { isPageWork } from '../../guests/commands/page-work.ts'
import { whileAsking } from '../../guests/commands/person-first.ts'
import { MAIN_REFUSALS } from '../../guests/commands/refusals.ts'
import { programTabId, tabIdOfProgram } from '../tab-ids.ts'
import { createAttachedTabs, type AttachedTab } from './attached-tabs.ts'
import {
  answerCdpRequest,
  CdpRefusal,
  methodNotFound,
  parseCdpMessage,
  type CdpParams,
  type CdpRequest,
  type CdpSend,
} from './cdp-messages.ts'
import { BLANK, contextIdOf, createChatTargets, type ProxyTab } from './chat-targets.ts'
import { openTab } from './open-tab.ts'
import type { BridgeServices } from './services.ts'
import { checkNavigation } from './target-session/addresses.ts'
import { createLocalFileGate } from './target-session/local-file-gate.ts'

const capture = captureFor('cdp-bridge')

/** Limits what piles up in memory when a busy page sends events to a program that has stopped reading. */
const MAX_UNREAD_BYTES = 256 * 1024 * 1024

const NO_TAB = 'This chat has no tab open.'

/** The blank tab in which each session starts. The session's next connection uses the same one again. */
const startTabs = new Map<string, string>()

/**
 * Serves an agent's browser program until it disconnects. To the program, the chat's page tabs are a whole browser: it lists, opens and
 * closes them through the window, and works in each through a session of its own.
 */
export function handleTaskCdpClient(socket: WebSocket, of: OfSession, services: BridgeServices): void {
  const { browser, tabs } = services
  const { chatId, sessionId: ownSession } = of
  const connectionKey = `${chatId}/${ownSession}`
  const targets = createChatTargets(services, of)
  const attached = createAttachedTabs({ of, onDetach: lookAfter, onPageChanged: tellChanged, send, services })
  /** The tabs that the client has been told of. */
  const announced = new Map<string, ProxyTab>()
  let startTab: string | undefined
  /**
   * Stands in for a tab when the session has none. The program wants to see a page that answers before it asks for a tab of its own. This
   * way, only that one is opened.
   */
  let standIn: ProxyTab | undefined
  let hasStarted = false
  let attachesItself = false
  let version: unknown
  let queue = Promise.resolve()

  function send(message: Parameters<CdpSend>[0]) {
    if (socket.readyState !== socket.OPEN) return
    if (socket.bufferedAmount > MAX_UNREAD_BYTES) socket.terminate()
    else socket.send(JSON.stringify(message))
  }
  /** Runs steps one at a time, in order of arrival, so that tabs aren't listed while one is opening. */
  function inTurn(step: () => unknown) {
    queue = queue.then(step).then(() => {}, capture)
  }

  // ---- What the client is told of tabs

  /** Whether the session started in this tab and did nothing there. */
  const isLeftBlank = ({ tabId, url }: ProxyTab) => tabId === startTabs.get(connectionKey) && url === BLANK
  async function listTabs(): Promise<ProxyTab[]> {
    const list = await targets.list(announced)
    return standIn ? [standIn, ...list.filter((tab) => !isLeftBlank(tab))] : list
  }
  const infoOf = async (tab: ProxyTab) => (await targets.infosOf([tab], attached.has))[0]

  async function announce(tab: ProxyTab) {
    const before = announced.get(tab.tabId)
    announced.set(tab.tabId, tab)
    // A tab opened by a page is blank at first and gets its address soon after.
    if (before && before.url !== tab.url) send({ method: 'Target.targetInfoChanged', params: { targetInfo: await infoOf(tab) } })
    if (before) return
    send({ method: 'Target.targetCreated', params: { targetInfo: await infoOf(tab) } })
    if (!attachesItself || attached.has(tab.tabId)) return
    const { sessionId } = attached.attach(tab)
    send({ method: 'Target.attachedToTarget', params: { sessionId, targetInfo: await infoOf(tab), waitingForDebugger: false } })
  }
  function detach(tabId: string) {
    const sessionId = attached.detach(tabId)
    if (sessionId) send({ method: 'Target.detachedFromTarget', params: { sessionId, targetId: programTabId(tabId) } })
  }
  function forget(tabId: string) {
    detach(tabId)
    if (announced.delete(tabId)) send({ method: 'Target.targetDestroyed', params: { targetId: programTabId(tabId) } })
  }
  function tellChanged(entry: AttachedTab) {
    inTurn(async () => {
      if (attached.isHeld(entry)) send({ method: 'Target.targetInfoChanged', params: { targetInfo: await infoOf(entry.tab) } })
    })
  }
  /** Handles the loss of a tab's page. The tab may still be there, and its page come back with the next command. */
  function lookAfter(entry: AttachedTab) {
    const { tabId } = entry.tab
    inTurn(async () => {
      if (attached.isHeld(entry) && !(await listTabs()).some((tab) => tab.tabId === tabId)) forget(tabId)
    })
  }

  // ---- The tab in which the session begins

  async function reconcile(): Promise<ProxyTab[]> {
    let list = await listTabs()
    if (!hasStarted && !list.some(({ tabId }) => tabs.lastActOf(tabId, ownSession) !== undefined)) {
      standIn = { tabId: StoreId.newTabId(), title: '', url: BLANK }
      list = await listTabs()
    }
    hasStarted = true
    for (const tabId of Array.from(announced.keys())) if (!list.some((tab) => tab.tabId === tabId)) forget(tabId)
    for (const tab of list) await announce(tab)
    return list
  }
  async function openStartTab(): Promise<ProxyTab> {
    const tab = (await targets.list(announced)).find(isLeftBlank) ?? (await openTab(services, of))
    startTabs.set(connectionKey, tab.tabId)
    return tab
  }
  function endStandIn() {
    const tabId = standIn?.tabId
    standIn = undefined
    if (tabId !== undefined) forget(tabId)
  }
  /** Called once the session has moved on to another tab. */
  async function closeStartTab() {
    endStandIn()
    const tabId = startTab
    startTab = undefined
    if (tabId === undefined || targets.addressOf({ tabId, url: BLANK }) !== BLANK) return
    startTabs.delete(connectionKey)
    forget(tabId)
    await tabs.closeTab(chatId, tabId)
  }

  // ---- What the browser itself is asked

  async function tabOf(targetId: unknown): Promise<ProxyTab> {
    const tabId = tabIdOfProgram(String(targetId))
    const tab = (await listTabs()).find((one) => one.tabId === tabId)
    if (!tab) throw new CdpRefusal(`Target ${String(targetId)} is not one of this chat's tabs`)
    return tab
  }
  /** The tab that the command names, or else the one that the session used last. */
  async function liveTab({ targetId }: CdpParams): Promise<ProxyTab> {
    const live = (await listTabs()).filter(({ tabId }) => browser().getTargetMeta(tabId))
    const tab = live.find(({ tabId }) => typeof targetId === 'string' && tabId === tabIdOfProgram(targetId)) ?? live.at(0)
    if (!tab) throw new CdpRefusal(NO_TAB)
    return tab
  }
  async function createTarget({ url: asked }: CdpParams) {
    const url = typeof asked === 'string' && asked !== '' && asked !== BLANK ? asked : undefined
    if (url !== undefined)
      await checkNavigation(url, createLocalFileGate({ currentUrl: () => undefined, readLayout: () => services.layoutOf(of) }))
    const isFirst = (standIn !== undefined || !announced.size) && url === undefined
    const tab = await (isFirst ? openStartTab() : openTab(services, of, url))
    if (isFirst) endStandIn()
    else await closeStartTab()
    await announce(tab)
    if (isFirst) startTab = tab.tabId
    return { targetId: programTabId(tab.tabId) }
  }

  const ofBrowser: Record<string, (params: CdpParams, from: AttachedTab | undefined) => unknown> = {
    'Target.activateTarget': () => ({}),
    async 'Target.attachToTarget'({ targetId }) {
      const tab = await tabOf(targetId)
      await announce(tab)
      return { sessionId: attached.attach(tab).sessionId }
    },
    'Target.detachFromTarget'({ sessionId }) {
      const entry = attached.ownerOf(String(sessionId))
      if (entry && --entry.uses <= 0) detach(entry.tab.tabId)
    },
    async 'Target.closeTarget'({ targetId }) {
      const { tabId } = await tabOf(targetId)
      const refusal = await tabs.whyNotClose(chatId, tabId)
      if (refusal !== undefined) throw new CdpRefusal(refusal)
      const success = await tabs.closeTab(chatId, tabId)
      if (success) forget(tabId)
      return { success }
    },
    'Target.createBrowserContext': () => ({ browserContextId: contextIdOf(of) }),
    'Target.disposeBrowserContext': () => ({ browserContextId: contextIdOf(of) }),
    'Target.createTarget': createTarget,
    'Target.getTargetInfo': async ({ targetId }, from) => ({ targetInfo: await infoOf(from?.tab ?? (await tabOf(targetId))) }),
    'Target.getTargets': async () => ({ targetInfos: await targets.infosOf(await reconcile(), attached.has) }),
    async 'Target.setAutoAttach'({ autoAttach }) {
      attachesItself = autoAttach === true
      await reconcile()
    },
    async 'Target.setDiscoverTargets'() {
      await reconcile()
    },
    'Browser.setDownloadBehavior': attached.setDownloads,
    /** The program asks this before each of its commands, to check that the browser still answers. */
    async 'Browser.getVersion'(params) {
      const isOpen = Array.from(announced.keys()).some((tabId) => browser().getTargetMeta(tabId))
      if (!isOpen || !version) version = await browser().sendCommand((await liveTab(params)).tabId, 'Browser.getVersion')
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
    if (Object.hasOwn(ofBrowser, method))
      return ofBrowser[method](params, sessionId === undefined ? undefined : attached.ownerOf(sessionId))
    // Other `Browser.` commands affect the person's whole browser, whichever page they are sent to.
    throw method.startsWith('Browser.') ? new CdpRefusal(MAIN_REFUSALS.get(method) ?? `${method} is not available here.`) : methodNotFound()
  }

  // ---- What a page is asked

  async function askPage(request: CdpRequest & { sessionId: string }): Promise<void> {
    const { method, params, sessionId } = request
    const refuse = async (words: string) => send(await answerCdpRequest(request, Promise.reject(new CdpRefusal(words))))
    const entry = attached.ownerOf(sessionId)
    if (!entry) return refuse(`No session ${sessionId}`)
    // Bringing the page to the front would interrupt what the person is looking at.
    if (method === 'Page.bringToFront') return send(await answerCdpRequest(request, Promise.resolve()))
    const { tabId } = entry.tab
    const isWork = isPageWork(method, params)
    if (tabId === standIn?.tabId)
      return isWork ? refuse(NO_TAB) : send(await answerCdpRequest(request, Promise.resolve({ result: { type: 'number', value: 1 } })))
    if (isWork) {
      tabs.noteTabCommand(tabId, of)
      if (standIn || (startTab !== undefined && startTab !== tabId)) inTurn(closeStartTab)
    }
    const asked = whileAsking(tabId, { method, params, frame: sessionId === entry.sessionId ? undefined : sessionId })
    if (asked && isWork) return refuse(asked.message)
    if (asked) {
      // The page takes it once the person has answered. Without an answer now, the program couldn't even open another tab.
      void attached
        .sessionOf(entry)
        .then((session) => session?.command(method, params))
        .catch(() => {})
      return send(await answerCdpRequest(request, Promise.resolve({ result: { type: 'number', value: 1 } })))
    }
    const run = async () => {
      const session = entry.session ?? (await attached.sessionOf(entry))
      return session ? session.run(request) : refuse(`Tab ${tabId} is closed; there is no page to act on.`)
    }
    return attached.during(entry, run())
  }

  const stopAnnouncing = tabs.registerTabAnnouncer(of, () => inTurn(reconcile))
  const stopResting = publisher.subscribe('session.done', (ended) => {
    if (ended.id === chatId) attached.turnEnded()
  })
  socket.on('message', (data) => {
    const request = parseCdpMessage(data)
    if (!request) return
    const { method, sessionId } = request
    if (sessionId === undefined || (method.startsWith('Target.') && method !== 'Target.setAutoAttach'))
      inTurn(async () => {
        if (socket.readyState === socket.OPEN) send(await answerCdpRequest(request, askBrowser(request)))
      })
    else askPage({ ...request, sessionId }).catch(capture)
  })
  socket.on('error', () => {}) // "close" follows.
  socket.on('close', () => {
    stopAnnouncing()
    stopResting()
    attached.endAll()
  })
}
