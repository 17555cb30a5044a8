import type { DrawnAsk, QuestionAsk } from '@tesselwick/workspace/lib/agent-tools/asks/drawn-ask.ts'
import { givenWords } from '@tesselwick/workspace/lib/agent-tools/asks/filled-in.ts'
import { ANSWER_FRESH_MS, isLeftToPerson } from '@tesselwick/workspace/lib/agent-tools/asks/ask-states.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { Subscribe } from '../../base/live-read.ts'
import { chatAsks } from './chat-asks.ts'
import { asksOf } from './drawn-asks.ts'
import { filledInOf } from './filled-in.ts'

// Tells other rooms what a chat waits on the person for.

/**
 * Returns the chat's open cards. `until` is when to read them again even if no record changes, since an answer counts only for a limited
 * time.
 */
export async function openAsksUntil(chatId: ChatId): Promise<{ asks: DrawnAsk[]; until?: Date }> {
  const asks = chatAsks()
  const states = await asks.chatAskStates(chatId)
  // In a chat that a wrong clock has dated ahead, the moment of an answer lies in the future.
  const given = states.flatMap(({ live, pending }) => (live && pending ? [Math.min(pending.at.getTime(), Date.now())] : []))
  return {
    asks: await asksOf(states, asks.device),
    ...(given.length > 0 && { until: new Date(Math.min(...given) + ANSWER_FRESH_MS) }),
  }
}

/** Returns the open cards that one session waits on, the most important first. */
export async function openAsksOf(chatId: ChatId, sessionId: SessionId): Promise<DrawnAsk[]> {
  const { asks } = await openAsksUntil(chatId)
  return asks.filter(({ askers }) => askers.some((asker) => asker.sessionId === sessionId))
}

export async function openQuestions(chatId: ChatId): Promise<QuestionAsk[]> {
  const { asks } = await openAsksUntil(chatId)
  return asks.filter((ask) => ask.kind === 'question')
}

/** Returns every question that still waits on the person, with what they have already answered on its card. */
export async function questionsLeftOpen(chatId: ChatId): Promise<{ text: string; answer?: string[] }[]> {
  const waiting = (await openQuestions(chatId)).filter(({ answered }) => !answered)
  if (!waiting.length) return []
  const filledIn = await filledInOf(chatId)
  return waiting.flatMap(({ id, questions }) =>
    questions.map((text) => {
      const filled = filledIn.find(({ ask, question }) => ask === id && question === text)
      const answer = filled && givenWords(filled)
      return { text, ...(answer && { answer }) }
    }),
  )
}

/** Whether the person still has to answer something in the chat, be it only once the running turn has ended. */
export const hasOpenAsks = async (chatId: ChatId): Promise<boolean> => (await chatAsks().chatAskStates(chatId)).some(isLeftToPerson)

/** Closes the asks that the chat, or one session of it, waits on, so that no answer wakes it any more. */
export const closeAsksOf = (chatId: ChatId, sessionId?: SessionId): Promise<void> => chatAsks().closeAsksOf(chatId, sessionId)

/** A change that happens at a certain time. Each reading can set a new time. */
export function createTimedChange(): { set: (moment: Date | undefined) => void; subscribe: Subscribe } {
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
