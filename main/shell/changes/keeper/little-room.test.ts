/*
 * Fills small tmpfs disks with files of known sizes, runs shell commands in a watched chat or
 * trims the store, and compares the notes and what is left on the disk with what should be kept,
 * refused or dropped. Mounting needs root, hence the tags. A test that wants its chat on a small
 * disk has to mount that first, since the chat's folders are made under TMPDIR. File sizes and
 * disk sizes belong together: changing one can put a test on the other side of a limit.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import {
  existsSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statfsSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { holdJudged, placeInHeldFolder } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { withinCall } from '../../../base/turns/call-context.ts'
import { chat, createChatDisk, grant } from '../../file-system/chat-disk.fixture.ts'
import { changesDir } from '../journal.ts'
import { ownChanges } from '../own-changes.ts'
import { trimStore } from '../disk-room.ts'
import { createWatchedChat, inWords } from './watched.fixture.ts'

const MEGABYTE = 1024 * 1024

/** For one test, what it makes in the folder for temporary files is on a disk of this size. */
function onSmallDisk(megabytes: number): void {
  const disk = mkdtempSync(path.join(os.tmpdir(), 'small-'))
  execFileSync('mount', ['-t', 'tmpfs', '-o', `size=${megabytes}m`, 'none', disk])
  // `os.tmpdir()` reads TMPDIR at each call, so only folders made after this land on the small
  // disk.
  vi.stubEnv('TMPDIR', disk)
  onTestFinished(() => {
    vi.unstubAllEnvs()
    // With `-l` the disk is detached even if something still has a file open there. `spawnSync`
    // doesn't throw if that fails.
    spawnSync('umount', ['-l', disk])
  })
}

test(
  'on a nearly full disk, small files are kept, large ones can be removed, and nothing is emptied that can’t be kept',
  { tags: 'as-root' },
  async () => {
    onSmallDisk(100)
    const { disk, noted, place, run } = await createWatchedChat()
    writeFileSync(place('letter'), 'x'.repeat(MEGABYTE))
    // Letter and film take 31 of the 100 MB, so a second film would still fit by size alone. The
    // refusals below come before the disk is really full.
    writeFileSync(place('film'), 'f'.repeat(30 * MEGABYTE))
    writeFileSync(place('cut'), 'shorter')
    // 20 characters hold `changed letter: `, which has 16, and four of the million of the old
    // text. `refused film` fits whole.
    const words = async () => inWords(await noted(), disk.work).map((each) => each.slice(0, 20))

    expect(await run('echo new > letter')).toEqual({ exitCode: 0, said: '' })
    expect(await words()).toEqual([`changed letter: ${'x'.repeat(4)}`])
    // The last command empties the film twice at once, so the second call may come while the first
    // still waits for its copy.
    for (const emptied of ['echo > film', '/usr/bin/truncate -s 10 film', 'cp letter film', '(echo > film) & echo > film; wait']) {
      const { said } = await run(emptied)
      // The size shows that the refusal came before anything was lost. The command is compared as
      // well, so that a failure tells which one it was.
      expect([emptied, said, statSync(place('film')).size]).toEqual([
        emptied,
        expect.stringContaining('No space left on device'),
        30 * MEGABYTE,
      ])
    }
    // One refusal for each of the first three commands and two for the last make five. A program
    // that tries again may add more.
    expect((await words()).filter((each) => each === 'refused film').length).toBeGreaterThanOrEqual(5)
    const own = withinCall({ changes: { journal: 'ses_1-a', call: 'prt_1' } }, ownChanges)
    await expect(own?.writes(placeInHeldFolder(holdJudged(disk.work), 'film'))).rejects.toThrow('there is no room to keep a copy')

    linkSync(place('film'), place('same film'))
    // This only notes the removal and keeps the original. The name is still there afterwards, or
    // `rmSync` would throw.
    await own?.removes(placeInHeldFolder(holdJudged(disk.work), 'same film'))
    rmSync(place('same film'))

    // None of these takes any room.
    expect(await run('mv cut film && rm film letter')).toEqual({ exitCode: 0, said: '' })
    const removed = (await noted()).flatMap((change) =>
      'removed' in change ? [[path.basename(change.removed), change.original.copy]] : [],
    )
    // The film of 30 MB is the one that `mv` replaced, and the one of 7 bytes is `shorter`, moved
    // there from `cut`. The letter held only `new` when it was removed, but its original is the
    // megabyte from before the first change.
    expect(removed.map(([name, copy]) => [name, copy && statSync(copy).size])).toEqual([
      ['same film', 30 * MEGABYTE],
      ['film', 30 * MEGABYTE],
      ['film', 7],
      ['letter', MEGABYTE],
    ])
  },
)

/**
 * The second way is refused at its first `mv`: a move to the same name with `~` is taken as the
 * start of overwriting.
 */
const SHRINK = {
  'by a new file that takes the place': 'head -c 2000000 $f > new && mv new $f',
  'by moving the old one aside': 'mv $f $f~ && head -c 2000000 $f~ > $f && rm $f~',
}
const shrinkAll = (how: string) => `for f in *.jpg; do ${how} || exit 1; done`

