/*
 * Checks the way from a workbook and its computed copy to the written result, and the readers it
 * is built on. Most tests make both files with the fixture, giving the same cells different
 * values, so that a value in the output shows which file it came from. The tests of the write-back
 * compare the reported counts and reasons as well as the XML. Others call the formula reader, the
 * cell functions or the recalculation setting directly with short texts, and the last one uses
 * very long or inconsistent input.
 */
import { randomBytes } from 'node:crypto'
import { expect, test } from 'vitest'
import { cellsOf, withCachedValue } from './cells.ts'
import { createFormulaReader, type NamedParts } from './formula-reads.ts'
import { usedRanges, withFullCalcOnLoad } from './workbook-parts.ts'
import { partsOf, SHEET_OPENS, workbookBytes } from './workbook.fixture.ts'
import { writeBack } from './write-back.ts'
import { ZipPackage } from './zip-package.ts'

/**
 * This follows the cells and has a formula that belongs to no cell. It has to come out as it went
 * in.
 */
const FORMATS =
  '<conditionalFormatting sqref="A1:A9"><cfRule type="expression" dxfId="0" priority="1"><formula>A1&gt;2</formula></cfRule></conditionalFormatting><drawing r:id="rId1"/>'
/**
 * As 89 is odd, its multiples run through all 256 byte values, so decoding the macro part as text
 * and encoding it again would show. The chart starts with a byte order mark and has a letter
 * outside ASCII for the same reason.
 */
const OTHERS = {
  'xl/vbaProject.bin': Uint8Array.from({ length: 3000 }, (_, index) => (index * 89) % 256),
  'xl/charts/chart1.xml': '\uFEFF<c:chart xmlns:c="c"><c:f>Données!$A$1</c:f></c:chart>',
}

// Each cell is a case of its own: B1 has no old value, C1 changes its type, D1 differs only in the
// last digits, E1 is the same, F1 becomes an error, G1 fills H1 as an array, and I1 is a plain
// value.
test('formulas get the values from the copy, and everything else in the workbook keeps its bytes', async () => {
  const cells = (values: readonly string[], formats = '') =>
    `<sheetData><row r="1" spans="1:9"><c r="A1" s="4"><v>2</v></c>${values.join('')}</row></sheetData>${formats}`
  const input = await workbookBytes({
    sheets: {
      Data: cells(
        [
          '<c r="B1" s="1"><f>A1+1</f><v></v></c>',
          `<c r="C1" t="n" s='2'><f>"a"&amp;"&amp;b"</f><v>7</v></c>`,
          '<c r="D1"><f t="shared" si="0"/><v>0.3</v></c>',
          '<c r="E1" t="str"><f>"same"</f><v>same</v></c>',
          '<c r="F1"><f>A1/0</f><v>1</v></c>',
          '<c r="G1"><f t="array" ref="G1:H1">A1:B1*2</f><v>0</v></c><c r="H1"><v>0</v></c>',
          '<c r="I1"><v>5</v></c>',
        ],
        FORMATS,
      ),
      'Other sheet': '<sheetData/>',
    },
    others: OTHERS,
    settings: '<calcPr calcId="191029"/>',
  })
  // C1 refers to shared string 1 of the copy, which the input lacks, so the output has to hold its
  // text "a&b" itself. I1 has another value here, which must not get into the output because the
  // cell has no formula.
  const copy = await workbookBytes({
    sheets: {
      Data: cells([
        '<c r="B1"><f>A1+1</f><v>3</v></c>',
        '<c r="C1" t="s"><f>"a"&amp;"&amp;b"</f><v>1</v></c>',
        '<c r="D1"><f>0.1+0.2</f><v>0.30000000000000004</v></c>',
        '<c r="E1" t="str"><f>"same"</f><v>same</v></c>',
        '<c r="F1" t="e"><f>A1/0</f><v>#DIV/0!</v></c>',
        '<c r="G1"><f t="array" ref="G1:H1">A1:B1*2</f><v>4</v></c><c r="H1"><v>6</v></c>',
        '<c r="I1"><v>99</v></c>',
      ]),
    },
    strings: ['<t>no</t>', '<r><t>a</t></r><r><t xml:space="preserve">&amp;b</t></r>'],
  })

  // Six cells have a formula of their own, as H1 is only filled by G1. Changed are C1, F1 and G1:
  // B1 had no value to compare with, and D1 is within the tolerance although its new digits are
  // written.
  const { bytes, ...told } = await writeBack(input, copy)
  expect(told).toEqual({
    formulas: 6,
    changed: 3,
    errors: [{ cell: 'Data!F1', error: '#DIV/0!', formula: 'A1/0' }],
    kept: new Map(),
  })
  const before = await partsOf(input)
  const after = await partsOf(bytes)
  // `toEqual` ignores the order of keys, so the order of the parts is compared separately.
  expect(Object.keys(after)).toEqual(Object.keys(before))
  expect(after).toEqual({
    ...before,
    'xl/workbook.xml': before['xl/workbook.xml']?.replace('<calcPr calcId="191029"/>', '<calcPr calcId="191029" fullCalcOnLoad="1"/>'),
    'xl/worksheets/sheet1.xml': `${SHEET_OPENS}${cells(
      [
        '<c r="B1" s="1"><f>A1+1</f><v>3</v></c>',
        `<c r="C1" s='2' t="str"><f>"a"&amp;"&amp;b"</f><v>a&amp;b</v></c>`,
        '<c r="D1"><f t="shared" si="0"/><v>0.30000000000000004</v></c>',
        '<c r="E1" t="str"><f>"same"</f><v>same</v></c>',
        '<c r="F1" t="e"><f>A1/0</f><v>#DIV/0!</v></c>',
        '<c r="G1"><f t="array" ref="G1:H1">A1:B1*2</f><v>4</v></c><c r="H1"><v>6</v></c>',
        '<c r="I1"><v>5</v></c>',
      ],
      FORMATS,
    )}</worksheet>`,
  })
})

