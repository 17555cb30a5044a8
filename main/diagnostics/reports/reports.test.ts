import { existsSync, mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createORPCClient } from '@orpc/client'
import { RPCLink } from '@orpc/client/message-port'
import type { RouterClient } from '@orpc/server'
import { RPCHandler } from '@orpc/server/message-port'
import { AIProviderConfigIdSchema } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { ok } from '@tesselwick/shared/result.ts'
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest'
import { FEEDBACK_FILES } from '../../../src/shared/problem-reports/feedback-files.ts'
import { checkFeedbackImages } from '../../../src/shared/problem-reports/feedback-images.ts'
import type { ExceptionEvent } from '../../../src/shared/problem-reports/exception-event.ts'
import type { FeedbackItem, Report } from '../../../src/shared/problem-reports/reports.ts'
import { captureServerException } from '../../base/capture-exception.ts'
import { addLogTransport } from '../../base/logger.ts'
import { machinePreferencesIn } from '../../base/preferences.ts'
import type { ProcedureContext } from '../../base/procedures.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { appAroundNotices, type NoticesServices } from '../../notices/services.ts'
import { givePlatform, startLoopbackPlatform, type LoopbackPlatform } from '../../platform/platform.fixture.ts'
import { notePlatformApiAnswered } from '../../platform/reachability.ts'
import { setSessionToken } from '../../platform/session/session-store.ts'
import { openKeysForTest } from '../../base/keys/key-protector.fixture.ts'
import { saveConnection } from '../../providers/configurations/provider-configs-store.ts'
import { buildMainExceptionEvent, startExceptionCapture } from '../exceptions/capture.ts'
import { listExceptionEvents } from '../exceptions/exception-store.ts'
import { pendingProblems } from '../pending-problems/procedures.ts'
import { addPendingProblem, listPendingProblems } from '../pending-problems/problems-store.ts'
import { describeProblem } from './describe-problem.ts'
import { feedbackReportInput } from './feedback-report.ts'
import { reportProcedures } from './procedures.ts'

const userDataDir = mkdtempSync(path.join(tmpdir(), 'reports-'))
const app = { channel: 'stable', flavor: 'local', packaged: false, version: '1.2.3' }
let platform: LoopbackPlatform
let logged: string
beforeEach(async () => {
  startExceptionCapture({ userDataDir, app })
  platform = await startLoopbackPlatform({ '/reports': { body: { id: 'r-1' } } })
  platform.answer('/v1/users/me', { body: platform.person })
  // Reports always go to the root of the host.
  givePlatform({ apiBaseUrl: () => `${platform.url}/v1` })
  const { machineDir } = openKeysForTest()
  setWorkspaceConfig({ rootDir: machineDir, workspaceMachineDir: machineDir } as WorkspaceConfig)
  logged = ''
  addLogTransport({ name: 'test', level: 'silly', write: ({ data }) => void (logged += `${data.map(String).join(' ')}\n`) })
})
afterEach(async () => {
  givePlatform({})
  notePlatformApiAnswered()
  await platform.close()
})

/** The procedures as a window calls them. Saved files go to `chosen`. */
function connect(chosen?: string) {
  const procedures = {
    ...pendingProblems,
    ...reportProcedures({ system: () => ({ chooseSavePath: async () => ok(chosen) }), userDataDir: () => userDataDir }),
  }
  const { port1, port2 } = new MessageChannel()
  new RPCHandler(procedures).upgrade(port1, { context: {} as ProcedureContext })
  port1.start()
  port2.start()
  onTestFinished(() => port1.close())
  return createORPCClient<RouterClient<typeof procedures>>(new RPCLink({ port: port2 }))
}

const signIn = (token = 'mine') => {
  platform.sessions.add(token)
  setSessionToken(platform.url, token)
}
const received = () => platform.asked('/reports').map(({ body }) => JSON.parse(body) as Report)
const plain: Report = { automatic: false, kind: 'error', surface: 'route-error', title: 'It broke' }