test.each(Object.entries(SHRINK))(
  'pictures are made smaller %s until the disk is nearly full, and none is harmed then',
  { tags: 'as-root' },
  async (_, how) => {
    // 46 pictures of 5 MB take 230 MB and leave about 70. Each smaller one adds 2 MB while its
    // original stays, so the loop has to stop partway.
    onSmallDisk(300)
    const { disk, place, run } = await createWatchedChat()
    for (let each = 10; each < 56; each++) execFileSync('fallocate', ['-l', '5M', place(`${each}.jpg`)])
    const { exitCode, said } = await run(shrinkAll(how))
    expect([exitCode, said]).toEqual([1, expect.stringContaining('No space left on device')])
    const { bavail, bsize } = statfsSync(disk.work)
    expect(bavail * bsize).toBeGreaterThan(45 * MEGABYTE)
    const sizes = readdirSync(disk.work).flatMap((name) => (name.endsWith('.jpg') ? statSync(place(name)).size : []))
    // Both sizes have to occur, and no others: a picture is either done or untouched, never
    // missing or cut off.
    expect([sizes.length, new Set(sizes)]).toEqual([46, new Set([2_000_000, 5 * MEGABYTE])])
  },
)

test.each(Object.entries(SHRINK))(
  'pictures on another disk that is nearly full can all be made smaller %s, which makes room there',
  { tags: 'as-root' },
  async (_, how) => {
    const { disk, noted, run } = await createWatchedChat()
    const at = disk.at('Disk')
    mkdirSync(at)
    execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=100m', 'none', at])
    onTestFinished(() => void spawnSync('umount', ['-l', at]))
    disk.set(chat({ grants: [grant(at)] }))
    // 18 pictures take 90 of the 100 MB. Made smaller they take 36 million bytes, so over 50 MB
    // can only be free if the originals have left this disk.
    for (let each = 10; each < 28; each++) execFileSync('fallocate', ['-l', '5M', path.join(at, `${each}.jpg`)])
    expect(await run(`cd ${at}; ${shrinkAll(how)}`)).toEqual({ exitCode: 0, said: '' })
    const { bavail, bsize } = statfsSync(at)
    expect(bavail * bsize).toBeGreaterThan(50 * MEGABYTE)
    const originals = (await noted()).flatMap((change) => ('removed' in change ? statSync(change.original.copy!).size : []))
    expect(originals).toEqual(Array.from({ length: 18 }, () => 5 * MEGABYTE))
  },
)

test('originals of older replies make way for a new one, the oldest first', { tags: 'as-root' }, async () => {
  onSmallDisk(100)
  const { disk, noted, place, run } = await createWatchedChat()
  const old = ['older', 'old'].map((name, index) => {
    const folder = path.join(disk.machineDir, 'changes/originals', `ses_1-${name}`)
    mkdirSync(folder, { recursive: true })
    writeFileSync(path.join(folder, 'film'), 'f'.repeat(35 * MEGABYTE))
    // Set after the film is written, since a new file in a folder changes the folder's time.
    // `older` gets second 1 and `old` second 2.
    utimesSync(folder, index + 1, index + 1)
    return folder
  })
  writeFileSync(place('photo'), 'p'.repeat(5 * MEGABYTE))
  expect(await run('echo > photo')).toEqual({ exitCode: 0, said: '' })
  const [changed] = await noted()
  expect('changed' in changed && readFileSync(changed.original.copy!).length).toBe(5 * MEGABYTE)
  // Both have to go: without `older` alone, about 60 of the 100 MB would be free.
  expect(old.map((folder) => statSync(folder, { throwIfNoEntry: false }) !== undefined)).toEqual([false, false])
})

test('below 500 MB of free room the oldest go, first what an agent had made', { tags: 'as-root' }, async () => {
  // Four folders of 100 MB leave about 410 MB free, so dropping a single one is enough to pass
  // 500.
  onSmallDisk(810)
  const { machineDir } = createChatDisk()
  // The place in this list sets the age, not the name: `removed/ses_1-new` is older than
  // `removed/ses_1-old`, and both are younger than the originals.
  const kept = ['originals/ses_1-old', 'originals/ses_1-new', 'removed/ses_1-new', 'removed/ses_1-old'].map((name, index) => {
    const folder = path.join(machineDir, 'changes', name)
    mkdirSync(folder, { recursive: true })
    execFileSync('fallocate', ['-l', '100M', path.join(folder, 'film')])
    utimesSync(folder, index + 1, index + 1)
    return folder
  })
  const left = () => kept.flatMap((folder) => (existsSync(folder) ? path.relative(path.join(machineDir, 'changes'), folder) : []))
  await trimStore(changesDir())
  expect(left()).toEqual(['originals/ses_1-old', 'originals/ses_1-new', 'removed/ses_1-old'])
  // Now about 360 MB are free. Dropping the last of `removed` gives 460, which is still too
  // little, so the oldest originals go too and leave 560.
  execFileSync('fallocate', ['-l', '150M', path.join(machineDir, 'more')])
  await trimStore(changesDir())
  expect(left()).toEqual(['originals/ses_1-new'])
})
