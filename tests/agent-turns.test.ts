import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { startProvider, type ProviderRequest } from './provider/start-provider.ts'
import { openChats } from './windows/open-chats.ts'

const bash = (command: string) => ({ tool: 'bash', input: { command, explanation: 'Does it' } })
const turnsOf = (requests: readonly ProviderRequest[]) => requests.filter(({ body }) => body.tools !== undefined)

test('a turn works with real commands, stands the same after a restart, and each request begins with the one before', async () => {
  const provider = await startProvider()
  const first = await openChats(provider)
  const chat = await first.newChat('Count my notes')
  provider.answer(
    { parts: ['I look ', 'first.', bash('echo one > a.txt; echo two > b.txt; ls')] },
    { parts: [bash('cat a.txt b.txt | wc -l')] },
    'There are two lines.',
  )
  await chat.say('Count my notes')
  await chat.rest()
  const before = await chat.messages()
  await first.quit()

  const second = await openChats(provider, { home: first.home })
  const again = second.chatOf(chat.id, chat.sessionId)
  expect(await again.messages()).toEqual(before)
  const docs = path.join(first.home, 'Docs')
  mkdirSync(docs)
  writeFileSync(path.join(docs, 'c.txt'), 'three\n')
  await second.client.permissions.setFolderLevel({ path: docs, level: 'allow' })
  provider.answer({ parts: [bash(`cat ${docs}/c.txt`)] }, 'Three.')
  await again.say('And in Docs?')
  await again.rest()

  const requests = turnsOf(provider.requests).map(({ body }) => ({ tools: body.tools, messages: JSON.stringify(body.messages) }))
  expect(requests).toHaveLength(5)
  for (const [index, { messages, tools }] of requests.slice(1).entries()) {
    expect(messages.startsWith(requests[index].messages.slice(0, -1))).toBe(true)
    expect(tools).toEqual(requests[0].tools)
  }
  await second.quit()
  await provider.stop()
})
