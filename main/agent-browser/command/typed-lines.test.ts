import { expect, test } from 'vitest'
import { asWritten } from './typed-lines.ts'

const CODE = 'let a = con\nfoo(a)'

test.each([
  ['an editor for code', { role: 'textbox', 'aria-autocomplete': 'both' }, ['keyboard', 'type', CODE], ['keyboard', 'inserttext', CODE]],
  [
    'one that is named',
    { role: 'textbox', 'aria-autocomplete': 'list' },
    ['--json', 'type', '@e1', CODE],
    ['--json', 'keyboard', 'inserttext', CODE],
  ],
  ['an older one', { autocorrect: 'off' }, ['keyboard', 'type', CODE], ['keyboard', 'inserttext', CODE]],
  ['a table’s cell', { role: 'combobox', 'aria-autocomplete': 'list' }, ['keyboard', 'type', CODE]],
  ['a terminal', { autocorrect: 'off', 'aria-multiline': 'false' }, ['keyboard', 'type', CODE]],
  ['a letter', { role: 'textbox' }, ['keyboard', 'type', CODE]],
  ['a line that is sent', { role: 'textbox', 'aria-autocomplete': 'both' }, ['keyboard', 'type', 'hello\n']],
])('lines that an agent types arrive as they are: %s', async (_, field: Record<string, string>, words, expected = words) => {
  const asked: string[][] = []
  const run = async (own: string[]) => {
    asked.push(own)
    return { exitCode: 0, stdout: `${field[own[3] ?? ''] ?? ''}\n`, stderr: '' }
  }
  expect(await asWritten(words, run)).toEqual(expected)
  const named = words.filter((word) => word.startsWith('@'))
  expect(asked.filter(([word]) => word === 'focus')).toEqual(named.map((selector) => ['focus', selector]))
})
