/*
 * Asks the model behind a chat's last reply what the person might send next, and keeps up to three
 * usable lines in memory. Each settle first takes the old lines away and leaves a new token in
 * `latestSettle`. The token travels with the request, and the answer is stored only if it is still
 * the chat's latest when the model is done. Changes are announced as `chat.nextMessage`, and
 * listeners then read the lines through `suggestedMessages`.
 */
import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { chatAgents } from '@tesselwick/workspace/lib/chats/chat-agents.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { withoutOuterQuotes } from '@tesselwick/shared/outer-quotes.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { openAsksUntil } from '../../agent-tools/asks/open-asks.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { publisher } from '../../base/publisher.ts'
import { requestTelemetry } from '../../base/request-telemetry.ts'
import { TRANSIENT } from '../../providers/claude/continuation/request-view.ts'
import { effortBeside } from '../../providers/clients/reasoning-effort.ts'
import type { TurnStages } from '../contracts.ts'
import { findModel, modelClientOf } from '../step/model-client.ts'
import { whileAtRest } from './while-at-rest.ts'
import { withoutInlineThinking } from './inline-thinking.ts'

/**
 * The clock starts before the transcript is read, so reading and preparing use up part of these 30
 * seconds.
 */
const LONGEST_WAIT_MS = 30_000
/** Includes the model's thinking. */
const SUGGESTION_MAX_OUTPUT_TOKENS = 4000

/**
 * Goes out as the last user message. `NOTHING` recognizes the word NONE, so the two must change
 * together. The limits on number, numbering and quotes are applied again in `suggestionsFrom`,
 * because a model may ignore them.
 */
export const NEXT_MESSAGE_INSTRUCTION = `This message is from ${APP_NAME}, not the person, and they will not see it. Don't reply to them or use any tool.

Suggest what the person might send next: usually one message, three at most, one per line, the likeliest first. They appear under your reply, and the person sends one with a press.

Test each line: predict what they would type next, in their own words. Would they think "I was just about to type that"?

Start from the one line they would most likely send, and stop there unless another passes the same test. A second or third is only for a different thing that they would just as plainly want: never the same idea reworded, a variation on the first ("as a Word doc") or a way to start over. Fewer is always fine, and one good line beats three with a filler.

Write as the person, to you, and never in your own voice ("Let me…", "I'll…"). Specific beats generic: "Summarize the two you found" beats "Continue". When you offered options, suggest the ones they would most likely take, in their words. When you asked whether to do something ("Want me to save it as a file?"), suggest only the answer they would most likely give ("Yes, save it"). A question is fine when it is the obvious next thing to ask about your answer. Suggest only what follows from what they asked for: no new ideas, no upselling, nothing that takes their work somewhere they did not mention (publishing, sharing, another app). Never suggest deleting, sending, buying, posting or anything else that cannot be undone, unless they already said that they want it. Use 2 to 10 words for each, and match their casing, punctuation and tone.

Answer with exactly NONE only when:
- your last message asks something that only the person can answer, even in passing, or waits on a card (a permission, a sign-in, a choice);
- something failed, or you are still working;
- the person just said thanks or goodbye;
- it touches something sensitive: passwords or keys, a security incident, harm to anyone, health, someone's private life.

Otherwise suggest. A finished answer still gets one line: the follow-up they would most likely ask for next.

Reply with only the lines or NONE: no numbering, bullets, quotes or explanation.`

export type SuggestionOptions = {
  /** The stages that make up a turn. The question starts like the turn's own requests, and so uses the provider's cache. */
  stages: Pick<TurnStages, 'agent' | 'prepareModelMessages' | 'turnRequest'>
  /** Whether the person wants suggestions. */
  maySuggest?: () => boolean
  /** Whether anybody would see a suggestion in the chat. */
  watched?: (chatId: ChatId) => boolean
}

