import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { freeBytes, nextRoomLookMs } from '../base/disks/free-bytes.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../base/workspace-config.ts'
import { KEPT_FOR_A_DAY } from './keep-version.ts'
import { keepLeavingRoom, leaveRoom, takeSpareRoom, trimAllVersions, VERSIONS_FOLDER } from './trim-versions.ts'

test('the large copies of all chats together take no more than what is free on the disk', async () => {
  const workFoldersDir = mkdtempSync(path.join(os.tmpdir(), 'trim-'))
  onTestFinished(() => rmSync(workFoldersDir, { recursive: true }))
  setWorkspaceConfig({ workFoldersDir } as WorkspaceConfig)
  const copiesOf = (chat: string) => path.join(workFoldersDir, chat, VERSIONS_FOLDER, 'film.mov')
  const keep = (chat: string, size: number) => {
    mkdirSync(copiesOf(chat), { recursive: true })
    const copy = path.join(copiesOf(chat), 'v1.mov')
    writeFileSync(copy, '')
    truncateSync(copy, size)
  }
  const free = freeBytes(workFoldersDir) ?? 0
  keep('one', Math.floor(free * 0.7))
  keep('two', Math.floor(free * 0.6))
  keep('three', 1_000_000)
  const kept = () => readdirSync(workFoldersDir).filter((chat) => readdirSync(path.join(workFoldersDir, chat, VERSIONS_FOLDER)).length)
  await trimAllVersions()
  expect(kept()).toEqual(['one', 'three', 'two'])
  const inTwoHours = Date.now() + 2 * 60 * 60_000
  vi.spyOn(Date, 'now').mockReturnValue(inTwoHours)
  await trimAllVersions()
  expect(kept()).toEqual(['three', 'two'])
})

test('copies that are only kept in case are let go as soon as others need the room', async () => {
  const workFoldersDir = mkdtempSync(path.join(os.tmpdir(), 'trim-'))
  onTestFinished(() => rmSync(workFoldersDir, { recursive: true }))
  setWorkspaceConfig({ workFoldersDir } as WorkspaceConfig)
  const folders = [KEPT_FOR_A_DAY, 'kept'].map((name) => path.join(workFoldersDir, 'one', VERSIONS_FOLDER, name))
  for (const folder of folders) {
    mkdirSync(folder, { recursive: true })
    for (const name of ['1.mov', '2.mov', '3.mov']) {
      writeFileSync(path.join(folder, name), '')
      truncateSync(path.join(folder, name), 1024 ** 3)
    }
  }
  const names = () => folders.flatMap((folder) => (existsSync(folder) ? [readdirSync(folder).length] : [0]))
  // Another program is about to fill the disk.
  const free = () => (names()[0] > 1 ? 1 : 3) * 1024 ** 3
  await leaveRoom(free)
  expect(names()).toEqual([1, 3])
  await leaveRoom(() => 0)
  expect(names()).toEqual([0, 3])
})

test('the disk is only watched while there are such copies, and as often as it could fill up', async () => {
  const workFoldersDir = mkdtempSync(path.join(os.tmpdir(), 'trim-'))
  onTestFinished(() => rmSync(workFoldersDir, { recursive: true }))
  setWorkspaceConfig({ workFoldersDir } as WorkspaceConfig)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const errors: unknown[] = []
  onTestFinished(keepLeavingRoom((error) => errors.push(error)))
  await takeSpareRoom(0)
  expect(vi.getTimerCount()).toBe(0)
  await takeSpareRoom(1)
  expect(vi.getTimerCount()).toBe(1)
  const gigabyte = 1024 ** 3
  expect([100, 12, 3, 1].map((free) => nextRoomLookMs(free * gigabyte, gigabyte))).toEqual([5000, 2500, 250, 250])
  expect(errors).toEqual([])
})
