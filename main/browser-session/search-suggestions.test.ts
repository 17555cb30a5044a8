import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { call } from '@orpc/server'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { expect, onTestFinished, test } from 'vitest'
import { maySuggestFor } from '../../src/shared/browser/web-search.ts'
import type { ProcedureContext } from '../base/procedures.ts'
import { createSearchSuggestions } from './search-suggestions.ts'

test('possible addresses, paths and keys are never sent while they are typed', () => {
  const told = ['ab', 'weather in Ghent', '  choir  ', 'c#', 'what is 3.14', 'Zürich', '天気']
  const kept = [
    ['a', ' b '],
    ['x'.repeat(41), `key ${'x'.repeat(41)}`, 'many words '.repeat(10)],
    ['/home/me/tax return', '~/Documents', 'C:\\Users\\me', '\\\\server\\share plans', '"/tmp/a b"', 'plans/2027'],
    ['http://', 'ftp://host/secret', 'look at https://host.test/?token=1', 'javascript:alert(1)', 'intranet/page', 'me@host', 'token=abc'],
  ].flat()
  expect([...told, ...kept].filter(maySuggestFor)).toEqual(told)
})

test('suggestions are short plain lines, and a service that fails, stalls or returns nonsense gives none', async () => {
  const logged: unknown[][] = []
  const asked: unknown[] = []
  const answers: Record<string, string | undefined> = {
    choir: JSON.stringify(['choir', ['choir  practice', '', 7, 'x'.repeat(201), 'choir\n\u202Etour'], 'more']),
    'a page': '<html>',
    'too much': JSON.stringify(['', ['x'.repeat(70_000)]]),
  }
  const server = createServer((request, response) => {
    const words = decodeURIComponent(request.url!.slice(1))
    asked.push([words, request.headers.cookie])
    if (words === 'broken') response.writeHead(500).end('[]')
    else if (words !== 'slow one') response.end(answers[words])
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  const { port } = server.address() as AddressInfo
  const suggestions = createSearchSuggestions({
    addressOf: (words) => `http://127.0.0.1:${port}/${encodeURIComponent(words)}`,
    logger: { ...silentLogger, info: (...data) => void logged.push(data) },
  })
  const ask = (words: string) => call(suggestions, { words }, { context: {} as ProcedureContext })
  expect(await ask(' choir ')).toEqual(['choir practice', 'choir tour'])
  const failing = ['a page', 'too much', 'broken', 'slow one']
  expect(await Promise.all(failing.map(ask))).toEqual([[], [], [], []])
  expect(asked).toEqual(['choir', ...failing].map((words) => [words, undefined]))
  expect(logged).toHaveLength(4)
  expect(JSON.stringify(logged)).not.toMatch(/page|much|broken|slow|127\.0/)
  await expect(ask('/home/me/letter')).rejects.toThrow('Input validation failed')
  expect(asked).toHaveLength(5)
})
