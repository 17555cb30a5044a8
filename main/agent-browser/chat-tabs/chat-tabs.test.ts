import { readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { chatAgents, type ChatAgents } from '@tesselwick/workspace/lib/chats/chat-agents.ts'
import { newChat, openWorkspace } from '@tesselwick/workspace/lib/chats/open-workspace.fixture.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { holders, type Holds } from '../../base/at-stake.ts'
import { publisher } from '../../base/publisher.ts'
import { personsPages } from '../../guests/persons-pages.ts'
import { createActs, FIRST_LOOK_MS, KEPT_ACT_TABS } from './acts.ts'
import { openChatTabs } from './chat-tabs.fixture.ts'
import { CHAT_HIDDEN_TAB_CAP } from './closing.ts'
import { createWindowRequests, windowTabAsksFor } from './window-requests.ts'

let workspace: Awaited<ReturnType<typeof openWorkspace>>
beforeEach(async () => {
  workspace = await openWorkspace()
})

const chatOf = async () => {
  const { chatId, sessionId } = await newChat()
  const of = (id = StoreId.newSessionId()) => ({ chatId, sessionId: id })
  return { chatId, own: of(sessionId), task: of(), other: of() }
}

test('a session is told who used a tab since its own last command there', async () => {
  const { own, task, other } = await chatOf()
  const personInput = new Map<string, number>()
  const acts = createActs({ personInputAt: (id) => personInput.get(id) })
  const now = 10 * FIRST_LOOK_MS
  acts.noteTabCommand('a', own, now)
  expect(acts.takenOverFrom('a', task.sessionId)).toBe(false)
  personInput.set('a', now + 1)
  // An agent that comes for the first time is told about the other agents, but not about the person.
  acts.noteTabCommand('a', task, now + 2)
  expect(acts.takeTabNews(task.sessionId)).toEqual([{ targetId: 'a', agents: [{ ...own, at: now }] }])
  acts.noteTabCommand('a', other, now + 2 + FIRST_LOOK_MS)
  expect(acts.takeTabNews(other.sessionId)).toEqual([])
  expect(acts.takenOverFrom('a', own.sessionId)).toBe(true)

  acts.noteTabCommand('a', own, now + 3 + FIRST_LOOK_MS)
  acts.noteTabCommand('a', task, now + 4 + FIRST_LOOK_MS)
  acts.noteTabCommand('a', own, now + 5 + FIRST_LOOK_MS)
  expect(acts.takeTabNews(own.sessionId)).toEqual([
    {
      targetId: 'a',
      agents: [
        { ...task, at: now + 4 + FIRST_LOOK_MS },
        { ...other, at: now + 2 + FIRST_LOOK_MS },
      ],
      personAt: now + 1,
    },
  ])
  expect(acts.takeTabNews(own.sessionId)).toEqual([])

  acts.noteTabCommand('b', own, now + 6 + FIRST_LOOK_MS)
  expect(acts.tabsActedInBy(own.sessionId)).toEqual(['b', 'a'])
  acts.noteOwedPopup(own.sessionId, { from: 'a', tabId: 'c', url: 'https://x.test/' })
  acts.forgetTab('a')
  expect([acts.takePopups(own.sessionId), acts.actsIn('a')]).toEqual([[], []])
  for (let tab = 0; tab < KEPT_ACT_TABS; tab++) acts.noteTabCommand(`more ${tab}`, task)
  expect(acts.lastActOf('b', own.sessionId)).toBeUndefined()
})

test('a tab opened by an agent belongs to the window, opens in the background, and is identified by its page', async () => {
  const { chatId } = await chatOf()
  const { tabs, window } = openChatTabs()
  window.add({ kind: 'screen', url: '/files' })
  const id = await tabs.requestWindowTab({ askedBy: chatId, group: chatId, show: false, url: 'https://x.test/' })
  expect(window.asks[0]).toMatchObject({
    action: 'open',
    chatId,
    id: chatId,
    show: false,
    target: { kind: 'page', url: 'https://x.test/' },
  })
  expect(await tabs.chatPageTabs(chatId)).toEqual([{ id, kind: 'page', targetId: id, title: '', url: 'https://x.test/' }])
  window.act = () => ({ tabId: '../../elsewhere' })
  expect(await tabs.requestWindowTab({ askedBy: chatId, group: chatId, show: false })).toBeUndefined()
  window.isOpen = false
  expect(await tabs.chatPageTabs(chatId)).toBeUndefined()
})

test('a request reaches one window, even if the window subscribes later', async () => {
  const closed = new AbortController()
  onTestFinished(() => closed.abort())
  const seen: string[] = []
  const read = async (name: string) => {
    for await (const ask of windowTabAsksFor(name, closed.signal)) {
      seen.push(name)
      publisher.publish('window.tabDone', { requestId: ask.requestId, tabId: name })
    }
  }
  const list = { action: { action: 'list' }, askedBy: 'c' } as const
  const answer = createWindowRequests({ windowForChat: () => 'second' }).askWindow(list)
  void read('first')
  void read('second')
  expect(await answer).toMatchObject({ tabId: 'second' })
  // If two windows answered, there would be two tabs.
  await createWindowRequests({}).askWindow(list)
  expect(seen).toEqual(['second', 'first'])
})

test('over the limit, the tab that was hidden longest closes, and its agent is told once', async () => {
  const { chatId, own, task } = await chatOf()
  const { hiddenForMs, tabs, window } = openChatTabs()
  const ids = Array.from({ length: CHAT_HIDDEN_TAB_CAP + 1 }, (_, index) => {
    const id = window.add({ title: `Page ${index}`, url: `https://x.test/${index}` })
    hiddenForMs.set(id, index === 7 ? 9000 : 1000)
    return id
  })
  for (const id of ids) await tabs.noteOpenedTab(chatId, id, own.sessionId)
  tabs.noteTabCommand(ids[7]!, task)

  // Without a window, the tab can't be closed. The next call tries again.
  window.isOpen = false
  await tabs.closeTabsOverCap(chatId)
  expect((await tabs.getChatState(chatId)).openedTabs).toHaveLength(ids.length)
  window.isOpen = true
  // The window lists its tabs and then fails to close one.
  window.act = (ask) => (ask.action === 'close' ? { error: 'Not now' } : undefined)
  await tabs.closeTabsOverCap(chatId)
  expect(await tabs.getChatState(chatId)).toMatchObject({ closedTabs: [], openedTabs: ids.map((id) => ({ id })) })
  window.act = undefined

  await tabs.closeTabsOverCap(chatId)
  expect(window.tabs.map(({ id }) => id)).toEqual(ids.filter((_, index) => index !== 7))
  expect(await tabs.takeClosedTabs(chatId, own.sessionId)).toEqual([])
  const note = { id: ids[7], reason: 'tabCap', session: task.sessionId, title: 'Page 7', url: 'https://x.test/7' }
  expect(await tabs.takeClosedTabs(chatId, task.sessionId)).toEqual([note])
  expect(await tabs.takeClosedTabs(chatId, task.sessionId)).toEqual([])

  // A tab that the person closed is removed from the list without a message, and makes space for another.
  const [byPerson, used] = [ids[0]!, ids[1]!]
  window.tabs = window.tabs.filter(({ id }) => id !== byPerson)
  tabs.notePersonUsedTab(used, () => chatId)
  await vi.waitFor(async () => expect((await tabs.getChatState(chatId)).openedTabs.find(({ id }) => id === used)?.usedByPerson).toBe(true))
  const more = window.add()
  await tabs.noteOpenedTab(chatId, more, own.sessionId)
  await tabs.closeTabsOverCap(chatId)
  const state = await tabs.getChatState(chatId)
  expect([state.openedTabs.map(({ id }) => id), state.closedTabs]).toEqual([
    [...ids.filter((id, index) => index !== 7 && id !== byPerson), more],
    [],
  ])
})

test('tabs that the person has used stay open', async () => {
  const { chatId, own } = await chatOf()
  const { tabs, window } = openChatTabs()
  const groupOf = vi.fn<(tabId: string) => string>(() => chatId)
  const [early, late, never, theirs] = [window.add(), window.add(), window.add(), window.add()]
  // The person clicked in a pop-up before the app knew that it belongs to an agent.
  tabs.notePersonUsedTab(early, groupOf)
  await tabs.noteOpenedTab(chatId, early, own.sessionId)
  await tabs.noteOpenedTab(chatId, late, own.sessionId)
  await tabs.noteOpenedTab(chatId, never, own.sessionId)
  for (let input = 0; input < 50; input++) tabs.notePersonUsedTab(late, groupOf)
  tabs.notePersonUsedTab(theirs, () => 'site:x')
  expect(groupOf).toHaveBeenCalledTimes(2)
  await vi.waitFor(async () =>
    expect((await tabs.getChatState(chatId)).openedTabs).toEqual([
      { id: early, openedIn: own.sessionId, usedByPerson: true },
      { id: late, openedIn: own.sessionId, usedByPerson: true },
      { id: never, openedIn: own.sessionId },
    ]),
  )
  await tabs.closeChatTabs(chatId, { trashed: false })
  expect(window.tabs.map(({ id }) => id)).toEqual([early, late, theirs])
  await tabs.closeChatTabs(chatId, { trashed: true })
  expect(window.tabs.map(({ id }) => id)).toEqual([theirs])
  expect(await tabs.getChatState(chatId)).toEqual({ closedTabs: [], openedTabs: [] })
})

test('a tab that holds what the person entered closes only with a chat that they delete', async () => {
  const { chatId, own } = await chatOf()
  const { hiddenForMs, tabs, window } = openChatTabs()
  const [form, ...others] = Array.from({ length: CHAT_HIDDEN_TAB_CAP + 1 }, () => window.add())
  for (const id of [form!, ...others]) {
    hiddenForMs.set(id, id === form ? 9000 : 1000)
    await tabs.noteOpenedTab(chatId, id, own.sessionId)
  }
  const holds: Holds = (scope) => (scope.kind === 'page' && scope.id === form ? [{ kind: 'entries', name: 'Form', fate: 'lost' }] : [])
  onTestFinished(holders.from([holds]).give())

  await tabs.closeTabsOverCap(chatId)
  expect(window.tabs).toHaveLength(CHAT_HIDDEN_TAB_CAP + 1)
  expect(await tabs.whyNotClose(chatId, form!)).toContain('The user has entered something')
  const takeBack = personsPages.leave(others[0], async () => true)
  expect(await tabs.whyNotClose(chatId, others[0])).toContain('left to the user')
  takeBack()
  await tabs.closeTabsOfTurn(own)
  expect(window.tabs.map(({ id }) => id)).toEqual([form])
  await tabs.closeChatTabs(chatId, { trashed: false })
  expect(window.tabs).toHaveLength(1)
  await tabs.closeChatTabs(chatId, { trashed: true })
  expect(window.tabs).toEqual([])
})

test('when a turn ends, unused pages close', async () => {
  const { chatId, own, task } = await chatOf()
  const { hiddenForMs, tabs, window } = openChatTabs()
  const [worked, popup, seen, ofTask] = [window.add(), window.add({ url: 'https://ad.test/' }), window.add(), window.add()]
  for (const id of [worked, popup, seen]) await tabs.noteOpenedTab(chatId, id, own.sessionId)
  await tabs.noteOpenedTab(chatId, ofTask, task.sessionId)
  tabs.noteTabCommand(worked, own)
  hiddenForMs.set(seen, 0)
  await tabs.closeTabsOfTurn(own)
  expect(window.tabs.map(({ id }) => id)).toEqual([worked, seen, ofTask])
  expect(await tabs.takeClosedTabs(chatId, own.sessionId)).toEqual([{ id: popup, reason: 'turnEnd', url: 'https://ad.test/' }])
})

test('the chat’s state keeps what others wrote to it, and saves every change', async () => {
  const { chatId, own } = await chatOf()
  const { tabs } = openChatTabs()
  const file = path.join(workspace.chatsDir, chatId, `state.${workspace.device}.json`)
  await writeFile(file, JSON.stringify({ openedTabs: [{ id: 'old' }, { id: 'tab', openedIn: own.sessionId }], panes: { wide: true } }))
  const changes = vi.fn<(change: object) => void>()
  onTestFinished(publisher.subscribe('record.changed', changes))
  await Promise.all(['a', 'b', 'c'].map((id) => tabs.noteOpenedTab(chatId, id, own.sessionId)))
  await tabs.forgetOpenedTabs(chatId, new Set(['b', 'gone']))
  expect((await tabs.getChatState(chatId)).openedTabs.map(({ id }) => id)).toEqual(['tab', 'a', 'c'])
  expect(JSON.parse(await readFile(file, 'utf8'))).toHaveProperty('panes.wide', true)
  changes.mockClear()
  await tabs.forgetOpenedTabs(chatId, new Set(['gone']))
  expect(changes).not.toHaveBeenCalled()
})

test('a tab is in use during the turn of the last session that acted in it', async () => {
  const { own, task } = await chatOf()
  const { personInput, tabs } = openChatTabs()
  let working = [own.sessionId]
  const isWorking: ChatAgents['isWorking'] = (_, sessionId) => sessionId !== undefined && working.includes(sessionId)
  onTestFinished(chatAgents.from({ ...chatAgents(), isWorking }).give())
  tabs.noteTabCommand('a', own)
  tabs.noteTabCommand('a', task)
  expect(tabs.isWorkedInNow('a')).toBe(true)
  tabs.noteTabCommand('b', own)
  expect([tabs.isWorkedInNow('a'), tabs.isWorkedInNow('b')]).toEqual([false, true])
  // Pages that an agent's tab opens join the chat's tabs. Pages that the person opens there don't.
  const popup = { from: 'b', tabId: StoreId.newTabId(), url: 'https://popup.test/' }
  const announced = new Promise<void>((resolve) => tabs.registerTabAnnouncer(own, resolve))
  const isThere = Promise.resolve()
  expect(tabs.takePopup({ ...popup, isThere })).toBe(true)
  // The command that opened the pop-up reports it, however long the page takes to load.
  expect(tabs.takePopups(own.sessionId)).toEqual([popup])
  expect(tabs.lastBrowserAgentActivity(popup.tabId)).toBeDefined()
  await announced
  expect((await tabs.getChatState(own.chatId)).openedTabs).toEqual([{ id: popup.tabId, openedIn: own.sessionId }])
  for (const news of ['Saved', 'Saved', '2', '3', '4', '5', '6']) tabs.tellDriverOf('b', news)
  personInput.set('b', Date.now() + 1)
  tabs.tellDriverOf('b', 'To the person')
  expect([tabs.takePageNews(own.sessionId), tabs.takePageNews(own.sessionId)]).toEqual([['Saved', '2', '3', '4', '5'], []])
  expect(tabs.takePopup({ ...popup, isThere })).toBe(false)
  working = []
  personInput.clear()
  expect([tabs.isWorkedInNow('b'), tabs.takePopup({ ...popup, isThere })]).toEqual([false, false])
})

test('a tab that the person left out doesn’t exist for the chat’s agents, unless one of them opened it', async () => {
  const { leftOut, tabs, window } = openChatTabs()
  const { chatId, own, task } = await chatOf()
  const [theirs, opened, other] = [window.add(), window.add(), window.add()]
  await tabs.noteOpenedTab(chatId, opened, own.sessionId)
  tabs.noteTabCommand(theirs, task)
  const announced = [own, task].map((of) => {
    const announce = vi.fn<() => void>()
    onTestFinished(tabs.registerTabAnnouncer(of, announce))
    return announce
  })
  const listed = async () => (await tabs.chatPageTabs(chatId))?.map(({ id }) => id)
  const show = async () => (await tabs.askWindow({ action: { action: 'show', tabId: theirs }, askedBy: chatId, group: chatId }))?.error

  leftOut.push(theirs, opened)
  await tabs.noteLeftOut(chatId)
  expect(await listed()).toEqual([opened, other])
  expect(await show()).toContain('The user left this tab out')
  expect(tabs.tabsActedInBy(task.sessionId)).toEqual([])
  for (const announce of announced) expect(announce).toHaveBeenCalledOnce()

  leftOut.length = 0
  expect(await listed()).toEqual([theirs, opened, other])
  expect(await show()).toBeUndefined()
})
