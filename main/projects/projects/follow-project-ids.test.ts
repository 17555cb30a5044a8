/*
 * Simulates two computers that share one synced workspace folder, and checks which chats and
 * drafts follow when a project folder's id changes. Switching computers swaps only the device id
 * and machine folder in the config, so a test imitates late or conflicting sync by moving, copying
 * or overwriting folders and their id files itself. Each step then takes effect at the next
 * settle, which compares the ids present now with those noted for a folder earlier. That is why
 * tests settle once before they disturb an id.
 */
import { cpSync, existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { setChatProject } from '@tesselwick/workspace/lib/chat-list/chat-changes.ts'
import { chatById } from '@tesselwick/workspace/lib/chat-list/listed-chats.ts'
import { loadChatIndex } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { newChat, openWorkspace } from '@tesselwick/workspace/lib/chats/open-workspace.fixture.ts'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { newFolder } from '@tesselwick/workspace/lib/records/chat-records.fixture.ts'
import { installChatRecords } from '@tesselwick/workspace/lib/records/write/this-chat-records.ts'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { getWorkspaceConfig, setWorkspaceConfig } from '../../base/workspace-config.ts'
import { updatePermissionSettings } from '../../permissions/settings.ts'
import { createProjectNow } from './change-projects.ts'
import { followProjectIds, settleProjectIds } from './follow-project-ids.ts'
import { readProjects } from './read-projects.ts'

let root: string
/** What drafts were told, at either computer. */
let drafts: string[]
const computers = [newDeviceId(), newDeviceId()].map((deviceId) => ({ deviceId, workspaceMachineDir: newFolder() }))

/** Both computers have the workspace in the same folder, so everything arrives at once, except what a test holds back. */
async function at(computer: number) {
  // Spreads over the current config, so the workspace has to be open already; its root stays the
  // same for both computers.
  setWorkspaceConfig({ ...getWorkspaceConfig(), ...computers[computer]! })
  await loadChatIndex()
}
beforeEach(async () => {
  root = newFolder()
  drafts = []
  await openWorkspace({ rootDir: root })
  installChatRecords(undefined)
  await at(0)
})

const folder = (...names: string[]) => path.join(root, 'Projects', ...names)
const idFile = (name: string) => folder(name, '.tesselwick-project')
/**
 * Undefined means that no id file exists, even though reading the projects may still report an id
 * for that folder.
 */
const idIn = (name: string) => (existsSync(idFile(name)) ? readFileSync(idFile(name), 'utf8').trim() : undefined)
const move = (from: string, to: string) => void drafts.push(`${from} > ${to}`)
const settle = () => settleProjectIds(root, move)
function tenMinutesLater() {
  // Only `Date` is faked, so intervals and `vi.waitFor` keep running in real time. The clock
  // stands still at the later moment until the test ends.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 10 * 60_000 })
  onTestFinished(() => void vi.useRealTimers())
}
async function chatIn(project: string) {
  const { chatId } = await newChat()
  await setChatProject(chatId, project)
  // Looks the chat up again at each call, so a test can ask before and after settling.
  return async () => (await chatById(chatId))?.project
}

test('a project that was renamed elsewhere keeps its chats and drafts if its folder arrives before its id', async () => {
  createProjectNow({ name: 'Trips', about: 'Where to' })
  const old = await chatIn('trips')
  await settle()

  await at(1)
  const late = path.join(root, 'late')
  // Holds the id file back while the rest of the folder arrives under its new name.
  renameSync(idFile('Trips'), late)
  cpSync(folder('Trips'), folder('Travel'), { recursive: true })
  renameSync(folder('Trips'), path.join(root, 'gone'))
  await settle()
  expect([await readProjects(root), idIn('Travel')]).toMatchObject([[{ id: 'travel', name: 'Travel' }], undefined])
  // Filing a chat under `travel` is what makes the next settle write that id to the folder.
  const recent = await chatIn('travel')
  await settle()
  expect(idIn('Travel')).toBe('travel')

  // Replaces the written `travel` with `trips`. Since `travel` was made up on this computer, its
  // chats and drafts move at once, without a quiet period.
  renameSync(late, idFile('Travel'))
  await settle()
  expect([await old(), await recent(), drafts]).toEqual(['trips', 'trips', ['travel > trips']])
  expect(await readProjects(root)).toMatchObject([{ id: 'trips', name: 'Travel', about: 'Where to' }])
})

test('if another computer’s id replaces a project’s own, its chats and description follow, but nothing gains access to folders', async () => {
  createProjectNow({ name: 'Trips', about: 'Where to' })
  const chat = await chatIn('trips')
  await settle()
  const granted = { folders: [{ path: root, addedAt: new Date() }] }
  await updatePermissionSettings((settings) => ({ ...settings, projects: { secret: granted, trips: granted } }))
  writeFileSync(idFile('Trips'), 'secret')
  // Once the folder is quiet, waiting no longer explains why the chat stays: the folders granted
  // to `secret` do.
  tenMinutesLater()
  await settle()
  expect([await chat(), drafts]).toEqual(['trips', []])

  writeFileSync(idFile('Trips'), 'travel')
  await settle()
  // Looks only at the first move, because `secret` has by now been noted as a former id of this
  // folder too.
  expect([await chat(), drafts[0]]).toEqual(['travel', 'trips > travel'])
  expect(await readProjects(root)).toMatchObject([{ id: 'travel', about: 'Where to' }])
})

test.each([false, true])(
  'chats stay with a renamed project if a new one of its old name arrives first, even in a new folder: %s',
  async (isNewFolder) => {
    createProjectNow({ name: 'Trips' })
    const chat = await chatIn('trips')
    await settle()
    const late = path.join(root, 'late')
    cpSync(folder('Trips'), late, { recursive: true })
    if (isNewFolder) {
      renameSync(folder('Trips'), path.join(root, 'gone'))
      mkdirSync(folder('Trips'))
      await settle()
    }
    // The clock isn't moved on here, so `trips` counts as an id whose folder may still arrive, and
    // its chat isn't passed to `trips-2`.
    writeFileSync(idFile('Trips'), 'trips-2')
    await settle()
    renameSync(late, folder('Old trips'))
    await settle()
    expect([await chat(), drafts]).toEqual(['trips', []])
    expect((await readProjects(root)).map(({ id, name }) => `${id}: ${name}`).toSorted()).toEqual(['trips-2: Trips', 'trips: Old trips'])
  },
)

test('a new folder gets its id once a chat is filed there or nothing more has arrived for ten minutes', async () => {
  mkdirSync(folder('Garden'), { recursive: true })
  mkdirSync(folder('House'))
  onTestFinished(followProjectIds(root, move))
  await settle()
  expect([idIn('Garden'), idIn('House')]).toEqual([undefined, undefined])
  // Following starts asynchronously and may miss a chat filed too early, so each retry files
  // another one.
  await vi.waitFor(async () => {
    await chatIn('garden')
    expect(idIn('Garden')).toBe('garden')
  })
  expect(idIn('House')).toBeUndefined()
  tenMinutesLater()
  // Settles directly, because the follower's own interval runs on real time and wouldn't fire
  // during the test.
  await settle()
  expect(idIn('House')).toBe('house')
})
