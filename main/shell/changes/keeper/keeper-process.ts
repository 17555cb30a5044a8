import { existsSync, readSync } from 'node:fs'
import { Worker } from 'node:worker_threads'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { openReports, waitingFor, WITH_SYSTEM_CALLS } from '../../../base/system-calls.ts'
import { byBytes, createLookups } from './lookups.ts'
import { ASKED, LISTENER, SLOTS_FILE, tell, TOLD, type KeeperGiven } from './messages.ts'
import { noteCall, type Waits } from './noting.ts'
import type { OwnFile } from './own-files.ts'
import { openSandboxes, type Sandbox } from './sandboxes.ts'
import { isRunning, noteLeft, settleLinks } from './settling.ts'
import type { PutAside, Separating, SlowCopiesServices } from './slow-copies-worker.ts'
import { openSlots } from './slots.ts'
import type { TurnNotes } from './turn-notes.ts'

// The keeper: a process of its own, to which the kernel reports each change before an agent's program makes it. The program waits until it is
// let go on, so this loop is synchronous. It goes on after the app for as long as any program lives.

const given = JSON.parse(process.argv[2]) as KeeperGiven
const { isBare = false, isNext, notKept, store } = given

const slots = openSlots(SLOTS_FILE)
const reports = openReports(LISTENER, slots.atHand)
const lookups = createLookups(notKept)
const sandboxes = openSandboxes(store, isNext)
/** `told` is what to say when it is done. */
type Task = { steps: Generator<void, void>; told?: string }
const tasks: Task[] = []

/** While there are reports, everything else gets its turn after so many of them. */
const REPORTS_A_TASK = 20
/** When to look which files programs have closed: once they are quiet, and then ever more rarely, since each look wakes the computer. */
const [QUIET_MS, NEXT_LOOK_MS, LAST_LOOK_MS] = [30, 1000, 30_000]
let quietMs = QUIET_MS
let looked = Date.now()
/** What a program asked for may have ended a keeper. Then it isn't tried for ever. */
const MOST_BEGUN = 2

let slowCopies: Worker | undefined

function keepOriginals() {
  for (const slot of slots.taken()) answerLate(slot)
  let [hasApp, living] = [true, sandboxes.all()]
  let wait = waitingFor([LISTENER, ASKED])
  for (let count = 1; ; count++) {
    const waited = wait(tasks.length ? 0 : living.length ? quietMs : -1)
    const [reported, asked] = waited
    if (reported === 'ended') return finish()
    if (reported && reports.next()) answer()
    if (asked === 'readable') readAsked()
    const hadApp = hasApp
    hasApp &&= asked !== 'ended'
    for (let index = 0; index < living.length; index++) {
      if (!waited[index + 2]) continue
      sandboxes.end(living[index])
      tasks.push({ steps: settle(living[index].notes) })
    }
    if (hadApp !== hasApp || living !== sandboxes.all()) {
      living = sandboxes.all()
      wait = waitingFor([LISTENER, hasApp ? ASKED : NOTHING, ...living.map(({ life }) => life)])
    }
    if (!tasks.length) {
      const isQuiet = !reported && !asked
      if (isQuiet) quietMs = Math.min(Math.max(quietMs * 2, NEXT_LOOK_MS), LAST_LOOK_MS)
      if (isQuiet || (count % REPORTS_A_TASK === 0 && Date.now() - looked > NEXT_LOOK_MS)) look()
    }
    if (!reported || count % REPORTS_A_TASK === 0) work()
  }
}
/** The system skips these. */
const NOTHING = -1

/** No program lives any more, and the app doesn't either. */
function finish() {
  for (const sandbox of sandboxes.all()) {
    sandboxes.end(sandbox)
    tasks.push({ steps: settle(sandbox.notes) })
  }
  while (tasks.length) work()
}

function answerLate(slot: number) {
  slots.takeUp(slot)
  // Its program may have ended meanwhile, or an earlier keeper after it had let that go on.
  if (reports.isWaiting(slots.idOf(0))) answer()
  else slots.clear(0)
}

function answer() {
  const report = slots.read(0)
  let sandbox: Sandbox | undefined
  let held: number | undefined
  let mayGoOn = true
  try {
    sandbox = sandboxes.of(report.thread)
    if (sandbox) {
      if (slots.begun(0) > MOST_BEGUN) throw new Error('it ended the keeper')
      quietMs = QUIET_MS
      if (copying.size) endCopying()
      for (const { notes } of sandboxes.all()) notes.files.see()
      const waits = noteCall(sandbox, report, lookups)
      if (waits !== 'refused' && waits && putAside(sandbox, waits)) {
        held = 'held' in waits ? waits.held : undefined
        return
      }
      // There is no place for one more that waits.
      mayGoOn = waits !== 'refused' && waits?.empties === undefined
    }
  } catch (error) {
    // A program that was ended meanwhile changes nothing any more.
    if (existsSync(`/proc/${report.thread}`)) sandbox?.notes.note(sandbox.call, { missed: messageOf(error) })
  } finally {
    lookups.release(held)
  }
  if (mayGoOn) reports.letGoOn(report.id)
  else reports.refuse(report.id)
  slots.clear(0)
}

