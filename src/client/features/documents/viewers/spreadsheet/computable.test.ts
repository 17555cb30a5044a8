/*
 * Feeds makeComputable small workbooks held in memory and checks both directions: the formulas it
 * writes for the viewer's component, and asInFile, which turns them back into what the person
 * sees. The cells passed in decide which path runs. A formula without a value has the formulas
 * rewritten with ends and guards, while saved values take the path that keeps them and stops the
 * computing.
 */
import { expect, test } from 'vitest'
import { makeComputable } from './computable.ts'

const SHEET = 'xl/worksheets/sheet1.xml'
const WORKBOOK = 'xl/workbook.xml'
/**
 * Row 8 is the last one, so whole columns get $9 as their end, unless a formula already names that
 * row.
 */
const made = (sheet: string, workbook = '') =>
  makeComputable({ names: [SHEET, WORKBOOK], read: async (name) => (name === SHEET ? `<row r="8">${sheet}</row>` : workbook) })
const withoutResult = (formula: string) => `<c r="E1"><f>${formula}</f></c>`

// The C:C inside a quoted sheet name must survive, and 2:$3 must keep which of its rows is fixed.
test.each([
  ['SUM(C:C)', 'SUM(C$1:C$9)'],
  ['VLOOKUP(A2,$A:c,3,FALSE)&amp;D:D', 'VLOOKUP(A2,$A$1:c$9,3,FALSE)&amp;D$1:D$9'],
  ['SUM(2:$3)', 'SUM($A2:$XFD$3)'],
  [`SUM('A:B ''C:C'''!C:C,Data!C:C)`, `SUM('A:B ''C:C'''!C$1:C$9,Data!C$1:C$9)`],
])('whole columns and rows get an end for computing, and the person sees the file’s own: %s', async (formula, computed) => {
  const { asInFile, changed } = await made(withoutResult(formula))
  expect(changed.get(SHEET)).toContain(`<f>${computed}</f>`)
  expect(asInFile(computed)).toBe(formula)
})

test('texts, sheets, tables, names and references with an end stay as they are', async () => {
  const formulas = ['"A:A""B:B"', 'Jan:Mar!A1', 'Sales[[A]:[B]]', 'SUM(A1:B2)', 'A1:INDEX(B1:B9,2)', 'SUM(rate:cost)']
  const { changed } = await made(formulas.map(withoutResult).join(''))
  for (const formula of formulas) expect(changed.get(SHEET)).toContain(`<f>${formula}</f>`)
})

test('a text with an exclamation mark names no sheet', async () => {
  const { asInFile, changed } = await made(withoutResult('IF(A1,&quot;Done!&quot;,Data!B1)'))
  // The component would take Done for a sheet's name, so the mark becomes a text of its own,
  // joined to the rest.
  expect(changed.get(SHEET)).toContain('<f>IF(A1,"Done"&amp;"!",Data!B1)</f>')
  expect(asInFile('=IF(A1,"Done"&"!",Data!B1)')).toBe('=IF(A1,"Done!",Data!B1)')
})

test('an added end is told from one that the file has', async () => {
  const { asInFile, changed } = await made(withoutResult('SUM(C$1:C$9)+SUM(C:C)'))
  // The first reference already names row 9, so the added end moves on to 10, and only ranges with
  // that end are turned back.
  expect(changed.get(SHEET)).toContain('SUM(C$1:C$9)+SUM(C$1:C$10)')
  expect(asInFile('SUM(C$1:C$9)+SUM(C$1:C$10)')).toBe('SUM(C$1:C$9)+SUM(C:C)')
})

test.each([
  ['COUNTIF(A:A,"")', true],
  ['COUNTIFS(A:A,B2,C:C,"x")', true],
  ['TEXT(A1,"mmm yyyy")', true],
  ['TEXT(A1,"0%")', false],
  ['SUM(COUNTIF(A1:A5,{"a","b"}))', true],
  ['SUMPRODUCT((MONTH(A2:A5)=3)*C2:C5)', true],
  ['SUMPRODUCT((A2:A5="x")*C2:C5)/SUM(C2:C5)', false],
  ['COUNTIF(A2:A5,A2)', true],
  ['COUNTIF(A2:A5,"00005")', true],
  ['AVERAGEIFS(C2:C5,A2:A5,"x",B2:B5,"&lt;&gt;0")', true],
  ['SUMIF(A2:A5,"&gt;=2026-01-05",C2:C5)', true],
  ['SUMIF(A2:A5,"&gt;=5",C2:C5)+COUNTIF(A2:A5,"x")+COUNTIF(A2:A5,5)', false],
])('a formula that could be computed wrongly gives an error then, and is shown as it is in the file: %s', async (formula, isGuarded) => {
  const { asInFile, changed } = await made(withoutResult(formula))
  const [, computed = ''] = /<f>(.*)<\/f>/.exec(changed.get(SHEET) ?? '') ?? []
  // A guard doesn't mean that the formula fails. For COUNTIF(A:A,"") it compares the counts of
  // A$9:A$9 and A$9:A$10, and gives the error only if they differ.
  expect(computed.includes('VALUE("?")')).toBe(isGuarded)
  expect(asInFile(`=${computed}`)).toBe(`=${formula}`)
})

test('saved results are shown, and not computed anew', async () => {
  const saved = '<c r="E1"><f>SUM(C:C)</f><v>7</v></c><c r="E2"><f>COUNTIF(A:A,"")</f><v>1048570</v></c>'
  const { asInFile, changed, isOfSavedDay, lacksResults } = await made(saved, '<calcPr fullCalcOnLoad="1"/>')
  // The workbook asks for full computing, but a 7 is a result that no program writes as a
  // placeholder, so the saved values count.
  expect([lacksResults, isOfSavedDay]).toEqual([false, false])
  // One reference to a sheet that doesn't exist stops the computing of the whole workbook, so only
  // the first formula gets it.
  expect(changed.get(SHEET)).toContain(`<f>SUM(C:C)+'?'!$A$1</f><v>7</v>`)
  expect(asInFile(`=SUM(C:C)+'?'!$A$1`)).toBe('=SUM(C:C)')
  expect((await made(`${saved}<c r="E3"><f>TODAY()</f><v>45000</v></c>`)).isOfSavedDay).toBe(true)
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
  // The error type replaces the cell's own t="n", while its style s="2" stays. Without a match the
  // length is undefined, not 0.
  expect(changed.get(SHEET)?.match(/^<row r="8"><c r="A1"(?: s="2")? t="e"><f.*<v>#CALC!<\/v><\/c><\/row>$/)?.length).toBe(
    isMarked ? 1 : undefined,
  )
})

test('a 0 that a program wrote for every formula is no result', async () => {
  const zero = '<c r="A1"><f>B1*2</f><v>0</v></c>'
  const computing = '<calcPr calcId="124519" fullCalcOnLoad="1"/>'
  expect((await made(zero, computing)).changed.get(SHEET)).toContain('<f>B1*2</f><v>#CALC!</v>')
  expect((await made(zero)).lacksResults).toBe(false)
  // The 3 in A2 shows that results were saved, so the 0 in A1 is taken for one too.
  expect((await made(`${zero}<c r="A2"><f>B2</f><v>3</v></c>`, computing)).lacksResults).toBe(false)
})
