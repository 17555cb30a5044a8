/*
 * Checks how model ids become display names, dotted versions and shared ids, and when two ids
 * count as one model. The functions are pure, so each row stands alone and their order doesn't
 * matter. Near misses sit beside the matches, to stop a looser pattern from merging different
 * models.
 */
import { expect, test } from 'vitest'
import { canonicalizeAnthropicModelId, convertVersionDashes, generateModelName, namesSameModel } from './model-name.ts'

// Only two whole numbers merge: in `x-3-5-1`, 3 and 5 become 3.5, which is no longer a whole
// number, so 1 stays apart. `constructor` must not find an inherited property in the table of
// spellings.
test.each([
  ['gpt-4o-mini', 'GPT 4o Mini'],
  ['claude-3-5-sonnet', 'Claude 3.5 Sonnet'],
  ['deepseek-r1-distill-llama-70b', 'DeepSeek R1 Distill Llama 70B'],
  ['qwen3-coder', 'Qwen3 Coder'],
  ['llama-3-1-8b-instruct', 'Llama 3.1 8B Instruct'],
  ['x-3-5-1', 'X 3.5 1'],
  ['GLM-4.6v', 'GLM 4.6v'],
  ['qwen2-vl', 'Qwen2 VL'],
  ['constructor--x', 'Constructor X'],
])('%s reads %s', (id, name) => expect(generateModelName(id)).toBe(name))

// Only a version at the very end is rewritten, so `claude-3-5-sonnet` keeps its dashes.
test.each([
  ['claude-opus-4-1', 'claude-opus-4.1'],
  ['a-2-0-1', 'a-2.0.1'],
  ['gpt-4', 'gpt-4'],
  ['claude-3-5-sonnet', 'claude-3-5-sonnet'],
])('the version at the end of %s is written %s', (id, dotted) => expect(convertVersionDashes(id)).toBe(dotted))

// The date has to go first, or it would be joined to the version as 4.1.20250805.
test.each([
  ['claude-opus-4-1-20250805', 'claude-opus-4.1'],
  ['claude-sonnet-4-20250514', 'claude-sonnet-4'],
  ['claude-3-5-sonnet-latest', 'claude-3.5-sonnet'],
  ['claude-3-opus-20240229', 'claude-3-opus'],
  ['claude-haiku-4-5', 'claude-haiku-4.5'],
])('builds of one model share an id: %s is %s', (id, canonical) => expect(canonicalizeAnthropicModelId(id)).toBe(canonical))

// A missing build or variant agrees with anything, but two that are given must be equal: 0613 and
// 1106 differ.
test.each([
  ['anthropic/claude-sonnet-5', 'claude-sonnet-5-20270101', true],
  ['claude-sonnet-4.5', 'anthropic/claude-4.5-sonnet', false],
  ['models/gemini-3-pro', 'gemini-3-pro', true],
  ['openai/gpt-5.4:exacto', 'gpt-5.4-2026-03-01', true],
  ['gpt-5.4', 'gpt-5.4-mini', false],
  ['llama3:8b', 'llama3:70b', false],
  ['llama3', 'llama3:latest', true],
  ['tesselwick/auto', 'openai/gpt-5.4', false],
  ['gpt-4-0613', 'gpt-4-1106', false],
])('asked for %s, served %s: the same is %s', (asked, served, same) => {
  // Either side may be the one that leaves out the maker, date or variant, so the answer must not
  // depend on the order.
  expect(namesSameModel(asked, served)).toBe(same)
  expect(namesSameModel(served, asked)).toBe(same)
})
