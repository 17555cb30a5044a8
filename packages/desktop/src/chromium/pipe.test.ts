import { PassThrough } from 'node:stream'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { createPipe } from './pipe.ts'

test('a failing listener does not affect the others or later answers', async () => {
  const [toBrowser, fromBrowser] = [new PassThrough(), new PassThrough()]
  const logged: unknown[][] = []
  const { browser } = createPipe(toBrowser, fromBrowser, { error: (...line) => logged.push(line) })
  const fault = new Error('No such tab')
  const heard: string[] = []
  browser.on('Target.targetDestroyed', () => {
    throw fault
  })
  browser.on('Target.targetDestroyed', ({ targetId }) => heard.push(targetId))
  const version = browser.send('Browser.getVersion')
  const event = JSON.stringify({ method: 'Target.targetDestroyed', params: { targetId: 'one' } })
  fromBrowser.write(`${event}\0{"id":1,"result":{"product":"Chrome/143"}}\0`)
  expect(await version).toEqual({ product: 'Chrome/143' })
  await nextTurn()
  expect([heard, logged]).toEqual([['one'], [[`A listener of the browser's "Target.targetDestroyed" failed`, fault]]])
})
