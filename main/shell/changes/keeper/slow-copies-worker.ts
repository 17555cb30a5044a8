import { closeSync, existsSync, renameSync, rmSync } from 'node:fs'
import { copyFile } from 'node:fs/promises'
import { parentPort, workerData } from 'node:worker_threads'
import { openReports } from '../../../base/system-calls.ts'
import { byBytes, ofDescriptor } from './lookups.ts'
import { tell } from './messages.ts'
import { shareCopy, withKept, type SlowCopy } from './noting.ts'
import { openSlots } from './slots.ts'
import { openTurnNotes } from './turn-notes.ts'

// The keeper's second thread. It copies what is large, and then lets the program go on that asked for the change.

export type SlowCopiesServices = { store: string; listener: number; slots: number; told: number }
/** A report that was put aside. `after` is the slot of another one that waits for the same original, and `unless` what is refused without it. */
export type PutAside = { slot: number; journal: string; call: string } & (
  | { copy: Omit<SlowCopy, 'file'> }
  | { after: number; original: string; unless: string | undefined }
)
/** Originals that need content of their own. `told` is what to say once that is done. */
export type Separating = { separate: string[]; told?: string }

const { listener, slots: file, store, told: toApp } = workerData as SlowCopiesServices
const slots = openSlots(file)
const { letGoOn, refuse } = openReports(listener, slots.atHand)
const copying = new Map<number, Promise<void>>()
let separated = Promise.resolve()

parentPort?.on('message', (asked: PutAside | Separating | 'end') => {
  if (asked === 'end') parentPort?.close()
  else if ('separate' in asked) separated = separated.then(() => separate(asked))
  else putAside(asked)
})

function putAside(aside: PutAside) {
  const { slot } = aside
  const id = slots.idOf(slot)
  const done = ('copy' in aside ? keep(aside, aside.copy) : afterOther(aside))
    .catch((error: unknown) => {
      // Such as a disk that is gone.
      console.error(error)
      return true
    })
    .then((mayGoOn) => {
      copying.delete(slot)
      if (mayGoOn) letGoOn(id)
      else refuse(id)
      slots.clear(slot)
    })
  copying.set(slot, done)
}

/** Returns false if the call must not be made. */
async function keep({ call, journal }: PutAside, slow: Omit<SlowCopy, 'file'>): Promise<boolean> {
  const { copy, empties, held, links, moves, was, what, withinMs } = slow
  const { close, note, originals } = openTurnNotes(store, journal)
  const kept = await originals.copy(ofDescriptor(held), copy, was, withinMs)
  closeSync(held)
  if ('copy' in kept) shareCopy(kept.copy, links)
  const isRefused = 'lost' in kept && empties !== undefined
  if (isRefused) note(call, { refused: empties, lost: kept.lost })
  else note(call, { ...what, original: withKept(what.original, kept) }, ...(moves ? [moves] : []))
  close()
  return !isRefused
}

async function afterOther({ after, call, journal, original, unless }: Extract<PutAside, { after: number }>): Promise<boolean> {
  await copying.get(after)
  if (unless === undefined || existsSync(byBytes(original))) return true
  const { close, note } = openTurnNotes(store, journal)
  note(call, { refused: unless, lost: 'no room' })
  close()
  return false
}

async function separate({ separate: copies, told }: Separating): Promise<void> {
  for (const copy of copies) {
    await copyFile(byBytes(copy), byBytes(`${copy}+`)).then(
      () => renameSync(byBytes(`${copy}+`), byBytes(copy)),
      () => rmSync(byBytes(`${copy}+`), { force: true }),
    )
  }
  if (told !== undefined) tell(toApp, told)
}
