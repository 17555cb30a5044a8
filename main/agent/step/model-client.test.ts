import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { AIProviderConfigIdSchema } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { describeMessageError } from '@tesselwick/workspace/lib/session-message/readings.ts'
import { expect, test } from 'vitest'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { getAIProviderConfigs } from '../../providers/configurations/configurations.ts'
import { openKeysForTest } from '../../providers/configurations/key-protector.fixture.ts'
import { saveConnection } from '../../providers/configurations/provider-configs-store.ts'
import { findModel } from './model-client.ts'
import { failureOf } from './request-failure.ts'

test('a chat whose key a locked keyring holds says so, and finds its model once that opens', async () => {
  const { machineDir, protector } = openKeysForTest()
  const id = AIProviderConfigIdSchema.parse('mine')
  saveConnection({ id, type: 'anthropic', apiKey: 'sk-1', cacheIdentifier: 'mine' })
  const open = (workspaceMachineDir: string) => {
    const uri = modelURI
    const modelCache = { read: () => [{ uri }], write: () => {} }
    setWorkspaceConfig({ getAIProviderConfigs, modelCache, workspaceMachineDir } as unknown as WorkspaceConfig)
    return getAIProviderConfigs()
  }
  const modelURI = AIGatewayModelURI.Schema.parse('anthropic/opus?provider=anthropic&providerConfigId=mine')
  // As after a restart: nothing of the key file is in memory.
  open(`${machineDir}-other`)
  protector.isLocked = true
  expect(open(machineDir)).toEqual([])

  const locked = await findModel(modelURI)
  if (locked.ok) throw new Error('The model was found without its key')
  expect(locked.error).toBeInstanceOf(TypedError.KeysLocked)
  expect(describeMessageError(failureOf(locked.error).error).detail).toBe('Your saved keys can’t be read right now. The keyring is locked.')
  protector.isLocked = false
  expect(await findModel(modelURI)).toMatchObject({ ok: true, value: { uri: modelURI } })
})
