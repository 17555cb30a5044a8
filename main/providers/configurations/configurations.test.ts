import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { AIProviderConfig, NewAIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { fail, ok } from '@tesselwick/shared/result.ts'
import { beforeEach, expect, test } from 'vitest'
import { addLogTransport } from '../../base/logger.ts'
import { publisher } from '../../base/publisher.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { platformConfigurations, accountConnections } from './account-configurations.ts'
import { addProviderConfig, type AddSteps } from './add-provider-config.ts'
import { changeProviderConfig, type ProviderConfigChange } from './change-provider-config.ts'
import { getAIProviderConfigs, getAllAIProviderConfigs } from './configurations.ts'
import { openKeysForTest } from '../../base/keys/key-protector.fixture.ts'
import {
  getProviderConfigsStore,
  removeConnection,
  saveConnection,
  setConnectionEnabled,
  storedConnections,
} from './provider-configs-store.ts'

let keys: ReturnType<typeof openKeysForTest>
beforeEach(() => {
  keys = openKeysForTest()
})

const accepts: AddSteps = { verify: async () => ok(), afterAdd: () => {} }
const openAI: NewAIProviderConfig = { type: 'openai', apiKey: 'sk-secret', displayName: 'Work' }
const add = async (config: NewAIProviderConfig, steps: Partial<AddSteps> = {}, skipValidation = false) => {
  const added = await addProviderConfig({ config, skipValidation }, { ...accepts, ...steps })
  return added.ok ? 'added' : `${added.error.code}: ${added.error.message}`
}
const names = () => getAllAIProviderConfigs().map(({ displayName, type }) => displayName ?? type)
/** Opens the same workspace like the next launch does. */
const restart = () => {
  setWorkspaceConfig({ workspaceMachineDir: path.join(keys.machineDir, 'another') } as WorkspaceConfig)
  getProviderConfigsStore()
  setWorkspaceConfig({ workspaceMachineDir: keys.machineDir } as WorkspaceConfig)
}
const keyFile = () => path.join(keys.machineDir, 'keys', 'provider-configs.enc')

test('an added key survives a restart, encrypted', async () => {
  const updates: unknown[] = []
  const stop = publisher.subscribe('provider-config.updated', (payload) => updates.push(payload))
  const after: AIProviderConfig[] = []
  expect(await add(openAI, { afterAdd: (config) => after.push(config) })).toBe('added')
  stop()
  expect(updates).toHaveLength(1)
  expect(readFileSync(keyFile(), 'utf8')).not.toContain('sk-secret')
  restart()
  expect(getAIProviderConfigs()).toEqual(after)
  expect(getAIProviderConfigs()).toMatchObject([{ ...openAI, cacheIdentifier: expect.stringMatching(/^tesselwick-[\da-f-]{36}$/) }])
})

test('a connection of a kind that this version doesn’t know costs no other, and is kept for the version that knows it', async () => {
  await add(openAI)
  const { protector } = keys
  const stored = JSON.parse(protector.unseal(readFileSync(keyFile(), 'utf8'))) as { providers: object[] }
  const strange = { ...stored.providers[0], id: 'strange', type: 'of-tomorrow' }
  writeFileSync(keyFile(), protector.seal(JSON.stringify({ providers: [strange, ...stored.providers] })))
  restart()
  expect(names()).toEqual(['Work'])
  await add({ ...openAI, displayName: 'Home' })
  expect(names()).toEqual(['Work', 'Home'])
  expect(JSON.parse(protector.unseal(readFileSync(keyFile(), 'utf8')))).toMatchObject({ providers: [{}, {}, strange] })
})

test('duplicate names and local servers are refused, but other duplicates are not', async () => {
  const ollama: NewAIProviderConfig = { type: 'ollama', apiKey: 'NOT_NEEDED' }
  expect(await add(openAI)).toBe('added')
  expect(await add({ ...openAI, displayName: ' work ' })).toBe('BAD_REQUEST: A provider named "work" already exists.')
  expect(await add({ ...openAI, displayName: 'Home' })).toBe('added')
  expect(await add(ollama)).toBe('added')
  expect(await add({ ...ollama, baseURL: 'http://localhost:11434/v1/' })).toBe(
    'BAD_REQUEST: A provider of type "Ollama" with the base URL "http://localhost:11434/v1" already exists.',
  )
  expect(await add({ ...ollama, baseURL: 'http://nas:11434/v1' })).toBe('added')
})

test('a refused key is only saved if the person insists', async () => {
  const steps = { verify: async () => fail(new Error('Couldn’t check the OpenAI API key')) }
  expect(await add(openAI, steps)).toBe('UNAUTHORIZED: Couldn’t check the OpenAI API key')
  expect(names()).toEqual([])
  expect(await add(openAI, steps, true)).toBe('added')
})

test('if two connections with the same name are added at once, only one is kept', async () => {
  let letGo = () => {}
  const held = new Promise<void>((resolve) => (letGo = resolve))
  const verify = () => held.then(() => ok())
  const adds = [add(openAI, { verify }), add(openAI, { verify }), add({ ...openAI, displayName: 'Home' }, { verify })]
  letGo()
  expect(await Promise.all(adds)).toEqual(['added', 'BAD_REQUEST: A provider named "Work" already exists.', 'added'])
  expect(names()).toEqual(['Work', 'Home'])
})

test('accounts come after the keys in a fixed order, and a failing one does not hide the others', () => {
  const account = (type: AIProviderConfig['type']) => ({ id: type, type, apiKey: 'token', cacheIdentifier: type }) as AIProviderConfig
  let token: string | undefined
  const leave = [
    accountConnections['grok-account'].from(() => [account('grok-account')]).give(),
    accountConnections['claude-account']
      .from(() => {
        throw new Error('broken')
      })
      .give(),
    accountConnections['chatgpt-account'].from(() => [account('chatgpt-account')]).give(),
    accountConnections.tesselwick.from(() => platformConfigurations({ apiBaseUrl: 'https://api.test/', token })).give(),
  ]
  expect(names()).toEqual(['chatgpt-account', 'grok-account'])
  token = 'session'
  expect(names()).toEqual(['Tesselwick', 'chatgpt-account', 'grok-account'])
  expect(getAllAIProviderConfigs()[0]).toMatchObject({ apiKey: 'session', baseURL: 'https://api.test/gateway/openrouter' })
  for (const stop of leave) stop()
  expect(names()).toEqual([])
})

test('a connection that is switched off stays listed but is not used', async () => {
  await add(openAI)
  const [{ id }] = storedConnections()
  setConnectionEnabled(id, false)
  setConnectionEnabled(id, false)
  expect([storedConnections().length, getAIProviderConfigs().length]).toEqual([1, 0])
  setConnectionEnabled(id, true)
  expect(getAIProviderConfigs()).toHaveLength(1)
})

test('two windows that change a connection at once never send a key to another address', async () => {
  await add({ type: 'openai-compatible', apiKey: 'NOT_NEEDED', baseURL: 'http://nas/v1', displayName: 'NAS' })
  await add({ ...openAI, displayName: 'Home' })
  const [{ id }, home] = storedConnections()
  const change = async (changes: ProviderConfigChange, meanwhile: () => unknown = () => {}, at = id) => {
    const changed = await changeProviderConfig({ id: at, change: changes }, { verify: async () => ok(await meanwhile()) })
    return changed.ok ? 'changed' : changed.error.message
  }
  const here = () => storedConnections().find((config) => config.id === id)
  const elsewhere = { baseURL: 'http://other/v1' }
  const again = 'This provider was changed meanwhile. Try again.'
  expect(await change(elsewhere, () => change({ apiKey: 'sk-nas' }))).toBe(again)
  expect(here()).toMatchObject({ apiKey: 'sk-nas', baseURL: 'http://nas/v1' })
  expect(await change({ apiKey: 'sk-new' }, () => change({ ...elsewhere, apiKey: 'sk-other' }))).toBe(again)
  expect(here()).toMatchObject({ apiKey: 'sk-other', ...elsewhere })
  // Changes to different fields are both kept. If both set the name, the first one counts.
  expect(await change({ apiKey: 'sk-third' }, () => change({ displayName: 'Attic' }))).toBe('changed')
  expect(here()).toMatchObject({ apiKey: 'sk-third', displayName: 'Attic' })
  const clash = change({ apiKey: 'sk-4', displayName: 'Den' }, () => change({ displayName: 'Den' }, undefined, home.id))
  expect(await clash).toBe('A provider named "Den" already exists.')
})

test('a connection that was being moved to the encrypted file when the app ended exists once', async () => {
  await add({ type: 'openai-compatible', apiKey: 'NOT_NEEDED', baseURL: 'http://nas/v1' })
  const file = path.join(keys.machineDir, 'local-providers.json')
  const before = readFileSync(file)
  const [config] = storedConnections()
  saveConnection({ ...config, apiKey: 'sk-nas' })
  writeFileSync(file, before)
  restart()
  expect(storedConnections()).toMatchObject([{ apiKey: 'sk-nas' }])
  removeConnection(config.id)
  expect(storedConnections()).toEqual([])
})

test('without a keyring nothing is written, and saved keys come back once it opens', async () => {
  await add(openAI)
  const saved = readFileSync(keyFile(), 'utf8')
  keys.protector.isLocked = true
  restart()
  const lines: unknown[] = []
  const stop = addLogTransport({ name: 'test', level: 'error', write: ({ data }) => lines.push(data) })
  expect(names()).toEqual([])
  stop()
  // The keyring has yet to answer at each start, so this is no error.
  expect(lines).toEqual([])
  expect(await add({ ...openAI, displayName: 'Home' })).toBe(
    'BAD_REQUEST: Keys can’t be saved on this computer right now. The keyring is locked.',
  )
  expect(() => setConnectionEnabled('x' as AIProviderConfig['id'], false)).toThrow('The keyring is locked.')
  expect(readFileSync(keyFile(), 'utf8')).toBe(saved)
  keys.protector.isLocked = false
  expect(names()).toEqual(['Work'])
})

test('the loss of keys after a keyring reset is reported once, and they are kept next to the new file', async () => {
  await add(openAI)
  const saved = readFileSync(keyFile(), 'utf8')
  keys.protector.secret = 'second'
  restart()
  const lines: unknown[][] = []
  const stop = addLogTransport({ name: 'test', level: 'error', write: ({ data }) => lines.push([...data]) })
  for (let reading = 0; reading < 3; reading++) expect(names()).toEqual([])
  stop()
  expect(lines).toHaveLength(1)
  expect(lines[0][0]).toMatch(/^Can't read the provider key store, so its provider keys read as gone until they are saved again\./)
  expect(await add({ ...openAI, displayName: 'New' })).toBe('added')
  const aside = readdirSync(path.dirname(keyFile())).filter((name) => name.includes('.unreadable-'))
  expect(aside.map((name) => readFileSync(path.join(path.dirname(keyFile()), name), 'utf8'))).toEqual([saved])
  expect(existsSync(keyFile())).toBe(true)
})

test('a server whose key was left empty needs no keyring either', async () => {
  keys.protector.isLocked = true
  expect(await add({ type: 'openai-compatible', apiKey: '', baseURL: 'http://nas/v1' })).toBe('added')
})

test('a server without a key needs no keyring, and is listed in the order in which it was added', async () => {
  await add(openAI)
  keys.protector.isLocked = true
  expect(await add({ type: 'ollama', apiKey: 'NOT_NEEDED', displayName: 'Here' })).toBe('added')
  for (const baseURL of ['http://me:secret@nas/v1', 'me:secret@nas/v1', 'http://nas/v1?key=secret']) {
    expect(await add({ type: 'lmstudio', apiKey: 'NOT_NEEDED', baseURL })).toContain('The keyring is locked.')
  }
  restart()
  expect(names()).toEqual(['Here'])
  const [{ id }] = storedConnections()
  setConnectionEnabled(id, false)
  expect(getAIProviderConfigs()).toEqual([])
  keys.protector.isLocked = false
  await add({ ...openAI, displayName: 'Home' })
  expect(names()).toEqual(['Work', 'Here', 'Home'])
  removeConnection(id)
  removeConnection(storedConnections()[0].id)
  expect([names(), getProviderConfigsStore().get('disabled')]).toEqual([['Home'], []])
  const written = readdirSync(keys.machineDir, { recursive: true, encoding: 'utf8', withFileTypes: true }).filter((entry) => entry.isFile())
  for (const { name, parentPath } of written) expect(readFileSync(path.join(parentPath, name), 'utf8')).not.toContain('secret')
})
