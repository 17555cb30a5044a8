import { expect, test } from 'vitest'
import { mergeWithSaves } from './written-text.ts'

test.each([
  [
    'code',
    'const total = 3;\n\nlog(total);\n',
    "const total = 3; \nconst name = 'Anna'\n\nlog(total);\n",
    'const total = 3;\nconst name = "Anna";\n\nlog(total);\n',
  ],
  [
    'several lines',
    'one();\n\nlast();\n',
    'one();\nif (a) log( a )\n\nelse log( b )\n\nlast();\n',
    'one();\nif (a) log(a);\nelse log(b);\n\nlast();\n',
  ],
  [
    'wrapped prose',
    'The band plays and the choir sings for an\nhour.\n',
    'The band plays and the choir sings for an Ann needs forty chairs.\nhour.\n',
    'The band plays and the choir sings for an\nAnn needs forty chairs. hour.\n',
  ],
])('a formatter that writes a save anew has read it (%s)', (_, before, last, theirs) => {
  expect(mergeWithSaves({ before: [before], last, ours: last, theirs })).toBeUndefined()
})

test('a correction in what another program has read stays, also if the person writes on meanwhile', () => {
  const before = ['One.\n', 'One.\nTeh tide comes at noon.\n']
  const last = 'One.\nTeh tide comes at noon.\nWe wait.\n'
  const theirs = 'One.\nThe tide comes at noon.\n'
  expect(mergeWithSaves({ before, last, ours: last, theirs })?.text).toBe('One.\nThe tide comes at noon.\nWe wait.\n')
})

test('a sentence stays if a program that had missed it writes a long text with most of the same words', () => {
  const [before, last] = ['# Plan\n', '# Plan\nWe should ask Anna about the budget.\n']
  const theirs = '# Plan\n\nWe open in May. The budget is small.\n\nFirst we should find a room. Then we write about it.\n'
  expect(mergeWithSaves({ before: [before], last, ours: last, theirs })?.text).toContain('ask Anna')
})

test('a writer who has made the same correction has not read what else was saved', () => {
  const [before, last] = ['It is wich one.\nThe end\n', 'It is which one.\nThe end\nNessa waited.\n']
  expect(mergeWithSaves({ before: [before], last, ours: last, theirs: 'It is which one.\nThe end\n' })?.text).toBe(last)
})

test('a line that somebody has taken out stays out if a formatter that had read it writes it anew', () => {
  const [before, last] = ['one();\nlog( b )\nlast();\n', 'one();\nlast();\n']
  expect(mergeWithSaves({ before: [before], last, ours: last, theirs: 'one();\nlog(b);\nlast();\n' })?.text).toBe(last)
  expect(mergeWithSaves({ before: [before], last, ours: last, theirs: 'one();\nlog(c);\nlast();\n' })).toBeUndefined()
})
