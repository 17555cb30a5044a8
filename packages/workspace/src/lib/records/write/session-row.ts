import { madeAt } from '../../ids/mint.ts'
import type { MessageId, SessionId } from '../../ids/store-id.ts'
import type { FoldedSession, Rollover, SettingField, SettingValue, Stop } from '../fold/folded-chat.ts'
import type { SessionStart } from './pending.ts'

/** A session as the rest of the app reads it and hands it back to be saved: the records' moments flat in one object. */
export type SessionRow = {
  id: SessionId
  createdAt: Date
  updatedAt: Date
  title: string
  /** When the person settled the title; without it the app may still find a better one. */
  titleSettledAt?: Date
  /** The title is one that the app gave. */
  titleByApp?: true
  /** For a task: the session that it was started from, and that session's message at which it was. */
  parentId?: SessionId
  forkedAtMessageId?: MessageId
  handle?: string
  archivedAt?: Date
  starredAt?: Date
  unreadAt?: Date
  /** The person marked it unread, rather than something new in it. */
  unreadByUser?: true
  project?: string
  /** An agent filed the chat there: it gets the project, but not the folders that were granted under it. */
  projectByAgent?: true
  /** Where the context window was last reset, and for which models that holds. */
  rolledOverAfterMessageId?: MessageId
  rolledOverUnderUsableTokens?: number
  rolloverWindows?: Rollover['windows']
  /** Who stopped the last turn, until the person writes again. */
  stoppedBy?: Stop['by']
}

export type SettingChange = { [Field in SettingField]: { field: Field; value: SettingValue<Field> } }[SettingField]

/** The title of a session that began without one. */
export const UNTITLED_CHAT_TITLE = 'New chat'

/** The title that a session reads as until one is set. */
export const startedTitle = ({ startedAs }: Pick<SessionStart, 'startedAs'>) => startedAs ?? UNTITLED_CHAT_TITLE

/** Whether nothing that the person wrote since has ended the stop. Ids tell it: clocks are set back, and differ between computers. */
export function stopHolds({ at }: Stop, { messages }: Pick<FoldedSession, 'messages'>): boolean {
  const last = messages.findLast(({ role }) => role === 'user')
  return !last || madeAt(last.id) <= at.getTime()
}

export function sessionOf(session: FoldedSession): SessionRow {
  const { appTitle, createdAt, forkedAt, handle, id, parent, rollover, settings, stopped, updatedAt } = session
  const { archived, project, projectBy, starred, title, unread } = settings
  const isByApp = title && (title.value.auto || title.value.text === appTitle)
  return {
    id,
    createdAt,
    updatedAt,
    title: title?.value.text ?? startedTitle(session),
    ...(title && !title.value.auto && { titleSettledAt: title.at }),
    ...(isByApp && { titleByApp: true }),
    ...(parent && { parentId: parent }),
    ...(forkedAt && { forkedAtMessageId: forkedAt }),
    ...(handle !== undefined && { handle }),
    ...(archived?.value && { archivedAt: archived.at }),
    ...(starred?.value && { starredAt: starred.at }),
    ...(unread?.value && { unreadAt: unread.at }),
    ...(unread?.value === 'marked' && { unreadByUser: true }),
    ...(typeof project?.value === 'string' && { project: project.value }),
    ...(typeof project?.value === 'string' && projectBy?.value && { projectByAgent: true }),
    ...(rollover && { rolledOverAfterMessageId: rollover.after }),
    ...(rollover?.usableTokens !== undefined && { rolledOverUnderUsableTokens: rollover.usableTokens }),
    ...(rollover?.windows && { rolloverWindows: rollover.windows }),
    ...(stopped && stopHolds(stopped, session) && { stoppedBy: stopped.by }),
  }
}

/** What the first log of a new session says of it. */
export function headerOf({ createdAt, forkedAtMessageId, handle, id, parentId, title }: SessionRow): SessionStart {
  return {
    id,
    createdAt,
    ...(parentId && { parent: parentId }),
    ...(forkedAtMessageId && { forkedAt: forkedAtMessageId }),
    ...(handle !== undefined && { handle }),
    startedAs: title,
  }
}

type Settings = Pick<
  SessionRow,
  'title' | 'titleSettledAt' | 'archivedAt' | 'starredAt' | 'unreadAt' | 'unreadByUser' | 'project' | 'projectByAgent'
>

/** What has to be set for a session that reads as `base` to read as `row`. Of a row's moments only their presence counts. */
export function settingsBetween(base: Settings, row: Settings): SettingChange[] {
  const differs = (field: keyof Settings) => Boolean(base[field]) !== Boolean(row[field])
  const changes: (SettingChange | false | undefined)[] = [
    (base.title !== row.title || differs('titleSettledAt')) && {
      field: 'title',
      value: { text: row.title, auto: !row.titleSettledAt },
    },
    differs('archivedAt') && { field: 'archived', value: Boolean(row.archivedAt) },
    differs('starredAt') && { field: 'starred', value: Boolean(row.starredAt) },
    (differs('unreadAt') || differs('unreadByUser')) && { field: 'unread', value: unreadOf(row) },
    // At no moment does the chat look as if the person had filed it where an agent did.
    differs('projectByAgent') && row.projectByAgent && { field: 'projectBy', value: 'agent' },
    (base.project ?? null) !== (row.project ?? null) && { field: 'project', value: row.project ?? null },
    differs('projectByAgent') && !row.projectByAgent && { field: 'projectBy', value: null },
  ]
  return changes.filter((change) => change !== false && change !== undefined)
}

function unreadOf({ unreadAt, unreadByUser }: Settings): SettingValue<'unread'> {
  if (!unreadAt) return null
  return unreadByUser ? 'marked' : 'new'
}
