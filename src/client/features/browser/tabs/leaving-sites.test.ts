import { expect, test } from 'vitest'
import type { WindowTab } from '../../../common/tabs/model/window-tab.ts'
import { leavingSites } from './leaving-sites.ts'

const page = (group: string): WindowTab => ({ id: `page of ${group}`, kind: 'page', group })

test('a site’s pages close with its last tab, and are put aside if that can be restored', () => {
  const tabs = ['site:closed', 'site:behind', 'site:gone', 'site:open', 'site:moved', 'site:other', 'a chat'].map(page)
  const { leaving, putAway } = leavingSites({
    tabs,
    open: new Set(['site:open']),
    heldHere: new Set(['site:closed', 'site:behind', 'site:gone', 'site:open', 'site:moved']),
    elsewhere: () => new Set(['site:moved']),
    closed: [
      { id: 'one', pathname: '/sites/closed' },
      { id: 'two', pathname: '/files', history: { entries: ['/sites/behind', '/files'], index: 1 } },
    ],
    putAway: { 'site:forgotten': [page('site:forgotten')] },
  })
  expect(leaving).toEqual(['site:closed', 'site:behind', 'site:gone'])
  expect(putAway).toEqual({ 'site:closed': [page('site:closed')], 'site:behind': [page('site:behind')] })
})
