/*
 * Checks that `findModel` copes with connections that aren't available at once: saved keys behind
 * a locked keyring, and a Claude account whose status is still unknown. Each test sets the
 * workspace config, which `findModel` reads anew at every attempt, with a stub cache that lists
 * just the wanted model.
 */
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { AIProviderConfigIdSchema } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { describeMessageError } from '@tesselwick/workspace/lib/session-message/error-words.ts'
import { expect, test, vi } from 'vitest'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { claudeAccountProviderConfigs } from '../../providers/claude/account/status.ts'
import { createFakeProgram } from '../../providers/claude/driver/fake-program.fixture.ts'
import { getAIProviderConfigs } from '../../providers/configurations/configurations.ts'
import { openKeysForTest } from '../../base/keys/key-protector.fixture.ts'
import { saveConnection } from '../../providers/configurations/provider-configs-store.ts'
import { findModel } from './model-client.ts'
import { failureOf } from './request-failure.ts'

test('if the keyring is locked, the chat says so, and finds its model once the keyring is open', async () => {
  const { machineDir, protector } = openKeysForTest()
  const id = AIProviderConfigIdSchema.parse('mine')
  saveConnection({ id, type: 'anthropic', apiKey: 'sk-1', cacheIdentifier: 'mine' })
  // Opens a workspace on the given folder and returns the connections it can read. It uses
  // `modelURI`, which is declared further down, so it must not be called before that line.
  const open = (workspaceMachineDir: string) => {
    const uri = modelURI
    const modelCache = { read: () => [{ uri }], write: () => {} }
    setWorkspaceConfig({ getAIProviderConfigs, modelCache, workspaceMachineDir } as unknown as WorkspaceConfig)
    return getAIProviderConfigs()
  }
  const modelURI = AIGatewayModelURI.Schema.parse('anthropic/opus?provider=anthropic&providerConfigId=mine')
  // Like after a restart: nothing from the key file is in memory.
  open(`${machineDir}-other`)
  // The lock has to come before the real folder is opened, or its key could be read while the
  // keyring is still open.
  protector.isLocked = true
  // A locked key shows up as a missing connection, not as an exception. That is why `findModel`
  // must ask for the reason after a failed search.
  expect(open(machineDir)).toEqual([])

  const locked = await findModel(modelURI)
  if (locked.ok) throw new Error('The model was found without its key')
  expect(locked.error).toBeInstanceOf(TypedError.KeysLocked)
  expect(describeMessageError(failureOf(locked.error).error).detail).toBe('Your saved keys can’t be read right now. The keyring is locked.')
  protector.isLocked = false
  // The workspace isn't opened again: the same config must yield the connection once the lock is
  // gone.
  expect(await findModel(modelURI)).toMatchObject({ ok: true, value: { uri: modelURI } })
})

test('a chat on a Claude plan finds its model even before Claude Code has confirmed the sign-in', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'model-client-'))
  createFakeProgram(path.join(folder, 'claude-code/2.1.300'))
  const platform = { binary: 'claude', sha256: '0'.repeat(64), size: 1, packageName: 'claude', packageVersion: '1' }
  // The key is built from the running machine, so the release has an entry for whichever platform
  // runs the test.
  const platforms = { [`${process.platform}-${process.arch}`]: platform }
  writeFileSync(path.join(folder, 'release.json'), JSON.stringify({ version: '2.1.300', files: 'https://files.test', platforms }))
  vi.stubEnv('TESSELWICK_CLAUDE_CODE', path.join(folder, 'release.json'))
  const uri = AIGatewayModelURI.Schema.parse('anthropic/opus?provider=claude-account&providerConfigId=claude-account')
  setWorkspaceConfig({
    getAIProviderConfigs: claudeAccountProviderConfigs,
    modelCache: { read: () => [{ uri }], write: () => {} },
    userDataDir: folder,
    workspaceMachineDir: path.join(folder, 'workspace'),
  } as unknown as WorkspaceConfig)
  // Nothing above waits for the account's status. `findModel` does so itself for this provider,
  // before it reads the connections.
  expect(await findModel(uri)).toMatchObject({ ok: true, value: { uri } })
  vi.unstubAllEnvs()
})
