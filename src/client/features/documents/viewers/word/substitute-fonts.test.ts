import { expect, test } from 'vitest'
import { substituteFonts } from './substitute-fonts.ts'

test.each([
  ['Lucida Sans Unicode', 'Arial'],
  ['Arial Unicode MS', 'Arial'],
  ['Source Code Pro', 'Source Code Pro'],
  ['FiraCode', 'FiraCode'],
  ['Installed Unicode', 'Installed Unicode'],
  ['Embedded Unicode', 'Embedded Unicode'],
  ['Georgia', 'Georgia'],
])('the font %s is shown in %s if only the one that says so is installed', async (font, shown) => {
  const parts: Readonly<Record<string, string>> = {
    'word/document.xml': `<w:rFonts w:ascii="${font}" w:hAnsi="${font}"/><w:t>The "unicode" letters</w:t>`,
    'word/fontTable.xml': '<w:font w:name="Arial"></w:font><w:font w:name="Embedded Unicode"><w:embedRegular r:id="rId1"/></w:font>',
    'word/theme/theme1.xml': `<a:latin typeface="${font}"/>`,
  }
  const read = async (name: string) => parts[name]!
  const changed = await substituteFonts({ names: Object.keys(parts), read }, (name) => name.startsWith('Installed'))
  const expected = Object.entries(parts).filter(([name]) => name !== 'word/fontTable.xml' && shown !== font)
  expect(Array.from(changed)).toEqual(expected.map(([name, xml]) => [name, xml.replaceAll(font, shown)]))
})