test('formulas that LibreOffice does not support keep their value, and so does everything computed from them', async () => {
  // The third item of each tuple starts inside the cell's opening tag, so that it can add a type,
  // as in ` t="e"><v>#NAME?</v>`. The formula is then put in front of the value.
  const cells = (...formulas: readonly (readonly [string, string, string])[]) =>
    `<sheetData><row r="1">${formulas.map(([ref, formula, value]) => `<c r="${ref}"${value}</c>`.replace('<v>', `<f>${formula}</f><v>`)).join('')}</row></sheetData>`
  const old = '><v>8</v>'
  // A1 hides the error of the cell it reads and gets 0, so only its reference shows that the value
  // can't be used, and B1 depends on it in turn. D1 has a function's name only inside a string,
  // and E1 reads the cell below the uncomputed one.
  const input = { A1: 'IFERROR(Other!A1,0)', B1: 'SUM(A$1:A2)', C1: 'SUMM(1)', D1: '"_xlfn.x("', E1: 'Other!A2' }
  const computed = { A1: '><v>0</v>', B1: '><v>0</v>', C1: ' t="e"><v>#NAME?</v>', D1: ' t="str"><v>_xlfn.x(</v>', E1: '><v>1</v>' }
  const sheet = (values: Readonly<Record<string, string>>, spell = (formula: string) => formula) =>
    cells(...Object.entries(input).map(([ref, formula]) => [ref, spell(formula), values[ref] ?? old] as const))
  const given = await workbookBytes({ sheets: { Data: sheet({}), Other: cells(['A1', '_xlfn._xlws.FILTER(B1:B2,1)', old]) } })
  // Both unknown functions are in lower case here. Only FILTER counts as one that LibreOffice
  // lacks, while SUMM is a mistake in the formula itself, so its error is written and reported.
  const copy = await workbookBytes({
    sheets: {
      Data: sheet(computed, (formula) => formula.replace('SUMM', 'summ')),
      Other: cells(['A1', '_xlfn._xlws.filter(B1:B2,1)', ' t="e"><v>#NAME?</v>']),
    },
  })
  const { bytes, ...told } = await writeBack(given, copy)
  // Of six formulas, A1, B1 and Other!A1 are kept. The other three all had the value 8 and now
  // have another. The error is reported with the formula as the input spells it.
  expect(told).toEqual({
    formulas: 3,
    changed: 3,
    errors: [{ cell: 'Data!C1', error: '#NAME?', formula: 'SUMM(1)' }],
    kept: new Map([
      ['LibreOffice cannot compute FILTER', ['Other!A1']],
      ['they use such cells', ['Data!A1', 'Data!B1']],
    ]),
  })
  expect((await partsOf(bytes))['xl/worksheets/sheet1.xml']).toContain(sheet({ ...computed, A1: old, B1: old }))
})

