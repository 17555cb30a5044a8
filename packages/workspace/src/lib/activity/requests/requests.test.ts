import { appendFileSync, chmodSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { closeWorkspaceDb, workspaceDb } from '../../database/workspace-db.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../workspace-config.ts'
import { clearOwnActivity, removeOwnActivity } from './clear-activity.ts'
import { activityDirOf } from './month-files.ts'
import { activityCsv, listActivity, listNewestActivity, type ActivityPlace, type ActivitySort } from './read-activity.ts'
import { insertActivity } from './record-activity.ts'

const HERE = 'dev_01JZZZZZZZZZZZZZZZZZZZZZZZ'
const THERE = 'dev_01JYYYYYYYYYYYYYYYYYYYYYYY'
const MARCH = Date.UTC(2026, 2, 10)
const APRIL = Date.UTC(2026, 3, 10)
let root: string
let mayKeep: boolean

beforeEach(() => {
  root = mkdtempSync(path.join(os.tmpdir(), 'requests-'))
  mkdirSync(path.join(root, '.tesselwick'))
  mayKeep = true
  const config = { deviceId: HERE, mayKeepHistory: () => mayKeep, rootDir: root, workspaceDbFile: path.join(root, 'workspace.db') }
  setWorkspaceConfig(config as unknown as WorkspaceConfig)
})
afterEach(() => {
  closeWorkspaceDb()
  setWorkspaceConfig(undefined)
  rmSync(root, { recursive: true, force: true })
})

const ask = (startedAt: number, more = {}) =>
  insertActivity({ kind: 'language', purpose: 'turn', startedAt, status: 'finished', inputTokens: 3, outputTokens: 4, ...more })
const list = async (sort?: ActivitySort) => (await listActivity({ limit: 100, sort })).map(({ purpose }) => purpose)
const monthOf = (device: string, month: string) => path.join(activityDirOf(root, device), `${month}.jsonl`)
const other = (id: string, purpose: string) =>
  `${JSON.stringify({ id, at: new Date(MARCH).toISOString(), status: 'finished', kind: 'language', purpose })}\n`
const write = (text: string) => {
  mkdirSync(activityDirOf(root, THERE), { recursive: true })
  writeFileSync(monthOf(THERE, '2026-03'), text)
}

test('the index only contains what is in the files, and without it the list is the same', async () => {
  await ask(MARCH, { error: 'No, "never"', status: 'failed', modelRequested: 'a', connectionName: 'Mine', inputTokens: undefined })
  await ask(APRIL, { purpose: 'next-message', chatId: 'c', sessionId: 's' })
  write(other('one', 'elsewhere'))
  const before = await listActivity({ limit: 100 })
  expect(before).toHaveLength(3)
  expect(before[0]).toMatchObject({ chatId: 'c', device: HERE, purpose: 'next-message', startedAt: APRIL, totalTokens: 7 })
  const csv = await activityCsv({})
  closeWorkspaceDb()
  for (const name of readdirSync(root).filter((name) => name.startsWith('workspace.db'))) rmSync(path.join(root, name))
  expect(await listActivity({ limit: 100 })).toEqual(before)
  expect(await activityCsv({})).toBe(csv)
  expect(csv.split('\n')[1]).toMatch(/^2026-04-10T00:00:00\.000Z,/)
  expect(csv).toContain('"No, ""never"""')
})

test('a failure is recorded without the key, the chat’s text, and most of a web page', async () => {
  const key = `sk-ant-${'a1'.repeat(20)}`
  await ask(MARCH, { error: `No such key: ${key}`, status: 'failed' })
  await ask(MARCH + 1, { error: 'Type validation failed: Value: {"text":"My secret"}.\nError message: []', status: 'failed' })
  await ask(MARCH + 2, { error: '<html>'.repeat(10_000), status: 'failed' })
  const kept = readFileSync(monthOf(HERE, '2026-03'), 'utf8')
  expect(kept).not.toMatch(/sk-ant|My secret/)
  const errors = (await listActivity({ limit: 9 })).map(({ error }) => error)
  expect(errors.slice(1)).toEqual([expect.stringMatching(/Value: <\d+ chars>\nError/), 'No such key: [secret removed]'])
  expect(errors[0]).toHaveLength(2000)
})

test('another computer’s file is followed as it grows, shrinks, or is cleared and continued', async () => {
  write(other('1', 'a') + other('2', 'b').slice(0, 20))
  expect(await list()).toEqual(['a'])
  write(other('1', 'a') + other('2', 'b') + 'damaged\n' + other('3', 'c'))
  expect((await list()).toSorted()).toEqual(['a', 'b', 'c'])
  // Longer than what was read before, and with different content.
  write(['4', '5', '6', '7', '8'].map((id) => other(id, id)).join(''))
  expect((await list()).toSorted()).toEqual(['4', '5', '6', '7', '8', 'a', 'b', 'c'])
})

test('the pages of several computers’ requests together are complete, and the first only needs the newest months', async () => {
  const line = (at: number, name: string) =>
    `${JSON.stringify({ id: name, at: new Date(at).toISOString(), status: 'finished', kind: 'language', purpose: name })}\n`
  for (let count = 0; count < 40; count++) await ask([MARCH, APRIL][count % 2] + (count % 3), { purpose: `here ${count}` })
  write(Array.from({ length: 20 }, (_, count) => line(MARCH + (count % 3), `there ${count}`)).join(''))
  closeWorkspaceDb()
  rmSync(path.join(root, 'workspace.db'))
  const joined: string[] = []
  const monthsRead: number[] = []
  for (let before: ActivityPlace | undefined; ;) {
    const page = await listNewestActivity({ before, limit: 7 })
    joined.push(...page.map(({ id }) => id))
    monthsRead.push(Number(workspaceDb()?.prepare('SELECT count(*) AS months FROM activity_files').get()?.months))
    if (page.length < 7) break
    before = page.at(-1)
  }
  expect([joined.length, monthsRead[0], monthsRead.at(-1)]).toEqual([60, 1, 3])
  expect(joined).toEqual((await listActivity({ limit: 100, sort: { column: 'startedAt', direction: 'desc' } })).map(({ id }) => id))
})

test('requests deleted while their file is being read stay deleted', async () => {
  mkdirSync(activityDirOf(root, HERE), { recursive: true })
  writeFileSync(monthOf(HERE, '2026-03'), Array.from({ length: 3000 }, (_, id) => other(`${id}`, 'private')).join(''))
  const listing = list()
  await setTimeout(15)
  await Promise.all([listing, clearOwnActivity()])
  expect(await list()).toEqual([])
})

test('rows can be filtered by time and kind, and those without a value come last in both directions', async () => {
  await ask(1000, { purpose: 'a', durationMs: 5 })
  await ask(1500, { purpose: 'b' })
  await ask(2000, { purpose: 'c', durationMs: 9.4, kind: 'image' })
  const filtered = async (filter: object) => (await listActivity({ filter, limit: 9 })).map(({ purpose }) => purpose)
  expect(await filtered({ since: 1000, until: 2000 })).toEqual(['b', 'a'])
  expect(await filtered({ kind: ['image'], purpose: ['b', 'c'] })).toEqual(['c'])
  expect(await list({ column: 'durationMs', direction: 'asc' })).toEqual(['a', 'c', 'b'])
  expect(await list({ column: 'durationMs', direction: 'desc' })).toEqual(['c', 'a', 'b'])
})

test('clearing removes this computer’s requests from their files and the index, and keeps those of others', async () => {
  write(other('theirs', 'theirs'))
  for (const at of [MARCH, MARCH + 1, APRIL]) await ask(at, { purpose: String(at) })
  const [newest] = await listActivity({ limit: 1 })
  expect(await removeOwnActivity([newest.id, 'theirs'])).toEqual({ isWhole: true, removed: 1 })
  expect(readdirSync(activityDirOf(root, HERE))).toEqual(['2026-03.jsonl'])
  expect(await clearOwnActivity(MARCH + 1)).toEqual({ isWhole: true, removed: 1 })
  expect((await list()).toSorted()).toEqual([String(MARCH), 'theirs'])
  writeFileSync(`${monthOf(HERE, '2026-03')}.clearing`, 'private')
  expect(await clearOwnActivity()).toEqual({ isWhole: true, removed: 1 })
  expect(readdirSync(activityDirOf(root, HERE))).toEqual([])
  expect(await list()).toEqual(['theirs'])
})

test('a month that cannot be rewritten keeps its requests, and this is reported', async () => {
  await ask(MARCH)
  const file = monthOf(HERE, '2026-03')
  const text = readFileSync(file, 'utf8')
  rmSync(file)
  mkdirSync(file)
  expect(await clearOwnActivity()).toEqual({ isWhole: false, removed: 0 })
  chmodSync(file, 0o700)
  rmSync(file, { recursive: true })
  writeFileSync(file, text)
  expect(await list()).toEqual(['turn'])
})

test('requests are still recorded after their file has become read-only', async () => {
  await ask(MARCH)
  chmodSync(monthOf(HERE, '2026-03'), 0o400)
  await ask(MARCH, { purpose: 'next-message' })
  expect(readFileSync(monthOf(HERE, '2026-03'), 'utf8').match(/"purpose":"[^"]+"/g)).toEqual([
    '"purpose":"turn"',
    '"purpose":"next-message"',
  ])
  expect(await list()).toHaveLength(2)
})

test('a damaged line only affects itself, and nothing is stored if the person does not want it', async () => {
  await ask(MARCH, { purpose: 'a' })
  appendFileSync(monthOf(HERE, '2026-03'), '{"id":')
  await ask(MARCH + 1, { purpose: 'b' })
  mayKeep = false
  await ask(MARCH + 2, { purpose: 'c' })
  closeWorkspaceDb()
  rmSync(path.join(root, 'workspace.db'))
  expect(await list()).toEqual(['b', 'a'])
  vi.restoreAllMocks()
})
