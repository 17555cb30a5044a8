import { idCreatedAt } from '../../ids/mint.ts'
import type { MessageId, SessionId } from '../../ids/store-id.ts'
import type { FoldedSession, Rollover, SettingField, SettingValue, Stop } from '../fold/folded-chat.ts'
import type { SessionStart } from './pending.ts'

/** A session in the form that the rest of the app reads and saves, with all fields in one flat object. */
export type SessionRow = {
  id: SessionId
  createdAt: Date
  updatedAt: Date
  title: string
  /** When the person settled the title. Until then, the app may still replace it with a better one. */
  titleSettledAt?: Date
  /** The app gave the title. */
  titleByApp?: true
  /** For a task: the session that started it, and the latest message of that session at the time. */
  parentId?: SessionId
  forkedAtMessageId?: MessageId
  handle?: string
  archivedAt?: Date
  starredAt?: Date
  unreadAt?: Date
  /** The person marked the session unread. Otherwise something new in it did. */
  unreadByUser?: true
  project?: string
  /** An agent chose the project. The chat belongs to it, but doesn't get access to the folders that the person allowed for the project. */
  projectByAgent?: true
  /** The deleted project that the chat was in, until it is filed elsewhere. `projectByAgent` then says who had chosen that one. */
  formerProject?: string
  /** After which message the context window was last reset, and for which models this applies. */
  rolledOverAfterMessageId?: MessageId
  rolledOverUnderUsableTokens?: number
  rolloverWindows?: Rollover['windows']
  /** Who stopped the last turn, until the person writes again or lets it go on. */
  stoppedBy?: Stop['by']
}

export type SettingChange = { [Field in SettingField]: { field: Field; value: SettingValue<Field> } }[SettingField]

/** The title of a session that began without one. */
export const UNTITLED_CHAT_TITLE = 'New chat'

/** A session's title until one is set. */
export const startedTitle = ({ startedAs }: Pick<SessionStart, 'startedAs'>) => startedAs ?? UNTITLED_CHAT_TITLE

/**
 * Whether a stop still applies, because the person has neither written since nor let the session go on. Compares ids, because clocks are set
 * back and differ between computers.
 */
export function stopHolds({ at }: Stop, { messages, settings }: Pick<FoldedSession, 'messages' | 'settings'>): boolean {
  const last = messages.findLast(({ role }) => role === 'user')?.id
  return [last, settings.askedAgain?.value].every((id) => !id || idCreatedAt(id) <= at.getTime())
}

export function sessionOf(session: FoldedSession): SessionRow {
  const { appTitle, createdAt, forkedAt, handle, id, parent, rollover, settings, stopped, updatedAt } = session
  const { archived, formerProject, projectBy, starred, title, unread } = settings
  const project = settings.project?.value ?? undefined
  const former = project === undefined ? (formerProject?.value ?? undefined) : undefined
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
    ...(project !== undefined && { project }),
    ...(former !== undefined && { formerProject: former }),
    ...((project ?? former) !== undefined && projectBy?.value && { projectByAgent: true }),
    ...(rollover && { rolledOverAfterMessageId: rollover.after }),
    ...(rollover?.usableTokens !== undefined && { rolledOverUnderUsableTokens: rollover.usableTokens }),
    ...(rollover?.windows && { rolloverWindows: rollover.windows }),
    ...(stopped && stopHolds(stopped, session) && { stoppedBy: stopped.by }),
  }
}

/** What the header of a new session's first log says about it. */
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
  'title' | 'titleSettledAt' | 'archivedAt' | 'starredAt' | 'unreadAt' | 'unreadByUser' | 'project' | 'projectByAgent' | 'formerProject'
>

/** The settings to change so that a session with the settings `base` gets those of `row`. For dates, only their presence is compared. */
export function settingsBetween(base: Settings, row: Settings): SettingChange[] {
  const differs = (field: keyof Settings) => Boolean(base[field]) !== Boolean(row[field])
  const hasNewFormer = (base.formerProject ?? null) !== (row.formerProject ?? null)
  const changes: (SettingChange | false | undefined)[] = [
    (base.title !== row.title || differs('titleSettledAt')) && {
      field: 'title',
      value: { text: row.title, auto: !row.titleSettledAt },
    },
    differs('archivedAt') && { field: 'archived', value: Boolean(row.archivedAt) },
    differs('starredAt') && { field: 'starred', value: Boolean(row.starredAt) },
    (differs('unreadAt') || differs('unreadByUser')) && { field: 'unread', value: unreadOf(row) },
    // Write this before the project, so that the chat never looks as if the person had chosen it.
    differs('projectByAgent') && row.projectByAgent && { field: 'projectBy', value: 'agent' },
    // A crash in between must not part the chat from its deleted project.
    hasNewFormer && row.formerProject !== undefined && { field: 'formerProject', value: row.formerProject },
    (base.project ?? null) !== (row.project ?? null) && { field: 'project', value: row.project ?? null },
    differs('projectByAgent') && !row.projectByAgent && { field: 'projectBy', value: null },
    hasNewFormer && row.formerProject === undefined && { field: 'formerProject', value: null },
  ]
  return changes.filter((change) => change !== false && change !== undefined)
}

function unreadOf({ unreadAt, unreadByUser }: Settings): SettingValue<'unread'> {
  if (!unreadAt) return null
  return unreadByUser ? 'marked' : 'new'
}