test('a value that LibreOffice lacks is not computed with either, however a formula refers to its cell', async () => {
  const row = (formulas: readonly string[], value: number) =>
    `<sheetData><row r="2">${formulas.map((formula, index) => `<c r="${String.fromCharCode(65 + index)}2"><f>${formula}</f><v>${value}</v></c>`).join('')}</row></sheetData>`
  // Other!A2 is the cell that can't be computed. The first three formulas reach it through a whole
  // column, a name and a table column. Sales[tax] and Other!B2 read only the column next to it, so
  // they get new values.
  const formulas = [
    'SUMIF(Other!A:A,1)',
    'SUM(Costs)',
    'SUM(Sales[net])',
    'SUM(Sales[tax])',
    'Best',
    'INDIRECT("A1")',
    '[1]Far!A1',
    'Other!B2',
  ]
  const relationships = (type: string, target: string) =>
    `<Relationships><Relationship Id="t" Type="x/${type}" Target="${target}"/></Relationships>`
  // Both files come from here and differ in the spelling of the two functions and in the value: 8
  // in the given workbook and 0 in the copy.
  const book = (other: string, best: string, value: number) =>
    workbookBytes({
      sheets: { Data: row(formulas, value), Other: row([other, '1'], value) },
      settings: `<definedNames><definedName name="Costs">Other!$A$1:$A$3</definedName><definedName name="best">${best}</definedName></definedNames>`,
      others: {
        'xl/worksheets/_rels/sheet2.xml.rels': relationships('table', '../tables/table1.xml'),
        'xl/tables/table1.xml':
          '<table displayName="Sales" ref="A1:B2"><tableColumns><tableColumn name="Net"/><tableColumn name="Tax"/></tableColumns></table>',
      },
    })
  const given = await book('_xlfn.TEXTSPLIT(1)', '_xlfn.XLOOKUP(1)', 8)
  const { bytes, kept } = await writeBack(given, await book('_xlfn.textsplit(1)', '_xlfn.xlookup(1)', 0))
  expect(kept).toEqual(
    new Map([
      ['LibreOffice cannot compute XLOOKUP', ['Data!E2']],
      ['they need another file or the network', ['Data!G2']],
      ['LibreOffice cannot compute TEXTSPLIT', ['Other!A2']],
      ['they may use such cells, which shows only when they are computed', ['Data!F2']],
      ['they use such cells', ['Data!A2', 'Data!B2', 'Data!C2']],
    ]),
  )
  // The digits are those of A2 to H2 in order. An 8 was kept and a 0 came from the copy, so only
  // D2 and H2 are new.
  const values = (await partsOf(bytes))['xl/worksheets/sheet1.xml']?.match(/(?<=<v>)\d/g)?.join('')
  expect(values).toBe('88808880')
})

test('a cell without a result loses its value, whatever its prefix', () => {
  // `x:cols` starts like a cell's tag but isn't one. The type has to go together with the value,
  // as it says how to read it.
  const [cell] = cellsOf('<x:cols/><x:c r="A1" t="e"><x:f>B1</x:f><x:v>#N/A</x:v></x:c><x:c r="A2"/>')
  expect(cell && withCachedValue(cell, undefined)).toBe('<x:c r="A1"><x:f>B1</x:f></x:c>')
})

