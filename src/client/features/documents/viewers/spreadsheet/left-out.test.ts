import { expect, test } from 'vitest'
import { findLeftOut, tellLeftOut } from './left-out.ts'

const SHEET = 'xl/worksheets/sheet1.xml'

async function told(parts: Readonly<Record<string, string>>, isLarge = false) {
  return tellLeftOut(await findLeftOut({ names: Object.keys(parts), read: async (name) => parts[name]! }), isLarge)
}

test.each([
  ['<c r="A1"><f>B1*2</f></c>', true],
  ['<c r="A1"><f>B1*2</f><v></v></c>', true],
  ['<c r="A1" s="2"><f t="shared" si="0"/><v/></c>', true],
  ['<c r="A1"><f>B1*2</f><v>4</v></c><c r="B1"/>', false],
  ['<c r="A1" t="str"><f>""</f><v></v></c>', false],
])('a formula without its result counts as left out of a large workbook: %s', async (cells, isLeftOut) => {
  expect((await told({ [SHEET]: cells }, true))?.includes('formula results')).toBe(isLeftOut)
  expect(await told({ [SHEET]: cells })).toBeUndefined()
})

test('notes and conditional colors are named', async () => {
  expect(await told({ [SHEET]: '<conditionalFormatting sqref="A1"/>', 'xl/comments1.xml': '' })).toBe(
    'Not shown here: notes on cells and conditional colors.',
  )
  expect(await told({ [SHEET]: '', 'xl/comments/comment1.xml': '' })).toBe('Not shown here: notes on cells.')
})
