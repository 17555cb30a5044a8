/*
 * Runs the log reader on real files in a chat opened afresh for each test and closed after it. The
 * end that a full log didn't take is passed in as a plain string, so no log writer is needed.
 */
import { symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openChat } from '../launch-program.fixture.ts'
import { readLatestOutput } from './log-tail.ts'

let chat: ReturnType<typeof openChat>
beforeEach(() => void (chat = openChat()))
afterEach(() => chat.close())

const tail = (name: string, endOfMissing = '') =>
  readLatestOutput({ chatId: chat.chatId, log: { endOfMissing }, logFilePath: `${path.basename(chat.toolOutput)}/${name}` })

test('a reader gets the last complete lines of a long log, without colours and earlier states of progress bars, and nothing through a link', async () => {
  const lines = Array.from({ length: 5000 }, (_, line) => `\u001B[32mépreuve ${line}\u001B[0m\n`)
  writeFileSync(path.join(chat.toolOutput, 'bg_1.log'), lines.join(''))
  const read = (await tail('bg_1.log')).trimEnd().split('\n')
  expect(read.at(-1)).toBe('épreuve 4999')
  expect(read.every((line) => /^épreuve \d+$/.test(line))).toBe(true)
  // With its colour codes a line takes at most 23 bytes, so the 16 KB tail holds about 712 of the
  // 5000.
  expect(read.length).toBeLessThan(1000)

  // The 27,000 bytes of progress overfill the tail, so it contains no line break and nothing is
  // cut from its start.
  writeFileSync(path.join(chat.toolOutput, 'bg_3.log'), `Fetching\n${'5%\r'.repeat(9000)}99%\r`)
  expect((await tail('bg_3.log')).trim()).toBe('99%')

  // The log is full.
  expect(await tail('bg_3.log', 'ne cut off\nnow\n')).toBe('now\n')

  symlinkSync('/etc/passwd', path.join(chat.toolOutput, 'bg_2.log'))
  await expect(tail('bg_2.log')).rejects.toThrow('link')
})
