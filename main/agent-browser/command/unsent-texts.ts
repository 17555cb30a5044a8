import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import type { MessageId, PartId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { isTypedByUser } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { keepLatest } from '../../../src/shared/keep-latest.ts'
import { guests } from '../../guests/registry.ts'
import type { CallScope } from '../../shell/contracts.ts'
import { parseAgentBrowserArgs } from './invocation.ts'
import { browserSubcommandOf } from './words.ts'

const MOST_TOLD = 500

export type UnsentTexts = {
  /** Why an invocation may not run yet, worded for the agent. Asks for the session's tab only if there is a text to protect. */
  whyNotNow(args: readonly string[], scope: CallScope, findTab: () => Promise<string | undefined>): Promise<string | undefined>
}

/**
 * Protects what the person has written in a page and not sent. Many sites throw it away as soon as they show something else, without
 * loading a page. After each message of the person, a session is told of such a text before it may do anything in the page. The rest of the
 * same call is refused as well, since the agent hasn't read the answer yet.
 */
export function createUnsentTexts(): UnsentTexts {
  const told = new Map<string, { message: MessageId | undefined; call: PartId | undefined }>()
  return {
    async whyNotNow(args, scope, findTab) {
      if (!isInput(args)) return undefined
      const pages = guests.records().filter(({ entry }) => !entry.closing)
      const texts = await Promise.all(
        pages.map(async ({ contents, entry }) => [entry.targetId as string, await contents.unsentText().catch(() => '')] as const), // The page has closed.
      )
      if (!texts.some(([, text]) => text)) return undefined
      const tab = await findTab()
      const text = texts.find(([id]) => id === tab)?.[1]
      if (!text) return undefined
      const message = await latestMessage(scope)
      const before = told.get(`${scope.sessionId} ${tab}`)
      if (before && before.message === message && (scope.partId === undefined || before.call !== scope.partId)) return undefined
      keepLatest(told, `${scope.sessionId} ${tab}`, { message, call: scope.partId }, MOST_TOLD)
      return `The user has written something in this page: “${text.replace(/\s+/g, ' ')} …” It may be lost if the page shows something else, so nothing was done there now. If they asked you to work on just that, run the command again in your next call, but if you have already sent or saved it, look first whether that worked. Otherwise open a page of your own: \`agent-browser tab new <address>\`.`
    },
  }
}

function isInput(args: readonly string[]): boolean {
  const { subArgs, subcommand } = parseAgentBrowserArgs(args)
  const words = subcommand === 'find' ? subArgs.map(({ value }) => value) : [subcommand]
  return words.some((word) => browserSubcommandOf(word).isInput)
}

async function latestMessage({ chatId, sessionId }: CallScope): Promise<MessageId | undefined> {
  const history = await ChatReads.history({ chatId, sessionId })
  return history.ok ? history.value.findLast((message) => message.role === 'user' && isTypedByUser(message))?.id : undefined
}
