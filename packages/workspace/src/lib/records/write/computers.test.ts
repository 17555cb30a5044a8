import {
  closeSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { StoreId, type SessionId } from '../../ids/store-id.ts'
import type { SessionMessage } from '../../session-message/message.ts'
import { chat } from '../chat-records.fixture.ts'
import { foldChatInFolder } from '../fold/fold-folder.ts'
import type { FoldedChat } from '../fold/folded-chat.ts'
import type { ChatRecords } from './chat-records.ts'
import { createComputer, idsOf, messageOf, startedSession } from './records.fixture.ts'

/** The number of random sequences. Set the variable for a longer run. */
const SEEDS = Number(process.env.TESSELWICK_SEEDS ?? 16)
const STEPS = 60

type Random = (below: number) => number
type Computer = ReturnType<typeof createComputer> & {
  records: ChatRecords
  session: SessionId
  kept: Map<string, Buffer>
  /** How far the computer's clock is ahead of the others. */
  clock: { ahead: number }
}
const HOUR_MS = 3_600_000
const JUMPS_MS = [0, 0, 180_000, HOUR_MS, -HOUR_MS, -2 * HOUR_MS, 2 * 366 * 24 * HOUR_MS, -2 * 366 * 24 * HOUR_MS]

/** Returns the same numbers for the same seed. */
function createRandom(seed: number): Random {
  let state = seed
  return (below) => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) % below
  }
}

/** Something that the person does at one computer. */
async function act(computer: Computer, random: Random, step: number) {
  const { records, session } = computer
  const found = (await records.read(chat)).chat.sessions.find(({ id }) => id === session)
  // Only the other computer's log contains the session, and that isn't here at the moment.
  if (!found) return undefined
  const { messages } = found
  const message = messages.length ? messages[random(messages.length)] : undefined
  const part = message?.parts[0]
  const choice = random(12)
  if (choice > 9) return changeAsk(computer, `${step}`)
  if (choice < 5 || !message || !part) return say(computer, `${step}`, messages)
  if (choice < 7) return records.updatePart(chat, idsOf(part), (now) => ({ ...now, text: `changed ${step}` }) as typeof part)
  if (choice === 7) return records.setting(chat, session, { field: 'title', value: { text: `Title ${step}`, auto: false } })
  if (choice === 8) return records.answer(chat, session, { ask: `${step}`, given: { kind: 'sign-in', decision: 'declined' } })
  return records.retract(chat, session, [message.id])
}

/** Whatever the clocks say, what is written last comes last. */
async function say({ records, session }: Computer, text: string, before: readonly SessionMessage[]) {
  const added = messageOf(session, [text, text], 'user', records.orderOf(chat))
  expect(before.every(({ id }) => id < added.id)).toBe(true)
  await records.appendMessageWithParts(chat, added)
}

/** Only its own computer changes a card, and the latest change counts there at once. */
async function changeAsk({ clock, device, records, session }: Computer, target: string) {
  const askedAt = new Date(Date.now() + clock.ahead)
  await records.ask(chat, session, {
    id: device,
    askedAt,
    askers: [],
    device,
    stage: { is: 'open' },
    kind: 'permission',
    on: 'folder',
    target,
  })
  const { asks = [] } = (await records.read(chat)).chat.sessions.find(({ id }) => id === session) ?? {}
  expect(asks.find(({ id }) => id === device)).toMatchObject({ target })
}

/** Copies one of a computer's files to another, in one of the ways in which sync services do. */
function deliver(from: Computer, to: Computer, random: Random, whole = false) {
  const names = ownFilesOf(from)
  if (!names.length) return
  const name = names[random(names.length)]
  const bytes = readFileSync(path.join(from.dir, name))
  const target = path.join(to.dir, name)
  const way = whole ? 0 : random(7)
  mkdirSync(to.dir, { recursive: true })
  if (way <= 2) replace(target, bytes)
  // Only the beginning, perhaps of an older version.
  else if (way === 3) replace(target, bytes.subarray(0, random(bytes.length + 1)))
  else if (way === 4) fillLater(target, bytes, random)
  // The file is missing for a while.
  else if (way === 5) rmSync(target, { force: true })
  else replace(target.replace('.jsonl', ' (copy).jsonl'), bytes)
}

