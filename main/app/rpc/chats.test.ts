import { call } from '@orpc/server'
import { newChat, openWorkspace } from '@tesselwick/workspace/lib/chats/open-workspace.fixture.ts'
import { expect, test } from 'vitest'
import type { ProcedureContext } from '../../base/procedures.ts'
import { chats } from './chats.ts'

const options = { context: {} as ProcedureContext }

test('an exported chat has its title as file name, even if that has to be changed for the disk', async () => {
  await openWorkspace()
  const { chatId: id } = await newChat()
  await call(chats.rename, { id, title: 'Plan A/B: the launch' }, options)
  const { fileName, markdown } = await call(chats.markdown, { id }, options)
  expect(fileName).toBe('Plan A-B- the launch.md')
  expect(markdown).toContain(`tesselwick://chat/${id}`)
  expect(await call(chats.handOff, { id }, options)).toMatch(/^This is a chat[^]*\nChat: Plan A\/B: the launch\n[^]*\nIts records: \//)
  expect(await call(chats.handOff, { forDeveloper: true, id }, options)).toMatch(
    new RegExp(
      `^Chat: Plan A/B: the launch\\nChat ID: ${id}\\n[^]*\\nMain thread: ses_[^]*\\nApp: 2\\.0\\.0, chat started on 2\\.0\\.0\\nComputer: .`,
    ),
  )
  const gone = { id: `${id}x` as typeof id }
  await expect(call(chats.markdown, gone, options)).rejects.toMatchObject({ code: 'NOT_FOUND' })
})
