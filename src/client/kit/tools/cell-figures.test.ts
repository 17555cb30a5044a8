/*
 * Pins down which texts become spreadsheet numbers, which are marked as texts and which get no
 * attributes, then how a column's values settle the decimal mark.
 */
import { expect, test } from 'vitest'
import { cellAttributes, decimalMarkIn, type CellKind } from './cell-figures.ts'

// The optional fourth value is the known decimal mark: "1.200" is 1200 with a comma as mark, but
// 1.2 with a point.
test.each<[string, string, string, CellKind?]>([
  ['1,250.00 €', '1250', '1033;1033;#,##0.00" €"'],
  ['614,05 €', '614.05', '1033;1031;0,00" €"'],
  ['-$1,012.50', '-1012.5', '1033;1033;"$"#,##0.00;"-$"#,##0.00'],
  ['€ 7', '7', '1033;1033;"€ "0'],
  ['1 250,00 zł', '1250', '1033;1036;#\u00A0##0,00" zł"'],
  ['12.5%', '0.125', '1033;1033;0.0%'],
  ['0.125', '0.125', '1033;1033;0.000'],
  ['1.200', '1200', '1033;1031;#.##0', ','],
  ['1.200', '1.2', '1033;1033;0.000', '.'],
  ['1,250', '1250', '1033;1033;#,##0', '.'],
])('“%s” is copied as the number %s', (text, sdval, sdnum, kind) => {
  expect(cellAttributes(text, kind)).toEqual({ sdval, sdnum })
})

test('codes and long or international numbers are copied as texts, and nothing is guessed', () => {
  const isText = (text: string, kind?: CellKind) => cellAttributes(text, kind).sdnum === '1033;0;@'
  expect(['0099812', '+49301234', '4929123412341234'].every((text) => isText(text)) && isText('4711', 'text')).toBe(true)
  const others = [
    '',
    'Ada',
    '112',
    '-',
    '030 555',
    '112 555',
    '2026-03-04',
    '04.03.2026',
    '12:30',
    '1.200',
    '1,250',
    '1.2.3',
    '3/4',
    '12 kg',
  ]
  // An empty result means no attributes at all: "112" needs none, while "1.200" and "1,250" fit
  // two notations.
  expect(others.filter((text) => Object.keys(cellAttributes(text)).length)).toEqual([])
})

test('a column’s decimal mark is known if its values agree', () => {
  // "1.200" fits both marks and "7" has none, so neither counts; "9,50" against "9.50" is a
  // contradiction.
  expect([decimalMarkIn(['1.200', '9,50', null, 'x']), decimalMarkIn(['1.200', '7']), decimalMarkIn(['9,50', '9.50'])]).toEqual([
    ',',
    undefined,
    undefined,
  ])
})
