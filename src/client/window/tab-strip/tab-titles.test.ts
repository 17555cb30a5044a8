/*
 * Checks in two tables how titles are shortened among tabs of one site and which folder path a
 * tab's tooltip shows. The first passes all tabs of a case to siteTabTitles together, since the
 * expected titles depend on the neighbours; the second gives folderCrumbs one address and title
 * per row.
 */
import { expect, test } from 'vitest'
import { siteTabTitles } from './site-tab-titles.ts'
import { folderCrumbs } from './tab-tooltip-crumbs.ts'

const shop = 'https://www.shop.test/item'
test.each<[string, [url: string, title: string][], string[]]>([
  [
    'say the site’s name once',
    [
      [shop, 'Shop: Lamp'],
      [shop, 'Shop: Lantern'],
    ],
    ['Lamp', 'Lantern'],
  ],
  [
    'at either end',
    [
      ['https://en.wiki.test/a', 'Ghent - Wiki'],
      ['https://en.wiki.test/b', 'Bruges - Wiki'],
    ],
    ['Ghent', 'Bruges'],
  ],
  [
    'keep one title',
    [
      [shop, 'Shop: Lamp'],
      [shop, 'Shop: Lamp'],
    ],
    ['Shop: Lamp', 'Shop: Lamp'],
  ],
  [
    'of other sites are left alone',
    [
      [shop, 'Shop: Lamp'],
      ['https://other.test', 'Shop: Bed'],
    ],
    ['Shop: Lamp', 'Shop: Bed'],
  ],
  [
    'take no address for a title',
    [
      [shop, 'shop.test/item'],
      [shop, 'Shop: Lamp'],
    ],
    ['shop.test/item', 'Shop: Lamp'],
  ],
])('tabs of a site %s', (_, tabs, titles) => {
  // The index serves as the key because tabs of a case can share both address and title.
  const shortened = siteTabTitles(tabs.map(([url, title], index) => ({ key: String(index), title, url })))
  // A tab missing from the result keeps its full title, so leaving it out and returning it
  // unchanged both pass.
  expect(tabs.map(([, title], index) => shortened.get(String(index)) ?? title)).toEqual(titles)
})

test.each([
  ['a folder’s way there', '/files?path=Choir/Tour 2027', 'Tour 2027', 'me › Choir'],
  ['a file’s folder', '/files?file=~/Choir/plan.md', 'plan.md', 'me › Choir'],
  ['and its name, where it is called by its title', '/files?file=~/Choir/plan.md', 'The plan', 'me › Choir › plan.md'],
  ['a folder outside the home', '/files?root=/srv/data', 'data', 'srv'],
  ['nothing of the top folder', '/files?root=/', 'Computer', undefined],
  ['nothing of recent files', '/files?root=recents:', 'Recents', undefined],
  ['nothing of a place', '/apps', 'Apps', undefined],
])('a tab’s tooltip shows %s', (_, address, title, crumbs) => {
  // With this home, ~/Choir/plan.md gives the names me, Choir and plan.md; the last is dropped
  // unless the title differs from it.
  expect(folderCrumbs(address, title, { home: '/home/me' })).toBe(crumbs)
})
