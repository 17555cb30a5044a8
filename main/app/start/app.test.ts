/*
 * Runs the app inside the test process and checks how it starts, upgrades, saves and quits. A test
 * opens it with `openTestApp`, awaits `opened` if the workspace must have tried to start, and acts
 * as a window through the `client` and `api` from `load`. Where the app ends, `exited` gives its
 * exit code, and the files left on disk show what was saved. Tests of upgrades replace the upgrade
 * module before they open the app, so they decide when the workspace opens.
 */
import { globSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { AtStake } from '../../../src/shared/at-stake-words.ts'
import type { Api } from '../../../src/shared/bridge.ts'
import type { DraftOp } from '../../../src/shared/drafts.ts'
import { startProvider } from '../../../tests/provider/start-provider.ts'
import { openTestApp } from '../../../tests/windows/open-app.ts'
import { settled, startApi } from '../../../tests/windows/open-window.ts'
import type { Upgrading } from '../../upgrades/sequence.ts'

const AGENT: AtStake = { kind: 'agent', name: 'Budget', fate: 'continues' }

/** Does what a composer's page does: saves text to its draft shortly after it was typed, or when the app quits. */
function typeWords(api: Api, words: string) {
  const draft = { id: 'draft-1', words, createdAt: 1, updatedAt: 1 }
  // The draft is sent only when the app asks the page to finish, so finding it on disk proves that
  // the page was asked. The callback returns the promise of `apply`, which lets leaving wait for
  // the write.
  api.onLeaving(() => api.drafts.apply({ client: 'page', seq: 1, ops: [{ type: 'create', draft }] }))
}
/**
 * Reads from disk and not through the app, so it also works after the app has exited. Without any
 * drafts the list is empty.
 */
const draftTexts = (workspace: string) =>
  globSync(path.join(workspace, '.tesselwick/drafts/**/*.md')).map((file) => readFileSync(file, 'utf8'))

test('quitting asks once about all work, can be canceled, and loses nothing that was just typed', async () => {
  // One thing is lost by quitting and one continues, because the question has different words for
  // each: the agent is named as still working, the command as being stopped.
  const holds = (): AtStake[] => [
    { kind: 'program', name: 'npm run dev', fate: 'lost' },
    { kind: 'agent', name: 'Budget', fate: 'continues' },
  ]
  const { desktop, exited, load, opened, quitting, windows, workspace } = await openTestApp({ holds })
  await opened
  const { alerts, api, client } = await load()
  typeWords(api, 'Not sent yet')
  // The page hangs, but the app still quits.
  await windows.openNewAppWindow()
  const hanging = await load(desktop.windows.list()[0])
  // This promise never settles, so quitting can end only if it stops waiting for the page at some
  // point.
  hanging.api.onLeaving(() => new Promise(() => {}))
  // Moves the focus off the hanging window, to the one whose `alerts` are read below.
  await desktop.windows.list()[1].focus()

  // Two requests at the same time must share one question, and its answer settles both.
  const answered = [quitting.quit(), quitting.quit()]
  await vi.waitFor(() => expect(alerts()).toHaveLength(1))
  expect(alerts()[0]).toMatchObject({
    message: 'Quit Tesselwick?',
    detail: expect.stringMatching(/^“Budget” is still working\. .+\n\nQuitting also stops this command, .+\nnpm run dev$/s) as string,
    buttons: ['Cancel', 'Quit'],
  })
  await client.window.answerCommand({ requestId: alerts()[0].requestId, answer: 'Cancel' })
  expect(await Promise.all(answered)).toEqual([false, false])
  expect(desktop.windows.list()).toHaveLength(2)

  // Canceling must leave nothing behind that blocks a later attempt, so quitting again asks a new
  // question.
  const again = quitting.quit()
  await vi.waitFor(() => expect(alerts()).toHaveLength(2))
  await client.window.answerCommand({ requestId: alerts()[1].requestId, answer: 'Quit' })
  expect(await again).toBe(true)
  expect(await exited).toBe(0)
  // One question for each attempt: agreeing isn't followed by another one as the windows close.
  expect(alerts()).toHaveLength(2)
  expect(draftTexts(workspace)).toEqual([expect.stringContaining('Not sent yet')])
})

test('the last window stays open until the person agrees to end the work that would end with it', async () => {
  const { desktop, exited, load, opened } = await openTestApp({ holds: () => [AGENT] })
  await opened
  const { alerts, client, window } = await load()
  const close = async (answer: string) => {
    // Waiting for one more alert than before makes sure that the answer goes to the new question
    // and not to one already answered.
    const before = alerts().length
    window.closeByPerson()
    await vi.waitFor(() => expect(alerts()).toHaveLength(before + 1))
    // A closing window no longer gets answers.
    await client.window.answerCommand({ requestId: alerts().at(-1)!.requestId, answer }).catch(() => {})
    await settled()
  }
  await close('Cancel')
  expect(desktop.windows.list()).toHaveLength(1)
  // Agreeing closes the last window, and the app exits with it.
  await close('Quit')
  expect(await exited).toBe(0)
  expect(alerts()).toHaveLength(2)
})

test('logging out asks no questions, and loses no text either', async () => {
  const { exited, load, opened, quitting, workspace } = await openTestApp({ holds: () => [AGENT] })
  await opened
  const { alerts, api } = await load()
  typeWords(api, 'Typed as the session ended')
  // Unlike `quit`, `leave` raises no alert, although an agent is at work. Pages still get to save
  // their text.
  await quitting.leave(0)
  expect(await exited).toBe(0)
  expect(alerts()).toEqual([])
  expect(draftTexts(workspace)).toEqual([expect.stringContaining('Typed as the session ended')])
})

test('starting the app while it is still ending opens it again, with the requested link', async () => {
  const { desktop, exited, load, opened, quitting } = await openTestApp()
  await opened
  const { commands } = await load()
  const { launches } = desktop.capabilities
  // Not awaited yet, so that the activation and the link arrive while the app is ending.
  const leaving = quitting.leave(0)
  launches.tell('activate', undefined)
  launches.tell('link', 'tesselwick://new?text=hi')
  await leaving
  expect(await exited).toBe(0)
  // The link is handed to the restarted app. The page of the ending one must not get it as a
  // command, or it would be lost with that page.
  expect(launches.restarts.at(-1)).toEqual(['tesselwick://new?text=hi'])
  expect(commands).toEqual([])
})

test('if the disk cannot be written, windows still open and close, and typed text is saved later', async () => {
  const { exited, home, load, opened, windows, workspace } = await openTestApp()
  await opened
  const { api, window } = await load()
  // The workspace's drafts must be open first, so that what fails below is writing them and not
  // opening them.
  await vi.waitFor(() => expect(api.drafts.initial.areAllHere).toBe(true))
  // A folder where the window state's temporary file goes, and a file where the drafts folder
  // goes, make both writes fail. The first path must match the temporary name exactly, process id
  // included, or the write would succeed.
  const inTheWay = [`${home}/data/machines/workspace/window/.~window-state.json.${process.pid}.tmp`, `${workspace}/.tesselwick/drafts`]
  rmSync(inTheWay[1], { force: true, recursive: true })
  mkdirSync(inTheWay[0])
  writeFileSync(inTheWay[1], '')
  const draft = { id: 'draft-1', words: 'On a full disk', createdAt: 1, updatedAt: 1 }
  // Until then, it is kept in the app's own data.
  await api.drafts.apply({ client: 'page', seq: 1, ops: [{ type: 'create', draft }] })
  const second = await windows.openNewAppWindow()
  expect(windows.list()).toHaveLength(2)
  await second?.close()

  // Only the drafts can be written again. The window state is still blocked, and the app must exit
  // with 0 all the same.
  rmSync(inTheWay[1])
  window.closeByPerson()
  expect(await exited).toBe(0)
  expect(draftTexts(workspace)).toEqual([expect.stringContaining('On a full disk')])
})

test('a workspace that failed to start is started again with the same actor, and its windows go on with it', async () => {
  // Used only for the type of the mock. The function itself must come from the modules of the
  // launch, which are imported below.
  const { createWorkspaceActor } = await import('../../agent/session/workspace-actor.ts')
  const createActor = vi.fn<typeof createWorkspaceActor>()
  // Throws on the first start and returns a function that stops following from the second on, so
  // the workspace fails to start exactly once.
  const follow = vi
    .fn<() => () => void>()
    .mockReturnValue(() => {})
    .mockImplementationOnce(() => {
      throw new Error('Not yet')
    })
  const { desktop, lines, load, opened, startWorkspace } = await openTestApp({ startServices: { createActor, followers: [follow] } })
  const { getWorkspaceRun } = await import('../workspaces/run.ts')
  // Import it in the same launch as the rest, because each launch has its own modules.
  const own = await import('../../agent/session/workspace-actor.ts')
  createActor.mockImplementation(own.createWorkspaceActor)
  await opened
  const { api, client, window } = await load()
  // The folder is known, but the services failed to start. The window is open anyway, and calls
  // that need the workspace reject until it has started.
  expect(getWorkspaceRun().kind).toBe('placed')
  expect(api.isWorkspaceOpen).toBe(false)
  const reloaded = vi.fn<() => void>()
  // A reload would make the window ready again. The page must go on without one and learn through
  // `onWorkspaceOpened` that the workspace has started.
  window.on('ready', reloaded)
  const heardOfIt = new Promise<void>((resolve) => void api.onWorkspaceOpened(resolve))
  await expect(client.captures.list()).rejects.toThrow('Internal server error')

  // Two starts at the same time must share one attempt. Otherwise the follower would be called
  // three times in all, not twice.
  await Promise.all([startWorkspace(), startWorkspace()])
  expect(getWorkspaceRun().kind).toBe('started')
  await heardOfIt
  await client.captures.list()
  expect(reloaded).not.toHaveBeenCalled()
  // Only one store may have the bookmarks. A second one would tell windows about changes that it didn't see.
  const acks: unknown[] = []
  api.bookmarks.onChange((snapshot) => acks.push(snapshot.acks))
  const bookmark = { id: 'a', order: 0, title: 'A', url: 'https://a.example/' }
  await api.bookmarks.apply({ client: 'page', seq: 1, ops: [{ type: 'add', bookmark }] })
  // Gives a second store time to send its snapshot. That one wouldn't have seen this page's
  // change, so its `acks` would differ from `{"page":1}`.
  await new Promise((resolve) => setTimeout(resolve, 300))
  expect(new Set(acks.map((each) => JSON.stringify(each)))).toEqual(new Set(['{"page":1}']))
  // The failed start had already created the actor and the second one used it again, while the
  // follower was called in both.
  expect([createActor.mock.calls.length, follow.mock.calls.length]).toEqual([1, 2])
  expect(lines.filter((line) => /^startRun (took|failed after) \d+ ms$/.test(line))).toHaveLength(2)
  for (const step of ['startDesktop', 'chooseDeviceId', 'createWorkspaceActor', 'serveBookmarks', 'openDrafts', 'startDeviceStatus'])
    expect(lines).toContainEqual(expect.stringMatching(new RegExp(`^${step} took \\d+ ms$`)))
  expect(desktop.windows.list()).toHaveLength(1)
})

function homeToUpgrade() {
  // The temporary folder can be a link, as on macOS. The resolved path keeps comparisons with the
  // app's own paths from failing.
  const home = realpathSync(mkdtempSync(path.join(tmpdir(), 'upgrading-')))
  mkdirSync(path.join(home, 'Workspace/.tesselwick'), { recursive: true })
  writeFileSync(path.join(home, 'Workspace/.tesselwick/workspace.json'), '{"formatVersion":1,"settingsVersion":2}')
  return home
}

/** The workspace of the app that is opened next takes until `resolve` to open. An app that has quit would go on in this process. */
function upgradeLong() {
  onTestFinished(() => vi.doUnmock('../../upgrades/sequence.ts'))
  const upgraded = Promise.withResolvers<void>()
  // `doMock` affects only imports that come after it, so this must be called before the app is
  // opened.
  vi.doMock('../../upgrades/sequence.ts', () => ({
    async upgradeWorkspace({ onProgress }: Upgrading) {
      // Reports the same progress again and again, because a window may start listening after the
      // first report.
      const timer = setInterval(() => onProgress?.(3, 10_000), 50)
      await upgraded.promise
      clearInterval(timer)
    },
  }))
  return upgraded
}

test('what is written before the workspace opens is kept, also after quitting, and then belongs to its drafts', async () => {
  const home = homeToUpgrade()
  // The promise is dropped, so this app quits while its workspace is still upgrading.
  upgradeLong()
  const first = await openTestApp({ home })
  const { api } = await first.load()
  const draft = { id: 'draft-1', words: 'Too early', createdAt: 1, updatedAt: 1 }
  const apply = (seq: number, ...ops: DraftOp[]) => api.drafts.apply({ client: 'page', seq, ops })
  await apply(1, { type: 'create', draft })
  await api.drafts.stage({ draftId: 'draft-1', itemId: 'a', name: 'shot.png', content: btoa('pixels') })
  const chatId = ChatIdSchema.parse('2026-10-14-plans-x1')
  // Claiming moves a draft to a chat, which needs the open workspace. The rejected claim must
  // leave the draft as it was.
  await expect(apply(2, { type: 'claim', id: 'draft-1', chatId, at: 2, words: 'Too early' })).rejects.toThrow('before the workspace opens')
  expect(api.drafts.initial).toMatchObject({ areAllHere: false, drafts: [{ words: 'Too early' }] })
  // Nothing may be written to the workspace's drafts while it is being upgraded.
  expect(draftTexts(first.workspace)).toEqual([])
  await first.quitting.quit()
  expect(await first.exited).toBe(0)

  // The second launch needs a mock of its own, whose promise is resolved further down.
  const upgraded = upgradeLong()
  const second = await openTestApp({ home })
  const later = (await second.load()).api
  await vi.waitFor(() => expect(later.drafts.initial.drafts).toMatchObject([{ words: 'Too early' }]))
  const seen: string[][] = []
  later.drafts.onChange(({ drafts }) => seen.push(drafts.map(({ words }) => words)))
  // Sent while the workspace is closed and awaited after it opens, so the edit has to survive the
  // move of the early drafts into the workspace.
  const written = later.drafts.apply({ client: 'page', seq: 1, ops: [{ type: 'update', id: 'draft-1', set: { words: 'Still early' } }] })
  upgraded.resolve()
  await written
  await vi.waitFor(() => expect(later.drafts.initial.areAllHere).toBe(true))
  // `createdAt` is 1, one millisecond after the epoch, hence the folder for 1970-01-01. The staged
  // file ends up in it beside the draft.
  const folder = path.join(second.workspace, '.tesselwick/drafts/1970-01-01')
  expect(later.drafts.initial.drafts).toMatchObject([{ words: 'Still early', attached: [{ path: path.join(folder, 'shot.png') }] }])
  expect([readFileSync(path.join(folder, 'shot.png'), 'utf8'), draftTexts(second.workspace)]).toEqual([
    'pixels',
    [expect.stringContaining('Still early')],
  ])
  // No window ever saw the draft missing.
  expect(seen.filter((words) => words.length !== 1)).toEqual([])
  // Once the drafts are in the workspace, their early copies must be gone.
  expect(globSync(`${home}/data/machines/*/early-drafts`)).toEqual([])
})

test('during a long upgrade, a window shows the progress until the workspace is open', async () => {
  const home = homeToUpgrade()
  const upgraded = upgradeLong()
  const { load } = await openTestApp({ home })
  const { api, client, window } = await load()
  expect(api.isUpgrading).toBe(true)
  const shown = []
  for await (const progress of await client.upgrades.live.progress()) {
    shown.push(progress)
    // The upgrade ends only after the window has seen its progress, so the test can't miss it.
    if (progress?.all) upgraded.resolve()
    // The window then reloads.
    if (!progress) break
  }
  // The last entry is the empty one that ended the loop, so the progress comes just before it.
  expect(shown.at(-2)).toEqual({ done: 3, all: 10_000 })
  expect((await startApi(window, { isReload: true })).isUpgrading).toBeUndefined()
  const { getWorkspaceRun } = await import('../workspaces/run.ts')
  expect(getWorkspaceRun().kind).toBe('started')
})

test('a window creates a chat, adds a key, sends a message and reads the answer, and quitting ends the turn after it', async () => {
  const provider = await startProvider()
  // The turn's own request is recognized by the question together with its tools. Other POST
  // requests get the short answer.
  provider.answerWhen(({ text }) => text.includes('What is on Monday?') && text.includes('"tools"'), 'You rest on Monday.')
  provider.answerWhen(({ method }) => method === 'POST', 'Monday')
  const { exited, home, load, opened, quitting } = await openTestApp()
  await opened
  const { client } = await load()
  const config = { type: 'openai-compatible' as const, apiKey: 'secret-key', baseURL: `${provider.address}/v1` }
  // Repeated until it succeeds, because the call may still reject at first.
  await vi.waitFor(() => client.providerConfig.add({ config, skipValidation: true }))
  let modelURI: AIGatewayModelURI | undefined
  // The list is sent again as it changes, and may still be empty the first time.
  for await (const { models } of await client.gateway.models.live.list()) {
    modelURI = models[0]?.uri
    if (modelURI) break
  }

  const sessionId = StoreId.newSessionId()
  const { id } = await client.workspace.chats.ensure({ firstWords: 'What is on Monday?', sessionId })
  await client.workspace.message.create({ id, modelURI: modelURI!, prompt: 'What is on Monday?' })
  const read = async () => JSON.stringify(await client.workspace.message.list({ id, sessionId }))
  // The answer arrives some time after the message was created, so the chat is read until it has
  // it.
  await vi.waitFor(async () => expect(await read()).toContain('You rest on Monday.'))
  await quitting.leave(0)
  expect(await exited).toBe(0)
  const files = readdirSync(home, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  // One that nobody can read stands in sandboxes for what is closed.
  const places = files.map(({ name, parentPath }) => path.join(parentPath, name)).filter((file) => statSync(file).mode & 0o400)
  // `latin1` turns every byte into one character, so binary files can be searched too.
  const texts = places.map((file) => readFileSync(file, 'latin1'))
  // Finding the answer proves that the search reaches what the app stored. Only then does not
  // finding the key mean that it isn't kept as plain text.
  expect(texts.join()).toContain('You rest on Monday.')
  expect(texts.join()).not.toContain('secret-key')
  await provider.stop()
})

test('a deleted project that is put back has its drafts again, except those that were filed elsewhere since', async () => {
  const app = await openTestApp()
  await app.opened
  const { api, client } = await app.load()
  await vi.waitFor(() => expect(api.drafts.initial.areAllHere).toBe(true))
  const { create, delete: remove } = client.workspace.projects
  const [money, garden] = [await create({ name: 'Money' }), await create({ name: 'Garden' })]
  let seq = 0
  const apply = (...ops: DraftOp[]) => api.drafts.apply({ client: 'page', seq: ++seq, ops })
  const names = ['left', 'moved', 'taken out']
  const draft = { words: 'About money', createdAt: 1, updatedAt: 1, projectId: money.id, projectSource: 'chosen' as const }
  await apply(...names.map((id) => ({ type: 'create' as const, draft: { ...draft, id } })))
  const filed = async () => {
    // Loads the page again to get the current drafts. A draft that is gone and one without a
    // project both give `undefined` here.
    const { drafts } = (await app.load()).api.drafts.initial
    return names.map((name) => drafts.find(({ id }) => id === name)?.projectId)
  }
  await remove({ id: money.id })
  // Deleting the project takes all three drafts out of it.
  expect(await filed()).toEqual([undefined, undefined, undefined])
  // After the deletion, one draft is filed under Garden and one is deliberately left without a
  // project. Both are newer choices that putting the project back must not undo.
  await apply(
    { type: 'update', id: 'moved', set: { projectId: garden.id, projectSource: 'chosen' } },
    { type: 'update', id: 'taken out', set: { projectSource: 'chosen' }, unset: ['projectId'] },
  )
  // Creating a project with the deleted one's name brings that one back with its old id, and only
  // the untouched draft returns to it.
  await create({ name: 'Money' })
  await vi.waitFor(async () => expect(await filed()).toEqual([money.id, garden.id, undefined]))
})
