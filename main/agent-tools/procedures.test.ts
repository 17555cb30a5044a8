/*
 * Calls the procedures for cards and permissions as a window would, against a temporary chat disk.
 * Most tests open a live view, take its first value, make a change through another procedure and
 * then expect the next value. A view's `next()` waits for a change, so the number of reads has to
 * match the number of changes that show. Streams are closed through an abort signal when a test
 * finishes, and programs that were started are killed.
 */
import path from 'node:path'
import { call } from '@orpc/server'
import { unwrap } from '@tesselwick/shared/result.ts'
import { addChat, loadChatIndex } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { installWorkspaceHost } from '@tesselwick/workspace/lib/host.ts'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { ChatRecords } from '@tesselwick/workspace/lib/records/write/chat-records.ts'
import { installChatRecords } from '@tesselwick/workspace/lib/records/write/this-chat-records.ts'
import { expect, onTestFinished, test } from 'vitest'
import type { ProcedureContext } from '../base/procedures.ts'
import { publisher } from '../base/publisher.ts'
import { getWorkspaceConfig } from '../base/workspace-config.ts'
import { CHAT, createChatDisk } from '../shell/file-system/chat-disk.fixture.ts'
import { promoteBackgroundProcess } from '../shell/processes/background/background-processes.ts'
import { addRun, listBackgroundProcesses } from '../shell/processes/background/registry.ts'
import { killSessionBackgroundProcesses } from '../shell/processes/background/session-processes.ts'
import { startProgram } from '../shell/processes/launch-program.fixture.ts'
import { startAskDriver } from './asks/ask-driver.ts'
import { noActor, recordedWakes } from './asks/asks.fixture.ts'
import { chatAsks } from './asks/chat-asks.ts'
import { addGrants } from '../permissions/grants/chat-grants.ts'
import { reachOf } from '../permissions/rules/reach.ts'
import { permissionsFileIn } from '../permissions/settings.ts'
import { asks, permissions } from './procedures.ts'

/**
 * Empty, because the handlers called here use only their input, signal and errors.
 */
const context = {} as ProcedureContext

test('a window gets the cards of a chat, and the reason why an answer failed', async () => {
  const disk = createChatDisk()
  installWorkspaceHost({ publisher })
  const { chatsDir } = getWorkspaceConfig()
  const records = new ChatRecords({ app: '2.0.0', device: newDeviceId(), dirOf: (id) => path.join(chatsDir, id) })
  installChatRecords(records)
  const sessionId = StoreId.newSessionId()
  await records.startSession(CHAT, { id: sessionId, createdAt: new Date() })
  await loadChatIndex()
  addChat(CHAT, sessionId)
  const closing = new AbortController()
  onTestFinished(async () => {
    closing.abort()
    driver.stop()
    installChatRecords(undefined)
    await records.dispose()
  })

  const open = await call(asks.live.open, { id: CHAT }, { context, signal: closing.signal })
  expect((await open.next()).value).toEqual([])
  const askId = await chatAsks().recordAsk({ asker: { chatId: CHAT, sessionId }, kind: 'folder', target: disk.at('Music') })
  // Recording the ask is enough to make the open stream read again and yield the new card.
  expect((await open.next()).value).toMatchObject([{ id: askId, kind: 'folder', status: 'open' }])

  const answer = (id: string) => call(asks.answerPermission, { id: CHAT, askId: id, decision: 'allowed' }, { context })
  // Sent before a driver runs and not awaited yet: the handler waits in `runningAskDriver` until
  // the next line starts one.
  const early = answer('gone')
  const driver = startAskDriver(noActor, { wakes: recordedWakes(records, () => {}) })
  // This error has a code of its own, so `told` passes it on unchanged.
  await expect(early).rejects.toMatchObject({ code: 'NOT_FOUND', message: 'That request was already answered.' })
  // A broken settings file makes the answer fail. `told` turns that error into UNKNOWN but keeps
  // its message, which the window can then show.
  disk.write(permissionsFileIn(disk.machineDir), '{')
  await expect(answer(askId)).rejects.toMatchObject({ code: 'UNKNOWN', message: expect.stringContaining('could not be read') })
})

test('Settings shows changed permissions at once, and no folder twice', async () => {
  const disk = createChatDisk()
  const closing = new AbortController()
  onTestFinished(() => closing.abort())
  const view = await call(permissions.live.get, undefined, { context, signal: closing.signal })
  expect((await view.next()).value).toMatchObject({ folders: [], untouched: true })
  await call(permissions.setFolderLevel, { path: disk.at('Reports'), level: 'readOnly' }, { context })
  expect((await view.next()).value).toMatchObject({ folders: [{ level: 'readOnly', path: disk.at('Reports') }], untouched: false })
  await call(permissions.setFolderLevel, { path: disk.at('Documents'), level: 'allow' }, { context })
  // Documents is one of the known places, so its level shows up there and the list of folders
  // still holds only Reports.
  const places = expect.arrayContaining([expect.objectContaining({ id: 'documents', level: 'allow' })])
  expect((await view.next()).value).toMatchObject({ folders: [{ path: disk.at('Reports') }], places })
  // A relative path is turned down by the input schema, before any setting changes.
  await expect(call(permissions.setFolderLevel, { path: 'Reports', level: 'allow' }, { context })).rejects.toMatchObject({
    code: 'BAD_REQUEST',
  })
})

