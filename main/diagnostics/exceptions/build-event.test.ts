import { APICallError, InvalidResponseDataError, JSONParseError, TypeValidationError } from '@ai-sdk/provider'
import { growthOf, LINEAR_GROWTH } from '@tesselwick/shared/growth.fixture.ts'
import { expect, test } from 'vitest'
import { buildExceptionEvent, ForwardedException, type EventOptions } from './build-event.ts'
import { ExceptionEventSchema } from '../../../src/shared/problem-reports/exception-event.ts'
import { isExpectedNetworkError } from '../../base/expected-network-error.ts'
import { formatExceptionEvent, headline } from './format-event.ts'
import { lineText } from '../logging/line-text.ts'
import { eventScrubber } from './scrubber.ts'

const home = '/home/ann'
const paths = { home, appRoot: '/opt/tesselwick', urlRoots: ['isolated-app://abc/'] }
const build = (thrown: unknown, options: Partial<EventOptions> = {}) =>
  buildExceptionEvent(thrown, { breadcrumbs: [], contexts: {}, paths, now: 1000, ...options })

function errorAt(...frames: string[]) {
  const error = new TypeError('broke')
  error.stack = ['TypeError: broke', ...frames.map((frame) => `    at ${frame}`)].join('\n')
  return error
}

test('linked errors are numbered in the order in which they are found, with the captured one last', () => {
  const event = build(new AggregateError([new Error('one'), new Error('two')], 'all', { cause: new Error('why') }))
  expect(event.exceptions.map(({ value, mechanism }) => [value, mechanism])).toEqual([
    ['two', { exceptionId: 3, parentId: 0, source: 'errors[1]', type: 'chained' }],
    ['one', { exceptionId: 2, parentId: 0, source: 'errors[0]', type: 'chained' }],
    ['why', { exceptionId: 1, parentId: 0, source: 'cause', type: 'chained' }],
    ['all', { exceptionId: 0, type: 'generic', isGroup: true }],
  ])
  expect(ExceptionEventSchema.parse(JSON.parse(JSON.stringify(event)))).toEqual(event)
  expect(build('words').exceptions).toMatchObject([{ type: 'Error', value: 'words', mechanism: { synthetic: true } }])
})

test('frames show whether they belong to the app, and their file', () => {
  const { frames } = build(
    errorAt(
      'run (/opt/tesselwick/dist/main.js:1:2)',
      'parse (/opt/tesselwick/node_modules/@scope/zod/a.js:1:2)',
      'draw (isolated-app://abc/assets/index-B3xkq9Zp.js?key=launch-secret#x:7:8)',
      'mine (/home/ann/tool.js:1:2)',
    ),
  ).exceptions[0]
  expect(frames.toReversed().map(({ filename, module, inApp }) => [filename, module, inApp])).toEqual([
    ['app:///dist/main.js', 'dist/main', true],
    ['app:///node_modules/@scope/zod/a.js', '@scope/zod', false],
    ['app:///assets/index-B3xkq9Zp.js', 'assets/index', true],
    ['~/tool.js', undefined, true],
  ])
  const installed = { appRoot: '/usr/lib/node_modules/tesselwick' }
  const below = errorAt(`run (${installed.appRoot}/main.js:1:2)`, `parse (${installed.appRoot}/node_modules/zod/a.js:1:2)`)
  expect(build(below, { paths: installed }).exceptions[0].frames.map(({ module, inApp }) => [module, inApp])).toEqual([
    ['zod', false],
    ['main', true],
  ])
  const onWindows = build(errorAt('run (c:\\Apps\\Tesselwick\\main.js:1:2)'), { paths: { appRoot: 'C:\\apps\\tesselwick\\' } })
  expect(onWindows.exceptions[0].frames[0].filename).toBe('app:///main.js')
})

