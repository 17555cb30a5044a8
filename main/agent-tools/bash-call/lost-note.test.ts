/*
 * Feeds `lostNote` a hand-made journal and one real file, and checks the note's lines: what is
 * deleted, what is changed, then what was refused.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { Change } from '../../shell/changes/journal.ts'
import { lostNote } from './lost-note.ts'

test('the agent hears which files it can’t get back, and which a program was kept from emptying', async () => {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'lost-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const at = (name: string) => path.join(folder, name)
  writeFileSync(at('data.db'), 'new')
  // The recorded size is 9, but `data.db` holds the 3 bytes of “new”, so it counts as changed.
  // `gone.iso` is never created, so it counts as deleted.
  const original = { id: '1', size: 9, mode: 0o644, written: 1, lost: 'no room' } as const
  const of = { time: 1, call: 'prt_1' }
  // Two refusals of the same path must give its name once.
  const refused: Change[] = [1, 2].map(() => ({ ...of, refused: at('film.mp4'), lost: 'no room' }))
  const changes: Change[] = [{ ...of, changed: at('data.db'), original }, { ...of, removed: at('gone.iso'), original }, ...refused]
  expect((await lostNote(changes))?.split('\n')).toEqual([
    expect.stringMatching(/^\[Deleted for good.*“gone\.iso”/),
    expect.stringMatching(/^\[Changed for good.*“data\.db”/),
    '[Not overwritten: “film.mp4”, since there is no room to keep a copy of what it holds now. Tell the user, and write to a new file, or rename the old one first.]',
  ])
  // A file that was made has no original to lose.
  expect(await lostNote([{ ...of, made: at('new') }])).toBeUndefined()
})
