/*
 * Checks that databases of other programs can be read in whatever state they are, without changing
 * them or locking out their writers. Some tests call `DATABASE_JOBS` directly in this process, for
 * what a single read returns. Those about waiting, time limits and readers who leave go through
 * `createDatabases`, which has to be ended after each test. Every test gets a new folder, so that
 * `contents` can compare all files in it before and after a read.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as pause } from 'node:timers/promises'
import { afterAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { DATABASE_JOBS, type DatabasePart } from './database-jobs.ts'
import { createDatabases, type TablePart } from './databases.ts'

const root = fs.mkdtempSync(path.join(os.tmpdir(), 'databases-'))
afterAll(() => fs.rmSync(root, { recursive: true }))
const copies = path.join(root, 'copies')
fs.mkdirSync(copies)
let folder: string
let file: string
beforeEach(() => {
  folder = fs.mkdtempSync(path.join(root, 'one-'))
  // Space, `%`, `#` and `?` have a meaning in URIs, so a path put into one without escaping would
  // lead to another file.
  file = path.join(folder, 'a 50% #1?.db')
})

function make(sql: string, at = file) {
  const db = new DatabaseSync(at)
  db.exec(sql)
  return db
}
/** All files in the folder, except the index of a log, which programs share as memory while they have the database open. */
const contents = () =>
  Object.fromEntries(
    fs.readdirSync(folder).map((name) => [name, name.endsWith('-shm') ? '' : fs.readFileSync(path.join(folder, name)).toString('base64')]),
  )
async function read(table: string) {
  const parts: DatabasePart[] = []
  const isCut = await DATABASE_JOBS.rows({ copies, file, table }, (part) => parts.push(part))
  return {
    isCut,
    columns: parts.flatMap((part) => ('columns' in part ? part.columns : [])),
    rows: parts.flatMap((part) => ('rows' in part ? part.rows : [])),
  }
}

test('lists tables before views, and reads values of every kind', async () => {
  // 9007199254740993 is 2^53 + 1, which a JavaScript number would round to …992, so it has to
  // arrive as text. AUTOINCREMENT makes SQLite add a table of its own, which must not be listed.
  // The view is called `0` so that sorting by name alone would put it first.
  make(`CREATE TABLE "b ""x" (n DECIMAL(10,2), t TEXT, any); CREATE TABLE a (id INTEGER PRIMARY KEY AUTOINCREMENT);
    CREATE VIEW "0" AS SELECT n + 1 AS more FROM "b ""x";
    INSERT INTO "b ""x" VALUES (9007199254740993, 'é', zeroblob(1024)), (1.5, NULL, '')`).close()
  expect(await DATABASE_JOBS.tables({ copies, file })).toEqual([
    { name: 'a', type: 'table' },
    { name: 'b "x', type: 'table' },
    { name: '0', type: 'view' },
  ])
  expect(await read('b "x')).toEqual({
    isCut: false,
    columns: [
      { name: 'n', type: 'DECIMAL(10,2)' },
      { name: 't', type: 'TEXT' },
      { name: 'any', type: '' },
    ],
    rows: [
      ['9007199254740993', 'é', 1024],
      ['1.5', null, ''],
    ],
  })
  expect((await read('0')).rows).toEqual([['9007199254740994'], ['2.5']])
})

test('opens a database that is in use, closed or left by a crash, and changes nothing', async () => {
  const writer = make('PRAGMA journal_mode = WAL; CREATE TABLE t (a); INSERT INTO t VALUES (1)')
  const inUse = contents()
  // The database, its log and the log's index, which exist while the writer is open.
  expect(Object.keys(inUse)).toHaveLength(3)
  expect((await read('t')).rows).toEqual([['1']])
  expect(contents()).toEqual(inUse)

  // The files left by a program that crashed, with and without its index.
  const used = file
  file = path.join(folder, 'left.db')
  // Copied while the writer is open, the log still holds rows that were never moved into the
  // database, as after a crash.
  for (const part of ['', '-wal', '-shm']) fs.copyFileSync(used + part, file + part)
  for (const isIndexed of [true, false]) {
    // Without the index, SQLite has to rebuild it from the log, and would normally write it next
    // to the database.
    if (!isIndexed) fs.rmSync(`${file}-shm`)
    const before = contents()
    expect((await read('t')).rows).toEqual([['1']])
    expect(contents()).toEqual(before)
  }
  writer.close()
  file = used
  // Closing the last connection removes the log and its index, but the header still asks for a
  // log. A plain read would create both files again.
  const closed = contents()
  expect((await read('t')).rows).toEqual([['1']])
  expect(contents()).toEqual(closed)
})

test('a program that writes all the time is never locked out, and its newest rows are read', async () => {
  make('CREATE TABLE t (a); INSERT INTO t VALUES (0)').close()
  const databases = createDatabases()
  onTestFinished(databases.end)
  const rowsOf = async () => {
    let count = 0
    for await (const part of databases.rows({ file, table: 't' })) if ('rows' in part) count += part.rows.length
    return count
  }
  await rowsOf()
  let isWriting = true
  const reading = (async () => {
    while (isWriting) await rowsOf()
  })()
  for (let turn = 1; turn <= 200; turn++) {
    // With no timeout, a write that meets a lock throws at once, so a single lockout fails the
    // test.
    using writer = new DatabaseSync(file, { timeout: 0 })
    writer.exec(`WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n LIMIT 100) INSERT INTO t SELECT i FROM n`)
    await pause(5)
  }
  isWriting = false
  await reading
  // The first row and 200 turns of 100 rows each.
  expect(await rowsOf()).toBe(20_001)
})

