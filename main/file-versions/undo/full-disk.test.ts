import { execFileSync, spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, statfsSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { notedHere } from '../../base/noted-here.ts'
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