// In order: the setting is added to a self-closing element, replaces an earlier one, comes in a
// new element before `extLst`, takes over the prefix, and is left out where there is no workbook
// element.
test.each([
  ['<workbook><calcPr calcId="1"/></workbook>', '<workbook><calcPr calcId="1" fullCalcOnLoad="1"/></workbook>'],
  [
    '<workbook><calcPr fullCalcOnLoad="0" calcId="1"></calcPr></workbook>',
    '<workbook><calcPr calcId="1" fullCalcOnLoad="1"></calcPr></workbook>',
  ],
  ['<workbook><sheets/><extLst/></workbook>', '<workbook><sheets/><calcPr fullCalcOnLoad="1"/><extLst/></workbook>'],
  ['<x:workbook><x:sheets/></x:workbook>', '<x:workbook><x:sheets/><x:calcPr fullCalcOnLoad="1"/></x:workbook>'],
  ['<other/>', '<other/>'],
])('%s is computed whenever it is opened', (workbook, marked) => expect(withFullCalcOnLoad(workbook)).toBe(marked))

/**
 * The table covers B1:D9. The brackets in its second column's name have to be escaped with
 * apostrophes in a formula.
 */
const TABLE = { sheet: 'Own', top: { column: 2, row: 1 }, bottom: { column: 4, row: 9 }, columns: ['a', 'b[1]', 'c'] }
const name = (formula: string, ...missing: string[]) => ({ formula, missing })
/**
 * Keys are in lower case, with the sheet in front for a local name. The name `loop` refers to
 * itself, so the reader must stop by itself.
 */
const PARTS: NamedParts = {
  sheets: ['Own', 'Q1', 'Q2', 'Q3'],
  tables: new Map([['sales', TABLE]]),
  names: new Map([
    ['tax', name('Q1!$B$2:$B$3+Q1!$D:$D')],
    ['own!tax', name('Q2!$A$1')],
    ['above', name('Own!A1')],
    ['best', name('_xlfn.XLOOKUP(1,Q1!$A:$A,Q1!$B:$B)', 'XLOOKUP')],
    ['loop', name('Loop+Q1!$A$1')],
    ['far', name('[1]Data!$A$1')],
  ]),
}

// Areas are spelled as sheet!column,row:column,row with the smaller corner first, so C9:$A3
// becomes 1,3:3,9. Whole columns end at row 1048576 and whole rows at column 16384. The formula is
// in row 7 of Own, so [#This Row] gives 7, and Tax finds the name local to Own before the global
// one, while Q1!Tax falls back to the global one. Q1:Q3!A1 gives an area for each sheet in
// between.
test.each([
  [`IF($B$2="A1",SUM('It''s here'!C9:$A3))`, ['Own!2,2:2,2', "It's here!1,3:3,9"]],
  ['LOG10(5)+Été!B2+1E5+TRUE+#REF!+{1,"x";#N/A,2}', ['Été!2,2:2,2']],
  ['SUMIF(C:$D,">0")+SUM(Q1!$3:4)', ['Own!3,1:4,1048576', 'Q1!1,3:16384,4']],
  ["SUM(Q1:Q3!A1)+SUM('Q2:Q3'!B1)", ['Q1!1,1:1,1', 'Q2!1,1:1,1', 'Q3!1,1:1,1', 'Q2!2,1:2,1', 'Q3!2,1:2,1']],
  ['Tax+Q1!Tax+[0]!Tax', ['Q2!1,1:1,1', 'Q1!2,2:2,3', 'Q1!4,1:4,1048576', 'Q2!1,1:1,1']],
  ["Sales[c]+Sales[[#This Row],[b'[1']]]+Sales[[#All],[a]:[b'[1']]]+Sales[]", ['Own!4,1:4,9', 'Own!3,7:3,7', 'Own!2,1:3,9', 'Own!2,1:4,9']],
  ['SUM(A1:INDEX(B1:B2,2))', ['Own!2,1:2,2', 'unclear']],
  ['SUM(A1:Tax)+INDIRECT("C1")+Unknown+Above+Loop', ['Q1!1,1:1,1', 'unclear']],
  ['[1]Data!A1', ['Data!1,1:1,1', 'elsewhere']],
  ["'C:\\[Book.xlsx]Data'!A1", ['elsewhere', 'unclear']],
  ['Far+_xlfn.WEBSERVICE("x")', ['elsewhere', 'Data!1,1:1,1']],
  ['Best*2', ['Q1!1,1:1,1048576', 'Q1!2,1:2,1048576', 'XLOOKUP']],
])('%s: what it reads is known', (formula, expected) => {
  const { areas, isUnclear, missing, readsElsewhere } = createFormulaReader(PARTS)(formula, { sheet: 'Own', row: 7 })
  const spelled = areas.map(({ bottom, sheet, top }) => `${sheet}!${top.column},${top.row}:${bottom.column},${bottom.row}`)
  const told = [...spelled, ...missing, ...(isUnclear ? ['unclear'] : []), ...(readsElsewhere ? ['elsewhere'] : [])]
  // Sorting makes the order irrelevant, but an area that is read twice has to be listed twice.
  expect(told.toSorted()).toEqual(expected.toSorted())
})