function replace(target: string, bytes: Uint8Array) {
  writeFileSync(`${target}.part`, bytes)
  renameSync(`${target}.part`, target)
}

/** The file has its full length from the start, but a piece is still missing. */
function fillLater(target: string, bytes: Buffer, random: Random) {
  const holes = Buffer.from(bytes)
  const from = random(bytes.length)
  holes.fill(0, from, from + random(bytes.length - from))
  const file = openSync(target, existsSync(target) ? 'r+' : 'w')
  writeSync(file, holes, 0, holes.length, 0)
  closeSync(file)
}

const ownFilesOf = ({ device, dir }: Computer) =>
  existsSync(dir) ? readdirSync(dir).filter((name) => name.includes(device) && !name.includes('copy')) : []

/** Only its own computer writes a file, and only appends to it. */
function checkOwnFiles(computer: Computer) {
  for (const name of ownFilesOf(computer)) {
    const bytes = readFileSync(path.join(computer.dir, name))
    const before = computer.kept.get(name) ?? Buffer.alloc(0)
    expect(bytes.subarray(0, before.length).equals(before)).toBe(true)
    computer.kept.set(name, bytes)
  }
}

const plain = ({ sessions }: FoldedChat) =>
  sessions.map(({ asks = [], writtenBy, ...session }) => ({
    ...session,
    asks: asks.toSorted((one, other) => (one.id < other.id ? -1 : 1)),
    writers: session.messages.map(({ id }) => writtenBy.get(id)),
  }))

test.for(Array.from({ length: SEEDS }, (_, seed) => seed))(
  'computers that share a chat through a sync service end with the same one (%i)',
  { timeout: 60_000 },
  async (seed) => {
    const random = createRandom(seed)
    const session = StoreId.newSessionId()
    const computers: Computer[] = Array.from({ length: 2 + (seed % 2) }, () => {
      const clock = { ahead: 0 }
      const now = () => new Date(Date.now() + clock.ahead)
      return { ...createComputer({ fsync: false, now }), clock, session, kept: new Map() }
    })
    const [first] = computers
    await startedSession(first.records, session)
    for (const computer of computers.slice(1)) deliver(first, computer, random, true)
    for (let step = 0; step < STEPS; step++) {
      const computer = computers[random(computers.length)]
      const others = computers.filter((other) => other !== computer)
      if (!random(8)) computer.clock.ahead = JUMPS_MS[random(JUMPS_MS.length)]
      const what = random(12)
      if (what < 6) await Promise.all([act(computer, random, step), random(2) ? act(computer, random, step) : undefined])
      else if (what < 11) {
        deliver(others[random(others.length)], computer, random)
        // The news about it may come late, or while the person writes.
        if (random(4)) await Promise.all([computer.records.catchUp(chat), random(2) ? act(computer, random, step) : undefined])
      } else {
        await computer.records.dispose()
        computer.records = computer.open()
      }
      checkOwnFiles(computer)
    }
    for (const from of computers) {
      for (const to of computers) {
        if (from === to) continue
        for (const name of ownFilesOf(from)) replace(path.join(to.dir, name), readFileSync(path.join(from.dir, name)))
      }
    }
    const reads: ReturnType<typeof plain>[] = []
    for (const { errors, records } of computers) {
      await records.catchUp(chat)
      reads.push(plain((await records.read(chat)).chat))
      await records.dispose()
      expect(errors).toEqual([])
    }
    for (const computer of computers) {
      checkOwnFiles(computer)
      reads.push(plain(await foldChatInFolder(computer.dir)))
    }
    for (const read of reads.slice(1)) expect(read).toEqual(reads[0])
    expect(reads[0][0].messages.length).toBeGreaterThan(0)
  },
)
