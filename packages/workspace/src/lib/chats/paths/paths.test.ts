import { mkdirSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { chatTempDir } from '../../files/open-places.ts'
import { workspaceLayout } from '../../files/workspace-layout.ts'
import { newDeviceId } from '../../ids/device-id.ts'
import { ChatIdSchema } from '../../ids/folder-name.ts'
import { newFolder } from '../../records/chat-records.fixture.ts'
import { getWorkspaceConfig, setWorkspaceConfig } from '../../workspace-config.ts'
import { openWorkspace } from '../open-workspace.fixture.ts'
import { openChatFolderMoves, readChatFolderMoves } from './chat-folder-moves.ts'
import type { ChatPathServices } from './path-services.ts'
import { computerHolding, inThisWorkspace } from './path-history.ts'
import { resolvePlaces } from './resolve-places.ts'

const chat = ChatIdSchema.parse('2026-07-03-trip')

test('a path is matched to the innermost workspace that contains it, or else to the home of another computer', () => {
  const writers = [
    { computer: 'Outer', home: '/Users/ada', root: '/Users/ada/Work' },
    { computer: 'Inner', home: '/Users/bob', root: '/Users/ada/Work/Inner' },
  ]
  const history = { here: '/home/me/Space', home: '/home/me', writers }
  expect(inThisWorkspace('/Users/ada/Work/Inner/a.md', history)).toBe('/home/me/Space/a.md')
  expect(inThisWorkspace('/Users/ada/Work', history)).toBe('/home/me/Space')
  expect(inThisWorkspace('/Users/ada/Workshop/a.md', history)).toBe('/Users/ada/Workshop/a.md')
  expect(inThisWorkspace('/Users/ada/Work/Mine/a.md', { here: '/Users/ada/Work/Mine', writers })).toBe('/Users/ada/Work/Mine/a.md')
  expect(computerHolding('/Users/bob/a.md', history)).toBe('Inner')
  expect(computerHolding('/Users/ada/Work/a.md', history)).toBeUndefined()
})

test('a chat’s files are found where they are now, on this computer or by the name of another', async () => {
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

  const { devicesDir } = workspaceLayout(rootDir)
  const moves = await openChatFolderMoves({ device: newDeviceId(), devicesDir })
  await moves.record([
    { from: 'trip', to: 'Trip', chat },
    { from: 'gone', to: 'Gone' },
  ])
  await moves.forget('gone')
  await moves.record([{ from: '..', to: 'Trip' }])
  expect(() => moves.record([{ from: 'trip', to: '../../secret' }])).toThrow('"to"')
  moves.close()
  expect(Array.from(readChatFolderMoves(devicesDir).values())).toEqual([{ from: 'trip', to: 'Trip', chat }])

  const told = [
    { computer: 'Studio', home: '/Users/ada', root: '/Users/ada/Space', outputFolder: '/Users/ada/Space/Chats/first-words' },
    { computer: 'Tower', home: 'C:\\Users\\ada' },
  ]
  const services: ChatPathServices = {
    filesFolder: path.join(rootDir, 'Files'),
    shellPath: (given) => given,
    hostPathOf: (given) => given,
    toldEnvironments: async () => ({ told }),
    absoluteOnDisk: async (given) => given,
    movedOutputOf: () => undefined,
  }
  const cases: [string, object][] = [
    ['./draft.md', { here: draft }],
    ['attachments/photo.png', { here: sent }],
    ['workspace:/Notes/100%.md', { here: kept }],
    ['workspace:/Chats/trip/plan.md', { here: moved }],
    ['workspace:/Chats/trip/attachments/photo.png', { here: sent }],
    [`${rootDir}/Chats/trip/plan.md`, { here: moved }],
    ['/Users/ada/Space/Chats/first-words/plan.md', { here: moved }],
    ['/Users/ada/Desktop/list.md', { on: 'Studio' }],
    ['/c/Users/ada/list.md', { on: 'Tower' }],
    ['~/no picture.png', { here: path.join(homedir(), 'no picture.png') }],
    ['../../secret', {}],
    ['workspace:/../secret', {}],
  ]
  const places = await resolvePlaces({ chatId: chat, filePaths: cases.map(([given]) => given) }, services)
  expect(Array.from(places)).toEqual(cases)

  // The workspace used to be elsewhere in the home folder.
  const root = path.join(homedir(), 'no such space')
  const before = { ...services, toldEnvironments: async () => ({ told: [{ computer: 'Here', home: homedir(), root }] }) }
  const old = path.join(root, 'Notes', '100%.md')
  expect(await resolvePlaces({ chatId: chat, filePaths: [old] }, before)).toEqual(new Map([[old, { here: kept }]]))

  // A branch repeats references to files of its original chat, which stay with that chat.
  const branch = '2026-07-04-trip-b7' as typeof chat
  const copied = { ...services, toldEnvironments: async (of: string) => ({ told, ...(of === branch && { copied: { chat, told } }) }) }
  const repeated = await resolvePlaces({ chatId: branch, filePaths: ['draft.md', 'lost.md'] }, copied)
  expect(Array.from(repeated.values())).toEqual([{ here: draft }, { here: path.join(workFoldersDir, branch, 'lost.md') }])

  const [temp, branchsTemp] = [chatTempDir(chat), chatTempDir(branch)]
  const shown = write(temp, 'chart.png')
  const inOwnTemp = { ...copied, absoluteOnDisk: async (given: string) => given.replace(/^\/tmp/, branchsTemp) }
  expect(await resolvePlaces({ chatId: branch, filePaths: ['/tmp/chart.png'] }, inOwnTemp)).toEqual(
    new Map([['/tmp/chart.png', { here: shown }]]),
  )

  const unread = { ...services, toldEnvironments: () => Promise.reject(new Error('The whole chat was read')) }
  expect((await resolvePlaces({ chatId: chat, filePaths: ['./draft.md', 'workspace:/Notes/100%.md'] }, unread)).size).toBe(2)
})
