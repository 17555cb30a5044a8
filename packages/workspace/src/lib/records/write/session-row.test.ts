import { expect, onTestFinished, test, vi } from 'vitest'
import { StoreId } from '../../ids/store-id.ts'
import { chat, minute } from '../chat-records.fixture.ts'
import { createComputer, kindsIn, messageOf, startedSession } from './records.fixture.ts'
import { sessionOf, settingsBetween, type SessionRow } from './session-row.ts'

const row: SessionRow = { id: StoreId.newSessionId(), createdAt: minute(0), updatedAt: minute(0), title: 'Plans' }

test('only the changes of a row are saved, and it is read back completely', async () => {
  const { dir, errors, open, records } = createComputer({ fsync: false })
  const counts = () => Object.values(kindsIn(dir)).flat().toSorted()
  const read = async (from = records) => sessionOf((await from.read(chat)).chat.sessions[0])
  await records.saveSession(chat, row)
  expect(counts()).toEqual(['session'])
  const message = messageOf(row.id, ['Go'])
  await records.appendMessageWithParts(chat, message)
  const full: SessionRow = {
    ...(await read()),
    title: 'Better plans',
    titleSettledAt: minute(9),
    starredAt: minute(9),
    unreadAt: minute(9),
    unreadByUser: true,
    project: 'garden',
    rolledOverAfterMessageId: message.id,
    rolledOverUnderUsableTokens: 1000,
    rolloverWindows: { 'a/b': { lifted: true } },
    stoppedBy: 'person',
  }
  await records.saveSession(chat, full)
  const saved = await read()
  const moment: unknown = expect.any(Date)
  expect(saved).toEqual({ ...full, titleSettledAt: moment, starredAt: moment, unreadAt: moment, updatedAt: moment })
  const after = ['message', 'part', 'rollover', 'session', 'set', 'set', 'set', 'set', 'stop']
  expect(counts()).toEqual(after)
  // Saving the same again, as a copy or in a later process, writes nothing.
  await records.saveSession(chat, structuredClone(saved))
  const later = open()
  await later.saveSession(chat, { ...(await read(later)), starredAt: minute(30) })
  expect(counts()).toEqual(after)
  await Promise.all([records.dispose(), later.dispose()])
  expect(errors).toEqual([])
})

test.each<[string, Partial<SessionRow>, Partial<SessionRow>, unknown[]]>([
  ['the title alone', {}, { title: 'New' }, [{ field: 'title', value: { text: 'New', auto: true } }]],
  ['who gave the title', {}, { titleSettledAt: minute(1) }, [{ field: 'title', value: { text: 'Plans', auto: false } }]],
  ['only a moment', { archivedAt: minute(1) }, { archivedAt: minute(2) }, []],
  ['taken out of the archive', { archivedAt: minute(1) }, {}, [{ field: 'archived', value: false }]],
  ['marked unread', {}, { unreadAt: minute(1), unreadByUser: true }, [{ field: 'unread', value: 'marked' }]],
  ['new in it', { unreadAt: minute(1), unreadByUser: true }, { unreadAt: minute(1) }, [{ field: 'unread', value: 'new' }]],
  ['read', { unreadAt: minute(1) }, {}, [{ field: 'unread', value: null }]],
  ['out of its project', { project: 'garden' }, {}, [{ field: 'project', value: null }]],
])('the fields that are saved when a row differs by: %s', (_, base, changed, settings) => {
  expect(settingsBetween({ ...row, ...base }, { ...row, ...changed })).toEqual(settings)
})

test('a stop applies until the person writes again, even if the clock was set back since their last message', async () => {
  onTestFinished(() => void vi.useRealTimers())
  const { records } = createComputer({ fsync: false })
  const session = await startedSession(records)
  const write = () => records.appendMessageWithParts(chat, messageOf(session, ['Go on'], 'user', records.orderOf(chat)))
  const stoppedBy = async () => sessionOf((await records.read(chat)).chat.sessions[0]).stoppedBy
  const now = Date.now()
  for (const time of [now, now + 7_200_000, now]) {
    vi.useFakeTimers({ now: time, toFake: ['Date'] })
    await write()
    expect(await stoppedBy()).toBeUndefined()
    await records.stopped(chat, session, 'person')
    expect(await stoppedBy()).toBe('person')
  }
  await write()
  expect(await stoppedBy()).toBeUndefined()
  await records.dispose()
})
