import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { expect, test } from 'vitest'
import {
  becomeChat,
  becomeDraft,
  floatingDrafts,
  leaveAsked,
  minimize,
  raise,
  remove,
  type ComposeEntry,
} from '../../common/tabs/compose-state.ts'
import { arrangeCompose, layoutCompose } from './layout-compose.ts'

const wide = (id: string, width = 400) => ({ id, width })
const placesOf = (...given: Parameters<typeof layoutCompose<ReturnType<typeof wide>>>) =>
  layoutCompose(...given).map(({ id, right, width }) => [id, right, width])

test('the newest windows are on the right, and only the newest shrinks', () => {
  const three = [wide('old'), wide('middle'), wide('new')]
  expect(placesOf(three, 1000)).toEqual([
    ['new', 20, 400],
    ['middle', 432, 400],
  ])
  expect(placesOf(three, 300)).toEqual([['new', 20, 268]])
  expect(placesOf(three, 30)).toEqual([])
  expect(placesOf([wide('one')], 1000, 2, 5)).toEqual([['one', 15, 400]])
})

test('only the newest window takes the room of a chat below, and bars stand beside the windows', () => {
  const bar = { id: 'bar', isBar: true, width: 224 }
  const windows = ['old', 'new'].map((id) => ({ ...wide(id, 432), isBar: false }))
  const placesIn = (entries: Parameters<typeof arrangeCompose<typeof bar>>[0], chatWidth?: number, windowWidth = 1280) =>
    arrangeCompose(entries, { chatWidth, windowWidth }).map(({ id, right }) => [id, right])
  expect(placesIn([...windows, bar])).toEqual([
    ['bar', 908],
    ['new', 20],
    ['old', 464],
  ])
  expect(placesIn([...windows, bar], 923)).toEqual([
    ['bar', 464],
    ['new', 20],
  ])
  expect(placesIn([{ ...wide('tabs', 800), isBar: false }, bar], 840, 900)).toEqual([
    ['bar', 676],
    ['tabs', 20],
  ])
})

test('a draft and its chat are in one place, each once', () => {
  const chatId = '2026-10-14-plans-x1' as ChatId
  const [one, two]: ComposeEntry[] = [
    { kind: 'draft', draftId: 'one' },
    { kind: 'draft', draftId: 'two' },
  ]
  const sent = becomeChat([one, two], 'one', chatId)
  expect(sent).toEqual([{ kind: 'chat', chatId }, two])
  expect(becomeDraft(sent, chatId, 'one')).toEqual([one, two])
  expect(raise([one, two], one)).toEqual([two, one])
  expect(remove([one, two], 'draft:two')).toEqual([one])
  expect(floatingDrafts([[one, { kind: 'later' }], undefined, sent])).toEqual(new Set(['one', 'two']))
})

test('chats begun with “Ask” are minimised when the person goes elsewhere, and only the latest has a bar', () => {
  const chat = (id: string, more: object = {}): ComposeEntry => ({ kind: 'chat', chatId: `2026-10-14-${id}-x1` as ChatId, ...more })
  const draft: ComposeEntry = { kind: 'draft', draftId: 'one', isAsked: true }
  const [asked, down] = [{ isAsked: true }, { isDown: true }]
  const leave = (entries: ComposeEntry[], groupOnScreen?: string) =>
    leaveAsked(entries, { groupOnScreen, isInUse: (id) => id.includes('unsent') })
  const stays = [draft, chat('popped-out'), chat('unsent', asked)]
  expect(leave(stays)).toBe(stays)
  expect(leave([chat('first', down), ...stays, chat('second', asked), chat('third', asked)])).toEqual([
    ...stays,
    chat('third', { ...asked, ...down }),
  ])
  // A chat that is on screen has no bar.
  expect(leave([chat('second', down), chat('unsent', asked)], '2026-10-14-unsent-x1')).toEqual([chat('second', down)])

  const sent = becomeChat([draft], 'one', '2026-10-14-plans-x1' as ChatId)
  expect(sent).toEqual([chat('plans', asked)])
  const drafts = minimize(minimize([draft, chat('second', down)], 'draft:one'), '2026-10-14-second-x1')
  expect(drafts).toEqual([{ ...draft, ...down }, chat('second', down)])
  expect(raise(drafts, drafts[0])).toEqual([chat('second', down), draft])
})
