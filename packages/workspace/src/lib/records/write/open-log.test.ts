/*
 * Exercises opening, continuing and replacing a device's logs and settings file on real files in a
 * temporary folder. The tests go through one helper that opens a log, appends a message, flushes
 * and closes, then reports the generation used and what the header on disk refers to. The cursor
 * from each flush is kept between calls, so each call acts like a later run of the same device.
 * Tests damage or extend files between calls, so the order of calls decides the expected numbers.
 */
import { appendFileSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { newDeviceId } from '../../ids/device-id.ts'
import { headerOf, linesOf, message, newFolder, session } from '../chat-records.fixture.ts'
import { foldChatInFolder } from '../fold/fold-folder.ts'
import { logHeaderIn } from '../fold/read-lines.ts'
import { logFileName, logStem } from '../format/record-file-names.ts'
import { openLog, openSettingsFile, startLog, type KeptCursor, type WantedHeader } from './open-log.ts'

const header = headerOf()
const { id, device } = header
const stem = (generation: number) => logStem(device, generation)
const theirs = logStem(newDeviceId(), 1)
const nameOf = (generation: number) => logFileName(id, device, generation)
let dir: string
let last: KeptCursor | undefined
beforeEach(() => {
  // The subfolder isn't created here; opening a log has to create it.
  dir = path.join(newFolder(), 'chat')
  last = undefined
})

/** Opens the log, writes a record and flushes. Returns the log's generation and the last record that its header refers to. */
async function write(wanted: WantedHeader = header, kept = last) {
  const writer = await openLog({
    dir,
    header: wanted,
    last: kept,
    // Reads `writer`, which is assigned only once `openLog` resolves, so no flush may be reported
    // before then.
    onCommit: (cursor) => (last = { name: path.basename(writer.path), cursor }),
  })
  await writer.append(message(id))
  await writer.commit()
  await writer.close()
  const name = path.basename(writer.path)
  return [[1, 2, 3, 4].find((generation) => nameOf(generation) === name), logHeaderIn(readFileSync(writer.path))?.continues]
}

test('a device continues its newest log if nobody has changed it', async () => {
  expect(await write()).toEqual([1, undefined])
  expect(await write()).toEqual([1, undefined])
  expect(await write(header, undefined)).toEqual([1, undefined])
  // The header takes number 0, so three messages end at 3.
  expect(last!.cursor.lastSeq).toBe(3)
  const { sessions } = await foldChatInFolder(dir)
  expect(sessions[0].messages).toHaveLength(3)
})

test.each([
  ['is shorter than it was', () => truncateSync(path.join(dir, nameOf(1)), last!.cursor.size - 1)],
  ['ends in other bytes', () => writeFileSync(path.join(dir, nameOf(1)), linesOf([session(header), message(id), message(id)]))],
  ['is not there', () => rmSync(path.join(dir, nameOf(1)))],
  ['has become a copy', () => renameSync(path.join(dir, nameOf(1)), path.join(dir, nameOf(1).replace('.jsonl', ' 2.jsonl')))],
  [
    'is a link',
    () => {
      renameSync(path.join(dir, nameOf(1)), path.join(dir, 'elsewhere'))
      // The target is relative to the link's own folder, so the link leads to intact contents and
      // is still refused.
      symlinkSync('elsewhere', path.join(dir, nameOf(1)))
    },
  ],
])('if its log %s, a device starts the next one and records how far it had written', async (_, damage) => {
  await write()
  damage()
  // Header 0 and one message make 1 the last number written. The copy still counts towards the
  // highest generation, and for a missing file the generation comes from the kept cursor's name,
  // so both lead to 2.
  expect(await write()).toEqual([2, { [stem(1)]: 1 }])
  expect(await write()).toEqual([2, { [stem(1)]: 1 }])
})

test('a folder in place of a log is skipped', async () => {
  mkdirSync(path.join(dir, nameOf(1)), { recursive: true })
  expect(await write()).toEqual([2, undefined])
})

test('after reading another device’s records, a device starts a log that says so', async () => {
  await write()
  // A 0 for the other log doesn't exceed the default of 0 for an unnamed log, and the device's own
  // stem is ignored in this comparison.
  expect(await write({ ...header, continues: { [theirs]: 0, [stem(1)]: 1 } })).toEqual([1, undefined])
  const read = { ...header, continues: { [theirs]: 7, [stem(1)]: 2 } }
  expect(await write(read)).toEqual([2, { [theirs]: 7, [stem(1)]: 2 }])
  expect(await write(read)).toEqual([2, { [theirs]: 7, [stem(1)]: 2 }])
  // 12 exceeds the 7 in the second log's header. The entry for the first log is carried over from
  // that header, although the wanted header omits it.
  expect(await write({ ...header, continues: { [theirs]: 12 } })).toEqual([3, { [theirs]: 12, [stem(1)]: 2, [stem(2)]: 2 }])
  expect((await foldChatInFolder(dir)).sessions[0].forked).toBe(false)
})

test.each(['known', 'forgotten'])(
  'no record takes the number of one that only a later build can read, with its place in the log %s',
  async (place) => {
    await write()
    appendFileSync(path.join(dir, nameOf(1)), '{"t":"poll","seq":2}\n{"t":"poll","seq":3}\n')
    expect(await write(header, place === 'known' ? last : undefined)).toEqual([1, undefined])
    // The bytes up to the cursor are unchanged, so the log is continued. Reading past them finds
    // 3, and the new message takes 4.
    expect(last!.cursor.lastSeq).toBe(4)
    // An earlier version used such numbers again, and kept a place that is behind them.
    last!.cursor.lastSeq = 2
    // Nothing follows the cursor, so reading yields only 2. The 4 in `continues` wins, and the
    // message takes 5.
    await write({ ...header, continues: { [stem(1)]: 4 } })
    expect(last!.cursor.lastSeq).toBe(5)

    const settings = await openSettingsFile(dir, device)
    await settings.close()
    writeFileSync(settings.path, '{"t":"set","seq":7,"field":"mood"}\n')
    const again = await openSettingsFile(dir, device)
    await again.append({ t: 'set', at: new Date(), session: id, device, field: 'starred', value: true })
    await again.close()
    expect(readFileSync(again.path, 'utf8')).toContain('"seq":8')
  },
)

test('no log takes an existing name', async () => {
  await write()
  const before = readFileSync(path.join(dir, nameOf(1)))
  // The exclusive open fails before the `try` in `startLog`, so the cleanup that deletes a
  // headerless file never touches this one.
  await expect(startLog({ dir, name: nameOf(1), header })).rejects.toMatchObject({ code: 'EEXIST' })
  expect(readFileSync(path.join(dir, nameOf(1)))).toEqual(before)
  expect(readdirSync(dir)).toEqual([nameOf(1)])
})

test('a settings file is always continued, even after a damaged line', async () => {
  const starred = { t: 'set', at: new Date(), session: id, device, field: 'starred', value: true } as const
  await write()
  for (const value of [true, false]) {
    const writer = await openSettingsFile(dir, device)
    await writer.append({ ...starred, value })
    await writer.close()
    // The fragment has no line break, so the second round opens a file that ends mid-line. The
    // expected `false` can only come from the record written after it.
    appendFileSync(writer.path, '{"t":"set","at":"20')
  }
  const { sessions } = await foldChatInFolder(dir)
  expect(sessions[0].settings.starred?.value).toBe(false)
})
