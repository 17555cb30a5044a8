/*
 * Checks that the facts about an instance are refused until developer mode is on, using a
 * temporary folder for both preferences and captures.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { call } from '@orpc/server'
import { expect, onTestFinished, test } from 'vitest'
import { workspacePreferences } from '../base/preferences.ts'
import type { ProcedureContext } from '../base/procedures.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../base/workspace-config.ts'
import { setCaptureEnvironment } from './exceptions/environment.ts'
import { instanceFacts } from './instance-facts.ts'

test('only developer mode shows which run of the app this is', async () => {
  const userDataDir = mkdtempSync(path.join(tmpdir(), 'instance-'))
  onTestFinished(() => rmSync(userDataDir, { recursive: true }))
  // Set before the first request, because the developer mode preference is kept per workspace.
  setWorkspaceConfig({ workspaceMachineDir: userDataDir } as WorkspaceConfig)
  setCaptureEnvironment({ userDataDir, app: { channel: 'stable', flavor: 'release', packaged: true, version: '1.2.0' } })
  const ask = () => call(instanceFacts, undefined, { context: {} as ProcedureContext })
  // Nothing has been stored in the new folder yet, so this also checks that developer mode is off
  // by default.
  await expect(ask()).rejects.toMatchObject({ code: 'UNAUTHORIZED' })
  workspacePreferences().set('developerMode', true)
  expect(await ask()).toMatchObject({ version: '1.2.0' })
})
