import { globSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { addGrant } from '../../permissions/grants/chat-grants.ts'
import { mountDisk } from '../../shell/changes/keeper/disks.fixture.ts'
import { forgetSessions } from '../../shell/changes/forget-originals.ts'
import { trimAllVersions } from '../trim-versions.ts'
import { openPrograms, type Programs } from './programs.fixture.ts'

let programs: Programs
beforeEach(async () => {
  programs = await openPrograms()
})
afterEach(() => programs.close())

const DAY_MS = 24 * 60 * 60_000

test.each(['another disk', 'the same disk'])(
  'what agents overwrote on %s is kept until it is undone, its chat is gone or two weeks have passed',
  { tags: 'as-root' },
  async (disk) => {
    const folder = programs.at('Photos')
    if (disk === 'another disk') mountDisk('ext4', folder)
    else mkdirSync(folder)
    await addGrant(programs.turns.chatId, { path: folder, source: 'card' })
    const stores = [`${folder}/.Trash-*/tesselwick/*/*.jpg`, `${getWorkspaceConfig().workspaceMachineDir}/changes/originals/*/*.jpg`]
    const kept = () => globSync(stores).length
    const picture = path.join(folder, 'a.jpg')
    const change = async () => {
      writeFileSync(picture, 'large')
      writeFileSync(path.join(folder, 'b.jpg'), 'large')
      const reply = await programs.turn('cd Photos && for p in a b; do tr a-z A-Z < $p.jpg > $p.new && mv $p.new $p.jpg; done')
      expect([readFileSync(picture, 'utf8'), kept()]).toEqual(['LARGE', 2])
      return reply
    }

    const reply = await change()
    await trimAllVersions()
    expect(kept()).toBe(2)
    await reply.undo()
    expect(readFileSync(picture, 'utf8')).toBe('large')
    await expect.poll(kept).toBe(0)

    await change()
    await forgetSessions([programs.turns.sessionId])
    expect(kept()).toBe(0)

    await change()
    vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 15 * DAY_MS)
    await trimAllVersions()
    expect(kept()).toBe(0)
  },
)