test('a problem has the same fingerprint in every build, and different problems differ', () => {
  const inBuild = (...frames: string[]) => build(errorAt(...frames)).fingerprint
  const one = inBuild('a (/opt/tesselwick/x-Bd3fGh1j.js:1:2)', 'b (/opt/tesselwick/y.js:5:2)')
  expect(inBuild('a (/opt/tesselwick/x-Zz9fGh1k.js:9:9)', 'b (/opt/tesselwick/y.js:7:7)')).toBe(one)
  expect(inBuild('b (/opt/tesselwick/y.js:5:2)', 'a (/opt/tesselwick/x-Bd3fGh1j.js:1:2)')).not.toBe(one)

  const outside = (type: string, value: string) => build(new ForwardedException({ type, value }, 'renderer')).fingerprint
  expect(outside('Error', 'port 80 refused')).toBe(outside('Error', 'port 8080 refused'))
  expect(outside('Error', 'port 80 refused')).not.toBe(outside('TypeError', 'port 80 refused'))
})

test('the home folder, keys and queries are removed everywhere in an event', () => {
  const key = 'sk-ant-' + 'a1B2c3D4e5'.repeat(4)
  const dirty = `${home}/notes.md?x ${key} https://a.b/c?q=private file:///home/ann/x https://files.localhost:4/${'f00d'.repeat(8)}/a`
  const error = Object.assign(new Error(dirty, { cause: dirty }), { [dirty]: { headers: { authorization: 'plain words' } } })
  const breadcrumb = { category: 'rpc', level: 'info', message: dirty, timestamp: 1, data: { dirty } }
  const event = build(error, { breadcrumbs: [breadcrumb], context: { chatId: dirty, data: [dirty, { token: 'simple' }] } })
  const text = JSON.stringify(event) + formatExceptionEvent(event)
  for (const gone of [home, key, 'q=private', 'plain words', 'simple', 'f00df00d']) expect(text).not.toContain(gone)
  expect(event.exceptions[0].value).toContain('~/notes.md')
  expect(event.exceptions[0].rawStack).toMatch(/:\d+:\d+\)/)
})

test.each([
  ['/root', '/root/a /rootfs/x "/root"', '~/a /rootfs/x "~"'],
  ['/', '/usr/bin', '/usr/bin'],
  ['C:\\Users\\Ann', 'c:\\users\\ann\\a C:/Users/Ann/b "C:\\\\Users\\\\Ann\\\\c" C:\\Users\\Anna', '~\\a ~/b "~\\\\c" C:\\Users\\Anna'],
  ['/home/my name', 'file:///home/my%20name/a', 'file://~/a'],
  [undefined, '/home/x', '/home/x'],
])('the home %s is only replaced by ~ where it is meant', (folder, text, expected) => {
  expect(eventScrubber(folder).path(text)).toBe(expected)
})

test('the readable text starts with the captured error and says where it happened', () => {
  const cause = errorAt('deep (/opt/tesselwick/a.js:3:4)')
  const event = build(new Error('top', { cause }), {
    context: { area: 'auth', chatId: 'c1', componentStack: '\n    in App\n' },
    breadcrumbs: [{ category: 'rpc', level: 'info', message: 'a.b ok', timestamp: 0 }],
  })
  const lines = formatExceptionEvent(event).split('\n')
  expect(lines[0]).toBe(`[auth, generic, handled, error, main] 1970-01-01T00:00:01.000Z, fingerprint ${event.fingerprint}`)
  expect(lines[1]).toBe('Error: top')
  expect(lines.slice(lines.indexOf('Caused by: TypeError: broke'))).toEqual([
    'Caused by: TypeError: broke',
    '    at deep (app:///a.js:3:4)',
    'Context: chatId=c1',
    'Component stack:',
    '    in App',
    'Breadcrumbs:',
    '  1970-01-01T00:00:00.000Z [rpc] info: a.b ok',
  ])
  expect(formatExceptionEvent(event, { breadcrumbs: 0 })).not.toContain('Breadcrumbs:')
  expect(headline({ ...event, count: 3, firstAt: 0 })).toContain('3 times, 1970-01-01T00:00:00.000Z to 1970-01-01T00:00:01.000Z')
})

