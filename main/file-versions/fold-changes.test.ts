/*
 * Checks by random trial that the noted changes, folded together, are enough to bring a folder
 * back to its first state. For each seed, a program does up to 25 acts in a new folder and notes
 * its changes. These are folded in the order they were made, turned into steps back and carried
 * out, and the result is compared with the state recorded at the start.
 */
import { chmodSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { atPlace } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { expect, onTestFinished, test } from 'vitest'
import { randomFrom } from '../files/actions/random-actions.fixture.ts'
import type { Change } from '../shell/changes/journal.ts'
import { FoldedChanges, stepsBack } from './fold-changes.ts'
import { createNotingProgram, type NotingProgram } from './noting-program.fixture.ts'
import { stateOf } from './undo/programs.fixture.ts'
import { takeBack } from './undo/take-back.ts'

function openFolder() {
  const root = mkdtempSync(path.join(os.tmpdir(), 'fold-'))
  onTestFinished(() => rmSync(root, { recursive: true, force: true }))
  const folder = path.join(root, 'folder')
  // The folder called empty gets no files, so that moving or losing a folder without content is
  // tried too.
  for (const each of ['x/deep', 'y', 'empty']) mkdirSync(path.join(folder, each), { recursive: true })
  for (const each of ['.', 'x', 'x/deep', 'y']) for (const name of 'ab') writeFileSync(path.join(folder, each, name), `old ${each}/${name}`)
  symlinkSync('a', path.join(folder, 'x/link'))
  chmodSync(path.join(folder, 'y/a'), 0o640)
  const changes: Change[] = []
  const program = createNotingProgram({
    folder,
    note: (what) => void changes.push({ ...what, call: 'call', time: Date.now() }),
    store: path.join(root, 'store'),
  })
  return { changes, folder, program }
}

/**
 * UNDO_SEED takes a range such as "3-9", or a single seed: "7" gives no second number, so LAST
 * becomes 7 as well and only that one runs.
 */
const [FIRST, LAST = FIRST] = (process.env.UNDO_SEED ?? '1-40').split('-').map(Number)

test('whatever programs do to a folder, what it comes to is enough to take it back exactly', async () => {
  for (let seed = FIRST; seed <= LAST; seed++) {
    const random = randomFrom(seed)
    const { changes, folder, program } = openFolder()
    const was = stateOf(folder)
    const did: string[] = []
    // Many of these places don't exist at first, and z is missing altogether, so acts also meet
    // absent files and folders.
    const place = () => `${random.of(['.', 'x', 'y', 'x/deep', 'z', 'empty'])}/${random.of(['a', 'b', 'c', 'deep', 'link'])}`
    const top = () => random.of(['x', 'y', 'z', 'empty', 'x/deep', 'y/new'])
    for (let count = 0; count < 25; count++) {
      const [one, other, folderOne, folderOther] = [place(), place(), top(), top()]
      const acts: [string, (does: NotingProgram) => unknown][] = [
        [`write ${one}`, (does) => does.write(one, `new ${count}`)],
        [`save ${one}`, (does) => does.save(one, `new ${count}`)],
        [`remove ${one}`, (does) => does.remove(one)],
        [`move ${one} ${other}`, (does) => does.move(one, other)],
        [`move ${folderOne} ${folderOther}`, (does) => does.move(folderOne, folderOther)],
        [`remove ${folderOne}`, (does) => does.remove(folderOne)],
        [`make ${folderOne}`, (does) => does.makeFolder(folderOne)],
        [`link ${one}`, (does) => does.link(one, 'b')],
        [`permit ${one}`, (does) => does.permit(one, 0o700)],
      ]
      const [name, act] = random.of(acts)
      // An act that throws is left out of `did`, so the list shown on failure has only those that
      // went through.
      try {
        act(program)
        did.push(name)
      } catch {
        // The folder around it isn't there.
      }
    }
    const folded = new FoldedChanges()
    for (const change of changes) folded.add(change)
    // `judge` accepts every place, as permissions are not what is tested here. Links are not
    // followed, so x/link is treated as a link.
    await takeBack(folder, stepsBack(folded.touched), (at, work) => atPlace(at, { follow: false, judge: () => {} }, work))
    expect(stateOf(folder), `seed ${seed}:\n${did.join('\n')}`).toEqual(was)
  }
})
