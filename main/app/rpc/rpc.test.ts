/*
 * Tests the RPC layer from both ends. Some tests send calls from an in-memory window through
 * `connect` to the router and look at the answers, the frames on the wire and the recorded
 * actions. The others call one part directly: the `ROUTES` table, the frame reader, the payload
 * meter or the tracker of running procedures. `openClient` does the setup for the first kind and
 * starts a run without a workspace.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createORPCClient } from '@orpc/client'
import { RPCLink } from '@orpc/client/websocket'
import type { RouterClient } from '@orpc/server'
import { createMemoryDesktop } from '@tesselwick/desktop/memory/memory-desktop.ts'
import { createAlarmGate } from '@tesselwick/shared/alarm-gate.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { getWorkspaceConfig, setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { openActionLog } from '../../diagnostics/activity/action-log.ts'
import { openActivity } from '../../diagnostics/activity/activity.fixture.ts'
import { setDesktop } from '../desktop.ts'
import { configureUserDataDirectory } from '../launch/user-data-folder.ts'
import { beginRun } from '../workspaces/run.ts'
import { connect } from './connect.ts'
import { createPayloadMeter, readFrameHead, type FrameHead } from './payload-meter.ts'
import { ROUTES } from './recorded-actions.ts'
import type { Router } from './router.ts'
import { createRunningProcedures } from './running-procedures.ts'

async function openClient() {
  const home = mkdtempSync(path.join(tmpdir(), 'rpc-'))
  configureUserDataDirectory({ platform: 'linux', environment: { USER_DATA_DIR: home }, home })
  beginRun({ kind: 'unplaced', id: 'default', machineDir: path.join(home, 'machine') })
  const desktop = createMemoryDesktop()
  setDesktop(desktop)
  const heads: FrameHead[] = []
  // The port is tapped before `connect` gets it. Thus the listener that notes a request runs
  // before the one that serves it, and `heads` holds each request ahead of its answer.
  desktop.bridge.onPort((window, port) => {
    // Bound because the original is called below without its port, after `port.send` has been
    // replaced.
    const send = port.send.bind(port)
    const note = (data: unknown) => void heads.push(readFrameHead(data)!)
    port.send = (data) => {
      note(data)
      send(data)
    }
    port.addEventListener('message', ({ data }) => note(data))
    connect(window, port)
  })
  const window = await desktop.windows.open({ bootValues: {} })
  const websocket = window.page.openPort() as unknown as WebSocket
  return { client: createORPCClient<RouterClient<Router>>(new RPCLink({ websocket })), heads, system: desktop.capabilities.system }
}

test('a window’s calls are answered, recorded and counted, and refused if they need a workspace', async () => {
  const { client, heads, system } = await openClient()
  // The spy still calls the real `record`, which writes to a temporary folder.
  const record = vi.spyOn(openActionLog(mkdtempSync(path.join(tmpdir(), 'actions-'))), 'record')
  await client.preferences.setTheme({ theme: 'dark' })
  // The live stream starts with the current settings, so the first value already shows the new
  // theme. Leaving the loop ends the stream, which would otherwise wait for further changes.
  for await (const { theme, developerMode } of await client.preferences.live.get()) {
    expect([theme, developerMode]).toEqual(['dark', false])
    break
  }
  // The schema refuses the value before the handler runs, so the check below still finds just the
  // one action.
  await expect(client.preferences.setTheme({ theme: 'pink' as never })).rejects.toThrow('validation')
  expect(record.mock.calls).toEqual([[{ kind: 'setting', name: 'Theme', value: 'Dark' }]])
  // Two calls in order: a request and its answer, then a request, the answer that opens the
  // stream, and its first message. Answers are matched to requests by `id`. Later frames are cut
  // off because the refused call adds its own.
  expect(heads.slice(0, 5)).toMatchObject([
    { path: 'preferences.setTheme', opensStream: false },
    { id: heads[0].id, opensStream: false },
    { path: 'preferences.live.get', opensStream: false },
    { id: heads[2].id, opensStream: true },
    { id: heads[2].id, type: 3, event: 'message' },
  ])
  // `openClient` began an unplaced run, so this procedure has no workspace to work on. The window
  // gets only a general message, not the cause.
  const ids = { id: '2026-10-14-plans-x1', sessionId: 'ses_01K7M0000000000000000000AA' } as never
  await expect(client.workspace.message.list(ids)).rejects.toThrow('Internal server error')

  await expect(client.utils.openExternalLink({ url: 'file:///etc' })).rejects.toThrow('can’t be opened')
  // Without a prepared answer, the picker counts as cancelled and gives null.
  expect(await client.utils.showFolderPicker({})).toBeNull()
  system.answers.chosen = ['/picked']
  expect(await client.utils.showFolderPicker({ message: 'Where?' })).toEqual({ path: '/picked' })
  // Neither the refused address nor the pickers made the system open anything.
  expect(system.done).toEqual([])
  // A click never runs a program that an agent named.
  expect([await client.utils.openPath({ filepath: '/a.txt' }), await client.utils.openPath({ filepath: '/a.jar' })]).toEqual([
    { isProgram: false },
    { isProgram: true },
  ])
  // The two calls are awaited one after the other, so the order is fixed: the text file is opened,
  // the program only shown in its folder.
  expect(system.done.map(({ what }) => what)).toEqual(['openPath', 'reveal'])
})

// Each row is a procedure, its input, its output and the expected actions. In the `moveInto` row,
// things are grouped by how they were placed and their source folder: `/a/1` and `/a/3` join
// although `/b/2` lies between them, while the copied file from `/a` gets its own action. Input
// that doesn't fit its schema, such as `'yes'` for a switch, yields no action, and neither does a
// write that answers `ok: false`.
test.each<[string, unknown, unknown, unknown[]]>([
  ['files.rename', { path: '/a/b' }, { path: '/a/b' }, []],
  ['files.rename', { path: '/a/b' }, { path: '/a/c' }, [{ kind: 'rename', from: '/a/b', to: '/a/c' }]],
  ['files.write', { path: '/a' }, { ok: false }, []],
  ['files.write', { path: '/a' }, { ok: true }, [{ kind: 'edit', path: '/a' }]],
  ['files.duplicate', { path: '/a/b' }, { path: '/a/b 2' }, [{ kind: 'copy', from: '/a', names: ['b'], to: '/a' }]],
  [
    'files.moveInto',
    { folder: '/to' },
    {
      placed: [
        { from: '/a/1', how: 'moved' },
        { from: '/b/2', how: 'moved' },
        { from: '/a/to-other-disk', how: 'copied' },
        { from: '/a/3', how: 'moved' },
      ],
    },
    [
      { kind: 'move', from: '/a', names: ['1', '3'], to: '/to' },
      { kind: 'move', from: '/b', names: ['2'], to: '/to' },
      { kind: 'copy', from: '/a', names: ['to-other-disk'], to: '/to' },
    ],
  ],
  [
    'preferences.setDefaultModelURI',
    { modelURI: 'm/x?provider=openai&providerConfigId=g1' },
    null,
    [{ kind: 'setting', name: 'Default model', value: 'm/x' }],
  ],
  ['preferences.setReleaseChannel', {}, null, [{ kind: 'setting', name: 'Release channel', value: 'Default' }]],
  ['preferences.setBlockAds', { enabled: 'yes' }, null, []],
])('%s of %o is recorded as an action of the person', (procedure, input, output, actions) => {
  // A procedure without a route gives undefined, which isn't equal to an empty list, so rows that
  // expect no actions also prove that the route exists.
  expect(ROUTES.get(procedure)?.(input, output)).toEqual(actions)
})

// Unusable data must give undefined and not throw. Each value has its own array because
// `test.each` spreads rows into arguments.
test.each([[undefined], [5], ['{"other":1}'], [new Uint8Array([123, 34])]])('%o is not a valid procedure message', (data) => {
  expect(readFrameHead(data)).toBeUndefined()
})

test('a procedure that sends too much is logged once', () => {
  const lines: string[] = []
  const meter = createPayloadMeter('w', { warn: (line) => void lines.push(line), gate: createAlarmGate() })
  // Answers carry just the id, so the meter has to see the request first to know that `1` stands
  // for `files.read`.
  meter.received(Buffer.from('{"i":"1","p":{"u":"/files/read","b":{}}}'))
  // Six million characters and a short envelope make 6.0 MB. The same message is sent twice, but
  // the gate lets only one warning through.
  for (let time = 0; time < 2; time++) meter.posted(`{"i":"1","t":3,"p":{"e":"message","d":"${'x'.repeat(6e6)}"}}`)
  expect(lines).toEqual(['RPC payload: files.read sent one message of 6.0 MB (window w)'])
})

test('a freeze is described by what ran since the last check', async () => {
  const procedures = createRunningProcedures()
  const { promise, resolve } = Promise.withResolvers<void>()
  // Stays running until `resolve` is called, while the next call ends at once.
  const slow = procedures.track({ path: ['files', 'read'], next: () => promise })
  await procedures.track({ path: ['utils', 'openPath'], next: async () => {} })
  // The elements are evaluated in order. The first `takeRan` returns both calls and starts the new
  // set with what is still running, so the second returns only `files.read`.
  expect([procedures.running(), procedures.takeRan(), procedures.takeRan()]).toEqual([
    ['files.read'],
    ['files.read', 'utils.openPath'],
    ['files.read'],
  ])
  resolve()
  await slow
  // `files.read` is reported once more although it has ended, since it was running at the last
  // check. After that, nothing is left.
  expect([procedures.running(), procedures.takeRan(), procedures.takeRan()]).toEqual([[], ['files.read'], []])
})

test('a window’s changes to files and settings are in the log of the person’s actions', async () => {
  // `openClient` opens no action log, so the actions go to this one.
  const { log } = await openActivity()
  const config: WorkspaceConfig = { ...getWorkspaceConfig(), trashItem: async ({ at }) => rmSync(at) }
  setWorkspaceConfig(config)
  const { dictation, files, problems } = (await openClient()).client

  const own = mkdtempSync(path.join(tmpdir(), 'own-'))
  onTestFinished(() => rmSync(own, { recursive: true }))
  const at = (...names: string[]) => path.join(own, ...names)
  mkdirSync(at('to'))
  for (const name of ['a', 'b', 'c']) writeFileSync(at(name), name)
  await files.rename({ path: at('a'), name: 'd' })
  const copy = await files.duplicate({ path: at('b') })
  await files.newFolder({ folder: own, name: 'new' })
  await files.copyInto({ folder: at('to'), paths: [at('b'), at('d')] })
  await files.moveInto({ folder: at('to'), paths: [at('c')] })
  // The shared `act` makes these three calls one action: the first is held back and the others add
  // their paths to it. A pause of over 500 ms between them would split it.
  for (const file of [copy.path, at('to', 'b'), at('to', 'c')]) await files.trash({ act: 'one', path: file })
  const { version } = await files.read({ path: at('b') })
  // This call has no `act`, so it first writes out the trash action that is still held. That keeps
  // the log in order without waiting for the timer.
  await files.write({ path: at('b'), content: 'new', baseVersion: version })
  await dictation.setSounds({ on: false })
  await problems.setOfferFeedback({ enabled: false })
  await problems.setSendAutomatically({ enabled: true })
  expect(await log.read({ since: 0 })).toMatchObject([
    { kind: 'rename', from: at('a'), to: at('d') },
    { kind: 'copy', from: own, names: ['b'], to: own },
    { kind: 'new-folder', path: at('new') },
    { kind: 'copy', from: own, names: ['b', 'd'], to: at('to') },
    { kind: 'move', from: own, names: ['c'], to: at('to') },
    { kind: 'trash', paths: [copy.path, at('to', 'b'), at('to', 'c')] },
    { kind: 'edit', path: at('b') },
    { kind: 'setting', name: 'Dictation sounds', value: 'Off' },
    { kind: 'setting', name: 'Ask for feedback', value: 'Off' },
    { kind: 'setting', name: 'Send error reports automatically', value: 'On' },
  ])
})
