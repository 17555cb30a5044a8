/*
 * Calls the chat and project procedures directly, against a temporary chat disk and real
 * background programs, to check what happens to chats when their project changes, is deleted or
 * comes back. Each test begins with `openProjects`, which sets up the configuration, the host, the
 * services of the projects' room and the chat records, and then creates a project called "Money".
 * Creating a project with that name again after a deletion is how the tests bring it back.
 */
import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { call } from '@orpc/server'
import { unwrap } from '@tesselwick/shared/result.ts'
import { isFiledByUser, setChatProject } from '@tesselwick/workspace/lib/chat-list/chat-changes.ts'
import { chatById } from '@tesselwick/workspace/lib/chat-list/listed-chats.ts'
import { loadChatIndex } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { ensureChat } from '@tesselwick/workspace/lib/chats/making.ts'
import { installWorkspaceHost } from '@tesselwick/workspace/lib/host.ts'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { ChatRecords } from '@tesselwick/workspace/lib/records/write/chat-records.ts'
import { messageOf, metadataOf } from '@tesselwick/workspace/lib/records/write/records.fixture.ts'
import { installChatRecords } from '@tesselwick/workspace/lib/records/write/this-chat-records.ts'
import { expect, onTestFinished, test } from 'vitest'
import { chats } from './chats.ts'
import type { ProcedureContext } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import { getWorkspaceConfig, setWorkspaceConfig } from '../../base/workspace-config.ts'
import { createChatDisk } from '../../shell/file-system/chat-disk.fixture.ts'
import { promoteBackgroundProcess } from '../../shell/processes/background/background-processes.ts'
import { listBackgroundProcesses } from '../../shell/processes/background/registry.ts'
import { killSessionBackgroundProcesses } from '../../shell/processes/background/session-processes.ts'
import { startProgram } from '../../shell/processes/launch-program.fixture.ts'
import { projectProcedures } from '../../projects/procedures.ts'
import { followProjectsPutBack } from '../../projects/projects/return-to-project.ts'
import { projectsRoom } from '../../projects/room.ts'

/**
 * Empty, which works only while the procedures called here read nothing from it.
 */
const context = {} as ProcedureContext
/**
 * The room and the procedures get the same functions, which do nothing, so these tests don't show
 * whether drafts move along.
 */
const drafts = { moveProjectDrafts() {}, returnProjectDrafts() {} }

async function openProjects() {
  const disk = createChatDisk()
  const device = newDeviceId()
  setWorkspaceConfig({ ...getWorkspaceConfig(), appVersion: '2.0.0', deviceId: device })
  installWorkspaceHost({ publisher })
  // `give` returns the function that takes the service back, so nothing given here reaches the
  // next test.
  for (const gift of projectsRoom(drafts).gives) onTestFinished(gift.give())
  const { chatsDir } = getWorkspaceConfig()
  const records = new ChatRecords({ app: '2.0.0', device, dirOf: (id) => path.join(chatsDir, id) })
  installChatRecords(records)
  onTestFinished(async () => {
    // Uninstalled before it is disposed of, so that nobody is handed records that are closing.
    installChatRecords(undefined)
    await records.dispose()
  })
  await loadChatIndex()
  const procedures = projectProcedures(drafts)
  return { disk, procedures, project: await call(procedures.create, { name: 'Money' }, { context }) }
}

