/*
 * Runs `RecordWriter` against real files in new folders and compares three views of each log: the
 * bytes on disk, what `readLog` makes of them, and what the callbacks reported. `logIn` sets up
 * most of the tests by writing the starting bytes and giving the writer the same bytes with their
 * last number. The writer then meets refused records, half lines, a file that changes behind its
 * back and a failing `stat`. The last test fills a log in a child process and continues it here
 * through `openLog`.
 */
import { execFile } from 'node:child_process'
import { readFileSync, renameSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { open, type FileHandle } from 'node:fs/promises'
import path from 'node:path'
import { promisify } from 'node:util'
import { expect, test, vi } from 'vitest'
import { newDeviceId } from '../../ids/device-id.ts'
import { StoreId } from '../../ids/store-id.ts'
import { headerOf, linesOf, message, newFolder, session, text } from '../chat-records.fixture.ts'
import { foldChatInFolder } from '../fold/fold-folder.ts'
import { highestSeqIn, readLog } from '../fold/read-lines.ts'
import { openLog } from '../write/open-log.ts'
import { chatRecordFormat } from './chat-record-format.ts'
import { logFileName } from './record-file-names.ts'
import { RecordWriter, tailHashOf, type FileCursor } from './record-writer.ts'

const header = headerOf()
const own = message(header.id)
/**
 * Numbered from 0, these are records 0, 1 and 2, so tests that start from all three lines pass 2
 * as `lastSeq`.
 */
const records = [session(header), own, text(header.id, own.message.id, 'first')]

function logIn(folder: string, bytes: Uint8Array, lastSeq: number) {
  const file = path.join(folder, logFileName(header.id, header.device))
  // An empty log gets no file at all, because the writer creates one itself when its size is 0.
  if (bytes.length) writeFileSync(file, bytes)
  const written: [number, string][] = []
  const commits: FileCursor[] = []
  const writer = new RecordWriter({
    path: file,
    format: chatRecordFormat('log', file),
    bytes,
    lastSeq,
    onWrite: (piece, offset) => written.push([offset, piece.toString()]),
    onCommit: (cursor) => commits.push(cursor),
  })
  return { file, writer, written, commits }
}

test('records reach the file in order and numbered, and a refused one leaves no gap', async () => {
  const { file, writer, written, commits } = logIn(newFolder(), Buffer.alloc(0), -1)
  // These five appends are made without waiting, so they end up in one batch. There `own` is
  // refused while the last number is still -1, the header then takes 0, and the second header is
  // refused after number 2. Neither refusal uses up a number.
  const early = writer.append(own)
  const appended = records.map((record) => writer.append(record))
  const again = writer.append(records[0])
  await expect(early).rejects.toThrow(`${file} has no header to come after`)
  await expect(again).rejects.toThrow(`${file} already has its header`)
  await Promise.all(appended)
  const first = writer.commit()
  // This append ends the sharing of `first`, so the `commit()` below starts a flush of its own
  // instead of joining the earlier one.
  const late = writer.append(text(header.id, own.message.id, 'second'))
  // Requested after the last record, so this flush covers it.
  await Promise.all([first, late, writer.commit()])
  const bytes = readFileSync(file)
  expect(written.map(([, piece]) => piece).join('')).toBe(bytes.toString())
  // The first three records went out as one piece at offset 0, so the last piece has to start
  // exactly where their lines end.
  expect(written.at(-1)![0]).toBe(linesOf(records).length)
  const read = readLog(bytes)
  expect(read.kind === 'read' && [read.skipped, read.records.map(({ record }) => record.seq)]).toEqual([0, [0, 1, 2, 3]])
  // The writer hashes only the tail it keeps in memory. That equals the hash of the whole file's
  // bytes because `tailHashOf` looks at no more than the last `TAIL_BYTES`.
  expect(commits.at(-1)).toEqual({ lastSeq: 3, size: bytes.length, tailHash: tailHashOf(bytes) })
  await writer.close()
})

test('cut at any byte, a log only loses the cut line and can be continued', async () => {
  const whole = linesOf(records)
  const folder = newFolder()
  // Begins after the complete header line, since a log needs its header to be continued. The sizes
  // include cuts within a line, cuts just before a line feed and the uncut log.
  for (let size = linesOf(records.slice(0, 1)).length; size <= whole.length; size++) {
    const cut = whole.subarray(0, size)
    const before = readLog(cut)
    if (before.kind === 'refused') throw new Error(before.reason)
    // A last line that lacks only its line feed counts here. Otherwise the next record would get
    // the same number as that line once the append has ended it.
    const { file, writer } = logIn(folder, cut, highestSeqIn(cut))
    await writer.append(text(header.id, own.message.id, 'after'))
    await writer.close()
    const read = readLog(readFileSync(file))
    const kept = read.kind === 'read' ? read.records.map(({ record }) => (record.t === 'part' ? record.part : record.t)) : []
    expect(kept.slice(0, -1).length).toBeGreaterThanOrEqual(before.records.length)
    expect(kept.at(-1)).toMatchObject({ text: 'after' })
    // Continuing a cut log may only add bytes. The line feed that ends the half line comes after
    // the cut, and the half line itself stays.
    expect(readFileSync(file).subarray(0, size)).toEqual(cut)
  }
})

test.each(['replaced', 'gone', 'cut short'])('a record for a log that is %s is refused, not lost', async (how) => {
  const { file, writer } = logIn(newFolder(), linesOf(records), 2)
  // This append makes the writer open the file and remember its inode, so the change below happens
  // to a file already in use.
  await writer.append(text(header.id, own.message.id, 'a'))
  if (how === 'gone') rmSync(file)
  else if (how === 'cut short') truncateSync(file, readFileSync(file).length - 5)
  else {
    // Both files exist until the rename, so the new one has a different inode. Writing to the old
    // path directly would have kept the inode.
    writeFileSync(`${file}.new`, linesOf(records))
    renameSync(`${file}.new`, file)
  }
  await expect(writer.append(text(header.id, own.message.id, 'b'))).rejects.toThrow('no longer the file')
  await expect(writer.commit()).rejects.toThrow('no longer the file')
  expect(writer.isLost).toBe(true)
  await writer.close()
  // Closing drops the handle but not the reason for the loss, so a later append doesn't open
  // whatever is now at the path.
  await expect(writer.append(text(header.id, own.message.id, 'c'))).rejects.toThrow('no longer the file')
})

test('a file that opens and then does not answer is given up', async () => {
  const { file, writer } = logIn(newFolder(), linesOf(records), 2)
  // Opened only to reach the prototype that file handles share, so that the spy also catches the
  // handle the writer opens for itself.
  const any = await open(file)
  const stat = vi.spyOn(Object.getPrototypeOf(any) as FileHandle, 'stat').mockRejectedValueOnce(new Error('EIO'))
  await expect(writer.append(text(header.id, own.message.id, 'a'))).rejects.toThrow('EIO')
  // A closed handle has the descriptor -1, which shows that the writer didn't leave the file open
  // when `stat` failed.
  expect((stat.mock.contexts[0] as FileHandle).fd).toBe(-1)
  stat.mockRestore()
  // An error from `stat` doesn't mark the writer as lost, so the same writer can open the file
  // again.
  await writer.append(text(header.id, own.message.id, 'b'))
  await Promise.all([any.close(), writer.close()])
})

// A limit on the file's size simulates a full disk: the write that reaches it is cut short.
test.skipIf(process.platform === 'win32')('on a disk that fills up, each record is either acknowledged and there, or refused', async () => {
  const folder = newFolder()
  const [device, id] = [newDeviceId(), StoreId.newSessionId()]
  const program = path.join(import.meta.dirname, 'full-disk.fixture.ts')
  const run = promisify(execFile)
  // Ignoring the signal makes a write beyond the limit fail with an error instead of ending the
  // process, and `exec` passes that setting on. The limit is 8 blocks of 1024 bytes. `$0` is the
  // Node executable, and `$@` holds the program and its arguments.
  const command = `trap '' XFSZ; ulimit -f 8; exec "$0" "$@"`
  const { stdout } = await run('bash', ['-c', command, process.execPath, program, folder, device, id])
  const { written, failures } = JSON.parse(stdout) as { written: string[]; failures: number }
  expect(written.length).toBeGreaterThan(5)
  expect(written.length + failures).toBe(100)

  // The limit applied only to the child process, so this writer has room to continue the same log.
  const writer = await openLog({ dir: folder, header: headerOf(device, id) })
  const { sessions } = await foldChatInFolder(folder)
  const [{ id: messageId, parts }] = sessions[0].messages
  // The first word of each text identifies its record. An acknowledged record that is missing, or
  // a refused one that is there, would make the lists differ.
  expect(parts.map((part) => part.type === 'text' && part.text.split(' ')[0])).toEqual(written)
  await writer.append(text(id, messageId, 'room again'))
  await writer.close()
  const { sessions: after } = await foldChatInFolder(folder)
  expect(after[0].messages[0].parts).toHaveLength(written.length + 1)
})