test('exactly what the person saw is sent, byte for byte, with their account but without their name', async () => {
  signIn()
  const problems = connect()
  captureServerException(new Error('Robin Reed could not open ~/x of robin@example.com, sk-ant-api03-AbCdEfGhIjKl0123456789'))
  captureServerException(new TypeError('Something else'))
  const exception = listExceptionEvents().at(-2)!.fingerprint
  const shown = await problems.describe({ exception, surface: 'route-error' })
  expect(shown.details).toMatch(/^appVersion: 1\.2\.3\nplatform: .+\nsurface: route-error\n\nThe error:\n(.+\n)+\nAnother recent error:\n/)
  expect(shown.details).toContain('[name] could not open ~/x of [email], [secret removed]')

  await problems.send({ report: { ...plain, ...shown, note: 'From Robin Reed' }, alwaysSend: true })
  // What the person wrote themselves isn't changed.
  expect(received()).toEqual([{ ...plain, ...shown, note: 'From Robin Reed' }])
  expect(platform.asked('/reports')[0].headers).toMatchObject({ authorization: 'Bearer mine', 'content-type': 'application/json' })
  expect(machinePreferencesIn(userDataDir).get('sendErrorReportsAutomatically')).toBe(true)
  expect(logged).toContain('Sent error report r-1 from route-error')
  expect(logged).not.toContain('mine')
})

test('a problem that the app noticed is reported with the app’s state', async () => {
  onTestFinished(appAroundNotices.from(() => ({ allowsProgramsWithoutSandbox: true }) as NoticesServices).give())
  const { details, fingerprint } = await connect().describe({ condition: 'sandbox-off', surface: 'sandbox-off' })
  expect(fingerprint).toMatch(/^condition:sandbox-off:/)
  expect(details).toContain('\nrunProgramsWithoutSandbox: true\n')
})

test('a problem from an earlier run is shown as it is sent, and disappears from the bell once it has arrived', async () => {
  addPendingProblem({ fingerprint: 'f', kind: 'crash', title: 'Robin Reed', details: 'by Robin Reed', lastAt: 1 })
  signIn()
  const problems = connect()
  const live = await problems.live.pending()
  const [{ details, title }] = (await live.next()).value!
  await live.return?.()
  expect([title, details]).toEqual(['[name]', 'by [name]'])
  const report = { ...plain, title, details }

  platform.answer('/reports', { status: 500 })
  await expect(problems.send({ report, pending: 'f' })).rejects.toThrow('The report wasn’t accepted (500).')
  expect(listPendingProblems()).toHaveLength(1)
  platform.answer('/reports', { body: { id: 'r-2' } })
  await problems.send({ report, pending: 'f' })
  expect(received().at(-1)).toEqual(report)
  expect(listPendingProblems()).toEqual([])
})

test('the data of captures contains neither names nor keys', async () => {
  signIn()
  const meta = {
    build: { env: 'production' as const, version: '1.2.3' },
    chatTitle: 'Robin Reed and sk-ant-api03-AbCdEfGhIjKl0123456789',
    elements: [],
    os: { arch: 'x64', platform: 'linux', release: '6' },
    screen: 'Chat',
    takenAt: 1,
    theme: 'dark',
    window: { height: 1, width: 1 },
    zoom: 1,
  }
  const { describeCaptures, sendFeedback } = connect()
  const captures = [{ image: 'a.png', meta }]
  const shown = await describeCaptures({ captures })
  expect(JSON.parse(shown.content)).toMatchObject({
    captures: [{ chatTitle: '[name] and [secret removed]', image: 'a.png', screen: 'Chat' }],
  })
  await sendFeedback({ captures, images: [], items: [], surface: 's', title: 't' })
  expect(received()[0].files).toEqual([shown])
})

test('nothing is sent automatically while the names to remove are unknown', async () => {
  signIn('another')
  platform.answer('/v1/users/me', { status: 503 })
  const problems = connect()
  await expect(problems.send({ report: { ...plain, automatic: true } })).rejects.toThrow('isn’t known yet')
  expect(received()).toEqual([])
  await problems.send({ report: plain })
  expect(received()).toEqual([plain])
})