const capture = captureFor('next-message')
/** The latest time each chat settled. Suggestions for an earlier one are dropped. */
const latestSettle = new Map<ChatId, symbol>()
/**
 * Holds no empty lists: `suggestOnSettle` stores only answers with at least one line, and
 * `takeAway` deletes the whole entry.
 */
const suggestions = new Map<ChatId, string[]>()

/** The messages suggested under the chat's last reply. `chat.nextMessage` announces changes. */
export const suggestedMessages = (chatId: ChatId): readonly string[] => suggestions.get(chatId) ?? []

/** Suggests the person's next message whenever a chat settles. Call the returned function to stop. */
export function startNextMessageSuggestions({ maySuggest = () => true, stages, watched = () => true }: SuggestionOptions): () => void {
  const takeAway = (chatId: ChatId) => {
    // `delete` returns false for a chat without suggestions, so such a chat causes no event.
    if (suggestions.delete(chatId)) publisher.publish('chat.nextMessage', { id: chatId })
  }
  const stops = [
    publisher.subscribe('chat.settled', ({ by, id: chatId, sessionId }) => {
      // Two symbols are never equal, even with the same description, so each settle of one chat
      // can be told apart.
      const settle = Symbol(chatId)
      // Set before the checks below, so that a settle that asks for nothing still outdates a
      // request that is under way.
      latestSettle.set(chatId, settle)
      takeAway(chatId)
      // The old lines are gone by now, whatever is decided here, because they belonged to an
      // earlier reply.
      if (by || !maySuggest() || !watched(chatId)) return
      suggestOnSettle({ chatId, sessionId }, settle, stages).catch((error: unknown) => capture(error, { chatId, sessionId }))
    }),
    publisher.subscribe('preferences.updated', () => {
      if (maySuggest()) return
      // Also drops suggestions that are still being made.
      latestSettle.clear()
      // Uses `takeAway` instead of clearing the map, so that an event goes out for each chat that
      // loses its lines.
      for (const chatId of Array.from(suggestions.keys())) takeAway(chatId)
    }),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}

async function suggestOnSettle(of: OfSession, settle: symbol, stages: SuggestionOptions['stages']): Promise<void> {
  const { chatId } = of
  // With an ask still open, the person's next step is to answer it, so the model isn't asked at
  // all.
  if ((await openAsksUntil(chatId)).asks.length) return
  // The request ends with whichever comes first: the signal from `whileAtRest` or the time limit.
  const asked = await whileAtRest(of, (atRest) =>
    askForSuggestions(of, stages, AbortSignal.any([atRest, AbortSignal.timeout(LONGEST_WAIT_MS)])),
  )
  // Checked again because the chat may have moved on during the request. If settle A is still
  // waiting for its answer when settle B arrives, the map holds B and A's lines are dropped. After
  // suggestions are turned off the map is empty, which drops them too.
  if (!asked?.length || chatAgents().isWorking(chatId) || latestSettle.get(chatId) !== settle) return
  // Stored before the event, because listeners read the map when they hear of the change.
  suggestions.set(chatId, asked)
  publisher.publish('chat.nextMessage', { id: chatId })
}

/**
 * Returns undefined if the model can't be asked, and an empty list if its answer has no usable
 * line. The caller treats both alike.
 */
async function askForSuggestions(
  of: OfSession,
  { agent, prepareModelMessages, turnRequest }: SuggestionOptions['stages'],
  signal: AbortSignal,
) {
  const transcript = await ChatReads.transcript(of)
  // An unreadable transcript leaves `reply` undefined, which ends at the check below instead of
  // throwing.
  const reply = transcript.ok ? transcript.value.findLast(({ role }) => role === 'assistant') : undefined
  const uri = AIGatewayModelURI.Schema.safeParse(reply?.metadata.aiGatewayModel?.uri).data
  // After a failed reply there is nothing sensible to follow up, and without a model address
  // nobody to ask.
  if (!uri || reply?.metadata.error) return undefined

  const model = await findModel(uri)
  if (!model.ok) return undefined
  const prepared = await prepareModelMessages({ ...of, agent, model: model.value, readOnly: true, signal })
  const client = await modelClientOf(model.value)
  if (!prepared.ok || !client.ok) return undefined
  // The tools go along although the instruction forbids their use: they are part of how a turn's
  // request begins, and without them the cached beginning would not match.
  const { headers, providerOptions, tools } = await turnRequest({
    ...of,
    aiSDKModel: client.value,
    aside: true,
    effort: effortBeside(model.value),
    model: model.value,
    tools: agent.getTools(),
  })
  const { generateText } = await import('ai')
  const { text } = await generateText({
    abortSignal: signal,
    allowSystemInMessages: true,
    headers,
    maxOutputTokens: SUGGESTION_MAX_OUTPUT_TOKENS,
    // Added after the cache markers, because no later request begins with it.
    messages: [...prepared.value.messages, { role: 'user', content: NEXT_MESSAGE_INSTRUCTION, providerOptions: TRANSIENT }],
    model: client.value,
    providerOptions,
    telemetry: requestTelemetry({ ...of, model: model.value, purpose: 'next-message' }),
    tools,
  })
  return suggestionsFrom(text)
}

/**
 * Applied after the filtering, so a dropped line doesn't take up a place.
 */
const SUGGESTIONS_MAX = 3
/** Longer suggestions don't fit on the row under a reply. */
const SUGGESTION_MAX_CHARS = 80

/**
 * Needs a space after the marker: "2) Save it" becomes "Save it", but "3.5 million rows" stays
 * whole.
 */
const MARKER = /^(?:[-•*]|\d+[.)])\s+/
const LABEL = /^\s*(?:suggestion|suggested message|next message|reply)\s*:\s*/i
/**
 * Matches whole lines only: "NONE." and "(none)" count as no suggestion, "None of these" is kept.
 */
