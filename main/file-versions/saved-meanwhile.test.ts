/*
 * Checks that restoring a version or undoing a reply loses nothing that somebody else saves at the
 * same moment. The first two tests let a turn edit a set of letters, start a second program that
 * saves in the same files, and keep restoring or undoing until it stops. The last one leaves out
 * the turn and the other program: it drives the hooks for an app's own writes by hand and reads
 * the journal back.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { holdJudged, placeInHeldFolder } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { expect, test } from 'vitest'
import { startSaving } from '../base/files/saving-program.fixture.ts'
import { withinCall } from '../base/turns/call-context.ts'
import { changesIn } from '../shell/changes/journal.ts'
import { ownChanges } from '../shell/changes/own-changes.ts'
import { createChatDisk } from '../shell/file-system/chat-disk.fixture.ts'
import { readCopy } from './keep-version.ts'
import { restoreFileVersion } from './restore.ts'
import { openPrograms } from './undo/programs.fixture.ts'
import { stepsBack } from './turn-end/steps-back.ts'
import { versionRecords } from './version-records.ts'

test('what another program saves while versions are restored stays in the file or becomes a version', async () => {
  const programs = await openPrograms()
  const { chatId } = programs.turns
  try {
    const names = Array.from({ length: 12 }, (_, index) => `letter ${index}.md`)
    for (const name of names) writeFileSync(programs.at(name), 'Dear Ann,\n')
    await programs.turn(`sed -i 's/Ann/Mr Smith/' *.md`)
    const found = (await versionRecords(chatId)).filter(({ kind }) => kind === 'original')
    const program = startSaving(names.map(programs.at), 1000)
    let restored = 0
    // Goes round the originals for as long as the other program saves, so with twelve records the
    // thirteenth restore takes the first file again.
    for (let next = 0; program.isSaving(); next++) {
      const { copy = '', file } = found[next % found.length]
      await restoreFileVersion({ chatId, copy, file })
      restored++
    }
    // A text that a restore replaced counts as kept if some version holds it, so the readable
    // copies are handed to the check too.
    const versions = (await versionRecords(chatId)).flatMap(({ copy, hash }) => {
      const kept = copy === undefined ? undefined : readCopy({ copy, hash })
      return kept ? [Buffer.from(kept).toString('utf8')] : []
    })
    expect(program.vanished(versions)).toEqual([])
    // Without enough restores during the saving, the check above would prove nothing.
    expect(restored).toBeGreaterThan(10)
  } finally {
    await programs.close()
  }
})

test('while a reply is undone, nothing that another program saves in its files is overwritten', async () => {
  const programs = await openPrograms()
  try {
    const names = Array.from({ length: 20 }, (_, index) => `letter ${index}.md`)
    for (const name of names) writeFileSync(programs.at(name), 'Dear Ann,\n\nHow are you?\n\n')
    const reply = await programs.turn(`sed -i 's/Ann/Mr Smith/' *.md`)
    const program = startSaving(names.map(programs.at), 500)
    // An undo may fail while the files keep changing, and the next round tries again. The one
    // after the loop has to succeed.
    while (program.isSaving()) await reply.undo().catch(() => undefined)
    expect(program.vanished()).toEqual([])
    // What had to stay for now goes back once nobody saves there any more.
    await reply.undo()
    expect(program.vanished()).toEqual([])
    const texts = names.map((name) => readFileSync(programs.at(name), 'utf8'))
    expect(texts.filter((text) => text.startsWith('Dear Ann,')).length).toBeGreaterThan(10)
  } finally {
    await programs.close()
  }
})

test('what somebody saves before the second attempt at an edit comes back with Undo', async () => {
  const disk = createChatDisk()
  const file = disk.write(path.join(disk.work, 'letter.md'), 'Dear Ann,')
  const place = placeInHeldFolder(holdJudged(disk.work), 'letter.md')
  const own = withinCall({ changes: { journal: 'ses_1-a', call: 'prt_1' } }, ownChanges)
  const tried = await own?.writes(place)
  writeFileSync(file, 'Dear Ann, see you soon')
  // The first attempt ends without a write, so what it noted must not stand for the file's old
  // content once somebody has saved in between.
  tried?.(false)
  const done = await own?.writes(place)
  writeFileSync(file, 'Dear Bob, see you soon')
  done?.()
  const [step] = await stepsBack((await changesIn('ses_1-a')).changes)
  expect(readFileSync(step.was?.copy ?? '', 'utf8')).toBe('Dear Ann, see you soon')
})
