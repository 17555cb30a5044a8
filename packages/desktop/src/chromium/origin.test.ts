import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { expect, onTestFinished, test } from 'vitest'
import { answerInterfaceFile, fileWithin } from './interface-files.ts'
import { createOrigin, requestedRange } from './origin.ts'

test.each([
  [undefined, undefined],
  ['bytes=0-', { start: 0, end: 10 }],
  ['bytes=2-4', { start: 2, end: 5 }],
  ['bytes=8-99', { start: 8, end: 10 }],
  ['bytes=-3', { start: 7, end: 10 }],
  ['bytes=-99', { start: 0, end: 10 }],
  ['bytes=-0', 'outside'],
  ['bytes=10-', 'outside'],
  ['bytes=4-2', undefined],
  ['bytes=0-1,4-5', undefined],
  ['bytes=-', undefined],
])('of ten bytes, the range %s is %o', (header, range) => expect(requestedRange(header, 10)).toEqual(range))

test('content with a wrong length does not damage the next answers', async () => {
  const room = createOrigin(() => '', silentLogger)
  const server = http.createServer((request, response) => void room.answer(request.url!.slice(1), request, response)).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  const agent = new http.Agent({ keepAlive: true, maxSockets: 1 })
  onTestFinished(() => agent.destroy())
  room.origin.handle('bytes', ({ path: length }) => ({
    size: 5,
    read: async function* () {
      yield Buffer.alloc(Number(length), 'x')
    },
  }))
  await new Promise((resolve) => server.once('listening', resolve))
  const ask = (length: number) =>
    new Promise<string>((resolve) => {
      const address = { agent, port: (server.address() as AddressInfo).port, path: `/bytes/${length}`, host: '127.0.0.1' }
      http.get(address, (response) => {
        let text = ''
        response.setEncoding('utf8').on('data', (part: string) => (text += part))
        response.on('error', () => resolve('broken off')).on('end', () => resolve(text))
      })
    })
  expect(await Promise.all([5, 9, 5, 3, 5].map(ask))).toEqual(['xxxxx', 'xxxxx', 'xxxxx', 'broken off', 'xxxxx'])
}, 3000)

test.each(['/..\\..\\above.json', '/../above.json', '/a/../../above.json'])('on Windows too, %s stays within the interface', (wanted) =>
  expect(fileWithin('D:\\app\\client', wanted, path.win32)).toBe('D:\\app\\client\\above.json'),
)

test('a built file of any type is sent as it is, and every other address gets the page', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'interface-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  mkdirSync(path.join(folder, 'assets'))
  writeFileSync(path.join(folder, 'index.html'), 'the page')
  writeFileSync(path.join(folder, 'assets/letters.new'), 'a font')
  const files = { folder, appName: '', icon: Buffer.alloc(0), headers: {}, head: '' }
  const server = http.createServer((request, response) => void answerInterfaceFile(files, request, response)).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await new Promise((resolve) => server.once('listening', resolve))
  const read = async (wanted: string) => (await fetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}${wanted}`)).text()
  expect(await Promise.all(['/assets/letters.new', '/letters.new', '/'].map(read))).toEqual(['a font', 'the page', 'the page'])
})
