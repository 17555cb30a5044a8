/*
 * Checks how paths written in a chat lead to places on this computer, first as plain string
 * matching and then with real files in new folders. The longer tests set up a workspace, point the
 * configuration at separate work folders, write files and pass the paths to `resolvePlaces`. Its
 * services come from `plainPathServices`, with single functions replaced where a case needs moved
 * files, a former workspace or a branch. The configuration is shared by the module under test, so
 * it must be set before any place is worked out.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { chatTempDir } from '../../files/open-places.ts'
import { DEVICE_FILE_NAME } from '../../files/device-file.ts'
import { workspaceLayout } from '../../files/workspace-layout.ts'
import { newDeviceId } from '../../ids/device-id.ts'
import { ChatIdSchema } from '../../ids/folder-name.ts'
import { chat as said, newFolder } from '../../records/chat-records.fixture.ts'
import { createComputer, messageOf, startedSession } from '../../records/write/records.fixture.ts'
import { getWorkspaceConfig, setWorkspaceConfig } from '../../workspace-config.ts'
import { openWorkspace } from '../open-workspace.fixture.ts'
import { openChatFolderMoves, readChatFolderMoves } from './chat-folder-moves.ts'
import { plainPathServices } from './path-services.fixture.ts'
import { inThisWorkspace } from './path-history.ts'
import { resolvePlaces } from './resolve-places.ts'

const chat = ChatIdSchema.parse('2026-07-03-trip')

test('a path is matched to the innermost workspace that contains it', () => {
  const roots = ['/Users/ada/Work', '/Users/ada/Work/Inner']
  const history = { here: '/home/me/Space', roots }
  expect(inThisWorkspace('/Users/ada/Work/Inner/a.md', history)).toBe('/home/me/Space/a.md')
  expect(inThisWorkspace('/Users/ada/Work', history)).toBe('/home/me/Space')
  // "Workshop" begins with the same letters as the root "Work" but is a different folder, so the
  // path stays as it is.
  expect(inThisWorkspace('/Users/ada/Workshop/a.md', history)).toBe('/Users/ada/Workshop/a.md')
  // The current workspace lies inside a former root here. Matching that root first would turn the
  // path into `/Users/ada/Work/Mine/Mine/a.md`.
  expect(inThisWorkspace('/Users/ada/Work/Mine/a.md', { here: '/Users/ada/Work/Mine', roots })).toBe('/Users/ada/Work/Mine/a.md')
})

test('a chat’s files are found where they are now', async () => {
  const rootDir = newFolder()
  const { chatsDir } = await openWorkspace({ rootDir })
  const workFoldersDir = newFolder()
  setWorkspaceConfig({ ...getWorkspaceConfig(), workFoldersDir, workspaceMachineDir: newFolder() })
  const write = (...names: string[]) => {
    const file = path.join(...names)
    mkdirSync(path.dirname(file), { recursive: true })
    writeFileSync(file, 'words')
    return file
  }
  const draft = write(workFoldersDir, chat, 'draft.md')
  const sent = write(chatsDir, chat, 'attachments', 'photo.png')
  const moved = write(rootDir, 'Files', 'Trip', 'plan.md')
  const kept = write(rootDir, 'Notes', '100%.md')
  // The name itself ends like a reference to a line. It is found because the whole name is looked
  // up before anything is cut off.
  const timed = write(workFoldersDir, chat, 'call 10:30')

  const { devicesDir } = workspaceLayout(rootDir)
  const moves = await openChatFolderMoves({ device: newDeviceId(), devicesDir })
  await moves.record([
    { from: 'trip', to: 'Trip', chat },
    { from: 'gone', to: 'Gone' },
  ])
  await moves.forget('gone')
  // A `from` that leads out of the folder is accepted here without an error, but doesn't come back
  // when the moves are read below.
  await moves.record([{ from: '..', to: 'Trip' }])
  // A bad `to` throws during the call itself rather than rejecting later, hence the wrapping
  // function.
  expect(() => moves.record([{ from: 'trip', to: '../../secret' }])).toThrow('"to"')
  moves.close()
  expect(Array.from(readChatFolderMoves(devicesDir).values())).toEqual([{ from: 'trip', to: 'Trip', chat }])

  // The last folder name differs from the chat's id and from "trip". It is what ties
  // `/Users/ada/Space/Chats/first-words/plan.md` to this chat and so to `Files/Trip/plan.md`.
  const told = [{ root: '/Users/ada/Space', outputFolder: '/Users/ada/Space/Chats/first-words' }]
  const renamed = write(rootDir, 'Notes', 'Renamed.md')
  const services = plainPathServices({
    filesFolder: path.join(rootDir, 'Files'),
    // The first place offered doesn't exist, so the search must go on to the second instead of
    // giving up.
    placesAfter: (given) => (/(?:early|first)\.md$/.test(given) ? [path.join(rootDir, 'gone.md'), renamed] : []),
    toldEnvironments: async () => ({ told }),
  })
  // Each path is paired with its expected place. A place without `is` is where the file would be
  // if it existed, and an empty object means that the path leads out of its folder and has no
  // place at all.
  const cases: [string, object][] = [
    ['./draft.md', { here: draft, is: 'file' }],
    ['attachments/photo.png', { here: sent, is: 'file' }],
    ['workspace:/Notes/100%.md', { here: kept, is: 'file' }],
    ['workspace:/Chats/trip/plan.md', { here: moved, is: 'file' }],
    ['workspace:/Chats/trip/attachments/photo.png', { here: sent, is: 'file' }],
    [`${rootDir}/Chats/trip/plan.md`, { here: moved, is: 'file' }],
    ['/Users/ada/Space/Chats/first-words/plan.md', { here: moved, is: 'file' }],
    ['draft.md#L3-L5', { here: draft, is: 'file' }],
    [`${draft}:12`, { here: draft, is: 'file' }],
    ['call 10:30', { here: timed, is: 'file' }],
    ['./early.md', { here: renamed, is: 'file' }],
    ['workspace:/Notes/first.md', { here: renamed, is: 'file' }],
    ['/Users/ada/first.md', { here: renamed, is: 'file' }],
    ['~/no picture.png', { here: path.join(homedir(), 'no picture.png') }],
    ['../../secret', {}],
    ['workspace:/../secret', {}],
  ]
  const places = await resolvePlaces({ chatId: chat, filePaths: cases.map(([given]) => given) }, services)
  // Comparing the entries as a list also checks that the answers keep the order of the paths asked
  // for.
  expect(Array.from(places)).toEqual(cases)

  // The workspace used to be elsewhere in the home folder.
  const root = path.join(homedir(), 'no such space')
  const before = { ...services, toldEnvironments: async () => ({ told: [{ root }] }) }
  // Nothing exists under the former root, so the lookup there fails first. Only then is the rest,
  // `Notes/100%.md`, tried under the current root.
  const old = path.join(root, 'Notes', '100%.md')
  expect(await resolvePlaces({ chatId: chat, filePaths: [old] }, before)).toEqual(new Map([[old, { here: kept, is: 'file' }]]))

  // A branch repeats references to files of its original chat, which stay with that chat.
  const branch = '2026-07-04-trip-b7' as typeof chat
  // Only the branch reports a chat that it was copied from. The walk through the originals
  // therefore visits `chat` and ends there.
  const copied = { ...services, toldEnvironments: async (of: string) => ({ told, ...(of === branch && { copied: { chat, told } }) }) }
  const repeated = await resolvePlaces({ chatId: branch, filePaths: ['draft.md', 'lost.md'] }, copied)
  // `draft.md` is missing in the branch's work folder but found in the original's. `lost.md` is in
  // neither, so it keeps its place in the branch.
  expect(Array.from(repeated.values())).toEqual([{ here: draft, is: 'file' }, { here: path.join(workFoldersDir, branch, 'lost.md') }])

  const [temp, branchsTemp] = [chatTempDir(chat), chatTempDir(branch)]
  const shown = write(temp, 'chart.png')
  // `/tmp` means the branch's own temporary folder, where no chart lies. The remainder,
  // `chart.png`, is then looked up in the original's temporary folder.
  const inOwnTemp = { ...copied, absoluteOnDisk: async (given: string) => ({ at: given.replace(/^\/tmp/, branchsTemp), isClosed: false }) }
  expect(await resolvePlaces({ chatId: branch, filePaths: ['/tmp/chart.png'] }, inOwnTemp)).toEqual(
    new Map([['/tmp/chart.png', { here: shown, is: 'file' }]]),
  )

  // Asking what the sessions were told would make the whole call reject. Getting two places back
  // shows that relative and `workspace:` paths do without it.
  const unread = { ...services, toldEnvironments: () => Promise.reject(new Error('The whole chat was read')) }
  expect((await resolvePlaces({ chatId: chat, filePaths: ['./draft.md', 'workspace:/Notes/100%.md'] }, unread)).size).toBe(2)
})

test('a missing file is on the other computer if that wrote the words that name it, whatever the accounts are called', async () => {
  const rootDir = newFolder()
  const { chatsDir, device, records } = await openWorkspace({ rootDir })
  setWorkspaceConfig({ ...getWorkspaceConfig(), workFoldersDir: newFolder(), workspaceMachineDir: newFolder() })
  // Writes to the same chats folder under a device id of its own, like a second computer that
  // shares the workspace.
  const studio = createComputer({ folder: chatsDir })
  const deviceFile = path.join(workspaceLayout(rootDir).devicesDir, studio.device, DEVICE_FILE_NAME)
  mkdirSync(path.dirname(deviceFile), { recursive: true })
  writeFileSync(deviceFile, JSON.stringify({ name: 'Studio' }))
  const session = await startedSession(studio.records)
  const [there, here] = [messageOf(session, ['Made there']), messageOf(session, ['Made here'])]
  await studio.records.appendMessageWithParts(said, there)
  // The records must be on disk before this computer reads who wrote them.
  await studio.records.landed(said)
  await records.appendMessageWithParts(said, here)
  expect(device).not.toBe(studio.device)

  const onDesk = path.join(homedir(), 'Desktop', 'only on Studio.md')
  // The first two are missing and outside the workspace, so they may be elsewhere. The third is
  // missing too, but inside the workspace, which reaches every computer. The last one exists here.
  const filePaths = [onDesk, 'draft.md', path.join(rootDir, 'Notes', 'gone.md'), rootDir]
  // Keeps only the paths that were attributed to another computer, with its name.
  const heldBy = async (chatId: typeof chat, { parts: [part] }: typeof there, services = plainPathServices()) =>
    Array.from(await resolvePlaces({ chatId, filePaths, namedIn: part!.metadata.id }, services)).flatMap(([file, { on }]) =>
      on ? [[file, on]] : [],
    )
  const away = [
    [onDesk, 'Studio'],
    ['draft.md', 'Studio'],
  ]
  expect(await heldBy(said, there)).toEqual(away)
  expect(await heldBy(said, here)).toEqual([])

  // A branch of the chat that was made on this computer.
  const branch = ChatIdSchema.parse('2026-07-05-branch-b7')
  await records.startSession(branch, { id: session, createdAt: new Date(), startedAs: 'Plans' })
  // Copying the message makes this computer its writer in the branch's records. The answer must
  // still be "Studio", which only the original chat's records can tell.
  await records.appendMessageWithParts(branch, there)
  const copied = plainPathServices({
    toldEnvironments: async (of) => ({ told: [], ...(of === branch && { copied: { chat: said, told: [] } }) }),
  })
  expect(await heldBy(branch, there, copied)).toEqual(away)
})
