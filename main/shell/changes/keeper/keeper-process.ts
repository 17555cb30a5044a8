import { existsSync, readSync } from 'node:fs'
import { Worker } from 'node:worker_threads'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { openReports, waitingFor, WITH_SYSTEM_CALLS } from '../../../base/system-calls.ts'
import { createLookups } from './lookups.ts'
import { ASKED, LISTENER, SLOTS_FILE, tell, TOLD, type KeeperGiven } from './messages.ts'
import { noteCall, type Waits } from './noting.ts'
import type { OwnFile } from './own-files.ts'
import { openSandboxes, type Sandbox } from './sandboxes.ts'
import { isRunning, noteLeft, settleLinks } from './settling.ts'
import type { PutAside, Separating, SlowCopiesServices } from './slow-copies-worker.ts'
import { openSlots, SLOTS } from './slots.ts'
import type { TurnNotes } from './turn-notes.ts'

// The keeper: a process of its own, to which the kernel reports each change before an agent's program makes it. The program waits until it is
// let go on, so this loop is synchronous. It goes on after the app for as long as any program lives.

const { isNext, notKept, store } = JSON.parse(process.argv[2]) as KeeperGiven

const slots = openSlots(SLOTS_FILE)
const reports = openReports(LISTENER, slots.atHand)
const lookups = createLookups(notKept)
const sandboxes = openSandboxes(store, isNext)
const tasks: Generator<void, void>[] = []

/** While there are reports, everything else gets its turn after so many of them. */
const REPORTS_A_TASK = 20
/** How often to look which files long-running programs have closed. Longer each time if they keep them open. */
const [FIRST_LOOK_MS, LAST_LOOK_MS] = [1000, 30_000]
let lookAfterMs = FIRST_LOOK_MS
let looked = Date.now()
/** What a program asked for may have ended a keeper. Then it isn't tried for ever. */
const MOST_BEGUN = 2

let slowCopies: Worker | undefined
function keepOriginals() {
  for (let slot = 0; slot < SLOTS; slot++) if (slots.idOf(slot) !== 0n && slots.takeUp(slot)) answer()
  let [hasApp, living] = [true, sandboxes.all()]
  let wait = waitingFor([LISTENER, ASKED])
  for (let count = 1; ; count++) {
    const waited = wait(tasks.length ? 0 : living.length ? lookAfterMs : -1)
    const [reported, asked] = waited
    if (reported === 'ended') return
    if (reported && reports.next()) answer()
    if (asked === 'readable') readAsked()
    const hadApp = hasApp
    hasApp &&= asked !== 'ended'
    for (let index = 0; index < living.length; index++) {
      if (!waited[index + 2]) continue
      sandboxes.end(living[index])
      tasks.push(settle(living[index].notes))
    }
    if (hadApp !== hasApp || living !== sandboxes.all()) {
      living = sandboxes.all()
      wait = waitingFor([LISTENER, hasApp ? ASKED : NOTHING, ...living.map(({ life }) => life)])
    }
    if (!reported || count % REPORTS_A_TASK === 0) work()
  }
}
/** The system skips these. */
const NOTHING = -1

function answer() {
  const report = slots.read(0)
  let sandbox: Sandbox | undefined
  let held: number | undefined
  try {
    sandbox = sandboxes.of(report.thread)
    if (sandbox) {
      if (slots.begun(0) > MOST_BEGUN) throw new Error('it ended the keeper')
      const waits = noteCall(sandbox, report, lookups)
      if (waits && putAside(sandbox, waits)) {
        held = 'held' in waits ? waits.held : undefined
        return
      }
    }
  } catch (error) {
    // A program that was ended meanwhile changes nothing any more.
    if (existsSync(`/proc/${report.thread}`)) sandbox?.notes.note(sandbox.call, { missed: messageOf(error) })
  } finally {
    lookups.release(held)
  }
  reports.letGoOn(report.id)
  slots.clear(0)
}

/** Leaves a report to the second thread. Returns false if the program can go on now. */
function putAside({ call, notes }: Sandbox, waits: Waits): boolean {
  const { journal } = notes
  if ('copying' in waits && !isCopying(waits.copying)) return false
  const id = slots.idOf(0)
  const slot = slots.putAside()
  if ('copying' in waits) {
    if (slot !== undefined) tellSlowCopies({ slot, journal, call, after: waits.copying.slot })
    return slot !== undefined
  }
  const { file, ...copy } = waits
  if (slot === undefined) {
    notes.note(call, { ...copy.what, original: { ...copy.what.original, lost: 'too slow' } }, ...(copy.moves ? [copy.moves] : []))
    return false
  }
  if (file) file.copying = { slot, id }
  tellSlowCopies({ slot, journal, call, copy })
  return true
}

const isCopying = ({ id, slot }: NonNullable<OwnFile['copying']>) => slots.idOf(slot) === id

function tellSlowCopies(message: PutAside | Separating) {
  const entry = import.meta.filename.endsWith('.ts') ? './slow-copies-worker.ts' : './slow-copies-worker.js'
  const workerData: SlowCopiesServices = { store, listener: LISTENER, slots: SLOTS_FILE, told: TOLD }
  slowCopies ??= new Worker(new URL(entry, import.meta.url), { workerData, execArgv: WITH_SYSTEM_CALLS, trackUnmanagedFds: false })
  slowCopies.postMessage(message)
}

let unread = ''
function readAsked() {
  const read = Buffer.alloc(4096)
  const lines = (unread + read.toString('latin1', 0, readSync(ASKED, read))).split('\n')
  unread = lines.pop() ?? ''
  for (const line of lines) {
    const [count, journal] = line.split(' ')
    const notes = sandboxes.knownNotes(journal)
    if (notes) tasks.push(settle(notes, `${count}\n`))
    else tell(TOLD, `${count}\n`)
  }
}

/** Does what remains once programs have ended, and then says so. */
function* settle(notes: TurnNotes, told?: string): Generator<void, void> {
  const running = sandboxes.all().filter((sandbox) => sandbox.notes === notes && isRunning(sandbox))
  yield* lookAtOpen(notes, running)
  const separate = yield* settleLinks(notes, running)
  if (separate.length) tellSlowCopies({ separate, ...(told !== undefined && { told }) })
  else if (told !== undefined) tell(TOLD, told)
}

function* lookAtOpen(notes: TurnNotes, running: readonly Sandbox[]): Generator<void, void> {
  for (const file of notes.files.open.keys()) if (file.copying && !isCopying(file.copying)) delete file.copying
  yield* noteLeft(notes, running)
}

function work() {
  if (!tasks.length && Date.now() - looked >= lookAfterMs) {
    const notes = new Set(sandboxes.all().map((sandbox) => sandbox.notes))
    const open = Array.from(notes).reduce((sum, { files }) => sum + files.open.size, 0)
    lookAfterMs = open === lastOpen ? Math.min(lookAfterMs * 2, LAST_LOOK_MS) : FIRST_LOOK_MS
    lastOpen = open
    looked = Date.now()
    for (const each of notes)
      tasks.push(
        lookAtOpen(
          each,
          sandboxes.all().filter((sandbox) => sandbox.notes === each),
        ),
      )
  }
  if (tasks[0]?.next().done) tasks.shift()
}
let lastOpen = 0

keepOriginals()
slowCopies?.postMessage('end')
