/*
 * Checks what the app does about unfinished work when something is about to end: the app itself, a
 * window, a tab, a chat, or the running version at an update. openWithEverything starts one piece
 * of work of each kind and keeps it pending, mostly on one shared promise that is resolved when
 * the test is over. The test then tries the endings one after another, cancels those that ask, and
 * collects the kinds that each one named. The order counts, because the same two windows and the
 * same work have to outlast every attempt.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import { WINDOW_TABS_KEY } from '../src/shared/kept-files.ts'
import type { WindowCommand } from '../src/shared/window-commands.ts'
import { startProvider, type Reply } from './provider/start-provider.ts'
import { openChats } from './windows/open-chats.ts'

/** One thing of every kind, in the words in which the person is told of it. */
const THINGS = {
  words: 'your drafts',
  dictation: /your dictation/i,
  entries: 'Order form',
  copying: 'Photos',
  download: 'film.mp4',
  install: 'charts',
  agent: 'A name',
  program: 'Serving the plan',
  sending: 'Look at this',
}
/**
 * Turns a text for the person back into kinds. A string is searched as a regular expression and
 * with its capitals, while the dictation is found in any case. The kinds come in the order of
 * THINGS, whatever their order in the text, and a question without a text gives an empty list.
 */
const named = (text = '') => Object.entries(THINGS).flatMap(([kind, words]) => (text.search(words) < 0 ? [] : [kind]))

const PAGE = 'page-1'
const DICTATED = 'tab-1'

