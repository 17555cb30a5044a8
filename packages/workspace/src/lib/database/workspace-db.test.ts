/*
 * Checks how the workspace's database is opened, replaced when damaged, and shared by modules that
 * keep tables in it. Each test gets a new folder and a list that collects the reported errors.
 * Configuring another file is enough to make the next `workspaceDb()` call switch to it.
 * Afterwards the database is closed and the configuration and host are put back, so no test
 * inherits an open connection.
 */
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { host, installWorkspaceHost } from '../host.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../workspace-config.ts'
import {
  closeWorkspaceDb,
  inTransaction,
  leaveIfDamaged,
  openWorkspaceDb,
  versionMatches,
  workspaceDb,
  workspaceTables,
} from './workspace-db.ts'

let folder: string
let reported: string[]
const before = { ...host }
/**
 * Without a file, the configuration names no database and `workspaceDb()` returns undefined.
 */
const configure = (workspaceDbFile?: string) => setWorkspaceConfig({ workspaceDbFile } as WorkspaceConfig)

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'database-'))
  reported = []
  installWorkspaceHost({ captureException: (error) => reported.push((error as Error).message) })
})
afterEach(() => {
  closeWorkspaceDb()
  setWorkspaceConfig(undefined)
  installWorkspaceHost(before)
})

test('a file that SQLite cannot read is moved aside, and the database starts over', () => {
  const file = path.join(folder, 'deep', 'workspace.db')
  openWorkspaceDb(file).database.close()
  writeFileSync(file, 'no database at all '.repeat(500))
  // A log left beside the new file would belong to the old database, so it has to be moved aside
  // too. That makes two files below.
  writeFileSync(`${file}-wal`, 'left over')
  configure(file)
  expect(workspaceDb()?.prepare('SELECT count(*) AS rows FROM meta').get()?.rows).toBe(0)
  const aside = readdirSync(path.dirname(file)).filter((name) => /^workspace\.db\.unreadable-\d+(-wal)?$/.test(name))
  expect(aside).toHaveLength(2)
  expect(reported).toEqual(['Moved aside a workspace.db SQLite could not read'])
})

test('a database that does not open is reported once, and another file is tried', () => {
  // A folder can't be opened as a database file.
  configure(folder)
  expect([workspaceDb(), workspaceDb()]).toEqual([undefined, undefined])
  expect(reported).toEqual(["The workspace's database could not be opened"])
  configure(path.join(folder, 'b.db'))
  expect(workspaceDb()).toBeDefined()
  configure()
  expect(workspaceDb()).toBeUndefined()
})

test('a module creates its tables once for each open database, and does without them if that fails', () => {
  let runs = 0
  // Returning the run number shows whether a result was kept or made again.
  const tables = workspaceTables(() => ++runs)
  const failing = workspaceTables(() => {
    runs++
    throw new Error('no table')
  })
  configure(path.join(folder, 'a.db'))
  expect([tables(), tables(), failing(), failing(), runs]).toEqual([1, 1, undefined, undefined, 2])
  configure(path.join(folder, 'b.db'))
  // The new file makes both callbacks run once more, as runs 3 and 4. The failure is thus reported
  // once for each database.
  expect([tables(), failing(), runs]).toEqual([3, undefined, 4])
  expect(reported).toHaveLength(2)
})

test('a version is known from the first call on', () => {
  const { database } = openWorkspaceDb(path.join(folder, 'a.db'))
  // A version that doesn't match is stored by the same call, so each number gives false first and
  // then true.
  const matches = ([1, 1, 2, 2] as const).map((version) => versionMatches(database, 'activity', version))
  expect(matches).toEqual([false, true, false, true])
  database.close()
})

test('damage that only appears during use makes the database start over, once', () => {
  const file = path.join(folder, 'a.db')
  configure(file)
  const notes = workspaceTables((database) => {
    database.exec('CREATE TABLE IF NOT EXISTS notes (words TEXT)')
    return { add: database.prepare('INSERT INTO notes VALUES (?)'), all: database.prepare('SELECT words FROM notes') }
  })
  const read = () => {
    try {
      return notes()?.all.all().length
    } catch (error) {
      // An error that isn't damage is returned as it is, so that it shows up in the comparison.
      return leaveIfDamaged(error) ? 'damaged' : error
    }
  }
  const damage = () => {
    // Writes about 300,000 characters, so that the rows reach well past the 8192 bytes that stay
    // intact below.
    for (let count = 0; count < 50; count++) notes()?.add.run('words '.repeat(1000))
    closeWorkspaceDb()
    // The first pages describe the tables, so the file still opens normally.
    writeFileSync(file, readFileSync(file).fill(7, 8192))
  }
  damage()
  // The first read meets the damage and gives up the file. The second one works on a new, empty
  // database.
  expect([read(), read()]).toEqual(['damaged', 0])
  expect(reported).toEqual(['Moved aside a workspace.db SQLite could not read'])
  damage()
  // After a second case of damage, no further database is started, so the tables are missing.
  expect([read(), read()]).toEqual(['damaged', undefined])
})

test('if one of several related changes fails, none of them is kept', () => {
  const { database } = openWorkspaceDb(path.join(folder, 'a.db'))
  const change = () => {
    versionMatches(database, 'activity', 2)
    throw new Error('no table')
  }
  expect(() => inTransaction(database, change)).toThrow('no table')
  // Had the version survived the rollback, this second call would return true.
  expect([database.isTransaction, versionMatches(database, 'activity', 2)]).toEqual([false, false])
  database.close()
})

test('a change that begins by reading can’t be overtaken by another thread', () => {
  const file = path.join(folder, 'workspace.db')
  const { database } = openWorkspaceDb(file)
  const { database: other } = openWorkspaceDb(file)
  // Makes the second connection fail at once instead of waiting for the lock.
  other.exec('PRAGMA busy_timeout = 0')
  inTransaction(database, () => {
    database.prepare('SELECT * FROM meta').all()
    // The first connection has only read so far, yet the other can't write. The transaction must
    // therefore hold the write lock from its start.
    expect(() => versionMatches(other, 'other', 1)).toThrow('locked')
    expect(versionMatches(database, 'own', 1)).toBe(false)
  })
  expect(versionMatches(other, 'own', 1)).toBe(true)
  database.close()
  other.close()
})
