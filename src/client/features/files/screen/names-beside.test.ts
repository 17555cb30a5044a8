/*
 * Checks `namesBeside` on a Markdown text and an HTML one: relative targets shrink to their
 * decoded first segment, while parent folders, absolute paths, anchors, addresses and `.git` drop
 * out.
 */
import { expect, test } from 'vitest'
import { namesBeside } from './names-beside.ts'

test('finds what a note or page shows of its own folder', () => {
  const note = '![Plan](./my%20plan.png) [more](<parts/first one.md>) [site](https://a.example/b.png) [up](../c.png) [top](#top) 100%'
  expect(namesBeside(note)).toEqual(['my plan.png', 'parts'])
  expect(
    namesBeside(
      `<img src="img/a.png"><a href='b.html?x#y'>b</a><img src=".git/a.png"><img src="/etc/passwd"><img src="data:image/png;base64,x">`,
    ),
  ).toEqual(['img', 'b.html'])
})
