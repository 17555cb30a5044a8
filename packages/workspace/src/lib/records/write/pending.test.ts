/*
 * Checks how writes that are still on their way show up in what readers get, and how they vanish
 * again once released. A chat is folded from log lines held in memory, values with ticket numbers
 * are queued in a `Pending` map, and `withPending` lays them over the fold. The fold itself stays
 * unchanged, so each read reflects just what is queued at that moment.
 */
import { expect, test } from 'vitest'
import { newDeviceId } from '../../ids/device-id.ts'
import { StoreId } from '../../ids/store-id.ts'
import { chat, headerOf, linesOf, message, minute, session, text } from '../chat-records.fixture.ts'
import { ChatFold } from '../fold/chat-fold.ts'
import { logFileName } from '../format/record-file-names.ts'
import { messageWriting, retractWriting } from './log-records.ts'
import { addIn, addOne, isQueued, pendingOf, withPending, type Pending } from './pending.ts'
import { messageOf, metadataOf, words } from './records.fixture.ts'

const header = headerOf()
const device = newDeviceId()
const { id } = header

/**
 * Only the first message has a part, so replacing that message also shows whether its folded part
 * survives.
 */
function folded() {
  const first = message(id)
  const second = message(id)
  const part = text(id, first.message.id, 'one')
  const fold = new ChatFold()
  fold.add(logFileName(id, header.device), linesOf([session(header), first, part, second]))
  return { chat: fold.chat(), first: first.message, second: second.message, part: part.part }
}

test('unwritten values replace the records, each for its own owner', () => {
  const { chat: records, first, part, second } = folded()
  const pending: Pending = new Map()
  const read = () => withPending(records, pending, chat, device)
  // `toBe` checks identity: with an empty map the very same object comes back, not a copy.
  expect(read()).toBe(records)

  const held = pendingOf(pending, id)
  const added = messageOf(id, ['two'])
  const later = words(metadataOf(id, added.id), 'later')
  const releases = [
    addIn(held.messages, first.id, { ticket: 1, value: { ...first, role: 'assistant' } }),
    addIn(held.parts, later.metadata.id, { ticket: 2, value: later }),
    addIn(held.retracted, second.id, { ticket: 3, value: true }),
    addIn(held.messages, second.id, { ticket: 4, value: second }),
  ]
  // A part is only shown once its message exists.
  expect(read().sessions[0].messages).toEqual([{ ...first, role: 'assistant', parts: [part] }])
  // Pending message records carry no parts. The overlay starts the new message with an empty list
  // and then merges in `later`, which was queued before it.
  const { parts: _, ...record } = added
  releases.push(addIn(held.messages, added.id, { ticket: 5, value: record }))
  const [{ messages, writtenBy }] = read().sessions
  expect(messages.map(({ parts }) => parts)).toEqual([[part], [later]])
  // The replaced message now counts as written by `device`, while its untouched part keeps the
  // device of the log. The second message is both rewritten and retracted, and the retraction
  // wins, so it has no writer.
  const writers = [first.id, part.metadata.id, second.id, later.metadata.id].map((each) => writtenBy.get(each))
  expect(writers).toEqual([device, header.device, undefined, device])
  for (const release of releases) release()
  expect(isQueued(held)).toBe(false)
})

test('a later write with the same key replaces the earlier one', () => {
  const held = pendingOf(new Map(), id)
  const earlier = addOne(held, 'sites', { ticket: 1, value: ['a'] })
  const later = addOne(held, 'sites', { ticket: 2, value: ['b'] })
  // Ticket 1 no longer matches the stored ticket 2, so this release does nothing.
  earlier()
  expect([held.sites?.value, isQueued(held)]).toEqual([['b'], true])
  later()
  expect(isQueued(held)).toBe(false)
})

test('a retracted message does not appear again while it is still being written', () => {
  const pending: Pending = new Map()
  const held = pendingOf(pending, id)
  const { parts: _, ...added } = messageOf(id, [])
  messageWriting(added, minute(2)).add(held, 1)
  const releaseRetraction = retractWriting([added.id], minute(3)).add(held, 2)
  // The overlay would show a message left in `held.messages` as soon as its retraction is
  // released, so by now the message must be gone from there too.
  releaseRetraction()
  const { chat: records, first, second } = folded()
  expect(withPending(records, pending, chat, device).sessions[0].messages.map((each) => each.id)).toEqual([first.id, second.id])
})

test('a session can be read from the moment when it starts', () => {
  const pending: Pending = new Map()
  const start = { id: StoreId.newSessionId(), createdAt: minute(1), startedAs: 'Plans' }
  addOne(pendingOf(pending, start.id), 'header', { ticket: 1, value: { ...start, app: '2.0.0', at: minute(2) } })
  // The fold doesn't know this session, so it is built from the pending header. `addOne` leaves
  // `at` at 0, which is why `updatedAt` comes from the header.
  const { sessions } = withPending(folded().chat, pending, chat, device)
  expect(sessions).toHaveLength(2)
  expect(sessions[1]).toMatchObject({ ...start, messages: [], updatedAt: minute(2) })
})
