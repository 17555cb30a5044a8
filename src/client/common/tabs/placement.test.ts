/*
 * Checks with tables of cases where pages, screens and a chat's tasks open. Each row pairs the
 * requested options with what the window shows and the placement expected for them. The functions
 * get everything as arguments and return plain objects, so no row depends on another.
 */
import { expect, test } from 'vitest'
import { pagePlacementOf, screenPlacementOf, tasksPlacementOf, type OpenOptions, type Placing } from './placement.ts'

const PAGE = { kind: 'page', isFresh: false } as const
const SCREEN = { kind: 'screen', isFresh: false } as const
const FRESH = { kind: 'screen', isFresh: true } as const
/**
 * The group on screen is `g`, so a row that asks for group `x` means another group. Without an
 * argument, no tab is selected in `g`.
 */
const on = (up?: Placing['up']): Placing => ({ groupOnScreen: 'g', up })

// Earlier rules win: `newTab` beats group `x` in the first row. With `ownTab` on FRESH the result
// is `new-page` with `replacesUp`, because a tab that has shown nothing is used instead of adding
// another.
test.each<[OpenOptions, Placing, object]>([
  [{ newTab: true, group: 'x' }, on(PAGE), { kind: 'window-tab', behind: false }],
  [{ group: 'x', show: true }, on(PAGE), { kind: 'group-behind', activate: false, group: 'x', show: true }],
  [{ group: 'g', show: true }, on(PAGE), { kind: 'navigate-up' }],
  [{ ownTab: true, replace: true }, {}, { kind: 'window-site', replace: true }],
  [{}, on(PAGE), { kind: 'navigate-up' }],
  [{ ownTab: true }, on(PAGE), { kind: 'own-tab' }],
  [{ ownTab: true }, on(), { kind: 'own-tab' }],
  [{ ownTab: true }, on(FRESH), { kind: 'new-page', replacesUp: true }],
  [{}, on(SCREEN), { kind: 'new-page', replacesUp: true }],
  [{}, on(), { kind: 'new-page', replacesUp: false }],
])('a page requested with %j while %j is selected', (options, placing, placement) => {
  expect(pagePlacementOf(options, placing)).toEqual(placement)
})

// An app ignores group `x` and navigates the window, but `newTab` still comes first. For `/files`
// in another group, `show` alone also gives `select: true`.
test.each<[string, OpenOptions, Placing & { isChatOnScreen: boolean }, object]>([
  ['/apps/mail', { group: 'x' }, { ...on(SCREEN), isChatOnScreen: true }, { kind: 'window-navigate' }],
  ['/apps/mail', { newTab: true, behind: true }, { ...on(SCREEN), isChatOnScreen: true }, { kind: 'window-tab', behind: true }],
  ['/release-notes', {}, { ...on(SCREEN), isChatOnScreen: true }, { kind: 'window-navigate' }],
  [
    '/files',
    { group: 'x', show: true },
    { ...on(SCREEN), isChatOnScreen: true },
    { kind: 'group-behind', group: 'x', select: true, show: true },
  ],
  [
    '/files',
    { group: 'x', activate: true },
    { ...on(SCREEN), isChatOnScreen: true },
    { kind: 'group-behind', group: 'x', select: true, show: false },
  ],
  ['/files', {}, { ...on(SCREEN), isChatOnScreen: false }, { kind: 'window-navigate' }],
  ['/files', {}, { ...on(), isChatOnScreen: true }, { kind: 'group-open' }],
  ['/files', { ownTab: true }, { ...on(SCREEN), isChatOnScreen: true }, { kind: 'group-own-tab' }],
  ['/files', { ownTab: true }, { ...on(FRESH), isChatOnScreen: true }, { kind: 'group-navigate' }],
  ['/files', {}, { ...on(PAGE), isChatOnScreen: true }, { kind: 'group-navigate' }],
])('the screen %s requested with %j while %j', (href, options, placing, placement) => {
  expect(screenPlacementOf(href, options, placing)).toEqual(placement)
})

// `in-place` needs the chat `c-1` on screen, its tasks selected and neither tab option. In the
// last row the tasks are selected but no group is on screen, so the window has to navigate.
test.each<[OpenOptions, { groupOnScreen?: string; upInOwner?: string }, object]>([
  [{}, { groupOnScreen: 'c-1', upInOwner: '/tasks?chat=c-1' }, { kind: 'in-place' }],
  [{ ownTab: true }, { groupOnScreen: 'c-1', upInOwner: '/tasks?chat=c-1' }, { kind: 'in-chat', navigatesWindow: false }],
  [{ newTab: true }, { groupOnScreen: 'c-1', upInOwner: '/tasks?chat=c-1' }, { kind: 'in-chat', navigatesWindow: true }],
  [{}, { groupOnScreen: 'c-1', upInOwner: '/files' }, { kind: 'in-chat', navigatesWindow: false }],
  [{}, { upInOwner: '/tasks?chat=c-1' }, { kind: 'in-chat', navigatesWindow: true }],
])('tasks requested with %j while %j', (options, placing, placement) => {
  expect(tasksPlacementOf('c-1', options, placing)).toEqual(placement)
})
