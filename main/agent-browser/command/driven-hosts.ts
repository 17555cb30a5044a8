import { unwrap } from '@tesselwick/shared/result.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import type { PartId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { recordStepPages } from '../../agent-tools/bash-call/step-facts.ts'
import { captureFor } from '../../base/capture-exception.ts'
import type { CommandServices } from '../services.ts'

const capture = captureFor('agent-browser')

type Driven = OfSession & {
  callPartId?: PartId | undefined
  /** When the invocation began, in milliseconds. */
  since: number
}

/** Records the sites that an invocation reached, both for its step and for the session. Never throws. */
export async function recordDrivenTabHosts(
  { browser, tabs }: Pick<CommandServices, 'browser' | 'tabs'>,
  { callPartId, chatId, sessionId, since }: Driven,
): Promise<void> {
  try {
    const reached = tabs.tabsActedInBy(sessionId).filter((tab) => (tabs.lastActOf(tab, sessionId) ?? -1) >= since)
    const urls = reached.flatMap((tab) => browser().getTargetUrl(tab) ?? [])
    if (callPartId) recordStepPages(callPartId, sessionId, urls)
    await recordVisitedHosts({ chatId, sessionId, urls })
  } catch (error) {
    capture(error, { chatId, sessionId })
  }
}

/** Adds the hosts of these pages to the session's record. Full addresses would be too many to keep. */
async function recordVisitedHosts({ chatId, sessionId, urls }: OfSession & { urls: readonly string[] }): Promise<void> {
  const hosts = new Set(urls.flatMap((url) => URL.parse(url)?.hostname || []))
  if (!hosts.size) return
  const known = unwrap(await ChatReads.sites({ chatId, sessionId }))
  const added = [...hosts].filter((host) => !known.includes(host))
  if (added.length) unwrap(await ChatWrites.sites(chatId, sessionId, [...known, ...added]))
}
