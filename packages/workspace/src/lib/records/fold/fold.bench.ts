/*
 * Writes one long log to a new folder, then compares folding it with merely reading and checking
 * its lines, first by time and then by memory held. Both comparisons read the same file, so it has
 * to be written before they start.
 */
import { readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { measure } from '../../../../../../tests/bench/measure.ts'
import { headerOf, linesOf, message, newFolder, partRecord, session, text } from '../chat-records.fixture.ts'
import { logFileName } from '../format/record-file-names.ts'
import { readLogLine, type LogRecord, type NewRecord } from '../format/record-schemas.ts'
import { call, metadataOf } from '../write/records.fixture.ts'
import { ChatFold } from './chat-fold.ts'
import { foldChatInFolder, foldFile } from './fold-folder.ts'

const PARTS = 100_000
const PARTS_PER_MESSAGE = 10

const folder = newFolder()
const header = headerOf()
/**
 * The name has to carry the header's own session and device, or the fold would refuse the log.
 */
const log = path.join(folder, logFileName(header.id, header.device))

const records: NewRecord[] = [session(header)]
// Makes 10,000 messages of 10 parts each, so 110,001 records with the header.
for (let count = 0; count < PARTS; count += PARTS_PER_MESSAGE) {
  const reply = message(header.id, undefined, { role: 'assistant' })
  records.push(reply)
  for (let index = 0; index < PARTS_PER_MESSAGE; index++) {
    const done = { state: 'output-available' as const, output: { text: 'a'.repeat(200) } }
    // Odd indexes become calls with 200 characters of output, even ones texts of 184 characters,
    // five of each per message.
    if (index % 2) records.push(partRecord(call(metadataOf(header.id, reply.message.id), done)))
    else records.push(text(header.id, reply.message.id, 'Some words of a reply. '.repeat(8)))
  }
}
await writeFile(log, linesOf(records))

/** Keeps the lines in memory, because a reader that returns the chat has to do that too. */
async function linesChecked() {
  const read: (LogRecord | undefined)[] = []
  // The newline at the end of the file leaves an empty last string, which is no record.
  for (const line of (await readFile(log, 'utf8')).split('\n')) if (line) read.push(readLogLine(line))
  return read
}

await measure({
  name: `folding a chat of ${PARTS} parts, against reading the same lines and checking them`,
  async ours() {
    await foldChatInFolder(folder)
  },
  async floor() {
    await linesChecked()
  },
  atMost: 1.6,
})

setFlagsFromString('--expose-gc')
/**
 * The flag only affects contexts created after it is set, so `gc` is taken from a new one.
 */
const collect = runInNewContext('gc') as () => void

/** How many megabytes the result of `read` takes up. */
async function heldBy(read: () => Promise<object>) {
  collect()
  const before = process.memoryUsage().heapUsed
  // The set keeps the result reachable through the second collection, so that `after` includes it.
  const held = new Set([await read()])
  collect()
  const after = process.memoryUsage().heapUsed
  held.clear()
  return (after - before) / 1e6
}

await measure({
  name: 'the memory that such a chat holds while it is open, against that of its checked lines',
  ours: () =>
    heldBy(async () => {
      const fold = new ChatFold()
      await foldFile(fold, folder, path.basename(log))
      // Builds the chat, which the fold then keeps, so both count towards the memory held.
      fold.chat()
      return fold
    }),
  floor: () => heldBy(linesChecked),
  unit: 'MB',
  runs: 3,
})
