/*
 * Checks, on plain lists of tabs without a window or a store, the decisions that tie a file's tab
 * to the page drawn in it: what an address means for the tab, which page an agent gets, when an
 * undrawn tab follows its page, and which pages have lost their tab. The group is the only tie
 * between the two: a page in hostGroupOf of a tab's id belongs to that tab, while a page in 'chat'
 * belongs to no tab.
 */
import { expect, test } from 'vitest'
import { fileHref, folderHref, versionHref } from '../../../../shared/screen-routes.ts'
import { hostGroupOf } from '../../../../shared/tab-groups.ts'
import type { WindowTab } from '../../../common/tabs/model/window-tab.ts'
import { agentPageOfTab, hostedPageStep, strandedHostedPages, undrawnHostedStep } from './hosted-pages.ts'

const FILE = 'file:///home/ann/site/index.html'
const screen = (id: string, href: string): WindowTab => ({ id, kind: 'screen', href, group: 'chat' })
const page = (id: string, group: string): WindowTab => ({ id, kind: 'page', url: FILE, group })

test.each([
  [FILE, undefined],
  [`${FILE}?edit=1#top`, undefined],
  ['about:blank', undefined],
  ['file:///home/ann/site/next%20one.html', { kind: 'file', path: '/home/ann/site/next one.html' }],
  ['https://example.org/', { kind: 'site', url: 'https://example.org/' }],
])('at %s, the page of a file means %j', (address, step) => expect(hostedPageStep(address, FILE)).toEqual(step))

test('an agent controls the page in a file’s tab, and opens it there if it is missing', () => {
  const file = screen('file', fileHref('/home/ann/site/index.html'))
  const own = page('own', 'chat')
  const hosted = page('hosted', hostGroupOf('file'))
  expect(agentPageOfTab([file, own], own)).toEqual({ id: 'own' })
  expect(agentPageOfTab([file, own, hosted], file)).toEqual({ id: 'hosted' })
  expect(agentPageOfTab([file, own], file)).toEqual({ open: { group: hostGroupOf('file'), url: FILE } })
  // None of these can be shown as a page: the folder has no file, the .md file isn't HTML, and a
  // version is refused although its name ends in .html. The list may be empty because the file is
  // checked before a page is looked up.
  for (const href of [folderHref('/home/ann'), fileHref('/home/ann/notes.md'), versionHref('/home/ann/index.html', '/kept/index.html')]) {
    expect(agentPageOfTab([], screen('other', href))).toBeUndefined()
  }
})

test('a tab that is not drawn follows its page, and a drawn one is left to its view', () => {
  const tabs = [screen('file', fileHref('/home/ann/site/index.html')), page('hosted', hostGroupOf('file')), page('own', 'chat')]
  const gone = { tabs, url: 'https://example.org/' }
  expect(undrawnHostedStep({ ...gone, pageId: 'hosted' })).toEqual({ owner: 'file', step: { kind: 'site', url: gone.url } })
  // The other cases use the default, which finds no host for the group, because nothing is mounted
  // here.
  expect(undrawnHostedStep({ ...gone, pageId: 'hosted', isDrawn: () => true })).toBeUndefined()
  expect(undrawnHostedStep({ ...gone, pageId: 'own' })).toBeUndefined()
})

test('the page of a closed tab closes, but not that of a tab which is still being opened', () => {
  const tabs = [page('left', hostGroupOf('closed')), page('early', hostGroupOf('coming')), page('shown', hostGroupOf('open'))]
  expect(strandedHostedPages(tabs, { held: new Set(['open']), seen: new Set(['open', 'closed']) })).toEqual(['left'])
})
