import { expect, test } from 'vitest'
import { decodeReferences } from './decode-references.ts'

test.each([
  ['<a:buChar char="&#x2022;"/>', '<a:buChar char="•"/>'],
  ['<a:buChar char="&#8226;"/><a:t>Caf&#xE9; &#x1F600;</a:t>', '<a:buChar char="•"/><a:t>Café 😀</a:t>'],
  // Written as themselves, these would end the attribute or begin an element.
  ['<a name="&#34;&#39;&#38;&#60;&#x3e;&#10;&amp;"/>', '<a name="&#34;&#39;&#38;&#60;&#x3e;&#10;&amp;"/>'],
  ['<a name="&#x110000;&#0;&#xD800;"/>', '<a name="&#x110000;&#0;&#xD800;"/>'],
])('letters in %s are written as themselves where that means the same', (xml, decoded) => {
  expect(decodeReferences(xml)).toBe(decoded)
})
