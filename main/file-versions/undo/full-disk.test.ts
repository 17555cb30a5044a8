import { execFileSync, spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, statfsSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { notedHere } from '../../base/noted-here.ts'
import { addGrant } from '../../permissions/grants/chat-grants.ts'
import { openPrograms } from './programs.fixture.ts'

test(
  'a reply whose changes couldn’t be noted, since the disk was full, can be undone once there is room',
  { tags: 'as-root' },
  async () => {
    const programs = await openPrograms()
    const notes = notedHere('files')
    mkdirSync(notes, { recursive: true })
    const giveRoom = (size: string, ...how: string[]) =>
      execFileSync('mount', ['-t', 'tmpfs', '-o', [...how, `size=${size}`].join(','), 'none', notes])
    giveRoom('16k')
    onTestFinished(async () => {
      await programs.close()
      spawnSync('umount', ['-l', notes])
    })
    const names = Array.from({ length: 40 }, (_, number) => `${number}.jpg`)
    for (const name of names) writeFileSync(programs.at(name), `large ${name}`)
    const was = programs.all()
    const reply = await programs.turn('for n in {0..39}; do echo small > $n.jpg; done')
    const stay = [{ name: 'What this reply changed', reason: 'The disk is full' }]
    expect(await reply.offer()).toEqual({ messageId: reply.messageId, back: [], stay, isUndone: false })
    giveRoom('10m', 'remount')
    expect(await reply.offer()).toMatchObject({ back: names.map(() => ({})), stay: [] })
    await reply.undo()
    expect(programs.all()).toEqual(was)
  },
)

test('copies leave enough room on a small disk to undo the reply', { tags: 'as-root' }, async () => {
  const disk = mkdtempSync(path.join(os.tmpdir(), 'small-'))
  execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=95m', 'none', disk])
  vi.stubEnv('TMPDIR', disk)
  const programs = await openPrograms()
  onTestFinished(async () => {
    await programs.close()
    vi.unstubAllEnvs()
    spawnSync('umount', ['-l', disk])
  })
  const free = () => statfsSync(disk).bavail * statfsSync(disk).bsize
  for (let number = 0; number < 100; number++) writeFileSync(programs.at(`${number}.jpg`), `${number}`.padEnd(300_000))
  const was = programs.all()
  const reply = await programs.turn('for n in {0..99}; do echo small > $n.jpg; done')
  expect(free()).toBeGreaterThan(48 * 1024 ** 2)
  expect((await reply.undo()).refused).toEqual([])
  expect(programs.all()).toEqual(was)
})

/** Mounts a small second disk in the person's home, which the chat may change. */
async function mountDisk(programs: Awaited<ReturnType<typeof openPrograms>>, size: string): Promise<string> {
  const disk = programs.at('Disk')
  mkdirSync(disk)
  execFileSync('mount', ['-t', 'tmpfs', '-o', `size=${size}`, 'none', disk])
  onTestFinished(async () => {
    await programs.close()
    spawnSync('umount', ['-l', disk])
  })
  await addGrant(programs.turns.chatId, { path: disk, source: 'card' })
  return disk
}

test('what an agent removes from a full disk is in the trash when its turn has ended, and can be undone', { tags: 'as-root' }, async () => {
  const programs = await openPrograms()
  const disk = await mountDisk(programs, '60m')
  const names = Array.from({ length: 30 }, (_, number) => `${number}.jpg`)
  for (const name of names) writeFileSync(path.join(disk, name), name.padEnd(20_000))
  spawnSync('dd', ['if=/dev/zero', `of=${path.join(disk, 'film')}`, 'bs=4k'])
  const free = () => statfsSync(disk).bavail
  expect(free()).toBe(0)
  const reply = await programs.turn('rm Disk/film Disk/*.jpg')
  const trash = path.join(disk, '.Trash-0')
  expect([readdirSync(path.join(trash, 'tesselwick')), existsSync(path.join(trash, 'files/film'))]).toEqual([[], true])
  expect(programs.trashed().length + readdirSync(path.join(trash, 'files')).length).toBe(names.length + 1)
  // What was in the other trash has to be copied back, and the first time gives the room for that.
  await reply.undo()
  expect((await reply.undo()).refused).toEqual([])
  expect(readdirSync(disk).toSorted()).toEqual(['.Trash-0', 'film', ...names].toSorted())
})

test.each([
  ['in place', 'mogrify -resize 50% *.bmp'],
  ['by new ones', 'for f in *.bmp; do convert $f -resize 50% small.bmp && mv small.bmp $f || exit 1; done'],
])('pictures on a nearly full disk are made smaller %s, and that can be undone', { tags: 'as-root' }, async (_, command) => {
  const programs = await openPrograms()
  const disk = await mountDisk(programs, '40m')
  for (let number = 0; number < 10; number++)
    execFileSync('convert', ['-size', '1000x1000', `xc:rgb(${number},0,0)`, '-type', 'TrueColor', path.join(disk, `${number}.bmp`)])
  const state = () => execFileSync('sh', ['-c', 'md5sum *.*'], { cwd: disk, encoding: 'utf8' })
  const was = state()
  const free = () => statfsSync(disk).bavail * statfsSync(disk).bsize
  const before = free()
  const reply = await programs.turn(`cd Disk && ${command}`)
  expect(free()).toBeGreaterThan(before)
  expect((await reply.undo()).refused).toEqual([])
  expect(state()).toEqual(was)
})
