/*
 * Checks the store wrapper, its migrations and the reader of a whole chat against real SQLite
 * files in temporary folders. `storeOf` gives a test an open store over rows that the fixture
 * wrote, while `read` sends such rows through `readChatDb`, which migrates and reads a copy in a
 * scratch folder. The fixture encodes rows without the store's own code, so a mistake made alike
 * in writing and reading would still show.
 */
import { mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { unwrap } from '@tesselwick/shared/result.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { INTERRUPTED_TOOL_CALL_ERROR_TEXT } from '@tesselwick/workspace/lib/records/write/current-part.ts'
import { TypedError } from '@tesselwick/workspace/lib/typed-error.ts'
import { expect, onTestFinished, test } from 'vitest'
import { z } from 'zod'
import { VERSION_KEY } from './keys.ts'
import { runStoreMigrations } from './migrations.ts'
import { at, Raw, sessionRows, writeOldStore, type Rows } from './old-store.fixture.ts'
import { readChatDb } from './read.ts'
import { getParsedStorageItem, setParsedStorageItem, wrapStorage, writeStoreRowsSync } from './store.ts'

function newFolder() {
  const folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'old-store-')))
  // Vitest runs these hooks in reverse order, so a store opened later in this folder is disposed
  // before its file is deleted.
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}
function storeOf(rows: Rows) {
  const file = path.join(newFolder(), 'chat.db')
  writeOldStore(file, rows)
  const store = wrapStorage(new DatabaseSync(file))
  onTestFinished(() => store.dispose())
  return store
}
/**
 * Passes no options, so damaged rows aren't mended and `readChatDb` is at its strictest.
 */
async function read(rows: Rows) {
  const folder = newFolder()
  writeOldStore(path.join(folder, 'chat.db'), rows)
  return readChatDb(path.join(folder, 'chat.db'), path.join(folder, 'scratch'))
}
/**
 * Throws the reader's own error text, so that a test fails with the key of the bad row.
 */
async function readWhole(rows: Rows) {
  const answer = await read(rows)
  if (answer.kind === 'unreadable') throw new Error(answer.error)
  return answer
}

/**
 * Accepts whatever was decoded, so a refusal below comes from the row's form and not from a
 * schema.
 */
const Any = z.unknown()
// An empty text counts as a missing row, just like null. Being valid JSON isn't enough: the last
// two rows would pass `JSON.parse`, but lack the `json` field around the value that SuperJSON
// writes.
test.each([
  [null, 'NotFound', 'Item row not found'],
  ['', 'NotFound', 'Item row not found'],
  [7, 'Parse', 'Item row is not a string or buffer'],
  [Buffer.from('{"json":1}'), 'Parse', 'Item row is not a string or buffer'],
  ['{"jso', 'Parse', 'Failed to parse JSON'],
  ['{"title":"Plain JSON"}', 'Parse', 'Failed to parse JSON'],
  ['[1]', 'Parse', 'Failed to parse JSON'],
] as const)('a row of %j is refused', (raw, kind, message) => {
  const answer = getParsedStorageItem('row', Any, storeOf({ row: new Raw(raw) }))
  expect(answer).toMatchObject({ ok: false, error: { message } })
  expect(!answer.ok && answer.error).toBeInstanceOf(TypedError[kind])
})

test('a value comes back with its dates and with fields that have no value', () => {
  const store = storeOf({})
  const value = { at: at(1), none: undefined, list: [{ at: at(2) }] }
  unwrap(setParsedStorageItem('a:1', value, Any, store))
  // The strict comparison tells `none: undefined` from a missing `none`, which `toEqual` would
  // not.
  expect(unwrap(getParsedStorageItem('a:1', Any, store))).toStrictEqual(value)
  expect(setParsedStorageItem('a:1', 'text', z.number(), store)).toMatchObject({ ok: false, error: { type: 'workspace-parse-error' } })
  unwrap(
    store.batch([
      { key: 'a', value: 1 },
      { key: 'a:2:3', value: 1 },
      { key: 'ab:1', value: 1 },
      { key: 'a:1', remove: true },
    ]),
  )
  // Keys below `a` start with `a:`, so neither `a` itself nor `ab:1` is among them.
  expect([store.getKeys('a'), store.getKeys()].map(unwrap)).toEqual([['a:2:3'], ['a', 'a:2:3', 'ab:1']])
  // The hook in `storeOf` disposes the store once more, so a second call must do no harm. Reading
  // afterwards returns an error instead of throwing.
  store.dispose()
  expect(store.getKeys()).toMatchObject({ ok: false, error: { type: 'workspace-storage-error' } })
})

test('rows written together are all there or none, with the later one of each key', () => {
  const file = path.join(newFolder(), 'chat.db')
  writeStoreRowsSync(
    file,
    [1, 2].map((value) => ({ key: 'a', value })),
  )
  const circle: unknown[] = []
  const poison = {
    toJSON: () => {
      throw new Error('No')
    },
  }
  // Row `b` can be written, but the getter in `c` throws once its value is read. If `b` were kept,
  // the list of keys below would contain it.
  expect(() =>
    writeStoreRowsSync(file, [
      { key: 'b', value: circle },
      {
        key: 'c',
        value: {
          get a() {
            return poison.toJSON()
          },
        },
      },
    ]),
  ).toThrow('No')
  const store = wrapStorage(new DatabaseSync(file))
  onTestFinished(() => store.dispose())
  expect(unwrap(store.getKeys())).toEqual(['a'])
  expect(unwrap(getParsedStorageItem('a', Any, store))).toBe(2)
})

