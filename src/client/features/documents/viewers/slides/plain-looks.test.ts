import { expect, test } from 'vitest'
import { withPlaceholders } from './placeholders.ts'
import { withPlainLooks } from './plain-looks.ts'

const WHITE = '<a:schemeClr val="lt1"><a:lumMod val="95000"/></a:schemeClr>'
const RED = '<a:solidFill><a:srgbClr val="FF0000"/></a:solidFill>'
const white = `<a:defRPr><a:solidFill>${WHITE}</a:solidFill></a:defRPr>`
const styled = (text: string, font = 'minor') => `<p:sp><p:style><a:fontRef idx="${font}">${WHITE}</a:fontRef></p:style>${text}</p:sp>`
const run = '<a:r><a:rPr sz="900"/><a:t>Hi</a:t></a:r>'
const placeholder = (text: string) => `<p:sp><p:nvPr><p:ph type="body"/></p:nvPr><a:lstStyle/>${text}</p:sp>`
const levels = '<a:p><a:r><a:t>First</a:t></a:r></a:p><a:p><a:pPr lvl="1"/><a:r><a:t>Second</a:t></a:r></a:p>'

test.each([
  ['the color of its style', styled(`<a:p>${run}</a:p>`), styled(`<a:p><a:pPr>${white}</a:pPr>${run}</a:p>`)],
  [
    'the color of its style in aligned lines',
    styled(`<a:p><a:pPr algn="ctr"/>${run}</a:p><a:p><a:pPr lvl="1"><a:buNone/></a:pPr>${run}</a:p>`),
    styled(`<a:p><a:pPr algn="ctr">${white}</a:pPr>${run}</a:p><a:p><a:pPr lvl="1">${white}<a:buNone/></a:pPr>${run}</a:p>`),
  ],
  ['no color that its style only mentions', styled(`<a:p>${run}</a:p>`, 'none'), styled(`<a:p>${run}</a:p>`, 'none')],
  [
    'the look of its levels',
    `<p:sp><a:lstStyle><a:lvl2pPr><a:defRPr b="1">${RED}</a:defRPr></a:lvl2pPr></a:lstStyle><a:p><a:pPr lvl="1"/>${run}</a:p></p:sp>`,
    `<p:sp><a:lstStyle><a:lvl2pPr><a:defRPr b="1">${RED}</a:defRPr></a:lvl2pPr></a:lstStyle><a:p><a:pPr lvl="1"><a:defRPr b="1">${RED}</a:defRPr></a:pPr>${run}</a:p></p:sp>`,
  ],
  [
    'no color of a shadow or an outline',
    `<x:p><x:rPr><x:ln>${RED}</x:ln><x:effectLst><x:srgbClr val="00FF00"/></x:effectLst><x:latin/></x:rPr></x:p>`,
    '<x:p><x:rPr><x:latin/></x:rPr></x:p>',
  ],
  [
    'the color of an outline around white letters',
    `<a:rPr><a:ln><a:solidFill><a:schemeClr val="accent1"/></a:solidFill></a:ln><a:solidFill><a:schemeClr val="bg1"/></a:solidFill></a:rPr>`,
    `<a:rPr><a:solidFill><a:schemeClr val="accent1"/></a:solidFill><a:solidFill><a:schemeClr val="bg1"/></a:solidFill></a:rPr>`,
  ],
  [
    'white letters with a black outline',
    `<a:rPr><a:ln><a:solidFill><a:schemeClr val="tx1"/></a:solidFill></a:ln><a:solidFill><a:schemeClr val="bg1"/></a:solidFill></a:rPr>`,
    `<a:rPr><a:solidFill><a:schemeClr val="bg1"/></a:solidFill></a:rPr>`,
  ],
  ['its own lines', placeholder(levels), placeholder(levels)],
])('the text of a shape has %s', (_, given, drawn) => {
  expect(withPlainLooks(given, true)).toBe(drawn)
})

test('the sample lines of a layout give no line of a slide their level', () => {
  expect(withPlainLooks(placeholder(levels) + styled(`<a:p>${run}</a:p>`), false)).toBe(
    placeholder('') + styled(`<a:p><a:pPr>${white}</a:pPr>${run}</a:p>`),
  )
})

test.each(['<p:sp>', '<a:rPr>', '<a:p', '<a:pPr><a:p>', '<p:sp><a:lstStyle><a:p>'])(
  'a damaged part of nothing but %s is read at once',
  (part) => {
    const xml = part.repeat(200_000)
    const began = performance.now()
    expect(withPlainLooks(xml, true)).toBe(xml)
    expect(performance.now() - began).toBeLessThan(5000)
  },
)

test('only a master’s footers lose their numbers, and a placeholder without a type is a text', () => {
  const given = '<p:ph type="dt" sz="half" idx="2"/><p:ph idx="2"/><p:ph/><x:ph sz="half"></x:ph>'
  const texts = '<p:ph type="body" idx="2"/><p:ph type="body"/><x:ph type="body" sz="half"></x:ph>'
  expect(withPlaceholders(given, true)).toBe(`<p:ph type="dt" sz="half"/>${texts}`)
  expect(withPlaceholders(given, false)).toBe(`<p:ph type="dt" sz="half" idx="2"/>${texts}`)
})
