/*
 * Checks one small workbook in which each cell stands for another way to store a value, and
 * follows the links from sheet names to their parts.
 */
import { expect, test } from 'vitest'
import { findNumberTexts } from './number-texts.ts'

test('numbers that a workbook holds as texts are known, by sheet', async () => {
  // Shared text 2 joins its two runs to 0099812, and the empty item before it must still count, or
  // B1 would point past the end. D1 holds a real number 2, not an index. The chart's part isn't
  // among the names, so that sheet is skipped.
  const parts: Readonly<Record<string, string>> = {
    'xl/workbook.xml': '<sheets><sheet name="Chart" r:id="r3"/><sheet r:id="r2" name="Ins &amp; outs"/></sheets>',
    'xl/_rels/workbook.xml.rels':
      '<Relationship Target="worksheets/sheet1.xml" Id="r2"/><Relationship Id="r3" Target="/xl/chartsheets/a.xml"/>',
    'xl/sharedStrings.xml': '<sst><si><t>Ada</t></si><si/><si><r><t>00</t></r><r><t xml:space="preserve">99812</t></r></si></sst>',
    'xl/worksheets/sheet1.xml': `<row><c r="A1" t="s"><v>0</v></c><c r="B1" s="1" t="s"><v>2</v></c><c r="C1" t="s"/><c r="D1"><v>2</v></c>
      <c t="str" r="E1"><f>A1</f><v>4711</v></c><c r="AB1" t="inlineStr"><is><t>112</t></is></c></row>`,
  }
  const found = await findNumberTexts({ names: Object.keys(parts), read: async (name) => parts[name]! })
  expect(found.get('Ins & outs')).toEqual(new Set(['B1', 'E1', 'AB1']))
})