/** Puts all of them under way, each in the app's own room. The dictation and the page with entries are in the window behind. */
async function openWithEverything() {
  const provider = await startProvider()
  onTestFinished(() => provider.stop())
  const app = await openChats(provider)
  const { client, desktop, home, windows, workspace } = app
  const { guests, partitions, system } = desktop.capabilities
  /** Lasts as long as the test. */
  const { promise: work, resolve: end } = Promise.withResolvers<void>()
  // Vitest runs these hooks in reverse, so the waiting work is let go before the provider is
  // stopped.
  onTestFinished(() => end())

  const serve = { activity: 'Serving', explanation: 'Serving the plan', command: 'sleep 300', yieldMs: 1000 }
  const isServing = Promise.withResolvers<void>()
  // The first answer runs a command that goes on in the background. The second is requested once
  // the tool has returned, reports that, and then stays open. That leaves both a program and an
  // agent running.
  provider.answer({ parts: [{ tool: 'bash', input: serve }] }, async (): Promise<Reply> => {
    isServing.resolve()
    await work
    return { parts: ['Done.'] }
  })
  const chat = await app.newChat()
  await chat.say('Serve the plan')

  const { inTurn } = await import('@tesselwick/workspace/lib/files/turns.ts')
  const other = await app.newChat('Look at this')
  // Occupies the turn for sending in this chat, so that the message below waits behind it and
  // stays unsent. Neither is awaited, as they last until the end.
  void inTurn(`send ${other.id}`, () => work)
  void other.say('Look at this').catch(() => {})

  // The system takes long to put the folder that is replaced into the trash.
  for (const folder of ['Photos', 'Backup/Photos']) mkdirSync(path.join(home, folder), { recursive: true })
  system.trash = async () => (await work, { ok: true, value: undefined })
  const photos = path.join(home, 'Photos')
  const copy = { folder: path.join(home, 'Backup'), paths: [photos] }
  // The copy has to say which folder it replaces, so the identity of the one in the way is asked
  // for first.
  const [clash] = await client.files.clashes({ op: 'copy', ...copy })
  void client.files
    .copyInto({ ...copy, resolutions: { [photos]: 'replace' }, replacing: { [photos]: clash.with.identity! } })
    .catch(() => {})

  const { countedAsInstall } = await import('../main/runtimes/skills/environments/environment.ts')
  void countedAsInstall('/skills/charts', () => work)

  // Taken while the second window doesn't exist yet, so this is the one that ends up behind.
  const behind = desktop.windows.list()[0]
  const { client: own, commands } = await app.load(behind)
  // The dictation lasts as long as its stream is read, so the loop has nothing to do but read on.
  void (async () => {
    for await (const _ of await own.dictation.live.hold({ tabId: DICTATED }));
  })().catch(() => {})
  // Does the part of the window's own page: it attaches each guest that the app announces.
  void (async () => {
    for await (const targets of await own.browser.live.targets())
      for (const { generation, id } of targets) void own.browser.attachGuest({ generation, id }).catch(() => {})
  })().catch(() => {})
  const claim = guests.claim.bind(guests)
  const page = Promise.withResolvers<Guest>()
  // Has to be in place before the page is created. The guest is the app's own, except that it says
  // it holds entries that would be lost. It is also passed on, since the download below needs the
  // guest it came from.
  guests.claim = async (...of) => {
    const guest = Object.assign(await claim(...of), { holdsEntries: async () => true, losesEntries: async () => true })
    page.resolve(guest)
    return guest
  }
  guests.onLoad(() => ({ title: 'Order form' }))
  const { getWorkspaceConfig } = await import('../main/base/workspace-config.ts')
  const { browser } = getWorkspaceConfig()
  await browser?.createTarget(PAGE, { windowId: behind.id })
  await browser?.loadPage(PAGE, 'http://shop.test/')
  const { keptState } = await import('../main/app/kept-state/kept-state.ts')
  // Lists the page among the tabs of the chat, which ties its entries to that chat. Deleting the
  // chat names them for this reason.
  keptState.setKeptState('layout', `${WINDOW_TABS_KEY}/${chat.id}`, { tabs: [{ id: PAGE, kind: 'page' }], selectedId: PAGE })

  const { presses } = await import('../main/guests/presses.ts')
  presses.note(PAGE, { by: 'person', at: Date.now() })
  const { pagePartition } = await import('../main/app/workspaces/run.ts')
  await partitions.open(pagePartition()).startDownload({ address: 'http://shop.test/film.mp4', guest: await page.promise })

  await windows.openNewAppWindow()
  const front = await app.load(desktop.windows.list().find((window) => window !== behind))
  // From here on, this window is in front, and the dictation and the entries are behind it.
  await front.window.focus()
  // Only now is it certain that the command runs and the agent is waiting.
  await isServing.promise
  await vi.waitFor(() => expect(front.api.drafts.initial.areAllHere).toBe(true))
  // Neither the workspace nor the app's own data takes drafts.
  for (const root of [workspace, path.join(home, 'data/machines/workspace/early-drafts')]) {
    mkdirSync(path.join(root, '.tesselwick'), { recursive: true })
    // A plain file where a folder is needed makes every attempt to save a draft there fail. The
    // words then exist only in the app, which makes them something that quitting would lose.
    writeFileSync(path.join(root, '.tesselwick/drafts'), '')
  }
  const draft = { id: 'draft-1', words: 'On a full disk', createdAt: 1, updatedAt: 1 }
  await front.api.drafts.apply({ client: 'page', seq: 1, ops: [{ type: 'create', draft }] }).catch(() => {})
  return { ...app, behind: { ...pageOf(commands), client: own, window: behind }, chat, front: { ...front, ...pageOf(front.commands) } }
}

/**
 * Reads the commands that a window has received so far. A failed expectation inside waitFor only
 * means another try. An answered question stays in the list, so a second one in the same window
 * could be mistaken for the first; the test asks each window once.
 */
const pageOf = (commands: readonly WindowCommand[]) => ({
  question: () => vi.waitFor(() => commands.findLast((command) => command.type === 'showAlert') ?? expect.fail('No question yet')),
  /** Why a tab, or the tabs of other windows, didn't move. */
  stayed: () =>
    vi.waitFor(() => {
      const asks = commands.flatMap((command) => (command.type === 'asks' ? command.asks : []))
      return asks.find(({ type }) => type === 'stayed') ?? expect.fail('Nothing stayed yet')
    }),
})

