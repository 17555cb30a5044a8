/*
 * Runs the search for undrawn content and the wording of its message together, on workbooks given
 * as a map from part names to their text.
 */
import { expect, test } from 'vitest'
import { findLeftOut, tellLeftOut } from './left-out.ts'

const SHEET = 'xl/worksheets/sheet1.xml'

/**
 * Days and results come from the caller, since findLeftOut looks only for notes and colors. The
 * false means a workbook that isn't large, so images aren't mentioned.
 */
const told = async (parts: Readonly<Record<string, string>>, { days = false, results = false } = {}) =>
  tellLeftOut({ ...(await findLeftOut({ names: Object.keys(parts), read: async (name) => parts[name]! })), days, results }, false)

test('what a workbook has and the viewer doesn’t show is named', async () => {
  expect(await told({ [SHEET]: '<conditionalFormatting sqref="A1"/>', 'xl/comments1.xml': '' })).toBe(
    'Not shown here: notes on cells and conditional colors.',
  )
  expect(await told({ [SHEET]: '', 'xl/comments/comment1.xml': '' })).toBe('Not shown here: notes on cells.')
  expect(await told({ [SHEET]: '' }, { days: true, results: true })).toBe(
    'Not shown here: formula results that aren’t saved in the file and what today’s date changes in formulas.',
  )
  expect(await told({ [SHEET]: '' })).toBeUndefined()
})