test('waits for the end of a write, and sees the rows before it if a crash has cut it short', async () => {
  const writer = make('CREATE TABLE t (a); INSERT INTO t VALUES (1)')
  // Few pages of memory, so that rows reach the file before the end of the write.
  writer.exec('PRAGMA cache_size = 2; BEGIN')
  const insert = writer.prepare('INSERT INTO t VALUES (?)')
  // Each row has 5,000 characters, so the 100 rows far exceed two pages of memory. SQLite has to
  // write some of them to the file and keeps the old pages in the journal.
  for (let turn = 0; turn < 100; turn++) insert.run('long '.repeat(1000))
  const left = path.join(folder, 'left.db')
  for (const part of ['', '-journal']) fs.copyFileSync(file + part, left + part)
  // Dated 1970, the copied journal can't pass for one that a program is still writing.
  fs.utimesSync(`${left}-journal`, new Date(0), new Date(0))
  const databases = createDatabases()
  onTestFinished(databases.end)
  const countOf = async (of: string) => {
    let count = 0
    for await (const part of databases.rows({ file: of, table: 't' })) if ('rows' in part) count += part.rows.length
    return count
  }
  const before = contents()
  // The unfinished write is undone for the reader, which leaves the one row from before it. The
  // files themselves stay as they are.
  expect(await countOf(left)).toBe(1)
  expect(contents()).toEqual(before)
  const reading = countOf(file)
  // The reader starts during the open transaction and has to wait for the commit, which gives 1 +
  // 100 rows.
  await pause(200)
  writer.exec('COMMIT')
  writer.close()
  expect(await reading).toBe(101)
})

test('copies are stored where agents’ programs can neither read nor redirect them', async () => {
  const writer = make('PRAGMA journal_mode = WAL; CREATE TABLE t (a)')
  const left = path.join(folder, 'left.db')
  // The index is left out, so the database needs repair before it can be read, and that takes a
  // copy.
  for (const part of ['', '-wal']) fs.copyFileSync(file + part, left + part)
  writer.close()
  setWorkspaceConfig({ workspaceMachineDir: path.join(folder, 'machine') } as WorkspaceConfig)
  // Agents share the temporary folder, so it must not be used.
  vi.stubEnv('TMPDIR', path.join(folder, 'gone'))
  const databases = createDatabases()
  onTestFinished(() => {
    databases.end()
    vi.unstubAllEnvs()
    setWorkspaceConfig(undefined)
  })
  // The folder in TMPDIR doesn't exist, so a copy attempted there would fail.
  expect(await databases.tables(left)).toEqual([{ name: 't', type: 'table' }])
})

test('refuses a file that is not a database', async () => {
  // These 1,200 bytes are more than a database header needs, so the refusal is due to the contents
  // and not to the length.
  fs.writeFileSync(file, 'Only words. '.repeat(100))
  await expect(DATABASE_JOBS.tables({ copies, file })).rejects.toThrow('file is not a database')
})

test('a long table says how many rows there are, and an endless view stops', async () => {
  const endless = 'WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT i FROM n'
  // The table has one row more than a read returns. `silent` never yields any row, because `i`
  // starts at 1 and only grows.
  make(`CREATE TABLE long (i); INSERT INTO long ${endless} LIMIT 100001;
    CREATE VIEW endless AS ${endless}; CREATE VIEW silent AS ${endless} WHERE i < 0`).close()
  const databases = createDatabases({ limitMs: 3000 })
  onTestFinished(databases.end)
  const last = async (table: string) => {
    // The loop assigns to this outer variable, so the last part is still there after it.
    let part: TablePart | undefined
    let count = 0
    for await (part of databases.rows({ file, table })) if ('rows' in part) count += part.rows.length
    return { ...part, count }
  }
  expect(await last('long')).toEqual({ isCut: true, total: 100_001, count: 100_000 })
  // The rows stop at their limit, but counting an endless view never ends, so there is no total.
  expect(await last('endless')).toEqual({ isCut: true, count: 100_000 })
  await expect(last('silent')).rejects.toMatchObject({ code: 'ETIMEDOUT' })
})

test('a reader who leaves a long table, or whose request ends, gets nothing more', async () => {
  make(`CREATE TABLE long (i); WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n LIMIT 99000)
    INSERT INTO long SELECT i FROM n`).close()
  // With a single process, a job that went on after its reader had left would hold up the next
  // one.
  const databases = createDatabases({ mostProcesses: 1, crowdedMs: 60_000 })
  onTestFinished(databases.end)
  const asked = { file, table: 'long' }
  const left = new AbortController()
  const reading = (async () => {
    for await (const part of databases.rows(asked, left.signal)) {
      // Many parts arrive while this thread is busy.
      if ('columns' in part) for (const until = performance.now() + 300; performance.now() < until;);
      else left.abort(new Error('Left'))
    }
  })()
  // More parts may already have arrived when the request ends, but the reader must get the reason
  // for the end instead of them.
  await expect(reading).rejects.toThrow('Left')
  // Leaving the loop early ends the iterator, without a signal this time.
  for await (const part of databases.rows(asked)) if ('rows' in part) break
  // The only process is free again at once.
  expect(await databases.tables(file)).toEqual([{ name: 'long', type: 'table' }])
})