test('a sheet with only formatted cells counts as empty', async () => {
  // The formula without a value in AB2 and the inline text in C7 count, and AC2 with only a style
  // doesn't. The range spans both cells, from column C to AB and from row 2 to 7.
  const used =
    '<sheetData><row r="2"><c r="AB2"><f>1</f></c><c r="AC2" s="1"/></row><row r="7"><c r="C7" t="inlineStr"><is><t>x</t></is></c></row></sheetData>'
  const zip = await ZipPackage.read(
    await workbookBytes({ sheets: { 'R&amp;D': used, Blank: '<sheetData><row r="1"><c r="A1" s="1"/></row></sheetData>' } }),
  )
  expect(await usedRanges(zip)).toEqual([{ name: 'R&D', range: 'C2:AB7' }, { name: 'Blank' }])
})

test('a workbook designed to block its reader is read like any other, or refused', async () => {
  // At this length, a pattern whose time grows with the square of its input would take far too
  // long.
  const [start, quotes, blanks] = ['<c >', "'", ' '].map((each) => each.repeat(200_000))
  expect([...cellsOf(`<c r="A1"/><!--${start}-->`)].map(({ ref }) => ref)).toEqual(['A1'])
  const read = createFormulaReader(PARTS)
  // Dividing by the length gives each text about the same size, whether its unit has one character
  // or more.
  for (const start of [quotes, '"', '[', '[[', "['", 'A', 'A:', '$', '#', "'["].map((each) => each.repeat(200_000 / each.length)))
    read(`${start}+B2`, { sheet: 'Own', row: 1 })
  expect(withCachedValue({ attributes: `${blanks}x="1"`, prefix: '', ref: 'A1', start: 0, end: 0, hasFormula: true }, undefined)).toMatch(
    /^<c /,
  )

  // The archive lists its parts twice, so a copy would contain each of them twice.
  const bytes = Buffer.from(await workbookBytes({ sheets: {}, others: { 'xl/media/image.png': randomBytes(50_000) } }))
  // The last 22 bytes of a ZIP file without a comment are its end record. It has the number of
  // parts at 8 and 10, the size of their list at 12 and the list's offset at 16.
  const end = bytes.subarray(-22)
  const [count, size, offset] = [end.readUInt16LE(10), end.readUInt32LE(12), end.readUInt32LE(16)]
  for (const place of [8, 10]) end.writeUInt16LE(count * 2, place)
  end.writeUInt32LE(size * 2, 12)
  // With the list written twice, count and size are doubled to match, while the offset stays right
  // because the list still starts at the same place.
  const list = bytes.subarray(offset, offset + size)
  await expect(ZipPackage.read(Buffer.concat([bytes.subarray(0, offset), list, list, end]))).rejects.toThrow('its parts overlap')
})
