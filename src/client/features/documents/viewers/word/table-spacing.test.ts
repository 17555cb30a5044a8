import { expect, test } from 'vitest'
import { withTableSpacing } from './table-spacing.ts'

const STYLES = `<w:styles>
<w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:rPr><w:spacing w:val="4"/></w:rPr></w:style>
<w:style w:type="paragraph" w:styleId="Tight"><w:basedOn w:val="Normal"/><w:pPr><w:spacing w:after="60"/></w:pPr></w:style>
<w:style w:type="table" w:styleId="Grid"><w:pPr><w:spacing w:after="0" w:line="240"/></w:pPr></w:style>
<w:style w:type="table" w:styleId="Own"><w:basedOn w:val="Grid"/><w:tblStylePr w:type="firstRow"><w:pPr><w:spacing w:after="99"/></w:pPr></w:tblStylePr></w:style>
<w:style w:type="table" w:styleId="Plain"></w:style>
</w:styles>`
const table = (style: string, content: string) => `<w:tbl><w:tblPr><w:tblStyle w:val="${style}"/></w:tblPr><w:tc>${content}</w:tc></w:tbl>`
const spaced = (spacing: string, rest = '') => `<w:p><w:pPr><w:spacing ${spacing}/>${rest}</w:pPr></w:p>`

test.each([
  ['gets the spacing of its table', '<w:p></w:p>', spaced('w:after="0" w:line="240"')],
  ['gets it also when it is empty', '<w:p/>', spaced('w:after="0" w:line="240"')],
  ['keeps its own', spaced('w:after="20"', '<w:jc/>'), spaced('w:after="20" w:line="240"', '<w:jc/>')],
  [
    'keeps that of its letters',
    '<w:p><w:pPr><w:rPr><w:spacing w:val="2"/></w:rPr></w:pPr></w:p>',
    spaced('w:after="0" w:line="240"', '<w:rPr><w:spacing w:val="2"/></w:rPr>'),
  ],
  ['keeps that of its style', '<w:p><w:pPr><w:pStyle w:val="Tight"/></w:pPr></w:p>', spaced('w:line="240"', '<w:pStyle w:val="Tight"/>')],
  ['in a table within a cell has that one’s', table('Plain', '<w:p></w:p>'), table('Plain', '<w:p></w:p>')],
])('a paragraph in a cell %s', (_name, before, after) => {
  const around = (content: string) => `<w:p></w:p>${table('Own', content)}<w:p></w:p>`
  expect(withTableSpacing(around(before), STYLES)).toBe(around(after))
})
