import type { DrawnAsk, QuestionAsk } from '@tesselwick/workspace/lib/agent-tools/asks/drawn-ask.ts'
import { ANSWER_FRESH_MS } from '@tesselwick/workspace/lib/agent-tools/asks/ask-states.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { Subscribe } from '../../base/live-read.ts'
import { chatAsks } from './chat-asks.ts'
import { asksOf } from './drawn-asks.ts'

// What a chat waits on the person for, as other rooms ask.

/** The chat's open cards, and the moment from which they are to be read again though no record changed: an answer counts only so long. */
export async function openAsksUntil(chatId: ChatId): Promise<{ asks: DrawnAsk[]; until?: Date }> {
  const asks = chatAsks()
  const states = await asks.chatAskStates(chatId)
  const given = states.flatMap(({ live, pending }) => (live && pending ? [pending.at.getTime()] : []))
  return {
    asks: await asksOf(states, asks.device),
    ...(given.length > 0 && { until: new Date(Math.min(...given) + ANSWER_FRESH_MS) }),
  }
}

/** The open cards that one session waits on, the one to tell first. */
export async function openAsksOf(chatId: ChatId, sessionId: SessionId): Promise<DrawnAsk[]> {
  const { asks } = await openAsksUntil(chatId)
  return asks.filter(({ askers }) => askers.some((asker) => asker.sessionId === sessionId))
}

export async function openQuestions(chatId: ChatId): Promise<QuestionAsk[]> {
  const { asks } = await openAsksUntil(chatId)
  return asks.filter((ask) => ask.kind === 'question')
}

/** Closes what the chat, or one session of it, waits on: no answer wakes it any more. */
export const closeAsksOf = (chatId: ChatId, sessionId?: SessionId): Promise<void> => chatAsks().closeAsksOf(chatId, sessionId)

/** A change that comes with time. It can be set anew at each reading. */
export function until(): { set: (moment: Date | undefined) => void; subscribe: Subscribe } {
  let tell: (() => void) | undefined
  let timer: NodeJS.Timeout | undefined
  return {
    set(moment) {
      clearTimeout(timer)
      if (moment) timer = setTimeout(() => tell?.(), Math.max(0, moment.getTime() - Date.now()) + 1).unref()
    },
    subscribe(onChange) {
      tell = onChange
      return () => clearTimeout(timer)
    },
  }
}
