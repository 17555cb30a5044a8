/*
 * Runs file and settings procedures through a real RPC client on an in-memory desktop, then
 * compares the action log with what was called. The steps build on each other: later calls use
 * files that earlier ones renamed or copied, and the log is expected in the order of the calls.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createORPCClient } from '@orpc/client'
import { RPCLink } from '@orpc/client/websocket'
import type { RouterClient } from '@orpc/server'
import { createMemoryDesktop } from '@tesselwick/desktop/memory/memory-desktop.ts'
import { expect, onTestFinished, test } from 'vitest'
import { getWorkspaceConfig, setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { openActivity } from '../../diagnostics/activity/activity.fixture.ts'
import { setDesktop } from '../desktop.ts'
import { configureUserDataDirectory } from '../launch/user-data-folder.ts'
import { beginRun } from '../workspaces/run.ts'
import { connect } from './connect.ts'
import { installActionRecorder } from './recorded-actions.ts'
import type { Router } from './router.ts'

test('what a window does to files and settings is in the log of the person’s actions', async () => {
  const { log, rootDir: home } = await openActivity()
  configureUserDataDirectory({ platform: 'linux', environment: { USER_DATA_DIR: home }, home })
  beginRun({ kind: 'unplaced', id: 'default', machineDir: path.join(home, 'machine') })
  const config: WorkspaceConfig = { ...getWorkspaceConfig(), trashItem: async (item) => rmSync(item) }
  setWorkspaceConfig(config)
  const desktop = createMemoryDesktop()
  setDesktop(desktop)
  desktop.bridge.onPort(connect)
  installActionRecorder((action) => log.record(action))
  const window = await desktop.windows.open({ bootValues: {} })
  const { dictation, files, problems } = createORPCClient<RouterClient<Router>>(
    new RPCLink({ websocket: window.page.openPort() as unknown as WebSocket }),
  )

  const own = mkdtempSync(path.join(tmpdir(), 'own-'))
  onTestFinished(() => rmSync(own, { recursive: true }))
  const at = (...names: string[]) => path.join(own, ...names)
  mkdirSync(at('to'))
  // Each file contains its own name. All are in one folder, so calls that take several of them
  // yield a single action.
  for (const name of ['a', 'b', 'c']) writeFileSync(at(name), name)
  // From here on `a` is gone, and the copy below takes `d` instead.
  await files.rename({ path: at('a'), name: 'd' })
  // The app picks the name of the duplicate, so the test keeps the returned path for the trash
  // step.
  const copy = await files.duplicate({ path: at('b') })
  await files.newFolder({ folder: own, name: 'new' })
  await files.copyInto({ folder: at('to'), paths: [at('b'), at('d')] })
  // Source and target are in the same temporary folder, so this counts as a move and not as a copy
  // to another disk.
  await files.moveInto({ folder: at('to'), paths: [at('c')] })
  await files.trash({ path: copy.path })
  // Reading has no entry in `ROUTES` and leaves no action. It is needed for the version that the
  // write is based on.
  const { version } = await files.read({ path: at('b') })
  await files.write({ path: at('b'), content: 'new', baseVersion: version })
  // These setters are outside the `preferences` namespace. They are still recorded because a
  // preference row can name its own procedure, and the logged name and value come from that row.
  await dictation.setSounds({ on: false })
  await problems.setOfferFeedback({ enabled: false })
  await problems.setSendAutomatically({ enabled: true })
  // The list must match in length and order, so an extra action fails the test. Further fields
  // within an action are ignored.
  expect(await log.read({ since: 0 })).toMatchObject([
    { kind: 'rename', from: at('a'), to: at('d') },
    { kind: 'copy', from: own, names: ['b'], to: own },
    { kind: 'new-folder', path: at('new') },
    { kind: 'copy', from: own, names: ['b', 'd'], to: at('to') },
    { kind: 'move', from: own, names: ['c'], to: at('to') },
    { kind: 'trash', paths: [copy.path] },
    { kind: 'edit', path: at('b') },
    { kind: 'setting', name: 'Dictation sounds', value: 'Off' },
    { kind: 'setting', name: 'Ask for feedback', value: 'Off' },
    { kind: 'setting', name: 'Send error reports automatically', value: 'On' },
  ])
})