test('a report that does not arrive says why, and the token is sent to nobody else', async () => {
  signIn()
  const { send } = connect()
  const other = await startLoopbackPlatform()
  onTestFinished(() => other.close())
  const failures: [Parameters<LoopbackPlatform['answer']>[1], string | RegExp][] = [
    [{ status: 429 }, 'Too many reports were sent just now. Try again in a minute.'],
    [{ status: 307, headers: { location: `${other.url}/reports` } }, 'The report wasn’t accepted (307).'],
    [{ body: {} }, /./],
  ]
  for (const [answer, words] of failures) {
    platform.answer('/reports', answer)
    await expect(send({ report: plain })).rejects.toThrow(words)
  }
  expect(other.requests).toEqual([])
  givePlatform({ apiBaseUrl: () => 'http://127.0.0.1:9' })
  await expect(send({ report: plain })).rejects.toThrow('We couldn’t be reached, so it didn’t send. Check your connection and try again.')
})

test('without a service, the report is saved as a file where the person wants it', async () => {
  givePlatform({})
  const file = path.join(userDataDir, 'report.json')
  await expect(connect().send({ report: plain })).rejects.toThrow('nowhere to send')
  expect(await connect().save({ report: plain })).toBeNull()
  expect(await connect(file).save({ report: plain })).toEqual({ path: file })
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual(plain)

  const image = { data: new Blob(['GIF89a, a picture']), name: '../a.gif' }
  await connect(`${file}.zip`).saveFeedback({ images: [image], items: [], surface: 's', title: 't' })
  expect(existsSync(`${file}.zip`)).toBe(true)
})

const item = (files: FeedbackItem['files'], events?: ExceptionEvent[]): FeedbackItem => ({
  bytes: 1,
  events,
  files,
  id: 'x',
  kind: 'diagnostics',
  label: 'X',
})

test('feedback arrives with the selected items, followed by its pictures', async () => {
  const files = [{ content: 'a “b”\n\u0000', path: 'one.md' }]
  const image = { data: new Blob(['GIF89a, a picture']), name: 'a “1”.gif' }
  const { sendFeedback } = connect()
  saveConnection({ id: AIProviderConfigIdSchema.parse('mine'), type: 'anthropic', apiKey: 'quiet-harbour', cacheIdentifier: 'mine' })
  const writeup = { ...item([{ content: 'No model for quiet-harbour', path: 'two.md' }]), kind: 'writeup' as const }
  const feedback = { items: [item([{ ...files[0], label: 'One' }]), writeup], note: 'Hello', surface: 'menu', title: 'Hello' }
  expect(await sendFeedback({ ...feedback, images: [image] })).toEqual({ id: 'r-1' })
  const [{ body, headers }] = platform.asked('/reports')
  const form = await new Response(body, { headers: { 'content-type': headers['content-type']! } }).formData()
  expect(Array.from(form.keys())).toEqual(['report', 'image'])
  expect(JSON.parse(form.get('report') as string)).toEqual({
    automatic: false,
    files: [...files, { content: 'No model for [secret removed]', path: 'two.md' }],
    kind: 'feedback',
    note: 'Hello',
    surface: 'menu',
    title: 'Hello',
  })
  const picture = form.get('image') as File
  expect([picture.name, picture.type, await picture.text()]).toEqual(['a “1”.gif', 'image/gif', 'GIF89a, a picture'])

  const text = { data: new Blob(['some text']), name: 'notes.png' }
  await expect(sendFeedback({ ...feedback, images: [text] })).rejects.toThrow('“notes.png” isn’t an image')
  expect(platform.asked('/reports')).toHaveLength(1)
})