test.each([
  [new TypeError('fetch failed', { cause: new Error('x') }), true],
  [new Error('wrapped', { cause: Object.assign(new Error('x'), { code: 'ENOTFOUND' }) }), true],
  [new Error('net::ERR_INTERNET_DISCONNECTED'), true],
  [new DOMException('late', 'TimeoutError'), true],
  [new Error('fetch failed'), false],
  [{ code: 'ENOTFOUND' }, false],
  [new Proxy(new Error('x'), { get: () => Symbol('odd') }), false],
])('a network failure is distinguished from a failure of the app (%#)', (error, expected) => {
  expect(isExpectedNetworkError(error)).toBe(expected)
})

function thrownBy(run: () => unknown): unknown {
  try {
    return run()
  } catch (error) {
    return error
  }
}

test('no event and no log line contains what a model was told or said, or the content of a file', () => {
  const [words, cause] = ['My debts\nand yours', new Error('no')]
  const request = { model: 'm', prompt: words, messages: [{ role: 'user', content: words }] }
  const errors = [
    new APICallError({
      message: 'Bad request',
      url: 'https://a.example',
      requestBodyValues: request,
      responseBody: words,
      statusCode: 400,
    }),
    new InvalidResponseDataError({ data: { words } }),
    new JSONParseError({ text: words, cause }),
    new Error('No title', { cause: new TypeValidationError({ value: { words }, cause }) }),
    thrownBy(() => JSON.parse('{"password": debts, "more": true}')),
    new Error(`Not allowed: ${JSON.stringify({ model: 'm', messages: request.messages })}`),
  ]
  const kept = ['Bad request', 'Invalid response data: <', 'Text: <19 chars>', 'Value: <', "Unexpected token 'd', <", 'messages']
  for (const [index, error] of errors.entries())
    for (const text of [JSON.stringify(build(error)), lineText({ data: [error], level: 'warn', time: new Date() })]) {
      expect(text).not.toMatch(/debts|yours/)
      expect(text).toContain(kept[index])
    }
})

test('a thousand events are created within two seconds', () => {
  const breadcrumbs = Array.from({ length: 100 }, (_, i) => ({ category: 'rpc', level: 'info', message: `a.b.${i} ok`, timestamp: i }))
  const before = process.threadCpuUsage()
  for (let i = 0; i < 1000; i++) build(new Error(`number ${i}`), { breadcrumbs })
  expect(process.threadCpuUsage(before).user / 1000).toBeLessThan(2000)
})

test('a key that is only recognisable by the words around it appears in no event and no log', () => {
  const text = (line: string) => eventScrubber(home).text(line)
  const key = 'Zx81kQpL0mNb73RtYuIoP2'
  for (const line of [
    `Incorrect API key provided: ${key}. Find yours in the settings`,
    `Invalid token '${key}'`,
    `serve --api-key ${key} --port 80`,
    `Set-Cookie: sid=${key}; Path=/`,
    `…${key}\n${key}=\n-----END RSA ${'PRIVATE'} KEY-----`,
  ]) {
    expect(text(line)).toContain('[secret removed]')
    expect(text(line)).not.toContain(key)
    expect(text(text(line))).toBe(text(line))
  }
  const plain = 'The token expired 2026-12-28T03:04:10.796Z, key model-large, max tokens 120000, Unexpected token } in JSON at position 12'
  expect(text(plain)).toBe(plain)
})

test('texts full of addresses or of words for secrets are read in linear time', async () => {
  const scrub = eventScrubber(home)
  for (const piece of [
    'a://x',
    'https://a.b/c,',
    'ab://x?:1:2:',
    'http://localhost:1/',
    'key ',
    'token is a',
    'cookie: ',
    ' --api-key ',
    'passwd:',
    'password a b ',
    'my password is a',
    'mysql ',
    'login a',
    'seed ability ',
    '/login',
    'a://b:c',
    'key"value',
    'otp ',
    'otp 1234 1234 ',
    'password: a b c ',
    'password = "a',
    'identified with a ',
    'echo sudo',
    '"kty","k":"abcd',
    `x-----END ${'PRIVATE'} KEY`,
  ])
    expect(await growthOf((size) => scrub.text(piece.repeat(size / piece.length)))).toBeLessThan(LINEAR_GROWTH)
})
