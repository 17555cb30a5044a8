/*
 * Checks that only flat options become tags: the nested `style` is dropped, `false` is kept, and a
 * list, null or undefined gives none.
 */
import { expect, test } from 'vitest'
import { extractParameterTags } from './parameter-tags.ts'

test.each([
  [
    { outputQuality: 'high', count: 1.0, is_transparent: false, style: { tone: 'warm' } },
    ['Output quality: high', 'Count: 1', 'Is transparent: false'],
  ],
  [['high'], []],
  [null, []],
  [undefined, []],
])('the options of %j are each shown in a word', (parameters, told) => {
  expect(extractParameterTags(parameters).map(({ label, value }) => `${label}: ${value}`)).toEqual(told)
})
