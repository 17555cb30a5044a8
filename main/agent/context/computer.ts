/*
 * Works out from a session's stored messages which date and which facts about the computer it was
 * last told, and returns a part for its next message only when the present differs. Both detectors
 * start from what was recorded when the session began and lay the parts told since on top, so a
 * change that has been told becomes the new standard of comparison. A separate reader walks the
 * sessions of a chat and gathers the folders they were told, keeping apart those that came with a
 * copied history.
 */
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import type { ChatPathServices, ToldEnvironment } from '@tesselwick/workspace/lib/chats/paths/path-services.ts'
import { PRIVATE_FOLDER_NAME, WORKSPACE_DATA_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { Environment } from '@tesselwick/workspace/lib/session-message/data-parts/shared.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { ContextPartMaker } from '../contracts.ts'
import { contextDateKey } from '../notes/texts/computer.ts'
import { currentEnvironment } from '../request/agent.ts'
import { baselineIn } from '../request/baseline.ts'
import { partsAfter } from './told.ts'

/** Tells a session that runs past midnight the new date with its next message. */
export const detectDateChange: ContextPartMaker = ({ createdAt, history }) => {
  // Ids decide the order here, so that the first entry is the start of the session however the
  // history is arranged.
  const began = history.filter(({ role }) => role === 'session-context').toSorted((one, other) => (one.id < other.id ? -1 : 1))
  if (!began.length) return []
  const told = partsAfter(history, ['dateChange']).toSorted((one, other) => (one.metadata.id < other.metadata.id ? -1 : 1))
  const date = contextDateKey(createdAt)
  // Compare in the original time zone: the person may have travelled, or opened the chat on a computer elsewhere.
  const zone = began.find(({ metadata }) => metadata.environment)?.metadata.environment?.timeZone
  // The last date told wins; without one, the first context message gives the starting date. One
  // written at 20:00 on May 4 in New York counts as May 4, even when read in Berlin, where that
  // moment is already May 5.
  const known = told.at(-1)?.data.date ?? contextDateKey(began[0].metadata.createdAt, zone)
  return date === known ? [] : [{ type: 'data-dateChange', data: { date } }]
}

function lastToldEnvironment(messages: readonly SessionMessage[], sessionId: SessionId): Environment | undefined {
  const baseline = baselineIn(messages, sessionId)
  const environment = baseline.find(({ metadata }) => metadata.environment)?.metadata.environment
  if (!environment) return undefined
  const changes = partsAfter(messages, ['environmentChange'], baseline.at(-1)?.id)
  // Change parts hold just the facts that differed, so they are laid over the first environment in
  // order and the later value wins.
  return Object.assign({}, environment, ...changes.map(({ data }) => data)) as Environment
}

/** Tells what has changed about the computer: another one, a moved folder, a new system version. */
export const detectEnvironmentChange: ContextPartMaker = async ({ chatId, history, model, sessionId }) => {
  const told = model && lastToldEnvironment(history, sessionId)
  if (!told) return []
  const now = await currentEnvironment({ chatId, model, sessionId })
  // A fact without a value now is left out, so it isn't reported as gone and its last told value
  // stays in force.
  const changed = Object.entries(now).filter(([fact, value]) => value !== undefined && value !== told[fact])
  return changed.length ? [{ type: 'data-environmentChange', data: Object.fromEntries(changed) as Environment }] : []
}

/** Returns every computer that the chat's sessions were told they run on, oldest first. Stored paths are resolved with these. */
export async function toldEnvironments(chatId: ChatId): ReturnType<ChatPathServices['toldEnvironments']> {
  const sessions = await ChatReads.sessions({ chatId, includeChildSessions: true })
  const all: ToldEnvironment[] = []
  let copied: Awaited<ReturnType<ChatPathServices['toldEnvironments']>>['copied']
  for (const { id: sessionId } of sessions.ok ? sessions.value : []) {
    const history = await ChatReads.history({ chatId, sessionId })
    let told: ToldEnvironment[] = []
    let current: Environment = {}
    for (const { metadata, parts, role } of history.ok ? history.value : []) {
      if (role === 'session-context' && metadata.environment) {
        current = metadata.environment
        told.push(placesOf(current))
      }
      for (const part of parts) {
        if (part.type === 'data-branchedFrom') {
          // What was told up to here came with the copied history, so it moves to copied and the
          // list starts afresh. The environment in force is kept, because a later change part
          // holds only some of its facts.
          copied = { chat: part.data.chat, originals: part.data.originals, told }
          told = []
        } else if (part.type === 'data-environmentChange') {
          current = { ...current, ...part.data }
          told.push(placesOf(current))
        }
      }
    }
    all.push(...told)
  }
  return { told: all, ...(copied && { copied }) }
}

const CHATS_IN_WORKSPACE = `/${PRIVATE_FOLDER_NAME}/${WORKSPACE_DATA_ENTRIES.chats}`

function placesOf({ chatsFolder, outputFolder }: Environment): ToldEnvironment {
  // If the ending were /.p/chats, /home/a/W/.p/chats would give /home/a/W. A folder with another
  // ending gives no root.
  const root = chatsFolder?.endsWith(CHATS_IN_WORKSPACE) ? chatsFolder.slice(0, -CHATS_IN_WORKSPACE.length) : undefined
  return {
    ...(outputFolder !== undefined && { outputFolder }),
    ...(root !== undefined && { root }),
  }
}
