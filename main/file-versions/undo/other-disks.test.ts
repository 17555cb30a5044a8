/*
 * Runs Undo for replies that worked on a disk of their own, through mounting, pulling out,
 * reconnecting and a simulated power cut. Each test fills the disk, records its texts, lets a
 * reply change it and expects the same texts after the undo. The tests tagged `as-root` really
 * mount something and grant the chat access to the mount, while the one without the tag only
 * renames a plain folder.
 */
import { mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest'
import { addGrant } from '../../permissions/grants/chat-grants.ts'
import { DISKS, mountDisk, sh } from '../../shell/changes/keeper/disks.fixture.ts'
import { openPrograms, type Programs } from './programs.fixture.ts'

let programs: Programs
beforeEach(async () => {
  programs = await openPrograms()
})
afterEach(() => programs.close())

/**
 * Maps relative paths to texts and skips what is under a `.Trash` folder, as removed files can be
 * on the same disk. Folders themselves don't show up, so an empty one goes unnoticed here.
 */
const textsIn = (folder: string) =>
  Object.fromEntries(
    readdirSync(folder, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile() && !entry.parentPath.includes('.Trash'))
      .map(({ name, parentPath }) => path.join(parentPath, name))
      .toSorted()
      .map((file) => [path.relative(folder, file), readFileSync(file, 'utf8')]),
  )

test.each(Object.keys(DISKS) as (keyof typeof DISKS)[])(
  'all that a reply has removed, changed or moved on a disk with %s comes back',
  { tags: 'as-root' },
  async (kind) => {
    const disk = programs.at('Disk')
    mountDisk(kind, disk)
    await addGrant(programs.turns.chatId, { path: disk, source: 'card' })
    // Each subvolume is like a disk of its own.
    sh(kind === 'btrfs' ? 'btrfs subvolume create Invoices' : 'mkdir Invoices', disk)
    for (let number = 1; number <= 12; number++) writeFileSync(path.join(disk, `Invoices/${number}.txt`), `Invoice ${number}\n`)
    writeFileSync(path.join(disk, 'letter.txt'), 'Hello\n')
    const was = textsIn(disk)
    const reply = await programs.turn(
      'cd Disk/Invoices && rm 1.txt 2.txt 3.txt 4.txt 5.txt 6.txt 7.txt 8.txt 9.txt 10.txt 11.txt',
      'cd Disk && sed -i s/12/13/ Invoices/12.txt && mv Invoices/12.txt last.txt && rm letter.txt',
    )
    // Eleven invoices and the letter are gone, and the twelfth had 12 replaced by 13 before it was
    // moved. `Invoices` is empty by now, so it isn't in the result.
    expect(textsIn(disk)).toEqual({ 'last.txt': 'Invoice 13\n' })
    expect((await reply.undo()).refused).toEqual([])
    expect(textsIn(disk)).toEqual(was)
  },
)

const COMMANDS = [
  'cd Disk && mkdir sorted && mv 1.txt 2.txt sorted && rm 3.txt && rm -r old',
  'cd Disk && sed -i s/4/four/ 4.txt && sed -i s/four/IV/ 4.txt && echo new > 5.txt && echo new > new.txt',
]
const fill = (disk: string) => {
  mkdirSync(path.join(disk, 'old'))
  for (const name of ['1.txt', '2.txt', '3.txt', '4.txt', '5.txt', 'old/6.txt']) writeFileSync(path.join(disk, name), `${name}\n`)
}

test('all that a reply did on a disk that was pulled out before it ended can be undone once the disk is back', async () => {
  const [disk, away] = [programs.at('Disk'), `${programs.folder}-away`]
  mkdirSync(disk)
  fill(disk)
  // The names are compared too, because `textsIn` alone would miss a leftover empty `sorted`.
  const state = () => [readdirSync(disk, { recursive: true, encoding: 'utf8' }).toSorted(), textsIn(disk)]
  const was = state()
  // `cd ..` leads back out of `Disk`, since each of the commands enters it anew. The final `true`
  // gives the reply one more command while the disk is away.
  const reply = await programs.turn(COMMANDS.join(' && cd .. && '), () => renameSync(disk, away), 'true')
  renameSync(away, disk)
  expect((await reply.undo()).refused).toEqual([])
  expect(state()).toEqual(was)
})

test('while a disk isn’t connected, Undo says so, and all goes back once it is', { tags: 'as-root' }, async () => {
  const [disk, kept] = [programs.at('Disk'), `${programs.folder}-kept`]
  for (const folder of [disk, kept]) mkdirSync(folder)
  // The second mount keeps the tmpfs alive. Its files are only in memory and would be gone with
  // the last unmount.
  sh(`mount -t tmpfs disk '${disk}'; mount --bind '${disk}' '${kept}'`)
  onTestFinished(() => void sh(`umount -l '${disk}' '${kept}'`))
  await addGrant(programs.turns.chatId, { path: disk, source: 'card' })
  fill(disk)
  const was = textsIn(disk)
  const reply = await programs.turn(...COMMANDS)
  sh(`umount '${disk}'`)
  const { back, stay = [] } = (await reply.offer()) ?? {}
  expect([back, new Set(stay.map(({ reason }) => reason))]).toEqual([[], new Set(['Its disk isn’t connected'])])
  sh(`mount --bind '${kept}' '${disk}'`)
  expect((await reply.undo()).refused).toEqual([])
  expect(textsIn(disk)).toEqual(was)
})

test('a power cut right after an undo of many files leaves them as they came back', { tags: 'as-root' }, async () => {
  const disk = programs.at('Disk')
  mountDisk('ext4', disk)
  await addGrant(programs.turns.chatId, { path: disk, source: 'card' })
  for (let number = 0; number <= 100; number++) writeFileSync(path.join(disk, `${number}.txt`), 'Hello')
  const was = textsIn(disk)
  const reply = await programs.turn(`cd Disk && sed -i s/Hello/Bye/ *.txt`)
  // Puts the reply's changes on the disk. There is no such sync after the undo, as it would hide
  // whatever Undo itself hasn't written out.
  sh(`sync -f ${disk}`)
  await reply.undo()
  const left = `${disk} after`
  mkdirSync(left)
  // Copies the image behind the mount while it is still mounted. What the file system holds only
  // in memory is missing from the copy, as after a power cut.
  sh(`cp $(losetup -nO BACK-FILE $(findmnt -no SOURCE ${disk})) left.img; mount left.img '${left}'`, programs.folder)
  onTestFinished(() => void sh(`umount '${left}'`))
  expect(textsIn(left)).toEqual(was)
})
