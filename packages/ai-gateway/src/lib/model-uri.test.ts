/*
 * Checks that model addresses survive being written and read, and that broken ones fail with the
 * right message. An address is refused in two stages: first its shape, then its parameters. The
 * last test shows where `parse` and `readModelURI` differ on purpose.
 */
import { expect, test } from 'vitest'
import { AIGatewayModelURI, modelNameFromURI, readModelURI } from './model-uri.ts'

/**
 * Flattens the result to its value or its error message, so that a table can compare either
 * directly.
 */
const parse = (uri: string) => {
  const result = AIGatewayModelURI.parse(uri)
  return result.ok ? result.value : result.error.message
}

test('an address is read back as it was written', () => {
  // In a query `+` stands for a space and `%26` for `&`, so the connection id is `01 J&x`.
  const uri = 'openai/gpt-5?provider=openai&providerConfigId=01+J%26x'
  const value = parse(uri)
  expect(value).toEqual({ author: 'openai', canonicalId: 'gpt-5', params: { provider: 'openai', providerConfigId: '01 J&x' } })
  expect(AIGatewayModelURI.fromModel(value as Exclude<typeof value, string>)).toBe(uri)
})

// An empty author, id or query counts as missing, and this is found before the parameters are
// looked at.
test.each(['openai/gpt-5', 'openai/gpt-5?', 'gpt-5?provider=openai', '/gpt-5?a=b', 'openai/?a=b', ''])('%j is not an address', (uri) => {
  expect(parse(uri)).toBe(`Invalid model URI: ${uri}`)
  expect(readModelURI(uri)).toBeUndefined()
})

test.each(['a/b?provider=nobody&providerConfigId=1', 'a/b?provider=openai'])('%s names no connection', (uri) => {
  expect(parse(uri)).toBe(`Invalid parameters for model URI: ${uri}`)
  // The schema only asks whether parsing worked, so its message is the same for both stages.
  expect(AIGatewayModelURI.Schema.safeParse(uri).error?.issues[0].message).toBe('Invalid AI Gateway model URI.')
})

test('the last of a repeated parameter counts, and unknown ones are dropped', () => {
  // Text after a second question mark is cut off, which leaves the connection id as 1.
  expect(parse('a/b?provider=google&x=1&provider=openai&providerConfigId=1?more')).toMatchObject({
    params: { provider: 'openai', providerConfigId: '1' },
  })
})

test('a model whose id has a slash keeps its whole id where it has to be distinguished', () => {
  const uri = 'together/meta-llama/Llama-3-3-70b?provider=together&providerConfigId=1'
  // `parse` takes only the piece between the first two slashes, so other models under `meta-llama`
  // would get this same id.
  expect(parse(uri)).toMatchObject({ canonicalId: 'meta-llama' })
  expect(readModelURI(uri)).toMatchObject({ author: 'together', canonicalId: 'meta-llama/Llama-3-3-70b', provider: 'together' })
  expect(modelNameFromURI(uri)).toBe('Meta Llama Llama 3.3 70B')
  expect(modelNameFromURI('nonsense')).toBeNull()
})
