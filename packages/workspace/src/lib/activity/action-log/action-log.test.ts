import { appendFileSync, chmodSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { ActionLog, MAX_DAY_BYTES, PER_KIND_PER_MINUTE, REPEAT_WINDOW_MS } from './action-log.ts'

const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE
const noon = new Date(2026, 2, 10, 12).getTime()
let now: number
let dir: string

beforeEach(() => {
  now = noon
  dir = path.join(mkdtempSync(path.join(os.tmpdir(), 'actions-')), 'log')
  onTestFinished(() => rmSync(path.dirname(dir), { recursive: true, force: true }))
})

const open = (options = {}) => new ActionLog(dir, { now: () => now, ...options })
const screen = (name: string) => ({ kind: 'screen', name }) as const
const all = async (log: ActionLog) =>
  (await log.read({ since: 0 })).map((action) => (action.kind === 'screen' ? action.name : { ...action, at: undefined }))

test('the person’s actions are read back in order, and repetitions are joined', async () => {
  const log = open()
  log.record(screen('Files'))
  log.record(screen('Files'))
  log.record(screen('Apps'))
  now += REPEAT_WINDOW_MS
  log.record(screen('Apps'))
  for (let saved = 0; saved < 20; saved++, now += 2000) log.record({ kind: 'edit', path: '/notes.md' })
  now += DAY
  log.record(screen('Files'))
  const found = ['Files', 'Apps', 'Apps', { kind: 'edit', path: '/notes.md' }, 'Files']
  expect(await all(log)).toEqual(found)
  expect(await all(open())).toEqual(found)
  expect(readdirSync(dir)).toEqual(['2026-03-10.jsonl', '2026-03-11.jsonl'])
})

test('pages go back day by day, and say whether there is more', async () => {
  const log = open()
  for (let day = 0; day < 3; day++, now += DAY) for (let place = 0; place < 5; place++, now++) log.record(screen(`${day}.${place}`))
  const page = async (skip: number, limit: number) => {
    const { actions, more } = await log.newestFirst({ limit, since: 0, skip })
    return [actions.map((action) => action.kind === 'screen' && action.name), more]
  }
  expect(await page(4, 3)).toEqual([['2.0', '1.4', '1.3'], true])
  expect(await page(12, 3)).toEqual([['0.2', '0.1', '0.0'], false])
  expect(await page(0, 15)).toEqual([expect.objectContaining({ length: 15 }), false])
})

test('a computer that has changed time zones still finds, pages and deletes its log', async () => {
  const log = open()
  log.record(screen('home'))
  now += 3 * 60 * MINUTE
  log.record(screen('later'))
  log.close()
  // The computer that logged these was in another time zone, where the day was already over.
  renameSync(path.join(dir, '2026-03-10.jsonl'), path.join(dir, '2026-03-11.jsonl'))
  writeFileSync(
    path.join(dir, '2026-03-10.jsonl'),
    `${JSON.stringify({ ...screen('between'), at: new Date(noon + MINUTE).toISOString() })}\n`,
  )
  const { actions } = await log.newestFirst({ limit: 2, since: 0, skip: 0 })
  expect(actions).toMatchObject([{ name: 'later' }, { name: 'between' }])
  expect((await log.newestFirst({ limit: 2, since: 0, skip: 0, until: noon })).actions).toMatchObject([{ name: 'home' }])
  log.remove(actions)
  expect([await all(log), await log.count(), await log.count(noon + 1)]).toEqual([['home'], 1, 0])
})

test('an action on thousands of files leaves space for others, and text on screen leaves no key behind', async () => {
  const log = open()
  const names = Array.from({ length: 50_000 }, (_, index) => `Holiday picture ${index}.jpg`)
  log.record({ kind: 'move', from: '/a', names, to: '/b' })
  const key = `sk-ant-${'a1'.repeat(20)}`
  log.record({ kind: 'error', message: `No such key: ${key}` })
  log.record({ kind: 'chat', id: 'a', title: `Try ${key}` })
  const [moved, error, chat] = await log.read({ since: 0 })
  expect(moved).toMatchObject({ names: names.slice(0, 100), more: 49_900 })
  expect([error, chat]).toMatchObject([{ message: 'No such key: [secret removed]' }, { title: 'Try [secret removed]' }])
  log.remove([moved])
  expect(await log.count()).toBe(2)
})

test('too many actions of one kind within a minute are shortened, with a line that says how many', async () => {
  const log = open()
  for (let place = 0; place < PER_KIND_PER_MINUTE + 3; place++) log.record(screen(`${place}`))
  log.record({ kind: 'edit', path: '/a' })
  now += MINUTE
  log.record(screen('later'))
  expect((await all(log)).slice(PER_KIND_PER_MINUTE)).toEqual([
    { kind: 'edit', path: '/a' },
    { kind: 'capped', of: 'screen', dropped: 3 },
    'later',
  ])
})

test('a full day accepts nothing more, and the oldest days are removed from a full folder', async () => {
  const log = open({ maxTotalBytes: MAX_DAY_BYTES * 1.2 })
  const long = 'x'.repeat(MAX_DAY_BYTES / 3)
  for (const name of ['a', 'b', 'c', 'd']) log.record(screen(name + long))
  expect((await log.read({ since: 0 })).map(({ kind }) => kind)).toEqual(['screen', 'screen', 'capped'])
  now += DAY
  log.record(screen('e'))
  now += DAY
  for (const name of ['f', 'g']) log.record(screen(name + long))
  now += DAY
  log.record(screen('h'))
  expect(readdirSync(dir)).toEqual(['2026-03-11.jsonl', '2026-03-12.jsonl', '2026-03-13.jsonl'])
})

test('selected records can be deleted anywhere, and deleted ones leave nothing behind', async () => {
  const log = open()
  for (const name of ['a', 'b', 'a', 'c']) log.record(screen(name))
  const [first] = await log.read({ since: 0 })
  log.remove([first])
  expect(await all(log)).toEqual(['b', 'c'])
  // The last action is forgotten too.
  log.record(screen('c'))
  now += DAY
  log.record(screen('d'))
  const evening = now + 1
  now += MINUTE
  log.record(screen('e'))
  writeFileSync(path.join(dir, '2026-03-01.jsonl.clearing'), 'private')
  log.clear(evening)
  expect(await all(log)).toEqual(['b', 'c', 'c', 'd'])
  log.clear()
  expect(readdirSync(dir)).toEqual([])
})

test('a damaged line only affects itself', async () => {
  const log = open()
  log.record(screen('a'))
  log.close()
  appendFileSync(path.join(dir, '2026-03-10.jsonl'), '{"kind":"scr')
  log.record(screen('b'))
  expect(await all(log)).toEqual(['a', 'b'])
  log.remove(await log.read({ since: 0 }))
  expect(readFileSync(path.join(dir, '2026-03-10.jsonl'), 'utf8')).toBe('{"kind":"scr\n')
})

test('if nothing can be written, the person can continue, and it is reported once', () => {
  const errors: unknown[] = []
  writeFileSync(dir, 'a file in its place')
  chmodSync(path.dirname(dir), 0o700)
  const log = open({ onError: (error: unknown) => errors.push(error) })
  log.record(screen('a'))
  log.record(screen('b'))
  expect(errors).toHaveLength(1)
})
