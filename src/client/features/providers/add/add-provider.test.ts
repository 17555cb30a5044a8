import { AI_GATEWAY_API_KEY_NOT_NEEDED } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { expect, test } from 'vitest'
import { addProviderReducer, EMPTY_FORM } from './add-provider-reducer.ts'
import { fixURL } from './fix-url.ts'
import { ADDABLE_PROVIDERS, connectionFromForm, refusalOfKey, startOf } from './save-provider.ts'

test.each([
  ['   ', ''],
  ['api.example.com/v1/', 'https://api.example.com/v1'],
  [' HTTP://example.com//v1///models/ ', 'http://example.com/v1/models'],
  ['https:\\\\example.com\\v1', 'https://example.com/v1'],
  ['“https://example.com/v1”', 'https://example.com/v1'],
  ['[the docs](https://example.com/v1)', 'https://example.com/v1'],
  ['https://old.example https://new.example', 'https://new.example'],
  ['http:/example.com', 'http://example.com'],
  ['localhost:11434/v1', 'http://localhost:11434/v1'],
  ['[::1]:8080', 'http://[::1]:8080'],
  ['https://api.example.com/v1/chat/completions', 'https://api.example.com/v1'],
  ['localhost.example.com', 'https://localhost.example.com'],
  ['nas:11434/v1', 'https://nas:11434/v1'],
])('the address %o is saved as %o', (typed, saved) => {
  expect(fixURL(typed, { hasKey: true })).toBe(saved)
})

test.each([
  ['nas:11434', 'http://nas:11434'],
  ['nas.local/v1', 'http://nas.local/v1'],
  ['192.168.1.20:1234', 'http://192.168.1.20:1234'],
  ['172.20.0.2', 'http://172.20.0.2'],
  ['[fd12::5]:8080', 'http://[fd12::5]:8080'],
  ['https://nas:11434', 'https://nas:11434'],
  ['172.32.0.2', 'https://172.32.0.2'],
  ['10.example.com', 'https://10.example.com'],
  ['models.example.com', 'https://models.example.com'],
])('without a key, the address %o is saved as %o', (typed, saved) => {
  expect(fixURL(typed, { hasKey: false })).toBe(saved)
})

test('a connection only contains what differs from its kind, and no key if none is needed', () => {
  const typed = { apiKey: ' sk-\r\n1\u200B ', baseURL: 'api.openai.com/', displayName: ' ' }
  expect(connectionFromForm('openai', typed)).toEqual({ config: { type: 'openai', apiKey: 'sk-1' }, shownURL: 'https://api.openai.com' })
  expect(connectionFromForm('ollama', { apiKey: 'sk-1', baseURL: 'localhost:9', displayName: 'Den' }).config).toEqual({
    type: 'ollama',
    apiKey: AI_GATEWAY_API_KEY_NOT_NEEDED,
    baseURL: 'http://localhost:9',
    displayName: 'Den',
  })
})

test.each([
  ['openai', 'sk-ant-api03-1', 'This key is from Anthropic, not from OpenAI. Add it as “Anthropic” instead.'],
  ['anthropic', 'AIzaSy1', 'This key is from Google, not from Anthropic. Add it as “Google” instead.'],
  // Several providers' keys begin with "sk-".
  ['anthropic', 'sk-proj-1', undefined],
  ['openrouter', 'sk-or-v1-1', undefined],
  ['vercel', 'vck_1', undefined],
  ['openai-compatible', 'sk-ant-1', undefined],
] as const)('for %s, the key %s is refused with “%s”', (type, apiKey, message) => {
  expect(refusalOfKey({ type, apiKey })?.message).toBe(message)
  expect(refusalOfKey({ type, apiKey, baseURL: 'https://proxy.example.com' })).toBeUndefined()
})

test('the second connection of a kind, and any other server, starts without a name', () => {
  expect(startOf('openai', []).displayName).toBe('OpenAI')
  expect(startOf('openai', [{ type: 'openai' }]).displayName).toBe('')
  expect(startOf('openai-compatible', []).displayName).toBe('')
  expect(ADDABLE_PROVIDERS.at(-1)?.type).toBe('openai-compatible')
})

test('a refusal disappears when the key or the address changes, but not when the name does', () => {
  const refused = addProviderReducer(
    { ...EMPTY_FORM, apiKey: 'k' },
    { type: 'SET_ERROR', message: 'No', allowBypass: true, validationFailed: true },
  )
  expect(addProviderReducer(refused, { type: 'SET_DISPLAY_NAME', value: 'x' }).errorMessage).toBe('No')
  const gone = { errorMessage: null, allowBypass: false, validationFailed: false }
  expect(addProviderReducer(refused, { type: 'SET_BASE_URL', value: 'x' })).toMatchObject(gone)
  expect(addProviderReducer(refused, { type: 'SELECT_PROVIDER', providerType: 'openai' })).toMatchObject({ ...gone, apiKey: 'k' })
})