test('every window sees changed, removed and reset permissions, and they apply to the agent’s next call', async () => {
  const disk = createChatDisk()
  const closing = new AbortController()
  onTestFinished(() => closing.abort())
  const windows = await Promise.all([1, 2].map(() => call(permissions.live.get, undefined, { context, signal: closing.signal })))
  // Takes exactly one value from each window. It must be called once per visible change, or later
  // expectations would get an older value.
  const shown = () => Promise.all(windows.map(async (view) => (await view.next()).value))
  const reports = disk.at('Reports')
  // Asks for the layout again each time, as the agent's next call would, and returns the levels
  // for reading and writing a file inside Reports.
  const reach = async () => {
    const { rules } = await disk.layout()
    return (['read', 'write'] as const).map((operation) => reachOf(rules, path.join(reports, 'a.txt'), operation).level)
  }
  const [before] = await shown()
  // Each row has the level that is set and the resulting pair of read and write. With `readOnly`,
  // for example, reading is allowed and writing is never.
  for (const [level, held] of [
    ['allow', ['allow', 'allow']],
    ['never', ['never', 'never']],
    ['readOnly', ['allow', 'never']],
  ] as const) {
    await call(permissions.setFolderLevel, { level, path: reports }, { context })
    expect(await reach()).toEqual(held)
    expect((await shown()).map((view) => view?.folders)).toEqual(Array(2).fill([expect.objectContaining({ level, path: reports })]))
  }
  await call(permissions.removeFolder, { path: reports }, { context })
  // Without a level of its own, the folder falls back to being readable, with a question before a
  // write.
  expect(await reach()).toEqual(['allow', 'ask'])
  expect(await shown()).toEqual([before, before])

  await call(permissions.setPlaceLevel, { level: 'never', place: 'documents' }, { context })
  // Uses up the value for the changed place, so that the next one is that of the reset.
  await shown()
  await call(permissions.reset, undefined, { context })
  expect(await shown()).toEqual([before, before])
})

test('background programs of a chat end when a folder that they can use is closed to the chat, and not before', async () => {
  const disk = createChatDisk()
  const [music, letters] = [disk.at('Music'), disk.at('Letters')]
  const sessionId = StoreId.newSessionId()
  onTestFinished(() => killSessionBackgroundProcesses(sessionId))
  // Grants both folders anew each time, since a step in between may have taken one away, and then
  // starts a program that would run for 99 seconds.
  const start = async () => {
    await addGrants(
      CHAT,
      [music, letters].map((folder) => ({ path: folder, source: 'card' })),
    )
    unwrap(promoteBackgroundProcess({ chatId: CHAT, sessionId, handle: startProgram('sleep', ['99']) }))
  }
  const running = () => listBackgroundProcesses(sessionId).filter(({ status }) => status === 'running').length

  await start()
  // Neither change closes anything to this chat: Pictures wasn't granted to it, and the other call
  // names a different chat. The program has to survive both.
  await call(permissions.setFolderLevel, { path: disk.at('Pictures'), level: 'readOnly' }, { context })
  await call(permissions.takeBack, { chatId: 'another-chat', path: music }, { context })
  expect(running()).toBe(1)
  await call(permissions.takeBack, { chatId: CHAT, path: music }, { context })
  expect(running()).toBe(0)
  await start()
  // A level of `never` ends the program just as taking back the grant did, although the grant for
  // Letters was not removed.
  await call(permissions.setFolderLevel, { path: letters, level: 'never' }, { context })
  expect(running()).toBe(0)
  await addGrants(CHAT, [{ path: music, source: 'card' }])
  // This program is registered as a run but not moved to the background. The reset must end it
  // too, which the exit code shows long before the 99 seconds are over.
  const awaited = startProgram('sleep', ['99'])
  addRun(sessionId, awaited)
  await call(permissions.reset, undefined, { context })
  expect(await awaited.completion).toMatchObject({ result: { exitCode: 1 } })
})

test('Settings says that the permissions cannot be read, and a reset restores them', async () => {
  const disk = createChatDisk()
  // JSON that breaks off in the middle, so the settings can't be parsed.
  disk.write(permissionsFileIn(disk.machineDir), '{"folders": [')
  const closing = new AbortController()
  onTestFinished(() => closing.abort())
  const view = await call(permissions.live.get, undefined, { context, signal: closing.signal })
  // Null tells Settings that the permissions can't be read, while the stream itself stays open.
  expect((await view.next()).value).toBeNull()
  // A change needs the current settings and fails before it publishes anything, so the next value
  // of the view comes from the reset.
  await expect(call(permissions.setFolderLevel, { level: 'allow', path: disk.at('Reports') }, { context })).rejects.toThrow('read')
  await call(permissions.reset, undefined, { context })
  expect((await view.next()).value).toMatchObject({ folders: [], untouched: true })
})
