/*
 * Kills a chain of writer processes for each of several chats and checks that every write they
 * acknowledged survives. All processes of a chain share a folder, device and session. The first
 * line of each is compared with `last` and `held`, which hold what earlier processes printed, and
 * its acknowledgements are added only after that. Faults are collected over the whole chain and
 * asserted at the end.
 */
import { spawn } from 'node:child_process'
import path from 'node:path'
import { createInterface } from 'node:readline'
import { expect, test } from 'vitest'
import { oneFile } from '../../../../../../tests/one-file.ts'
import { newDeviceId } from '../../ids/device-id.ts'
import { StoreId } from '../../ids/store-id.ts'
import { newFolder } from '../chat-records.fixture.ts'
import { foldChatInFolder } from '../fold/fold-folder.ts'

/** The number of processes to kill. Set the variable for a longer run. */
const KILLS = Number(process.env.TESSELWICK_KILLS ?? 50)
const CHATS = 5
/** The same program starts hundreds of times. */
const env = { ...process.env, NODE_COMPILE_CACHE: newFolder() }
const writer = await oneFile(path.join(import.meta.dirname, 'killed-writer.fixture.ts'))

type Read = { messages: string[][]; answers: number[]; title: number; errors: string[] }
type Acknowledged = { kind: 'answer' | 'message' | 'part' | 'title'; number: number }

/** Starts a writer and kills it a moment after it has printed this many lines, or right at the start with 0. Returns what it printed. */
function killedOne(args: string[], { lines, moment }: { lines: number; moment: number }) {
  return new Promise<{ read?: Read; acknowledged: Acknowledged[] }>((resolve, reject) => {
    const child = spawn(process.execPath, [writer, ...args], { env, stdio: ['ignore', 'pipe', 'inherit'] })
    const kill = () => setTimeout(() => child.kill('SIGKILL'), moment)
    const said: (Acknowledged | Read)[] = []
    if (!lines) kill()
    createInterface(child.stdout).on('line', (line) => {
      // `push` returns the new length, so the kill is scheduled exactly once. Lines that arrive
      // before the process dies are still collected.
      if (said.push(JSON.parse(line) as Acknowledged | Read) === lines) kill()
    })
    child.on('error', reject)
    child.on('close', (code) => {
      // The code is null when a signal ended the process. A number means that it exited by itself,
      // for example because a write failed; the `resolve` below then has no effect.
      if (code !== null) reject(new Error(`The writer ended by itself with ${code}`))
      const [read, ...acknowledged] = said as [Read | undefined, ...Acknowledged[]]
      resolve({ ...(read && { read }), acknowledged })
    })
  })
}

type Last = Record<Acknowledged['kind'], number>
type Held = Record<'answer' | 'message', Set<number>>

/** Returns what is wrong in what a process read, compared with everything that was acknowledged or shown before. */
function faultsIn({ answers, errors, messages: [first = ['0'], ...messages], title }: Read, last: Last, held: Held): string[] {
  const numbers = messages.map(([text]) => Number(text))
  const isInOrder = (all: number[]) => all.every((number, index) => index === 0 || number > all[index - 1])
  const isWhole = (parts: string[]) => parts.length === 2 && parts[0] === parts[1]
  // The comparisons are negated so that NaN, from a missing or garbled value, also counts as a
  // fault. Values newer than the last acknowledged ones are fine, because a write can reach the
  // disk just before the kill without being acknowledged.
  const faults: Record<string, boolean> = {
    'an older version of the part': !(Number(first[0]) >= last.part),
    'an older title': !(title >= last.title),
    'messages out of order or repeated': !isInOrder(numbers),
    'answers out of order or repeated': !isInOrder(answers),
    'a message lost': Array.from(held.message).some((number) => !numbers.includes(number)),
    'an answer lost': Array.from(held.answer).some((number) => !answers.includes(number)),
    'half a message': !messages.every(isWhole),
  }
  return [...errors, ...Object.keys(faults).filter((fault) => faults[fault])]
}

test.for(Array.from({ length: CHATS }, (_, index) => index))(
  'everything acknowledged before the process was killed is read by the next, in order and once (%i)',
  { concurrent: true, timeout: 60_000 + KILLS * 1000 },
  async () => {
    const folder = newFolder()
    const args = [folder, newDeviceId(), StoreId.newSessionId()]
    const last = { answer: 0, message: 0, part: 0, title: 0 }
    /** Everything that was ever acknowledged or shown. */
    const held = { answer: new Set<number>(), message: new Set<number>() }
    let from = 0
    let written = 0
    const faults: string[] = []
    // With 50 kills and 5 chats this starts 11 processes for each chat. Each one checks those
    // before it, so nothing checks what the last one wrote.
    for (let kill = 0; kill <= KILLS / CHATS; kill++) {
      const isStarting = kill % 6 === 5
      // Kills 0 to 4 wait for 1, 7, 13, 19 and 25 lines, the first of which is what was read. Kill
      // 5 comes within 400 ms of the start, so it can hit the process while it is still loading or
      // reading.
      const when = isStarting ? { lines: 0, moment: Math.random() * 400 } : { lines: 1 + (kill % 5) * 6, moment: Math.random() * 4 }
      const { acknowledged, read } = await killedOne([...args, String(from)], when)
      if (read) {
        faults.push(...faultsIn(read, last, held))
        // An answer that was shown once must not vanish later, even if its write was never
        // acknowledged.
        for (const number of read.answers) held.answer.add(number)
        // What was read can be newer than what was acknowledged. If 57 is the highest number seen,
        // the next process starts from 157 and first writes 158.
        from = Math.max(from, read.title, ...read.answers, ...read.messages.map(([text]) => Number(text)))
      }
      for (const { kind, number } of acknowledged) {
        last[kind] = number
        if (kind === 'answer' || kind === 'message') held[kind].add(number)
        from = Math.max(from, number)
      }
      written += acknowledged.length
      // Skip the numbers of writes that were in progress.
      from += 100
    }
    expect(faults).toEqual([])
    // Without this, the test would also pass if the writers hardly got to write anything.
    expect(written).toBeGreaterThan(KILLS / CHATS)
    // Reads the folder without a writer: all the restarts must have left exactly one session, and
    // it must not be forked.
    const { sessions } = await foldChatInFolder(path.join(folder, '2026-07-03-book-the-launch-x7k2qd'))
    expect(sessions).toMatchObject([{ forked: false }])
  },
)
