import { expect, test } from 'vitest'
import { readRange, selectedRange } from './cell-range.ts'
import { defaultFontIn, inProportion } from './default-font.ts'
import { isNumber } from './numbers.ts'
import { withoutReadings } from './readings.ts'
import { relativeTargets } from './relative-targets.ts'

const tag = (target: string, more = '') => `<Relationship Id="r1" Target="${target}"${more}/>`

test.each([
  ['xl/worksheets/_rels/sheet1.xml.rels', '/xl/drawings/drawing1.xml', '../drawings/drawing1.xml'],
  ['xl/worksheets/_rels/sheet1.xml.rels', '/xl/worksheets/sheet2.xml', 'sheet2.xml'],
  ['_rels/.rels', '/xl/workbook.xml', 'xl/workbook.xml'],
  ['xl/_rels/workbook.xml.rels', '/xl/worksheets/sheet1.xml', 'worksheets/sheet1.xml'],
  ['xl/_rels/workbook.xml.rels', '/xl', '../xl'],
  ['xl/_rels/workbook.xml.rels', 'styles.xml', 'styles.xml'],
])('in %s, %s is read as %s', (part, target, relative) => {
  expect(relativeTargets(part, tag(target))).toBe(tag(relative))
})

test('addresses outside the workbook do not change', () => {
  const outside = `<Relationships>${tag('/a', ' TargetMode="External"')}</Relationships>`
  expect(relativeTargets('_rels/.rels', outside)).toBe(outside)
})

test('Japanese words come without their pronunciation', () => {
  const reading = '<rPh sb="0" eb="2"><t>トウキョウ</t></rPh>'
  expect(withoutReadings(`<si><t>東京</t>${reading}<phoneticPr fontId="1"/></si><si><r><t>駅</t></r>${reading}${reading}</si>`)).toBe(
    '<si><t>東京</t><phoneticPr fontId="1"/></si><si><r><t>駅</t></r></si>',
  )
})

const sheet = { maxUsedCol: 2, maxUsedRow: 9, workbookSheetIndex: 1 } as Parameters<typeof selectedRange>[0]['activeSheet']
const at = (row: number, col: number) => ({ col, row })

test('a selection is read from its first to its last used cell, in whatever direction it was made', async () => {
  const range = selectedRange({ activeCell: null, activeSheet: sheet, selection: { start: at(20, 1), end: at(8, 5) } })
  expect(range).toEqual({ firstCol: 1, firstRow: 8, lastCol: 2, lastRow: 9 })
  expect(selectedRange({ activeCell: at(30, 0), activeSheet: sheet, selection: null })).toBeUndefined()
  const cells = { activeSheet: sheet, getCellDisplayValue: (cell?: { col: number; row: number } | null) => `${cell?.row}.${cell?.col}` }
  expect(await readRange(cells, range!)).toEqual([
    ['8.1', '8.2'],
    ['9.1', '9.2'],
  ])
})

test('only numbers and dates are aligned on the right', () => {
  const numbers = [
    '37,096.00',
    '€ 5',
    '(12)',
    '12 %',
    '2026-03-01',
    '14:30',
    '1,200 EUR',
    '1.38E-23',
    '3-Sep-26',
    '3-Sep',
    'Sep-26',
    '2:24 PM',
  ]
  expect(numbers.filter((value) => !isNumber(value))).toEqual([])
  expect(['', 'B12', 'Person 3', '3 singers', '-', 'May', '3E'].filter(isNumber)).toEqual([])
})

test('in a workbook of small letters, cells that name no font look like those that do, and headings stand out as much as they should', () => {
  const styles = '<fonts count="2"><font><sz val="10"/><name val="Arial"/></font><font><sz val="20"/></font></fonts>'
  const drawn = (fontSize: string) => inProportion(defaultFontIn(styles), { fontFamily: 'serif', fontSize })
  expect([drawn('12px'), drawn('10pt'), drawn('20pt')]).toEqual([
    { fontFamily: '"Arial", serif' },
    { fontSize: '12px' },
    { fontSize: '24px' },
  ])
  expect(defaultFontIn('<styleSheet/>')).toBeUndefined()
})
