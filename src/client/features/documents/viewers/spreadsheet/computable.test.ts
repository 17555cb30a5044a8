import { expect, test } from 'vitest'
import { makeComputable } from './computable.ts'

const SHEET = 'xl/worksheets/sheet1.xml'
const made = (sheet: string) => makeComputable({ names: [SHEET], read: async () => `<row r="8">${sheet}</row>` })

test.each([
  ['SUM(C:C)', 'SUM(C$1:C$9)'],
  ['VLOOKUP(A2,$A:c,3,FALSE)&amp;D:D', 'VLOOKUP(A2,$A$1:c$9,3,FALSE)&amp;D$1:D$9'],
  ['SUM(2:$3)', 'SUM($A2:$XFD$3)'],
  [`SUM('A:B ''C:C'''!C:C,Data!C:C)`, `SUM('A:B ''C:C'''!C$1:C$9,Data!C$1:C$9)`],
])('whole columns and rows get an end for computing, and the person sees the file’s own: %s', async (formula, computed) => {
  const { asInFile, changed } = await made(`<c r="E1"><f>${formula}</f><v>1</v></c>`)
  expect(changed.get(SHEET)).toContain(`<f>${computed}</f>`)
  expect(asInFile(computed)).toBe(formula)
})

test('texts, sheets, tables, names and references with an end stay as they are', async () => {
  const formulas = [
    '"A:A""B:B"',
    '&quot;A:A&quot;',
    'Jan:Mar!A1',
    'Sales[[A]:[B]]',
    'SUM(A1:B2)',
    'A1:INDEX(B1:B9,2)',
    'SUM(rate:cost)',
    'ROWS(A:A)',
  ]
  const { changed } = await made(formulas.map((formula) => `<c r="E1"><f>${formula}</f><v>1</v></c>`).join(''))
  expect(changed.size).toBe(0)
})

test('an added end is told from one that the file has', async () => {
  const { asInFile, changed } = await made('<c r="E1"><f>SUM(C$1:C$9)+SUM(C:C)</f><v>1</v></c>')
  expect(changed.get(SHEET)).toContain('SUM(C$1:C$9)+SUM(C$1:C$10)')
  expect(asInFile('SUM(C$1:C$9)+SUM(C$1:C$10)')).toBe('SUM(C$1:C$9)+SUM(C:C)')
})

test.each([
  ['<c r="A1"><f>B1*2</f></c>', true],
  ['<c r="A1"><f>B1*2</f><v></v></c>', true],
  ['<c r="A1" s="2" t="n"><f t="shared" si="0"/><v/></c>', true],
  ['<c r="A1"><f>B1*2</f><v>4</v></c><c r="B1"/>', false],
  ['<c r="A1" t="str"><f>""</f><v></v></c>', false],
])('a formula without a saved result is marked until it is computed: %s', async (cells, isMarked) => {
  const { changed, lacksResults } = await made(cells)
  expect(lacksResults).toBe(isMarked)
  expect(changed.get(SHEET)?.match(/^<row r="8"><c r="A1"(?: s="2")? t="e"><f.*<v>#CALC!<\/v><\/c><\/row>$/)?.length).toBe(
    isMarked ? 1 : undefined,
  )
})