// Of the three folders only the first changes: the second already has a `mountName`, and 7 isn't a
// record. The version is the text '1' and not a number, so it counts as 0 and the migration runs.
test('a store is updated once, and only rows in the old format change', async () => {
  const folders = [{ path: '/a', name: 'a' }, { path: '/b', name: 'b', mountName: 'c' }, 7]
  const store = storeOf({
    'parts:1': { type: 'data-attachments', data: { folders, files: [] } },
    'parts:2': { type: 'data-attachments', data: { folders: 'none' } },
    'parts:3': new Raw('{'),
    [VERSION_KEY]: new Raw('1'),
  })
  unwrap(await runStoreMigrations(store))
  const migrated = { type: 'data-attachments', data: { folders: [{ path: '/a', mountName: 'a' }, folders[1], 7], files: [] } }
  expect(unwrap(getParsedStorageItem('parts:1', Any, store))).toStrictEqual(migrated)
  expect(store.getItemRaw(VERSION_KEY)).toEqual({ ok: true, value: 1 })
  // 9 is more than the number of migrations, so none is pending and the function returns before it
  // writes a version. A store from a later build thus keeps its higher number.
  unwrap(store.setItemRaw(VERSION_KEY, 9))
  unwrap(await runStoreMigrations(store))
  expect(store.getItemRaw(VERSION_KEY)).toEqual({ ok: true, value: 9 })
})

const open = { type: 'tool-bash', toolCallId: 'c', state: 'input-available', input: {} }
const text = { type: 'text', text: 'Hello' }

test('a chat is read completely from the log next to its store, and neither file changes', async () => {
  const folder = newFolder()
  const file = path.join(folder, 'chat.db')
  const id = StoreId.newSessionId()
  const rows = sessionRows(
    {},
    [{ parts: [text] }, { parts: [open] }, { parts: [text] }, { parts: [text, open, { ...open, state: 'input-streaming' }] }],
    id,
  )
  // The writer stays open until the test ends, because closing the last connection would move the
  // rows from the log into the database, and the log would no longer matter.
  const writer = writeOldStore(
    file,
    {
      ...rows,
      [`browser-state:${id}`]: { visitedHosts: ['a.example'], tabs: [] },
      [`memory-reported:${id}`]: 1,
      [`browser-state:${StoreId.newSessionId()}`]: new Raw('{'),
    },
    { leaveOpen: true },
  )
  onTestFinished(() => writer.close())
  // Leaves out the scratch folder, which the reader creates in here, and compares every other
  // file, the log included.
  const bytes = () =>
    readdirSync(folder)
      .filter((name) => name !== 'scratch')
      .map((name) => [name, readFileSync(path.join(folder, name), 'hex')])
  const before = bytes()
  const answer = await readChatDb(file, path.join(folder, 'scratch'))
  expect(bytes()).toEqual(before)
  // The other session's browser state is left behind because no session read here claims it. The
  // two calls ended are those of the last message.
  expect(answer).toMatchObject({ kind: 'read', leftBehind: { 'browser-state': 1, 'memory-reported': 1 }, swept: 2 })
  const [session] = answer.kind === 'read' ? answer.sessions : []
  expect(session.sites).toEqual(['a.example'])
  const states = session.messages.map(({ parts }) => parts.map(({ part }) => ('state' in part ? part.state : undefined)))
  // The open call in the second message keeps its state, as later messages follow it. Parts
  // without a state show as undefined.
  expect(states).toEqual([[undefined], ['input-available'], [undefined], [undefined, 'output-error', 'output-error']])
  expect(session.messages[3].parts[1].part).toMatchObject({
    errorText: INTERRUPTED_TOOL_CALL_ERROR_TEXT,
    metadata: { endedAt: expect.any(Date) },
  })
})

// The open call is in the last message, where the test above has such calls ended. The odd key
// prevents that, yet the read succeeds with a count of 0.
test('a key of another kind keeps calls open, and the rest is read', async () => {
  const rows = sessionRows({}, [{ parts: [text] }, { parts: [open] }])
  const { sessions, swept } = await readWhole({ ...rows, 'messages:someone:else': 1 })
  expect([sessions.length, swept, sessions[0].messages[1].parts[0].part]).toMatchObject([1, 0, { state: 'input-available' }])
})

test('an empty message is skipped, but without a session or a part the store counts as unreadable', async () => {
  const rows = sessionRows({}, [{ parts: [text] }])
  // Relies on the order in which `sessionRows` adds its keys: the session, then a message, then
  // its parts.
  const [session, message, part] = Object.keys(rows)
  expect((await readWhole({ ...rows, [message]: new Raw('') })).sessions[0].messages).toEqual([])
  expect(await read({ ...rows, [session]: new Raw('') })).toEqual({ kind: 'unreadable', error: `${session}: Item ${session} not found` })
  // A text part without `text` fails its schema, and the error names the row's key.
  expect(await read({ ...rows, [part]: { type: 'text' } })).toMatchObject({ kind: 'unreadable', error: expect.stringContaining(part) })
})
