import { Worker } from 'node:worker_threads'
import { untilAborted } from '@tesselwick/shared/bounded-waits.ts'
import { folderOf, listAllChatIds, resolveChat, sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { chatSessions, chatStartedWithApp } from '@tesselwick/workspace/lib/chats/chat-info.ts'
import { memoryFolder } from '@tesselwick/workspace/lib/files/open-places.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../../../base/workspace-config.ts'
import { listMemories } from '../../../memories/memories.ts'
import { FEEDBACK_LIMITS } from '../../../../src/shared/problem-reports/feedback-files.ts'
import { FEEDBACK_ACTIONS_MS, type DescribedFeedback } from '../../../../src/shared/problem-reports/reports.ts'
import { readActions } from '../../activity/reading/read-actions.ts'
import { eventContexts } from '../../exceptions/environment.ts'
import { listExceptionEvents } from '../../exceptions/exception-store.ts'
import { readLogLines } from '../read-log-lines.ts'
import { knownFacts } from '../redaction/known-facts.ts'
import type { Person } from '../redaction/report-redactor.ts'
import { signedInPeople } from '../redaction/signed-in-people.ts'
import type { ChatToDescribe } from './chat-feedback.ts'
import type { ToDescribe } from './feedback-parts.ts'

/** Beside the bundled main process, or next to this source file in development. */
const ENTRY = new URL('./feedback-worker.ts', import.meta.url)
/** Longer than any chat takes. */
const LIMIT_MS = 60_000

/**
 * Everything that feedback can include, exactly as it is sent: nothing changes after the person has seen it. Rejects if the chat can't be
 * read, or with the signal's reason.
 */
export async function describeFeedback(chatId?: string, given?: AbortSignal): Promise<DescribedFeedback> {
  given?.throwIfAborted()
  const signal = AbortSignal.any([AbortSignal.timeout(LIMIT_MS), ...(given ? [given] : [])])
  // Runs in a thread, so that a long chat doesn't hold up anything else. The thread starts while its input is being collected.
  const worker = new Worker(ENTRY)
  const { promise, reject, resolve } = Promise.withResolvers<DescribedFeedback>()
  worker.once('message', resolve).once('error', reject)
  worker.once('exit', () => reject(new Error('The feedback was not described to its end')))
  // The promise may reject before anyone awaits it.
  promise.catch(() => {})
  try {
    worker.postMessage(await toDescribe(chatId))
    return await untilAborted(promise, signal)
  } finally {
    void worker.terminate()
  }
}

async function toDescribe(chatId: string | undefined): Promise<ToDescribe> {
  const now = Date.now()
  const [{ people }, chat, chatIds, memories, actions] = await Promise.all([
    signedInPeople(),
    chatId === undefined ? undefined : chatToDescribe(chatId),
    hasWorkspaceConfig() ? listAllChatIds() : [],
    hasWorkspaceConfig() ? listMemories(memoryFolder()) : [],
    readActions({ since: now - FEEDBACK_ACTIONS_MS, until: now }),
  ])
  const { app, culture, runtime } = eventContexts()
  return {
    actions,
    chat,
    diagnose: { app, events: listExceptionEvents(), locale: culture.locale, log: readLogLines(FEEDBACK_LIMITS.log), versions: runtime },
    facts: knownFacts({
      chatId,
      chatIds,
      memories: memories.map(({ name, text }) => ({ name, text })),
      people: [...people, ...appAccounts()],
    }),
  }
}

async function chatToDescribe(given: string): Promise<ChatToDescribe> {
  const id = resolveChat(given)
  if (!id) throw new Error('There is no such chat')
  const [sessions, startedWith] = await Promise.all([chatSessions(id), chatStartedWithApp(id)])
  const own = sessionOfChat(id)
  return {
    id,
    folder: folderOf(id),
    sessions: sessions.map((session) => ({ id: session.id, title: session.title, isTask: session.id !== own })),
    startedWith,
  }
}

/** The accounts that connected apps are signed in as: an email address or a name within the service. */
function appAccounts(): Person[] {
  if (!hasWorkspaceConfig()) return []
  return Object.values(getWorkspaceConfig().apps?.connections.list() ?? {}).flatMap(({ account }) =>
    account ? [account.includes('@') ? { email: account } : { email: '', name: account }] : [],
  )
}
