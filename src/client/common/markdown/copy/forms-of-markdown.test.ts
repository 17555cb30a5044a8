/*
 * Checks the HTML and the plain text that Markdown becomes for the clipboard. The table treats its
 * texts as replies, where a single line break stays a break. The tests after it pass options that
 * place pictures or draw formulas, and look only at the HTML.
 */
import { expect, test } from 'vitest'
import { formsOfMarkdown } from './forms-of-markdown.ts'

// Each row holds the Markdown, the HTML and the text. In the list from "28. April", only 5 needs a
// `value`, because it doesn't follow 28, while 6 follows 5. The link to "out/a.md" keeps just its
// words, since a relative address leads nowhere once pasted.
test.each([
  ['**15 January**\nAnna `x`', '<p><strong>15 January</strong><br>\nAnna <code>x</code></p>', '15 January\nAnna x'],
  ['## Plan \\[1\\]\n\nfirst\n\nsecond', '<h2>Plan [1]</h2>\n<p>first</p>\n<p>second</p>', 'Plan [1]\n\nfirst\n\nsecond'],
  [
    '| A | B |\n| :-- | --: |\n| x<br>y | 614,05 € |',
    '<table border="1" cellpadding="4" cellspacing="0" style="border-collapse: collapse"><thead><tr><th align="left">A</th><th align="right">B</th></tr></thead><tbody><tr><td align="left">x<br>y</td><td align="right" sdval="614.05" sdnum="1033;1031;0,00&#34; €&#34;">614,05 €</td></tr></tbody></table>',
    'A\tB\nx y\t614,05 €',
  ],
  [
    '```message\nTo: a@b.test\nSubject: Seats\n\nHello **Ann**,\nbye\n```',
    '<p>Seats</p><p>Hello Ann,<br>bye</p>',
    'Seats\n\nHello Ann,\nbye',
  ],
  ['```files\nout/Tour budget.xlsx\nout/\n```', '<p>Tour budget.xlsx<br>out</p>', 'Tour budget.xlsx\nout'],
  ['So $$x^2$$ is\n\n$$\ny_1\n$$', '<p>So x^2 is</p><p>y_1</p>', 'So x^2 is\n\ny_1'],
  ['```py\n# a <b>\n__x__ = 2 * 3 * 4\n```', '<pre><code># a &#60;b&#62;\n__x__ = 2 * 3 * 4\n</code></pre>', '# a <b>\n__x__ = 2 * 3 * 4'],
  [
    '- [x] a\n- b\n  1. c\n     d\n\n> said',
    '<ul><li style="list-style-type: none">☑ a</li><li>b\n<ol><li>c<br>\nd</li></ol></li></ul>\n<blockquote>\n<p>said</p>\n</blockquote>',
    '- ☑ a\n- b\n  1. c\n     d\n\n> said',
  ],
  ['28. April\n5. Mai\n6. Juni', '<ol start="28"><li>April</li><li value="5">Mai</li><li>Juni</li></ol>', '28. April\n5. Mai\n6. Juni'],
  ['1. a\n1. b\n7. c', '<ol><li>a</li><li>b</li><li>c</li></ol>', '1. a\n2. b\n3. c'],
  [
    '[plan](out/a.md), [shop](https://a.test/?a&b), https://b.test ![map](out/a.png)',
    '<p>plan, <a href="https://a.test/?a&#38;b">shop</a>, <a href="https://b.test">https://b.test</a> map</p>',
    'plan, shop (https://a.test/?a&b), https://b.test map',
  ],
  [
    'From <Mill Lane> to\n<user>, H<sub>2</sub>O <answer>no</answer> <!-- <a b> --> `<x>`\n\n<Old Gate>',
    '<p>From &#60;Mill Lane&#62; to<br>\n&#60;user&#62;, H<sub>2</sub>O no  <code>&#60;x&#62;</code></p><p>&#60;Old Gate&#62;</p>',
    'From <Mill Lane> to\n<user>, H2O no <x>\n\n<Old Gate>',
  ],
  [
    'Say \\<name>: [list](<Mill Lane.pdf>), ![b](<a b.png>), [map]\n\n[map]: <Old map.pdf>',
    '<p>Say &#60;name&#62;: list, b, map</p>',
    'Say <name>: list, b, map',
  ],
  ['<result>\n\nYes\n\n</result>', '<p>Yes</p>', 'Yes'],
  ['<div style="color: red" onclick="x()">a<script>b</script></div>', '<div>a</div>', 'a'],
])('%j is copied in both forms', async (markdown, html, text) => {
  const forms = await formsOfMarkdown(markdown, { isReply: true })
  expect(forms.text).toBe(text)
  // Line breaks between a tag and one whose name begins with t, l, o or u, such as those of tables
  // and lists, are removed before comparing. Those before other tags, such as "<p>", must match
  // the row.
  expect(forms.html.replace(/(?<=>)\n(?=<\/?[tlou])/g, '')).toBe(html)
})

test('pictures are where the caller finds them, and otherwise their words are there', async () => {
  const markdown = '![map](<a b.png>) **![shop](https://b.test/c.png)**'
  // The address arrives encoded, so "a b.png" is looked up as "a%20b.png". The other picture gets
  // no address that can be loaded, so its alt text "shop" takes its place, still inside the bold
  // element.
  const { html } = await formsOfMarkdown(markdown, { pictureAt: (address) => (address === 'a%20b.png' ? 'https://own.test/a' : '') })
  expect(html).toBe('<p><img src="https://own.test/a" alt="map"> <strong>shop</strong></p>')
})

test('on paper, formulas are drawn', async () => {
  // The markup repeats its arguments, so the result shows how each formula was passed: false for
  // the one within a line, true for the one in a block of its own.
  const formulaMarkup = (source: string, isBlock: boolean) => `<math>${source} ${isBlock}</math>`
  const { html } = await formsOfMarkdown('So $$x^2$$\n\n$$\ny_1\n$$', { formulaMarkup })
  expect(html.replaceAll('\n', '')).toBe('<p>So <math>x^2 false</math></p><p><math>y_1 true</math></p>')
})