test('whatever ends, what is under way is asked about, keeps it from ending, or goes on', async () => {
  const { behind, chat, client, desktop, front, quitting, windows } = await openWithEverything()
  const told: Record<string, string[]> = {}

  // Not awaited yet, because quitting waits for the answer that is given below.
  const quits = quitting.quit()
  const question = await front.question()
  told['quitting asks'] = named(question.detail)
  await front.client.window.answerCommand({ requestId: question.requestId, answer: 'Cancel' })
  expect(await quits).toBe(false)
  // Canceling leads nowhere, although the page that was named is in the window behind.
  expect(desktop.windows.list()[0]).toBe(front.window)

  behind.window.closeByPerson()
  const closing = await behind.question()
  told['closing a window asks'] = named(closing.detail)
  await behind.client.window.answerCommand({ requestId: closing.requestId, answer: 'Cancel' })

  // The question brought its window to the front.
  await front.window.focus()
  // Merging doesn't ask. The window behind simply stays, and the one in front is told why.
  await front.client.window.mergeAll()
  told['merging leaves a window for'] = named(JSON.stringify(await front.stayed()))

  // Moves only the tab with the dictation and no pages, so the entries of the same window aren't a
  // reason here.
  const moving = { tab: { id: DICTATED, pathname: '/chats' }, pages: [], neighborPages: [], hostedPages: [], editedPages: {} }
  const to = { id: windows.idOf(front.window)! }
  expect(await behind.client.window.moveTab({ isOnlyTab: false, moving, to })).toBe('none')
  told['a tab stays for'] = named(JSON.stringify(await behind.stayed()))

  // Not sorted, so the order in which the chat names its kinds is part of what is compared.
  told['deleting its chat names'] = (await client.workspace.chats.atStake({ id: chat.id })).map(({ kind }) => kind)

  const { servicesForUpdates } = await import('../main/app/services/updates.ts')
  const { startIdleRestart } = await import('../main/desktop-services/updates/idle-driver.ts')
  const { IDLE_RESTART } = await import('../main/desktop-services/updates/idle-restart.ts')
  const services = servicesForUpdates({ quitting, restartAfterwards() {}, windows })
  const quitAndInstall = vi.fn<() => Promise<{ type: 'quit-canceled' }>>()
  const isWaiting = Promise.withResolvers<unknown>()
  // Everything else speaks for a restart: an update is ready, no password is needed, the screen is
  // locked, and the waiting times are cut to almost nothing. What is under way is the only thing
  // left to hold it back.
  const stop = startIdleRestart({
    updater: {
      facts: () => ({ type: 'ready', stagedSince: 0, version: '9.0.0' }),
      installAsksForPassword: async () => false,
      quitAndInstall,
    },
    services,
    isScreenLocked: async () => true,
    timings: { ...IDLE_RESTART, lockedMs: 0, recheckMs: 1 },
    tellWaiting: isWaiting.resolve,
  })
  await isWaiting.promise
  // Stopped before the check, so that no later round can still begin an update.
  stop()
  expect(quitAndInstall).not.toHaveBeenCalled()
  told['an update waits for'] = (await services.atStake()).map(({ kind }) => kind).toSorted()

  // After all the attempts, both windows are still there.
  expect(windows.list()).toHaveLength(2)
  // The update waits for all nine kinds. Quitting asks about eight: the message being sent isn't
  // among them.
  expect(told).toEqual({
    'quitting asks': ['words', 'dictation', 'entries', 'copying', 'download', 'install', 'agent', 'program'],
    'closing a window asks': ['dictation', 'entries'],
    'merging leaves a window for': ['dictation', 'entries'],
    'a tab stays for': ['dictation'],
    'deleting its chat names': ['agent', 'program', 'entries'],
    'an update waits for': Object.keys(THINGS).toSorted(),
  })
})
