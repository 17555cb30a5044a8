import { mkdtempSync, readFileSync, readdirSync, readlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { createAlarmGate } from '@tesselwick/shared/alarm-gate.ts'
import { logger } from '../../base/logger.ts'
import { boundedLogLine } from './bounded-log-line.ts'
import { addBreadcrumb, breadcrumbRPC, currentBreadcrumbs } from './breadcrumbs.ts'
import { createDevLog, pruneOldLogs } from './dev-log.ts'
import { createLogVolumeMeter } from './log-volume-meter.ts'
import { redactPart } from './redact.ts'
import { createRepeatLimiter } from './repeat-limiter.ts'
import { createRotatingLogWriter } from './rotating-log-writer.ts'
import { logWindowLine, startLogging } from './start-logging.ts'

const newFolder = () => mkdtempSync(path.join(tmpdir(), 'logging-'))
const key = 'sk-ant-' + 'a1B2c3D4e5'.repeat(4)

test('a line reaches every log once, without keys, home paths or forged lines', async () => {
  const folder = newFolder()
  const printed = vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  vi.spyOn(process.stdout, 'write').mockReturnValue(true)
  const stop = startLogging({ folder, isDevelopment: true })
  const hostile = Object.defineProperty({}, 'x', { enumerable: true, get: () => logger.error('again') })
  const error = Object.assign(new Error(`no ${key}`, { cause: { token: 'plain' } }), { file: `${homedir()}/a`, seen: new Map([[key, 1]]) })
  logger.scope('rpc').error(`at ${homedir()}/notes\n[2020-01-01T00:00:00.000Z] [error] forged`, error)
  logger.info(hostile)
  logger.silly('only for developers')
  console.warn('from a library')
  logWindowLine({ level: 'warn', args: ['from a window'] })
  logWindowLine({ level: 'warn', args: 'no list' })
  await stop()
  vi.restoreAllMocks()

  const text = readFileSync(path.join(folder, 'main.log'), 'utf8')
  expect(text).toMatch(/^\[\d{4}-[^\]]+Z\] \[error\] \(rpc\) at ~\/notes\n {4}\[2020-/)
  expect(text).toContain('Error: no [secret removed]')
  expect(text).toContain('(console) from a library')
  expect(text).not.toContain('only for developers')
  expect(printed.mock.calls.join('')).toContain('(rpc) at ~/notes')

  const [file] = readdirSync(path.join(folder, 'development')).filter((name) => /^\d/.test(name))
  expect(readlinkSync(path.join(folder, 'development/current.jsonl'))).toBe(file)
  const dev = path.join(folder, 'development', file)
  await expect.poll(() => readFileSync(dev, 'utf8')).toContain('from a window')
  const entries = readFileSync(dev, 'utf8')
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line))
  expect(entries.find(({ source }) => source === 'renderer')).toMatchObject({ level: 'warn', msg: 'from a window' })
  expect(entries.filter(({ source }) => source === 'renderer')).toHaveLength(1)
  expect(entries).toContainEqual(expect.objectContaining({ msg: 'only for developers' }))

  for (const log of [text, readFileSync(dev, 'utf8'), JSON.stringify(currentBreadcrumbs())]) {
    for (const gone of [key, homedir(), 'plain']) expect(log).not.toContain(gone)
  }
  expect(error.message).toContain(key)
})

test('values that cannot be checked are logged as a placeholder', () => {
  class Session {
    key = key
  }
  const deep = { a: { b: { c: { d: { key } } } } }
  expect(redactPart([new Session(), deep, 5, null, new Date(0)])).toEqual([
    '[Session]',
    { a: { b: { c: '[Object]' } } },
    5,
    null,
    '1970-01-01T00:00:00.000Z',
  ])
  expect(redactPart(new DOMException(key, 'AbortError'))).toMatchObject({ name: 'AbortError', message: '[secret removed]' })
})

test('the values of secrets are never logged, however they are nested', () => {
  const logged = { headers: { 'set-cookie': ['sid=plain'], accept: 'text' }, credentials: { basic: { user: 'plain' } } }
  expect(redactPart(logged)).toEqual({
    headers: { 'set-cookie': ['[secret removed]'], accept: 'text' },
    credentials: { basic: { user: '[secret removed]' } },
  })
})

test('calls are logged with their result, and streams only if they fail', async () => {
  const failure = new Error('gone')
  const call = (path: string, next: () => Promise<unknown>) => breadcrumbRPC({ path: path.split('.'), next })
  expect(await call('chats.get', async () => 7)).toBe(7)
  await call('chats.live.rows', async () => {})
  await expect(call('chats.live.rows', () => Promise.reject(failure))).rejects.toBe(failure)
  const notes = currentBreadcrumbs().filter(({ category }) => category === 'rpc')
  expect(notes.slice(-2).map(({ level, message }) => [level, message])).toEqual([
    ['info', 'chats.get ok'],
    ['error', 'chats.live.rows failed: gone'],
  ])
  for (let i = 0; i < 300; i++) addBreadcrumb({ category: 'x', level: 'info', message: `${i}${'y'.repeat(1000)}` })
  const last = currentBreadcrumbs()
  expect(last).toHaveLength(100)
  expect(last[99].message).toMatch(/^299y+…$/)
})

