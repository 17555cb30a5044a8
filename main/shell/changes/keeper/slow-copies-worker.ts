import { closeSync, renameSync, rmSync } from 'node:fs'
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
/** A report that was put aside. `after` is the slot of another one that waits for the same original. */
export type PutAside = { slot: number; journal: string; call: string } & ({ copy: Omit<SlowCopy, 'file'> } | { after: number })
/** Originals that need content of their own. `told` is what to say once that is done. */
export type Separating = { separate: string[]; told?: string }

const { listener, slots: file, store, told: toApp } = workerData as SlowCopiesServices
const slots = openSlots(file)
const { letGoOn } = openReports(listener, slots.atHand)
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
  const done = ('copy' in aside ? keep(aside, aside.copy) : Promise.resolve(copying.get(aside.after)))
    // Such as a disk that is gone.
    .catch(console.error)
    .finally(() => {
      copying.delete(slot)
      letGoOn(id)
      slots.clear(slot)
    })
  copying.set(slot, done)
}

async function keep({ call, journal }: PutAside, { copy, held, links, moves, was, what, withinMs }: Omit<SlowCopy, 'file'>): Promise<void> {
  const { close, note, originals } = openTurnNotes(store, journal)
  const kept = await originals.copy(ofDescriptor(held), copy, was, withinMs)
  closeSync(held)
  if ('copy' in kept) shareCopy(kept.copy, links)
  note(call, { ...what, original: withKept(what.original, kept) }, ...(moves ? [moves] : []))
  close()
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
