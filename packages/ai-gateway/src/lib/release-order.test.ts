/*
 * Checks how ids are read as releases and what follows from comparing them. The first tests read
 * and rank single ids; the later ones send whole lists through demotion, replacement and the
 * choice by tier, which rest on that reading. The tests share no state, and the lists keep their
 * order, so results can be compared by position.
 */
import { workedMs } from '@tesselwick/shared/growth.fixture.ts'
import { expect, test } from 'vitest'
import { listedModel } from './model.fixture.ts'
import type { ModelTag } from './model.ts'
import { demoteSupersededModels, markReplacedModels, newestOfTiers, outranksRelease, readModelRelease } from './release-order.ts'

// A version has at most three digits before the point, no leading zero and nothing after the
// number. So `120b`, `4o`, `2024`, `08` and `1206` all fail to match.
test('ids without a version are not releases', () => {
  const without = ['auto', 'gpt-oss-120b', 'deepseek-chat', 'gpt-4o', 'gpt-4o-2024-08-06', 'gemini-exp-1206']
  expect(without.map(readModelRelease)).toEqual(without.map(() => undefined))
})

test('a release consists of its line, build and restrictions', () => {
  expect(readModelRelease('claude-sonnet-4.5-20250929')).toEqual({
    version: 4.5,
    build: 20250929,
    family: 'claude',
    qualifierCount: 0,
    series: 'claude-sonnet|',
  })
  // `preview` and `:free` count as the two qualifiers. Of the rest, `pro` is the tier, and `05`
  // and `06` are joined to `0506`, which parses as 506.
  expect(readModelRelease('gemini-3-pro-preview-05-06:free')).toMatchObject({ build: 506, qualifierCount: 2, series: 'gemini|pro' })
  expect(readModelRelease('kimi-k2.5')).toMatchObject({ family: 'kimi', series: 'kimi-k|' })
})

test.each([
  ['grok-4.3', 'grok-4.20', true],
  ['grok-4.20', 'grok-4.3', false],
  ['gpt-5-2025-08-07', 'gpt-5', true],
  ['gemini-3-pro', 'gemini-3-pro-preview', true],
  ['gpt-5', 'gpt-5', false],
])('%s outranks %s: %s', (one, other, outranks) => {
  const [release, against] = [readModelRelease(one), readModelRelease(other)]
  // An id that can't be read gives `undefined` here, which fails the rows that expect `false` too.
  expect(release && against && outranksRelease(release, against)).toBe(outranks)
})

test('only the newest recommended releases stay recommended', () => {
  const tags: ModelTag[] = ['coding', 'recommended', 'default']
  const ids = [
    'claude-sonnet-5',
    'claude-sonnet-5.5',
    'claude-haiku-4.5',
    'gpt-5.4-mini',
    'gpt-5.9',
    'gpt-5.8',
    'grok-4-fast',
    'grok-5',
    'auto',
  ]
  // `gpt-7` has no `recommended` tag, so it doesn't raise the family's generation to 7, which
  // would demote `gpt-5.9`. `grok-4-fast` has no later release in its own line but falls behind
  // generation 5.
  const models = [...ids.map((id) => listedModel(id, { tags })), listedModel('gpt-7'), listedModel('gpt-3', { tags, author: 'tesselwick' })]
  const listed = demoteSupersededModels(models)
  expect(listed.map(({ canonicalId }) => canonicalId)).toEqual(models.map(({ canonicalId }) => canonicalId))
  expect(listed.filter((model) => !model.tags.includes('recommended')).map(({ canonicalId }) => canonicalId)).toEqual([
    'claude-sonnet-5',
    'gpt-5.8',
    'grok-4-fast',
    'gpt-7',
  ])
  expect(listed[0].tags).toEqual(['coding'])
})

test('a model names the listed one that replaced it', () => {
  const models = [
    'claude-sonnet-5',
    'claude-sonnet-5.5',
    'gemini-3-pro',
    'gemini-4-pro-preview',
    'gpt-5',
    'gpt-5-2025-08-07',
    'gpt-5.8',
    'gpt-5.9:free',
    'gpt-5.9',
  ]
  // `gemini-4-pro-preview` has one qualifier more than `gemini-3-pro`, so it replaces nothing.
  // `gpt-5.9` is named rather than `gpt-5.9:free`, although it is listed later, because fewer
  // qualifiers sort first.
  const replaced = markReplacedModels([...models.map((id) => listedModel(id)), listedModel('gpt-5.1', { author: 'tesselwick' })])
  expect(Object.fromEntries(replaced.filter((model) => model.replacedBy).map((model) => [model.canonicalId, model.replacedBy]))).toEqual({
    'claude-sonnet-5': 'claude-sonnet-5.5',
    'gpt-5': 'gpt-5.9',
    'gpt-5-2025-08-07': 'gpt-5.9',
    'gpt-5.8': 'gpt-5.9',
  })
})

test('a list with thousands of releases of one line is read quickly', () => {
  // All ids share one series, so comparing each with every other would take 400 million steps.
  // After one sort, the first entry already answers for each model.
  const models = Array.from({ length: 20_000 }, (_, index) => listedModel(`gpt-5.${10_000 + index}`))
  const started = workedMs()
  const replaced = markReplacedModels(models)
  expect(workedMs() - started).toBeLessThan(2000)
  expect([replaced[0].replacedBy, replaced.at(-1)?.replacedBy]).toEqual(['gpt-5.29999', undefined])
})

test('the newest release of a tier is found without naming it', () => {
  const models = ['gpt-5.6-luna', 'gpt-6-luna', 'gpt-6-sol', 'x-luna'].map((id) => listedModel(id))
  // No id ends in `-terra`, so the search moves on to `luna` and stops before `sol`. `x-luna` has
  // no version and can't displace a release.
  expect(newestOfTiers(models, ['terra', 'luna', 'sol'])?.canonicalId).toBe('gpt-6-luna')
  expect(newestOfTiers(models, ['mars'])).toBeUndefined()
})
