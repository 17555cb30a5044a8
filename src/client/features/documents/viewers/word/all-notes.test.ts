import { expect, test } from 'vitest'
import { withAllNotes } from './all-notes.ts'

const paragraph = (content: string) => `<w:p><w:pPr></w:pPr>${content}</w:p>`
const run = (content: string) => `<w:r>${content}</w:r>`

async function changedParts(parts: Readonly<Record<string, string>>): Promise<Readonly<Record<string, unknown>>> {
  const { changed, hasCards } = await withAllNotes({ names: Object.keys(parts), read: async (name) => parts[name]! })
  return { ...Object.fromEntries(changed), hasCards }
}

test('footnotes are numbered in the order of the text, whatever their ids are', async () => {
  const document = (first: number, second: number) =>
    `<w:document><w:body>${paragraph(run(`<w:footnoteReference w:id="${first}"/>`) + run(`<w:footnoteReference w:id="${second}"/>`))}</w:body></w:document>`
  const footnotes = (line: number, first: number, second: number) =>
    `<w:footnotes><w:footnote w:type="separator" w:id="${line}"/><w:footnote w:id="${second}">b</w:footnote><w:footnote w:id="${first}">a</w:footnote></w:footnotes>`
  expect(await changedParts({ 'word/document.xml': document(7, 2), 'word/footnotes.xml': footnotes(1, 7, 2) })).toEqual({
    'word/document.xml': document(1, 2),
    'word/footnotes.xml': footnotes(5, 1, 2),
    hasCards: false,
  })
  const numbered = { 'word/document.xml': document(1, 2), 'word/footnotes.xml': footnotes(-1, 1, 2) }
  expect(await changedParts(numbered)).toEqual({ hasCards: false })
})

test('endnotes become paragraphs below the text, with the numbers that the document asks for', async () => {
  const parts = (format: string) => ({
    'word/document.xml': `<w:document xmlns:w="w"><w:body>${paragraph(run('<w:t>Claim</w:t><w:endnoteReference w:id="4"/>'))}<w:sectPr/></w:body></w:document>`,
    'word/endnotes.xml': `<w:endnotes xmlns:w="w" xmlns:w14="w14"><w:endnote w:id="0" w:type="separator">${paragraph('')}</w:endnote><w:endnote w:id="4">${paragraph(`<w:hyperlink r:id="rId1">${run('<w:endnoteRef/><w:t>Source</w:t>')}</w:hyperlink>`)}</w:endnote></w:endnotes>`,
    'word/settings.xml': `<w:settings><w:footnotePr><w:numFmt w:val="upperRoman"/></w:footnotePr><w:endnotePr>${format}</w:endnotePr></w:settings>`,
  })
  const read = async (format: string) => String((await changedParts(parts(format)))['word/document.xml'])
  const text = await read('')
  expect(text).toContain('<w:document xmlns:w="w" xmlns:w14="w14">')
  expect(text).toContain(paragraph(run('<w:t>Claim</w:t><w:t>i</w:t>')))
  expect(text).toMatch(/<w:hyperlink><w:r><w:t>i<\/w:t><w:t>Source<\/w:t><\/w:r><\/w:hyperlink><\/w:p><w:sectPr\/><\/w:body>/)
  expect(await read('<w:numFmt w:val="decimal"/>')).toContain('<w:t>1</w:t><w:t>Source</w:t>')
})

test('a comment on a place between words becomes one on its paragraph', async () => {
  const comment = run('<w:commentReference w:id="3"/>')
  const document = (start: string) =>
    `<w:document><w:body>${paragraph(run('<w:t>One</w:t>'))}<w:p><w:pPr></w:pPr>${start}${run('<w:t>Two</w:t>')}${comment}</w:p></w:body></w:document>`
  const ranged = document('<w:commentRangeStart w:id="3"/>')
  expect(await changedParts({ 'word/document.xml': document('') })).toEqual({ 'word/document.xml': ranged, hasCards: true })
  expect(await changedParts({ 'word/document.xml': ranged })).toEqual({ hasCards: true })
})
