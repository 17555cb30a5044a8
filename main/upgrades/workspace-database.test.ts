/*
 * Runs the settling of a workspace's database on real temporary folders and SQLite files, and
 * checks both the report and what is left on disk. Two tables of writers fill the window's store:
 * with nothing worth keeping, which must end in deletion, or with something that can't be ruled
 * out, which must be moved byte for byte. The last two tests cover moves that can't finish, where
 * a database and its log have to stay together.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, onTestFinished, test } from 'vitest'
import { sessionRows, writeOldStore } from './old-chat-store/old-store.fixture.ts'
import { mergeEntrySync } from './move-entries.ts'
import { settleWorkspaceDb } from './workspace-database.ts'

function workspace() {
  const base = mkdtempSync(path.join(tmpdir(), 'workspace-db-'))
  onTestFinished(() => rmSync(base, { recursive: true, force: true }))
  const window = path.join(base, 'w/.tesselwick/window')
  mkdirSync(window, { recursive: true })
  const aside = path.join(base, 'w/.tesselwick/.pre-chats/window')
  const settle = () => settleWorkspaceDb({ machineDir: path.join(base, 'machine'), rootDir: path.join(base, 'w') })
  return { aside, settle, store: path.join(window, 'chat.db'), window }
}

/**
 * Closing the only connection writes the log back and deletes it. The store stays in WAL mode with
 * no `-wal` file beside it, so it passes the check for a log and is judged by its rows.
 */
const inWal = (store: string) => {
  const database = new DatabaseSync(store)
  database.exec('PRAGMA journal_mode = WAL; CREATE TABLE sessions (key TEXT PRIMARY KEY, blob BLOB)')
  database.exec("INSERT INTO sessions VALUES ('version', '3')")
  database.close()
}
/**
 * SQLite takes a file of zero bytes for a valid database without tables, so the last case counts
 * as empty, not as unreadable.
 */
const EMPTY: [string, (store: string) => void][] = [
  ['bookkeeping alone', (store) => void writeOldStore(store, { version: 3 })],
  ['bookkeeping alone, as a database with a log', inWal],
  ['no tables', (store) => writeFileSync(store, '')],
]
test.each(EMPTY)('the window’s store with %s is deleted, with its folder', (_, write) => {
  const { aside, settle, store, window } = workspace()
  write(store)
  expect(settle()).toEqual({
    done: [`removed ${store}, which held no records`, `removed ${window}, the window's former record folder`],
    left: [],
  })
  expect([existsSync(window), existsSync(aside)]).toEqual([false, false])
  // A second run finds no window folder and must report nothing, because the upgrade may run again
  // at a later launch.
  expect(settle()).toEqual({ done: [], left: [] })
})

const FULL: [string, (store: string) => void][] = [
  ['a session', (store) => void writeOldStore(store, sessionRows({}, []))],
  ['something else', (store) => new DatabaseSync(store).exec('CREATE TABLE notes (words TEXT)')],
  ['what SQLite can’t read', (store) => writeFileSync(store, 'words '.repeat(2000))],
  [
    'a log that may say more',
    (store) => {
      // The store alone would count as empty. Only the ten bytes in the `-wal` file keep it from
      // being deleted.
      writeOldStore(store, { version: 3 })
      writeFileSync(`${store}-wal`, 'half a log')
    },
  ],
]
test.each(FULL)('the window’s store with %s is set aside unchanged', (_, write) => {
  const { aside, settle, store, window } = workspace()
  write(store)
  const names = readdirSync(window)
  const bytes = readFileSync(store)
  expect(settle()).toMatchObject({ left: [] })
  expect(existsSync(window)).toBe(false)
  expect(readdirSync(aside)).toEqual(names)
  expect(readFileSync(path.join(aside, 'chat.db'))).toEqual(bytes)
})

test('if the place for old files is taken, the store and its log stay', () => {
  const { aside, settle, store, window } = workspace()
  writeOldStore(store, sessionRows({}, []))
  writeFileSync(`${store}-wal`, 'log')
  mkdirSync(aside, { recursive: true })
  writeFileSync(path.join(aside, 'chat.db'), 'An older one')
  // Nothing named `chat.db-wal` is in the way, yet the log stays too, because records in a log are
  // lost to a database that is moved without it.
  expect(settle().left).toEqual([`${store}-wal`, store].map((where) => ({ where, reason: expect.stringContaining('already has') })))
  expect(readdirSync(window)).toEqual(['chat.db', 'chat.db-wal'])
  expect(readdirSync(aside)).toEqual(['chat.db'])
})

test('an entry that cannot be set aside only keeps its own database back', () => {
  const base = mkdtempSync(path.join(tmpdir(), 'aside-'))
  const source = path.join(base, 'from')
  // For a path this deep, only the long names are too long.
  const depth = 4095 - 60 - base.length
  // Each full segment takes 200 characters with its separator, so the target is about 4,036 long.
  // Adding `/a` gives 4,038, which fits, while a separator and the 100 characters of `long` give
  // 4,137, above the 4,095 that Linux allows.
  const target = path.join(base, ...Array.from({ length: Math.floor(depth / 200) }, () => 'd'.repeat(199)), 'd'.repeat(depth % 200))
  const long = 'x'.repeat(100)
  mkdirSync(source)
  mkdirSync(target, { recursive: true })
  for (const name of ['a', `${long}-wal`, long, 'z']) writeFileSync(path.join(source, name), name)
  const failed: string[] = []
  const onTaken = () => expect.unreachable()
  mergeEntrySync({ aside: `${source}.gone`, onFailed: (left) => failed.push(path.basename(left)), onTaken, source, target })
  expect([readdirSync(source), readdirSync(target), failed]).toEqual([
    [long, `${long}-wal`],
    ['a', 'z'],
    [`${long}-wal`, long],
  ])
})
