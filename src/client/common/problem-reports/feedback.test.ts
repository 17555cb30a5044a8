/*
 * Checks how a feedback draft takes in further requests, what is removed from its text, how it is
 * named, and which of its parts are sent. Drafts are built and extended through plain function
 * calls that return new objects, so the tests share no draft and need no dialog.
 */
import { expect, test } from 'vitest'
import type { DescribedFeedback, FeedbackItem } from '../../../shared/problem-reports/reports.ts'
import { feedbackLabel, feedbackTitle, isFeedbackWaiting, newFeedbackDraft, withRequest } from './draft.ts'
import { itemsThatGo, partsOf } from './parts.ts'
import { feedbackReport } from './requests.ts'

const writeup = { title: 'The model refused', text: 'Status: 400' }
const begun = (request: Partial<Parameters<typeof feedbackReport>[0]> = {}) =>
  newFeedbackDraft(feedbackReport({ surface: 'menu', ...request }))

test('another request is added to the waiting draft, but if it is about another chat, the person is asked which one is meant', () => {
  const sent = () => {}
  const draft = begun({ chatId: 'a', writeup, tag: 'first' })
  // The spread makes a new object with equal text, which shows that duplicates are found by title
  // and text, not by identity. The first tag stays.
  const same = withRequest(draft, feedbackReport({ chatId: 'a', onSent: sent, surface: 'card', tag: 'second', writeup: { ...writeup } }))
  expect(same).toEqual({ ...draft, onSent: [sent], offered: undefined })
  // A request that names no chat joins the draft, even though the draft has one.
  expect(withRequest(draft, feedbackReport({ surface: 'card', writeup: { title: 'Another', text: '' } })).writeups).toHaveLength(2)

  const other = feedbackReport({ chatId: 'b', surface: 'card', writeup: { title: 'Another', text: '' } })
  // Nothing of the other request is merged, not even its writeup; it is only kept in `offered`.
  expect(withRequest(draft, other)).toEqual({ ...draft, offered: other })
  // The capture says which chat it is about.
  expect(withRequest({ ...begun(), captureChat: 'a' }, other).offered).toBe(other)
  // A draft without a chat takes over the chat of the request.
  expect(withRequest(begun(), other)).toMatchObject({ chatId: 'b', offered: undefined })
})

test('a key or a chat that a provider repeated is never sent', () => {
  const key = `sk-proj-${'a1B2c3D4'.repeat(6)}`
  // The chat sits as JSON inside a message that is itself turned into JSON, so its quotes are
  // escaped by the time the draft gets it.
  const refused = JSON.stringify({ model: 'm', messages: [{ role: 'user', content: 'My debts' }] })
  const told = { title: `Incorrect key ${key}`, text: JSON.stringify({ message: `Incorrect API key provided: ${key} for ${refused}` }) }
  const draft = begun({ writeup: told })
  // Covers both ways a writeup enters a draft: with the first request and with a later one.
  const sent = JSON.stringify([draft.writeups, withRequest(begun(), feedbackReport({ surface: 'card', writeup: told })).writeups])
  // Filtering leaves just the strings that are still present, so a failure shows which one it was.
  expect([key, 'debts'].filter((each) => sent.includes(each))).toEqual([])
})

test('feedback is named by its note, or else by its description, or else by its subject', () => {
  // Longer than the 300 characters a title may have. The label isn't cut, so it keeps all 400.
  const long = 'a'.repeat(400)
  expect(
    [
      { ...begun({ writeup }), note: `  ${long}\nmore` },
      { ...begun({ writeup }), note: ' \n ' },
      { ...begun(), captureChat: 'a' },
      begun(),
    ].map((draft) => [feedbackTitle(draft), feedbackLabel(draft), isFeedbackWaiting(draft)]),
  ).toEqual([
    [long.slice(0, 300), long, true],
    [writeup.title, writeup.title, true],
    ['Feedback about a chat', 'Feedback', false],
    ['Feedback', 'Feedback', false],
  ])
})

test('all parts are sent in order, except those that are switched off', () => {
  // The id equals the kind, so the expected lists below can be read as kinds.
  const item = (kind: FeedbackItem['kind']): FeedbackItem => ({ id: kind, kind, label: '', files: [], bytes: 0 })
  const described: DescribedFeedback = {
    actions: item('actions'),
    chat: { item: item('chat'), title: '“Tour”' },
    diagnostics: item('diagnostics'),
  }
  const parts = (chat: boolean, actions: boolean, given?: DescribedFeedback) =>
    partsOf({
      described: given,
      sendActions: { on: actions, set() {} },
      sendChat: { on: chat, set() {} },
      writeups: [writeup, { title: 'Ünd', text: '' }],
      yourComputer: 'your Mac',
    })
  // The actions are switched off here but still have their line; the switch matters only for what
  // is sent.
  expect(parts(true, false, described).map(({ line }) => line)).toEqual([
    writeup.title,
    'Ünd',
    '“Tour”',
    'The last 30 minutes, without file or page names.',
    'Tesselwick’s version, your Mac and recent errors.',
  ])
  const ids = (...given: Parameters<typeof parts>) => itemsThatGo(parts(...given)).map(({ id }) => id)
  expect(ids(true, false, described)).toEqual(['writeup', 'writeup-2', 'chat', 'diagnostics'])
  expect(ids(false, true, described)).toEqual(['writeup', 'writeup-2', 'actions', 'diagnostics'])
  // Without a description, the switches add nothing and just the writeups go.
  expect(ids(true, true)).toEqual(['writeup', 'writeup-2'])
  // The content has 8 characters but 9 bytes, because "Ü" takes two in UTF-8.
  expect(parts(true, true)[1].item).toMatchObject({ files: [{ content: '# Ünd\n\n\n', path: 'writeup-2.md' }], bytes: 9 })
})