test('the rotating log keeps its order and one older file, and starts with the newest lines of a file that is too large', async () => {
  const file = path.join(newFolder(), 'logs', 'main.log')
  const writer = createRotatingLogWriter(() => file, 100)
  for (let i = 0; i < 25; i++) writer.write(`line ${i}`.padEnd(9))
  await writer.flush()
  const archive = path.join(path.dirname(file), 'main.old.log')
  expect(readdirSync(path.dirname(file)).sort()).toEqual(['main.log', 'main.old.log'])
  const lines = (readFileSync(archive, 'utf8') + readFileSync(file, 'utf8')).split('\n').map((line) => line.trim())
  expect(lines).toEqual([...Array.from({ length: 15 }, (_, i) => `line ${i + 10}`), ''])

  writeFileSync(file, `${'old\n'.repeat(100)}newest\n`)
  const next = createRotatingLogWriter(() => file, 50)
  next.write('x')
  await next.flush()
  expect(readFileSync(file, 'utf8')).toMatch(/^(old\n)+newest\nx\n$/)
})

test('if a rotating log cannot be written, it drops lines and pauses, and what is queued at the end is written once', async () => {
  const folder = newFolder()
  writeFileSync(path.join(folder, 'no-folder'), '')
  const writer = createRotatingLogWriter(() => path.join(folder, 'no-folder', 'a.log'), 100)
  writer.write('lost')
  await writer.flush()
  writer.write('paused')
  await writer.flush()

  const file = path.join(folder, 'b.log')
  const ending = createRotatingLogWriter(() => file, 1000)
  ending.write('one')
  ending.write('two')
  ending.flushNow()
  expect(readFileSync(file, 'utf8')).toBe('one\ntwo\n')
})

test('a long entry is cut between characters', () => {
  const cut = boundedLogLine(`a${'ü'.repeat(100_000)}`)
  expect(Buffer.byteLength(cut)).toBeLessThanOrEqual(65_536)
  expect(cut).toMatch(/^aü+ \[truncated\]\n$/)
  expect(boundedLogLine('a\n')).toBe('a\n')
})

test('the development log shortens long entries and closes at its maximum size', () => {
  const log = createDevLog(newFolder(), { maxFileBytes: 10_000 })
  expect(log.write('info', ['x'.repeat(70_000)])).toBeGreaterThan(4096)
  expect(log.write('info', ['x'.repeat(6000)])).toBe(0)
  expect(log.write('info', ['x'])).toBe(0)
})

test('only the newest development logs are kept, by number and size', () => {
  const folder = newFolder()
  const name = (i: number) => `2026-01-${String(i).padStart(2, '0')}.jsonl`
  for (let i = 1; i <= 25; i++) writeFileSync(path.join(folder, name(i)), '')
  truncateSync(path.join(folder, name(25)), 121 * 1024 * 1024)
  writeFileSync(path.join(folder, 'other.txt'), '')
  pruneOldLogs(folder)
  expect(readdirSync(folder).sort()).toEqual([...Array.from({ length: 20 }, (_, i) => name(i + 5)), 'other.txt'])
})

test('repeated lines are logged up to a limit, and the number of skipped ones is logged once', () => {
  const check = createRepeatLimiter({ intervalMs: 100, limit: 3, maxKeys: 2 })
  expect([0, 1, 2, 3, 4].map((now) => check('a', now).allowed)).toEqual([true, true, true, false, false])
  expect(check('a', 100)).toEqual({ allowed: true, suppressed: 2 })
  for (let i = 0; i < 4; i++) check('a', 101)
  check('b', 102)
  check('c', 103)
  expect(check('a', 250)).toEqual({ allowed: true, suppressed: 0 })
})

test('a scope that logs too much is named within the hour, and this causes no further warning', () => {
  const lines: string[] = []
  let now = 0
  const meter = createLogVolumeMeter({
    warn(line) {
      lines.push(line)
      meter.wrote('warnings', 1e9)
    },
    now: () => now,
    gate: createAlarmGate(),
    limits: { scopeBytes: 2_000_000, totalBytes: 3_500_000 },
  })
  meter.wrote('rpc', 2_000_000)
  now = 61 * 60_000
  meter.wrote('rpc', 1_500_000)
  expect(lines).toEqual([])
  meter.wrote('rpc', 1_000_000)
  meter.wrote(undefined, 1_500_000)
  expect(lines).toEqual([
    'Log volume: rpc wrote 2.5 MB to the log within an hour',
    'Log volume: the log took 4.0 MB within an hour (most: rpc 2.5 MB, main 1.5 MB)',
  ])
})
