import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { blobOf } from './blob-of.ts'

test('a file can be read although the browser has no room to keep it', async () => {
  const server = createServer((_, answer) => answer.setHeader('content-type', 'text/csv').end('Name,City'))
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close())
  const answerRefusing = async (error: Error) => {
    const answer = await fetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`)
    await answer.body?.cancel()
    return Object.assign(answer, { blob: () => Promise.reject(error) })
  }
  const read = await blobOf(await answerRefusing(new TypeError('Failed to fetch')))
  expect([read.type, await read.text()]).toEqual(['text/csv', 'Name,City'])

  const left = new DOMException('The viewer was closed', 'AbortError')
  await expect(blobOf(await answerRefusing(left))).rejects.toBe(left)
})
