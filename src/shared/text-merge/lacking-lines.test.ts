import { expect, test } from 'vitest'
import { withLackingLines } from './add-lacking-lines.ts'
import { firstLacking } from './lacking-lines.ts'

test.each([
  ['a changed paragraph', 'Hello\n\nSoup 4\n\nBye\n', 'Hello\n\nSoup 5\n\nBye\n', 'Hello\n\nSoup 4\n\nSoup 5\n\nBye\n'],
  ['a changed line of a list', '- Soup 4\n- Tea 1\n', '- Soup 5\n- Tea 1\n', '- Soup 4\n- Soup 5\n- Tea 1\n'],
  ['a new paragraph', 'A\n\nB\n', 'A\n\nNew\n\nB\n', 'A\n\nNew\n\nB\n'],
  ['a new last line', 'A\r\nB', 'A\nB\nC', 'A\r\nB\r\nC'],
  ['all of an emptied file', '', 'A\nB\n', 'A\nB\n'],
  ['two places', 'A\nx\nB\ny', 'A\n1\nB\n2', 'A\nx\n1\nB\ny\n2'],
  [
    'what was added to a line, and not what was added here',
    'Soup. And tea.\n\nBread\n',
    'Soup.\n\nBread 2\n',
    'Soup. And tea.\n\nBread 2\n',
  ],
  ['a line that is only part of a word', 'Soup 45\n', 'Soup 4\n', 'Soup 45\n\nSoup 4\n'],
  ['nothing if all lines are there', 'A\nB\nC\n', 'C\nA\n', 'A\nB\nC\n'],
])('another version gives a text %s', (_, text, other, both) => {
  const joined = withLackingLines(text, other)
  expect(joined).toBe(both)
  expect(firstLacking(joined, other)).toBeUndefined()
})

test('the line with new words is named before one that was changed here', () => {
  expect(firstLacking('Aart,20,Lille\nBram,22,Ghent\n', 'Aart,20,Ghent\nBram,22,Bruges\n')).toBe('Bram,22,Bruges')
})