test('programs that a chat has running end when it loses its project’s folders, because it leaves the project or that is deleted', async () => {
  const { disk, procedures, project } = await openProjects()
  const sessionId = StoreId.newSessionId()
  const { id } = await ensureChat({ firstWords: 'Add it up', sessionId })
  onTestFinished(() => killSessionBackgroundProcesses(sessionId))
  const budget = disk.at('Documents/Budget')
  mkdirSync(budget, { recursive: true })
  await call(procedures.setFolder, { id: project.id, isIn: true, path: budget }, { context })
  const running = () => listBackgroundProcesses(sessionId).filter(({ status }) => status === 'running').length
  // Files the chat in the project first, because each check before has taken it out. The program
  // would sleep for 99 seconds, so a count of zero means that it was ended, not that it finished.
  const start = async () => {
    await call(chats.setProject, { id, project: project.id }, { context })
    unwrap(promoteBackgroundProcess({ chatId: id, sessionId, handle: startProgram('sleep', ['99']) }))
  }

  await start()
  // Filing the chat where it already is takes no folder away, so the program has to survive this.
  await call(chats.setProject, { id, project: project.id }, { context })
  expect(running()).toBe(1)
  await call(chats.setProject, { id, project: null }, { context })
  expect(running()).toBe(0)
  // An agent has put the chat there, and the person undoes that.
  const message = messageOf(sessionId, [], 'assistant')
  const metadata = metadataOf(sessionId, message.id)
  // The change says that the chat went from no project into this one, so undoing it takes the chat
  // out again.
  const changes = [{ chat: id, field: 'project' as const, before: null, after: project.id }]
  // The session and the message have to be stored, because the undo is given only their ids and
  // must find the change there.
  unwrap(await ChatWrites.saveSession({ id: sessionId, createdAt: new Date(), updatedAt: new Date(), title: 'Sums' }, id))
  unwrap(await ChatWrites.saveMessageWithParts({ ...message, parts: [{ type: 'data-chatChanges', data: { changes }, metadata }] }, id))
  const card = { cardOf: 'chat' as const, id, messageId: message.id, partId: metadata.id, sessionId }
  // The chat must be in the project again, as `after` says. The undo then counts one change undone
  // and none skipped.
  await start()
  expect(await call(chats.undoChanges, card, { context })).toEqual({ undone: 1, skipped: 0 })
  expect(running()).toBe(0)
  await start()
  await call(procedures.delete, { id: project.id }, { context })
  expect(running()).toBe(0)
})

test('what was being written into a project’s instructions as it was deleted elsewhere is there when it is brought back', async () => {
  const { procedures, project } = await openProjects()
  await call(procedures.delete, { id: project.id }, { context })
  // The deleted project still accepts instructions, while the new name in the next call is
  // refused. `was` is empty because none had been written.
  await call(procedures.update, { id: project.id, instructions: { was: '', now: 'Save more' } }, { context })
  await expect(call(procedures.update, { id: project.id, name: 'Cash' }, { context })).rejects.toMatchObject({ code: 'NOT_FOUND' })
  // The words are kept with the retired project, from where creating "Money" again brings them
  // back.
  expect(await call(procedures.list, undefined, { context })).toMatchObject([{ instructions: 'Save more', retired: true }])
  expect(await call(procedures.create, { name: 'Money' }, { context })).toMatchObject({ instructions: 'Save more' })
})

test('a deleted project that is put back has its chats again, except those that were filed elsewhere since, and none of its folders', async () => {
  const { disk, procedures, project } = await openProjects()
  // Hides the constant of the same name above. It collects the ids of the projects that are
  // reported as put back.
  const drafts: string[] = []
  onTestFinished(followProjectsPutBack((id) => void drafts.push(id)))
  const other = await call(procedures.create, { name: 'Garden' }, { context })
  const budget = disk.at('Documents/Budget')
  mkdirSync(budget, { recursive: true })
  await call(procedures.setFolder, { id: project.id, isIn: true, path: budget }, { context })
  // `Promise.all` keeps the order of the names, so `ids[0]` is "Left alone" and `ids[3]` is "Moved
  // and taken out". The slices below depend on it.
  const ids = await Promise.all(
    ['Left alone', 'By an agent', 'Moved', 'Moved and taken out'].map(async (firstWords) => {
      const sessionId = StoreId.newSessionId()
      const { id } = await ensureChat({ firstWords, sessionId })
      unwrap(await ChatWrites.saveSession({ id: sessionId, createdAt: new Date(), updatedAt: new Date(), title: firstWords }, id))
      await setChatProject(id, project.id, { byAgent: firstWords === 'By an agent' })
      return id
    }),
  )
  const filed = () => Promise.all(ids.map(async (id) => (await chatById(id))?.project))
  await call(procedures.delete, { id: project.id }, { context })
  expect(await filed()).toEqual([undefined, undefined, undefined, undefined])
  // Both moved chats go to "Garden", and the next line takes the last one out again. It then has
  // no project, just like the first two, but by the person's choice.
  for (const id of ids.slice(2)) await call(chats.setProject, { id, project: other.id }, { context })
  await call(chats.setProject, { id: ids[3], project: null }, { context })

  const back = await call(procedures.create, { name: 'Money' }, { context })
  expect([back.id, back.folders, drafts]).toEqual([project.id, undefined, [project.id]])
  // Polled, because the chats may return only after `create` has answered. The first two are back,
  // the third stays in "Garden" and the fourth stays out.
  await expect.poll(filed).toEqual([project.id, project.id, other.id, undefined])
  // Who filed a chat also survives the deletion: the person for the first, an agent for the
  // second.
  expect(await Promise.all(ids.slice(0, 2).map(isFiledByUser))).toEqual([true, false])
})
