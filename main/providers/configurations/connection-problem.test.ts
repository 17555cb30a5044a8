import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import type { NewAIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { expect, test } from 'vitest'
import { UnsendableKeyError } from '../proxy/headers.ts'
import { UnreachableError } from '../proxy/send-to-provider.ts'
import { connectionProblem } from './connection-problem.ts'

const answered = (status: number) => new TypedError.Fetch('Failed', { status })
const unreached = (code: string) =>
  new TypedError.Fetch('Failed', { cause: new UnreachableError('Can’t reach it', { cause: Object.assign(new Error(code), { code }) }) })
const late = new TypedError.Fetch('Failed', { cause: new DOMException('Late', 'TimeoutError') })
const noList = new TypedError.Fetch('Failed', { cause: new SyntaxError('Unexpected token <') })

const unsendable = new TypedError.Fetch('Failed', { cause: new UnsendableKeyError() })

const openAI: NewAIProviderConfig = { type: 'openai', apiKey: 'sk-1' }
const ollama: NewAIProviderConfig = { type: 'ollama', apiKey: 'NOT_NEEDED' }
const nas: NewAIProviderConfig = { type: 'openai-compatible', apiKey: '', baseURL: 'http://nas:8080/v1' }

test.each<[string, unknown, NewAIProviderConfig, RegExp, string?]>([
  ['no key', undefined, { ...openAI, apiKey: ' ' }, /^The key is missing/, 'apiKey'],
  ['a refused key', answered(401), openAI, /^OpenAI doesn’t accept the key/, 'apiKey'],
  ['a key copied with its dots', unsendable, nas, /^The key has a character that no key can have/, 'apiKey'],
  ['no credit', answered(402), openAI, /run out of credit. Add some/],
  ['a limit', answered(429), openAI, /too many requests/],
  ['a fault of the provider', answered(503), nas, /^The server is having problems/],
  ['a wrong path', answered(404), nas, /^The server at http:\/\/nas:8080\/v1 has no models. Check/, 'baseURL'],
  ['a web page in place of models', noList, nas, /^The server at .* has no models/, 'baseURL'],
  ['a server that wants a key', answered(401), ollama, /Add it as “OpenAI-compatible” instead/, 'baseURL'],
  ['a server that is off', unreached('ECONNREFUSED'), ollama, /^Nothing responds at http:\/\/localhost:11434\/v1. Start/, 'baseURL'],
  ['a name that nobody has', unreached('ENOTFOUND'), nas, /^There’s no server/, 'baseURL'],
  ['no network', unreached('EAI_AGAIN'), openAI, /^This computer is offline/],
  ['a provider out of reach', unreached('ENOTFOUND'), openAI, /^OpenAI can’t be reached. Check your internet/],
  ['no answer', late, openAI, /^OpenAI didn’t answer in time/],
])('%s has its own explanation, which names the field to change', (_, error, config, words, field) => {
  const problem = connectionProblem(error, config)
  expect(problem.why).toMatch(words)
  expect(problem.field).toBe(field)
})
