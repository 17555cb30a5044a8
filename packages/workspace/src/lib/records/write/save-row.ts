import { deepEqual } from '@tesselwick/shared/deep-equal.ts'
import type { ChatId } from '../../ids/folder-name.ts'
import type { Rollover } from '../fold/folded-chat.ts'
import type { ChatRecords } from './chat-records.ts'
import { headerOf, sessionOf, settingsBetween, startedTitle, type SessionRow } from './session-row.ts'

type Writer = Pick<ChatRecords, 'read' | 'rollover' | 'setting' | 'startSession' | 'stopped'>

/**
 * Writes the fields of a row that differ from the session, one record after the other. Never removes a rollover or a stop. Callers must not
 * save the same session twice at once, because the results could mix.
 */
export async function saveSessionRow(records: Writer, chatId: ChatId, row: SessionRow, startedAs?: string): Promise<void> {
  const { chat } = await records.read(chatId)
  const known = chat.sessions.find(({ id }) => id === row.id)
  const start = { ...headerOf(row), ...(startedAs !== undefined && { startedAs }) }
  if (!known) await records.startSession(chatId, start)
  const base = known ? sessionOf(known) : { title: startedTitle(start) }
  const { rolledOverAfterMessageId: after, rolledOverUnderUsableTokens: usableTokens, rolloverWindows: windows } = row
  if (after && !isSame(known?.rollover, { after, usableTokens, windows })) {
    await records.rollover(chatId, row.id, after, usableTokens, windows)
  }
  if (row.stoppedBy) await records.stopped(chatId, row.id, row.stoppedBy)
  for (const change of settingsBetween(base, row)) await records.setting(chatId, row.id, change)
}

const isSame = (known: Rollover | undefined, row: Rollover) => known !== undefined && deepEqual(known, row)