test('if feedback is too large, the oldest log lines are dropped first, then the oldest errors, but never a part of the chat', () => {
  const log = (lines: number) => ({
    content: Array.from({ length: lines }, (_, line) => `line "${line}"\n`).join(''),
    path: FEEDBACK_FILES.log,
  })
  const chat = { content: 'x'.repeat(5000), path: 'chat.jsonl' }
  const events = [1, 2].map((lastAt) => ({ ...buildMainExceptionEvent(new Error('x'.repeat(1000))), lastAt }))
  const fit = (files: FeedbackItem['files'], maxBytes: number) => {
    const report = feedbackReportInput({ items: [item(files, events)], surface: 's', title: 't' }, maxBytes)
    expect(Buffer.byteLength(JSON.stringify(report))).toBeLessThanOrEqual(maxBytes)
    return report
  }
  const whole = Buffer.byteLength(
    JSON.stringify(feedbackReportInput({ items: [item([chat, log(100)], events)], surface: 's', title: 't' })),
  )
  const cut = fit([chat, log(100)], whole - 100)
  expect(cut.files![1].content).toMatch(/^line "9"\n[^]*line "99"\n$/)
  expect(cut.events).toHaveLength(2)
  const less = fit([chat, log(100)], 5000 + JSON.stringify(events[1]).length + 500)
  expect(less.files).toEqual([chat])
  expect(less.events).toEqual([events[1]])
  expect(() => fit([chat], 4000)).toThrow('more than one report can hold')
  expect(() => fit(Array(201).fill(chat), 1e9)).toThrow('more than one report can hold')
})

test('a problem contains its own error and as many of the newest others as fit', () => {
  const event = (index: number, value = 'broke'): ExceptionEvent => {
    const built = buildMainExceptionEvent(new Error())
    const exceptions = built.exceptions.map((exception) => ({ ...exception, value }))
    return { ...built, exceptions, fingerprint: index.toString(16).padStart(32, '0'), lastAt: index }
  }
  const redactor = { deep: (value: unknown) => value, log: (text: string) => text, text: (text: string) => text }
  const events = Array.from({ length: 25 }, (_, index) => event(index))
  const at = (moment: number, text: string) => `[${new Date(moment).toISOString()}] [info] ${text}`
  const log = [
    ...Array.from({ length: 40 }, (_, line) => at(performance.timeOrigin - 1000, `before ${line}`)),
    '    at a stack',
    at(Date.now(), 'this run'),
  ]

  const whole = describeProblem(
    { ended: 'crashed', found: ['frozenSince: x'], lead: events[3], surface: 'crash', version: '1.0' },
    { events, log, redactor },
  )
  expect(whole.events.map(({ lastAt }) => lastAt)).toEqual([3, ...Array.from({ length: 19 }, (_, index) => 24 - index)])
  expect(whole.details).toMatch(/^appVersion: 1\.0\nplatform: .+\nsurface: crash\nended: crashed\nfrozenSince: x\n\nThe error:\n/)
  expect(whole.details).toMatch(/\n\nLast log lines:\n.+ before 10\n[^]*before 39$/)
  // A problem in this run comes with this run's log lines.
  expect(describeProblem({ surface: 'x' }, { events: [], log, redactor }).details).toMatch(/this run$/)

  const long = [event(2), event(1, 'x'.repeat(600_000)), event(0, 'x'.repeat(600_000))]
  expect(describeProblem({ surface: 'x' }, { events: long, log: [], redactor }).events).toHaveLength(2)
  const endless = describeProblem({ surface: 'x' }, { events: long, log: ['y'.repeat(2_000_000)], redactor })
  expect([endless.details.length, endless.events.length]).toEqual([1_000_000, 0])
})

test('each picture that cannot be included is listed with the reason', () => {
  const png = [137, 80, 78, 71, 13, 10, 26, 10]
  const offer = (name: string, size = 10, head = png) => ({ head: Uint8Array.from(head), name, size })
  const { accepted, problems } = checkFeedbackImages(1, [
    offer('text.png', 9e9, [116, 101, 120, 116]),
    offer('edge', 5_242_880),
    offer('big', 5_242_881),
    offer('jpeg', 1, [255, 216, 255]),
    offer('webp', 1, Array.from(Buffer.from('RIFF....WEBP'))),
    offer('more'),
  ])
  expect(accepted.map(({ name, type }) => `${name} ${type}`)).toEqual(['edge image/png', 'jpeg image/jpeg', 'webp image/webp'])
  expect(problems).toEqual([
    '“text.png” isn’t an image, so we left it out. You can attach PNG, JPEG, WebP or GIF.',
    '“big” is over 5 MB, so we left it out.',
    'You can attach up to 4 images, so we left out “more”.',
  ])
})
