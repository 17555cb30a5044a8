/*
 * Checks that noteLeft passes over a file that is only emptied while a program is still at work,
 * and notes its final size later. The places are entered in OwnFiles as changed, noteLeft is
 * stepped through by hand with the last file emptied at a chosen point, and then a look without
 * sandboxes settles everything.
 */
import { closeSync, lstatSync, mkdtempSync, openSync, rmSync, truncateSync, writeFileSync, writeSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { What } from '../journal.ts'
import { idIn, writtenIn } from '../originals.ts'
import { OwnFiles, stampOf } from './own-files.ts'
import type { Sandbox } from './sandboxes.ts'
import { noteLeft } from './settling.ts'
import type { TurnNotes } from './turn-notes.ts'

test.skipIf(process.platform !== 'linux').each([
  ['before', -1],
  ['at first', 0],
  ['then', 1],
])('a file that a program has only emptied when it is looked at is noted as it is left in the end (%s)', (_, step) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'settling-'))
  // This test's own process is listed there, so what it holds open counts as open in the sandbox.
  const processes = openSync('/proc', 'r')
  onTestFinished(() => {
    closeSync(processes)
    rmSync(folder, { recursive: true })
  })
  const files = new OwnFiles()
  // So many that programs are answered in between.
  const places = Array.from({ length: 201 }, (_, index) => path.join(folder, String(index)))
  for (const place of places) {
    writeFileSync(place, 'Old words')
    const is = lstatSync(place, { bigint: true })
    const id = idIn(is)
    files.changed(place, {
      id,
      call: 'prt_1',
      before: { stamp: stampOf(is), original: { id, mode: 0o644, size: 9, written: writtenIn(is) } },
    })
  }
  const noted: What[] = []
  const notes = { files, note: (_call: string, ...what: What[]) => noted.push(...what) } as unknown as TurnNotes
  const look = (running: Sandbox[], between?: (step: number) => void) => {
    // With 201 files and a pause at each 200th, both passes of noteLeft stop once before the last
    // file: between gets 0 in the first pass and 1 in the second.
    const steps = noteLeft(notes, running)
    for (let count = 0; !steps.next().done; count++) between?.(count)
  }
  const last = places.at(-1)!
  let opened = 0
  // The system empties a file before the program has it open.
  if (step < 0) truncateSync(last)
  look([{ processes } as Sandbox], (count) => {
    if (count === step) opened = openSync(last, 'w')
  })
  expect(noted).toEqual([])
  // In the case of -1 nothing was opened during the look, so the file is opened only now.
  opened ||= openSync(last, 'w')
  writeSync(opened, 'New')
  closeSync(opened)
  // Without a running sandbox nothing counts as still open or recent, so the three bytes of "New"
  // are noted.
  look([])
  expect(noted.find((what) => 'left' in what && what.left === last)).toMatchObject({ size: 3 })
})
