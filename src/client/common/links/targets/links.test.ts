/*
 * Checks what a link opens from a given folder: a path, a page, a screen of the app, or nothing.
 * The rows cover POSIX and Windows folders, encoded names, other hosts and schemes that carry
 * script.
 */
import { expect, test } from 'vitest'
import { hostPathOfHref, openTargetOfHref } from './open-target.ts'
import { runsScript } from './runs-script.ts'

const path = (named: string) => ({ kind: 'path', path: named })
const page = (url: string) => ({ kind: 'page', url })

// Each row holds the link, the folder and the target. In the fourth, ".." leads from
// "/home/me/C#/" to "/home/me/", "why%3F" is decoded to "why?", and the fragment is dropped.
test.each<[string, string | undefined, object | undefined]>([
  ['', '/home/me', undefined],
  ['#part', '/home/me', undefined],
  ['a.md', '/home/me/C#/notes', path('/home/me/C#/notes/a.md')],
  ['../why%3F/a%20b.md#part', '/home/me/C#/', path('/home/me/why?/a b.md')],
  ['a.md', '/', path('/a.md')],
  ['a.md', undefined, page('a.md')],
  ['notes\\a.md', 'C:\\Work', path('C:\\Work\\notes\\a.md')],
  ['/top.md', 'C:\\Work', path('C:\\top.md')],
  ['D:/x/a.md', 'C:\\Work', path('D:\\x\\a.md')],
  ['//evil.test/a', '/home/me', page('//evil.test/a')],
  ['\\\\evil.test\\share', 'C:\\Work', page('\\\\evil.test\\share')],
  ['file:///home/me/a%20b.md', undefined, path('/home/me/a b.md')],
  ['file:///C:/x.md', undefined, path('C:\\x.md')],
  ['tesselwick://file/home/me/C%23/', undefined, path('/home/me/C#/')],
  ['tesselwick://skill/pdf', undefined, { kind: 'screen', href: '/skills/pdf' }],
  ['mailto:a@b.test', '/home/me', page('mailto:a@b.test')],
  ['https://a.test/?q=javascript:1', '/home/me', page('https://a.test/?q=javascript:1')],
  ['javascript:alert(1)', '/home/me', undefined],
  [' java\nscript:alert(1)', '/home/me', undefined],
  ['DATA:text/html,<script>', undefined, undefined],
  ['blob:https://a.test/1', undefined, undefined],
])('the link %j in %j opens %j', (href, folder, target) => {
  expect(openTargetOfHref(href, folder)).toEqual(target)
})

test('an address that no program wrote names no path, and a drive is not a scheme', () => {
  // "%zz" is no valid escape, so no path results. A scheme needs at least two characters before
  // its colon, which "d:" lacks, and "data" has no colon.
  expect([hostPathOfHref('a%zz.md', '/home'), runsScript('d:\\data'), runsScript('data')]).toEqual([undefined, false, false])
})
