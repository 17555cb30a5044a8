import { call } from '@orpc/server'
import { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { expect, test } from 'vitest'
import type { ProcedureContext } from '../base/procedures.ts'
import { getWorkspaceConfig } from '../base/workspace-config.ts'
import { CHAT, createChatDisk } from '../shell/file-system/chat-disk.fixture.ts'
import { createComputerProcedures } from './procedures.ts'
import { userDataViewRule } from './view-rule.ts'

const context = {} as ProcedureContext

test('a window follows a folder, and is told what a chat can do there', async () => {
  const { at, home, write } = createChatDisk()
  write(at('Music/plan.txt'), 'one')
  const computer = createComputerProcedures(() => userDataViewRule({ home, userDataDir: getWorkspaceConfig().userDataDir }))
  const closing = new AbortController()
  const asked = { id: WINDOW_ID, path: '~/Music' } as const
  const events = await call(computer.live.list, asked, { context, signal: closing.signal })
  const access = { access: 'read-write', root: home, shellPath: at('Music') }
  expect((await events.next()).value).toMatchObject({ kind: 'snapshot', folder: { path: at('Music'), display: '~/Music', access } })
  write(at('Music/plan.txt'), 'one two')
  expect((await events.next()).value).toMatchObject({ kind: 'patch', removed: [], upserts: [{ name: 'plan.txt', size: 7 }] })
  closing.abort()

  expect(await call(computer.list, { id: CHAT, path: '~' }, { context })).toMatchObject({ access: { access: 'read-only' } })
  await expect(call(computer.list, { ...asked, path: '~/gone' }, { context })).rejects.toMatchObject({ code: 'NOT_FOUND' })
  const message = 'Its name is too long for the disk.'
  await expect(call(computer.list, { ...asked, path: `~/${'x'.repeat(300)}` }, { context })).rejects.toMatchObject({ message })
  expect(await call(computer.locate, { typed: '~/Music/plan.txt' }, { context })).toEqual({ kind: 'file', path: at('Music/plan.txt') })
  expect((await call(computer.places, undefined, { context })).pinned[0]).toMatchObject({ kind: 'output' })
})
