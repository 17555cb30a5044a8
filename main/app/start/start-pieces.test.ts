/*
 * Tests the pieces of an app launch one at a time. The steps take their clock, storage and outside
 * calls as arguments, so the tests hand in small closures over local variables and afterwards
 * compare those variables with what is expected; the last test works on real temporary folders
 * instead. The two draft tests share a pattern: `watch` hands over its listener, through which the
 * test sends snapshots, and `apply` changes the list that the test keeps.
 */
import { cpSync, mkdirSync, mkdtempSync, renameSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { expect, test, vi } from 'vitest'
import { applyDraftOps, type Draft, type DraftOp } from '../../../src/shared/drafts.ts'
import { settled } from '../../../tests/windows/open-window.ts'
import { PlainError } from '../../base/plain-error.ts'
import { publisher } from '../../base/publisher.ts'
import type { Arrivals } from '../../draft-files/arriving.ts'
import { SEND_FRESH_MS, startSendingAskedDrafts } from './asked-drafts.ts'
import { adoptFinderViewOnce } from './finder-view.ts'
import { settleInterruptedSends } from './interrupted-sends.ts'
import { chooseLaunchDeviceId } from './launch-device.ts'
import { openMachineState, type MachineState } from './machine-state.ts'
import { getNetworkStatus, startNetworkStatus } from './network-status.ts'

test('a launch writes with this computer’s own id, or with a separate one if another process is running', async () => {
  let stored: ReturnType<MachineState['all']> = {}
  const state = { all: () => stored, change: (change: typeof stored) => void (stored = { ...stored, ...change }) }
  // Leaving out `machine` stands for a hardware id that can't be read, and a `pid` for another
  // running process. All calls share `stored`, so their order matters.
  const choose = (machine: string | undefined, pid: number | null = null) =>
    chooseLaunchDeviceId({
      state,
      holder: () => pid,
      readId: async () => (machine === undefined ? { kind: 'unreadable', why: 'no tool' } : { kind: 'read', id: machine }),
    })
  const first = await choose('machine-1')
  expect([await choose('machine-1'), await choose(undefined), stored.deviceId]).toEqual([first, first, first])
  // The launch beside process 77 gets an id that differs from the stored one and doesn't overwrite
  // it, so the computer's own id stays for later launches.
  expect([first, stored.deviceId]).not.toContain(await choose('machine-1', 77))
  expect(stored.deviceId).toBe(first)
  // The user-data folder was copied.
  expect(await choose('machine-2')).not.toBe(first)
})

const CHAT = '2026-10-14-plans-x1' as ChatId
/**
 * Far enough from zero that a draft with `updatedAt: 0` is ten times `SEND_FRESH_MS` old, while
 * one with `NOW - 1` is a millisecond old.
 */
const NOW = 10 * SEND_FRESH_MS
test('a send that was interrupted is done if its message exists, and otherwise becomes a draft again', async () => {
  const startedAt = 1000
  // `sendingTo` is the claim under test. The default `updatedAt` of 1 lies before `startedAt`, so
  // the claim counts as left by an earlier run; a claim from exactly 1000 belongs to this run.
  const claimed = (id: string, updatedAt = 1): Draft => ({ id, words: id, createdAt: 0, updatedAt, chatId: CHAT, sendingTo: CHAT })
  let drafts = [claimed('there'), claimed('missing'), claimed('unreadable'), claimed('sent by this run', startedAt)]
  // The clock was wrong when this was written, and has been set back since.
  drafts.push(claimed('of tomorrow', Date.now() + 86_400_000))
  let tell: (snapshot: { areAllHere: boolean; drafts: Draft[] }) => void = () => {}
  const ended = settleInterruptedSends({
    apply: (ops) => void (drafts = applyDraftOps(drafts, ops)),
    async isSent(_chatId, { id }) {
      // A failed lookup doesn't tell whether the message exists, so the claim has to stay:
      // releasing it could send the message twice.
      if (id === 'unreadable') throw new Error('The records cannot be read')
      return id === 'there'
    },
    startedAt,
    watch: (listener) => ((tell = listener), () => (tell = () => {})),
  })
  // An incomplete snapshot must not use up the settling, because the claims only appear in the
  // next one.
  tell({ areAllHere: false, drafts: [] })
  tell({ areAllHere: true, drafts })
  await settled()
  // The draft `there` is gone because its message exists. `false` marks a draft that was released
  // and can be edited or sent again.
  expect(drafts.map(({ id, sendingTo }) => [id, sendingTo !== undefined])).toEqual([
    ['missing', false],
    ['unreadable', true],
    ['sent by this run', true],
    ['of tomorrow', false],
  ])
  ended()
})

const SEEN_BEFORE = 'asked an hour ago'
const NO_MODEL = ['No model is chosen here.']
// The columns are the case, what its draft changes, the types of the applied operations in order,
// the messages handed to `send`, and what `told` collects.
test.each<[string, Partial<Draft>, string[], unknown[], unknown[]?]>([
  ['a reply', { chatId: CHAT, projectId: 'p' }, ['claim', 'sent'], [{ chatId: CHAT, draftId: 'd', words: 'Go on' }]],
  ['a new chat’s first message', { projectId: 'p' }, ['claim', 'sent'], [{ chatId: CHAT, draftId: 'd', words: 'Go on', projectId: 'p' }]],
  ['one that a sync service brought late', { chatId: CHAT, updatedAt: 0 }, ['claim', 'sent'], [expect.anything()]],
  ['one that waited while the app was closed', { id: SEEN_BEFORE }, ['update'], [], ['This computer couldn’t send it in time.']],
  ['one that was sent before', { id: 'again' }, ['update'], []],
  ['one without words', { words: ' ' }, ['update'], []],
  ['one without a model', { words: 'no model' }, ['update'], [], NO_MODEL],
  ['a reply that fails', { chatId: CHAT, words: 'fail' }, ['claim', 'release', 'update'], [expect.anything()], ['Something went wrong.']],
  ['a first message that fails', { words: 'fail' }, ['claim', 'release', 'update'], [expect.anything()], ['Something went wrong.', CHAT]],
  ['one on its way', { sendingTo: CHAT }, [], []],
  ['one asked of another computer', { sendOn: 'other' }, [], []],
])('a draft that another device asked this one to send: %s', async (_what, given, ops, sends, troubles = []) => {
  const device = newDeviceId()
  const { applied, drafts, sent, tell, told } = startAsked(
    { id: 'd', words: 'Go on', createdAt: 0, updatedAt: NOW - 1, sendOn: device, ...given },
    device,
  )
  // Several snapshots in a row are sent only once.
  for (let times = 0; times < 3; times++) tell(drafts())
  await settled()
  // Waits for the expected operations, then sends the resulting drafts once more, so that an
  // operation too many would show up in the comparison.
  await vi.waitUntil(() => applied.length >= ops.length)
  tell(drafts())
  await settled()
  expect([applied, sent, told]).toEqual([ops, sends, troubles])
})

/** Sends drafts on a clock of its own. */
function startAsked(draft: Draft, deviceId: string, readFolder?: (seconds: number) => Arrivals) {
  let held = [draft]
  let now = NOW
  let tell: (snapshot: { areAllHere: boolean; drafts: Draft[] }) => void = () => {}
  const applied: string[] = []
  const sent: unknown[] = []
  // Holds both the reasons from `tellUnsent` and the chat ids from `dropChat`. A first message
  // that fails therefore gives its reason and then `CHAT`, the chat that was started for it.
  const told: unknown[] = []
  startSendingAskedDrafts({
    apply(batch: DraftOp[]) {
      applied.push(...batch.map(({ type }) => type))
      held = applyDraftOps(held, batch)
      // Every change comes back as a snapshot at once, so the sender also has to cope with hearing
      // its own claims.
      tell({ areAllHere: true, drafts: held })
    },
    deviceId,
    keepTold: () => {},
    dropChat: async (chatId) => void told.push(chatId),
    async findModel() {
      // The words of a `PlainError` reach the person, with a full stop added. The ordinary error
      // thrown in `send` becomes “Something went wrong.” instead.
      if (draft.words === 'no model') throw new PlainError('No model is chosen here')
    },
    now: () => now,
    // Moves the clock without waiting, so two minutes of pauses pass at once and `secondsPassed`
    // is exactly the sum of the pauses.
    pause: async (ms) => void (now += ms),
    ...(readFolder && { readFolder: async () => readFolder((now - NOW) / 1000) }),
    requests: {
      // Freshness follows the time given here, not `updatedAt`: a draft that synced late is seen
      // `now` and goes out, while one seen an hour ago is refused. `undefined` stands for a
      // request that was dealt with before.
      seen: async ({ id }) => (id === 'again' ? undefined : id === SEEN_BEFORE ? now - 3_600_000 : now),
      done: async () => {},
    },
    async send(message) {
      // Recorded before the failure, so a failed attempt counts as a send too.
      sent.push(message)
      if (message.words === 'fail') throw new Error('No model')
    },
    startChat: async () => CHAT,
    tellUnsent: (_draft, reason) => void told.push(reason),
    watch: (listener) => ((tell = listener), () => {}),
  })
  return {
    applied,
    drafts: () => held,
    secondsPassed: () => (now - NOW) / 1000,
    sent,
    tell: (drafts: Draft[]) => tell({ areAllHere: true, drafts }),
    told,
  }
}

// `readFolder` gets the seconds since the start. In the second case the files are complete and the
// state changes at 30, and ten still seconds make 40. In the third they never finish arriving, so
// the limit of 120 applies.
test.each<[string, (seconds: number) => Arrivals, number]>([
  ['has been still for ten seconds', () => ({ isArriving: false, state: 'photo' }), 10],
  ['has all its files', (seconds) => ({ isArriving: seconds < 30, state: seconds < 30 ? '' : 'photo' }), 40],
  ['has waited two minutes for the rest of one', () => ({ isArriving: true, state: 'photo' }), 120],
])('a message from a phone is sent once it %s', async (_when, readFolder, seconds) => {
  const device = newDeviceId()
  const draft = { id: 'd', words: 'Look', createdAt: 0, updatedAt: 0, sendOn: device, folder: '/drafts/one' }
  const { applied, secondsPassed, tell } = startAsked(draft, device, readFolder)
  tell([draft])
  await vi.waitUntil(() => applied.includes('sent'))
  expect(secondsPassed()).toBe(seconds)
})

test('the network status only reports real changes and the reconnection', () => {
  const ground = { isOnline: true, platformAnswers: true }
  let check = () => {}
  const told = vi.fn<() => void>()
  const onBackOnline = vi.fn<() => void>()
  // Subscribed before the start, so a report of the initial status would be counted too.
  publisher.subscribe('network.status.updated', told)
  startNetworkStatus({
    onBackOnline,
    environment: { TESSELWICK_NETWORK_STATUS: 'offline' },
    isPackaged: true,
    isOnline: () => ground.isOnline,
    followPlatform: (onChange) => ((check = onChange), () => ground.platformAnswers),
    onWake() {},
  })
  // Changes the ground, runs the check that the platform would trigger, and then reads the status,
  // in that order.
  const after = (change: Partial<typeof ground>) => (Object.assign(ground, change), check(), getNetworkStatus())
  // The first `online` and the second `offline` change nothing, which leaves three reports:
  // offline, unreachable, online. The first result also shows that a packaged app ignores the
  // environment's `offline`.
  expect([after({}), after({ isOnline: false }), after({ platformAnswers: false }), after({ isOnline: true }), after({ platformAnswers: true })]).toEqual([
    'online', 'offline', 'offline', 'unreachable', 'online',
  ]) // prettier-ignore
  expect([told.mock.calls.length, onBackOnline.mock.calls.length]).toEqual([3, 1])
})

test('Files takes over the Finder’s layout once, on a Mac', async () => {
  let kept: string | undefined
  const store = { get: () => kept, set: (layout: string) => void (kept = layout) }
  const answering =
    (stdout: string): RunProgram =>
    async () => ({ code: 0, signal: null, stdout, stderr: '', timedOut: false, truncated: false })
  await adoptFinderViewOnce({ platform: 'linux', run: answering('clmv\n'), kept: store })
  // An unknown layout keeps nothing, so a later launch can still take one over.
  await adoptFinderViewOnce({ platform: 'darwin', run: answering('new!\n'), kept: store })
  expect(kept).toBeUndefined()
  await adoptFinderViewOnce({ platform: 'darwin', run: answering('clmv\n'), kept: store })
  // `columns` is already kept, so this other answer no longer counts.
  await adoptFinderViewOnce({ platform: 'darwin', run: answering('icnv\n'), kept: store })
  expect(kept).toBe('columns')
})

test('a copied user-data folder gets a new device id, and a moved one keeps its id', () => {
  const root = mkdtempSync(path.join(tmpdir(), 'machine-state-'))
  const [first, copy, moved] = ['first', 'copy', 'moved'].map((name) => path.join(root, name))
  mkdirSync(first)
  openMachineState(first).change({ deviceId: 'dev_1', hardwareId: 'h' })
  expect(openMachineState(first).all()).toMatchObject({ deviceId: 'dev_1', hardwareId: 'h' })
  cpSync(first, copy, { recursive: true })
  // The copy is opened while the original still exists. It loses both ids and records only its own
  // folder, so two folders never share a device id.
  expect(openMachineState(copy).all()).toEqual({ folder: copy })
  renameSync(first, moved)
  expect(openMachineState(moved).all()).toEqual({ deviceId: 'dev_1', folder: moved, hardwareId: 'h' })
})