/** Leaves a report to the second thread. Returns false if that can't be. */
function putAside({ call, notes }: Sandbox, waits: Waits): boolean {
  const { journal } = notes
  const id = slots.idOf(0)
  const slot = slots.putAside()
  if (slot === undefined) {
    if (waits.empties !== undefined) notes.note(call, { refused: waits.empties, lost: 'too slow' })
    else if ('what' in waits)
      notes.note(call, { ...waits.what, original: { ...waits.what.original, lost: 'too slow' } }, ...(waits.moves ? [waits.moves] : []))
    if ('file' in waits && waits.file) withoutOriginal(notes, waits.file)
    return false
  }
  if ('copying' in waits) {
    const { before, copying: other, empties } = waits.copying
    tellSlowCopies({
      slot,
      journal,
      call,
      after: other?.slot ?? 0,
      original: before?.original.copy ?? '',
      unless: waits.empties ?? empties,
    })
    return true
  }
  const { file, ...copy } = waits
  if (file) {
    file.copying = { slot, id }
    copying.set(file, notes)
  }
  tellSlowCopies({ slot, journal, call, copy })
  return true
}

/** Files whose originals are being copied. */
const copying = new Map<OwnFile, TurnNotes>()

function endCopying() {
  for (const [file, notes] of copying) {
    if (file.copying && slots.idOf(file.copying.slot) === file.copying.id) continue
    delete file.copying
    copying.delete(file)
    if (!existsSync(byBytes(file.before?.original.copy ?? ''))) withoutOriginal(notes, file)
  }
}

/** What a program was kept from emptying is still the person's. */
function withoutOriginal({ files }: TurnNotes, file: OwnFile) {
  if (file.empties !== undefined) files.forget(file)
  else if (file.before) file.before.original = { ...file.before.original, copy: undefined, lost: 'too slow' }
}

function tellSlowCopies(message: PutAside | Separating) {
  const workerData: SlowCopiesServices = { store, listener: LISTENER, slots: SLOTS_FILE, told: TOLD }
  const entry = new URL('./slow-copies-worker.ts', import.meta.url)
  slowCopies ??= new Worker(entry, { workerData, execArgv: WITH_SYSTEM_CALLS, trackUnmanagedFds: false })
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
    if (notes) tasks.push({ steps: settle(notes, `${count}\n`), told: `${count}\n` })
    else tell(TOLD, `${count}\n`)
  }
}

/** Does what remains once programs have ended, and then says so. */
function* settle(notes: TurnNotes, told?: string): Generator<void, void> {
  const running = sandboxes.all().filter((sandbox) => sandbox.notes === notes && isRunning(sandbox))
  yield* lookAtOpen(notes, running)
  const separate = yield* settleLinks(notes, running)
  // The other thread may still be at work on what an earlier task has left to it.
  if (separate.length || slowCopies) tellSlowCopies({ separate, ...(told !== undefined && { told }) })
  else if (told !== undefined) tell(TOLD, told)
}

function* lookAtOpen(notes: TurnNotes, running: readonly Sandbox[]): Generator<void, void> {
  endCopying()
  notes.files.see()
  yield* noteLeft(notes, running)
}

function look() {
  looked = Date.now()
  for (const notes of new Set(sandboxes.all().map((sandbox) => sandbox.notes))) {
    const running = sandboxes.all().filter((sandbox) => sandbox.notes === notes)
    if (notes.files.open.size) tasks.push({ steps: lookAtOpen(notes, running) })
  }
}

function work() {
  const [task] = tasks
  try {
    if (task?.steps.next().done) tasks.shift()
  } catch (error) {
    // Such as a disk that is gone.
    console.error(error)
    tasks.shift()
    if (task?.told !== undefined) tell(TOLD, task.told)
  }
}

/** Keeps nothing. The journals say that something is missing. */
function letAllGoOn() {
  const wait = waitingFor([LISTENER])
  const told = new Set<Sandbox>()
  for (const slot of slots.taken()) {
    reports.letGoOn(slots.idOf(slot))
    slots.clear(slot)
  }
  while (wait(-1)[0] !== 'ended') {
    if (!reports.next()) continue
    try {
      const sandbox = sandboxes.of(slots.read(0).thread)
      if (sandbox && !told.has(sandbox)) sandbox.notes.note(sandbox.call, { missed: 'nothing could be kept' })
      if (sandbox) told.add(sandbox)
    } catch {
      // Whose call it is doesn't matter here.
    }
    reports.letGoOn(slots.idOf(0))
    slots.clear(0)
  }
}

if (isBare) letAllGoOn()
else keepOriginals()
slowCopies?.postMessage('end')