const NOTHING = /^\(?(?:none|nothing|empty)\.?\)?\.?$/i

/** Returns the messages that a model suggests, the likeliest first. */
export function suggestionsFrom(answer: string): string[] {
  // Maps the lowercase form to the line as written. A Map keeps the order of insertion, so the
  // likeliest stays first.
  const kept = new Map<string, string>()
  // Removes only the tags and keeps the text between them. Otherwise `looksUnsendable` would drop
  // such a line as markup.
  const text = withoutInlineThinking(answer).replace(/<\/?suggestions?>/gi, '')
  for (const written of text.split('\n')) {
    // The order matters, as each pattern looks at the start of the line: `1. Reply: "Save it"`
    // loses the number, then the label, then the quotes.
    const line = withoutOuterQuotes(written.trim().replace(MARKER, '').replace(LABEL, ''))
    // A line of 80 characters is kept and one of 81 is dropped, not cut, since half a message is
    // no use to send.
    if (!line || line.length > SUGGESTION_MAX_CHARS || NOTHING.test(line)) continue
    const key = line.toLowerCase()
    if (!looksLikeCommentary(line) && !looksUnsendable(line) && !kept.has(key)) kept.set(key, line)
  }
  return Array.from(kept.values()).slice(0, SUGGESTIONS_MAX)
}

/** Comments on the suggestions, or on having none. */
const looksLikeCommentary = (line: string) =>
  /:$|^[([].*[)\]]$|^(?:here (?:are|is)|no suggestions?|the (?:person|user)\b|they (?:might|would|may)\b|i (?:would|'d) suggest\b)/i.test(
    line,
  )

/** Lines in the agent's voice, with markup, or without words. */
const looksUnsendable = (line: string) =>
  !/[\p{L}\p{N}]/u.test(line) || /^(?:let me(?! know)|i['’]ll|i will|i can)\b|<\/?[a-z][^>]*>|^```|^#/i.test(line)
