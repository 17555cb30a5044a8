/*
 * Runs one search of X through a language model that has a search tool, and turns its answer into
 * posts. searchOnce looks up the Grok account's model, sends the prompt lines with fixed
 * instructions, and lets postsOutput and firstObject dig the JSON out of the answer. Posts then
 * pass only if their status number is among the sources that the search cited. A failed request or
 * an unreadable answer leaves as an Error worded by refusal, with the original as its cause.
 * Nothing is kept between calls: paging, order and removing duplicates are up to the caller.
 */
import { messageOf } from '@tesselwick/shared/message-of.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { activityTelemetry } from '@tesselwick/workspace/lib/activity/requests/activity-telemetry.ts'
import { APICallError, generateText, Output, RetryError } from 'ai'
import { z } from 'zod'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { CLIENT_SESSION_ID_HEADER } from '../../platform/headers.ts'
import { getWorkspaceServerURL } from '../../providers/server/server-url.ts'
import type { XSearchOptions } from '../../providers/services/x-search-model.ts'
import { today } from '../web-search/model-search.ts'
import { PostSchema, statusId, type Post } from './posts.ts'

const PostsSchema = z.object({ posts: z.array(PostSchema) })

type Search = {
  chatId: ChatId
  sessionId: SessionId
  options: XSearchOptions
  /** Lines that don't apply may be false or undefined. */
  prompt: readonly (string | false | undefined)[]
  signal: AbortSignal | undefined
}

const GROK_SETTINGS = '[Grok account](tesselwick://settings/grok-account)'
/**
 * Used when the workspace has no model cache: a read finds nothing and a write is dropped.
 */
const NO_LISTS = { read: () => undefined, write() {} }

/** Has the Grok account search X once. Returns only posts that the search itself cites, because a model can invent others. */
export async function searchOnce({ chatId, options, prompt, sessionId, signal }: Search): Promise<Post[]> {
  // The providers' adapters are a third of the app's code, so they are loaded only for a search.
  const { getXSearchModel } = await import('../../providers/services/x-search-model.ts')
  const { getAIProviderConfigs, modelCache = NO_LISTS } = getWorkspaceConfig()
  const configs = getAIProviderConfigs?.() ?? []
  const found = await getXSearchModel({ configs, modelCache, options, workspaceServerURL: getWorkspaceServerURL() })
  if (!found.ok)
    throw new Error(
      `there is no Grok account to search X with: none is signed in, or xAI refused the one that is. The user can sign in with Grok, or see why it was refused, under ${GROK_SETTINGS}.`,
    )
  const { config, model, tools } = found.value
  try {
    // With no retries, a refusal reaches the agent after a single request. The signal is spread in
    // only if there is one.
    const { output, sources } = await generateText({
      headers: { [CLIENT_SESSION_ID_HEADER]: sessionId },
      instructions: instructions(),
      maxRetries: 0,
      model,
      output: postsOutput(),
      prompt: prompt.filter(Boolean).join('\n'),
      telemetry: activityTelemetry({ chatId, connection: config, kind: 'search', purpose: 'x-search', sessionId }),
      tools,
      ...(signal && { abortSignal: signal }),
    })
    // Citations and posts may link to the same post in different forms, so both are reduced to the
    // status number: x.com/i/status/12 and x.com/ada/status/12 both give 12. The empty array makes
    // flatMap drop web sources that aren't posts.
    const cited = new Set(sources.flatMap((source) => (source.sourceType === 'url' ? (statusId(source.url) ?? []) : [])))
    // A link without a status number becomes an empty string here, which the set can't contain, so
    // that post is dropped.
    return output.posts.filter(({ url }) => cited.has(statusId(url) ?? ''))
  } catch (error) {
    throw new Error(refusal(error), { cause: error })
  }
}

/**
 * A function rather than a constant, so that the date is worked out at each search and stays right
 * in an app that runs past midnight.
 */
const instructions =
  () => `You find posts on X with x_search and return them as data. Today is ${today()}. Never answer from memory, and never ask anything back: search with what you were given.

- The author and date filters you were given are already applied to x_search. Search again when you found fewer posts than asked for and there may be more; stop at that many, or when a search finds nothing new.
- Return the posts x_search found that fit, each with its author's handle, its date, its words exactly as written, and its link. Only posts that it returned; none when nothing fits.`

/** Reads the object from the answer even if the model wrote text around it. */
function postsOutput() {
  // Only the final parsing is replaced. The schema is still checked by the original parser, so an
  // object of the wrong shape throws and ends up in refusal.
  const asked = Output.object({ schema: PostsSchema })
  return {
    ...asked,
    parseCompleteOutput: ({ text }: { text: string }, context: Parameters<typeof asked.parseCompleteOutput>[1]) =>
      asked.parseCompleteOutput({ text: firstObject(text) }, context),
  }
}

/** Returns the first complete object in braces, or the whole text if there is none. */
export function firstObject(text: string): string {
  // Without a brace this is -1, the loop doesn't run and the whole text goes back, which leaves
  // the complaint to the parser.
  const from = text.indexOf('{')
  // Depth counts the open braces outside strings. In 'Here: {"a": "}"} Bye' the brace inside the
  // string is passed over, and the next one brings depth from 1 to 0, which gives {"a": "}"}.
  let [depth, isInString] = [0, false]
  for (let at = from; from >= 0 && at < text.length; at++) {
    const character = text[at]
    // Skips the escaped character too, so that \" doesn't count as the end of the string.
    if (isInString && character === '\\') at++
    else if (character === '"') isInString = !isInString
    else if (isInString) continue
    else if (character === '{') depth++
    else if (character === '}' && --depth === 0) return text.slice(from, at + 1)
  }
  return text
}

/** What xAI says when an account's plan doesn't include searches. */
const NO_ALLOWANCE_PATTERN =
  /no (?:active )?(?:grok )?subscription|not (?:eligible|subscribed)|no (?:remaining )?(?:allowance|credits|quota)|(?:limit|quota|allowance)\D{0,20}\b0\b/i

/** Returns a sentence for the agent to pass on to the person. */
function refusal(thrown: unknown): string {
  // A RetryError only wraps the failures of several attempts; the last one has the status and body
  // needed below.
  const error = RetryError.isInstance(thrown) ? thrown.lastError : thrown
  if (!APICallError.isInstance(error)) return `X search failed: ${messageOf(error)}`
  const { message, responseBody = '', statusCode } = error
  const detail = responseBody.trim() || message
  // One status covers two situations: a plan without any allowance, where waiting won't help, and
  // a limit that passes. The wording decides: "limit: 0" matches the pattern, "limit: 10" doesn't.
  if (statusCode === 429)
    return NO_ALLOWANCE_PATTERN.test(`${message}\n${responseBody}`)
      ? `the Grok account has no Grok subscription, so xAI allows it no requests. It needs an eligible paid plan with Grok API access; ${GROK_SETTINGS} in Settings shows its plan.`
      : `the Grok account hit its usage limit; try again later. xAI said: ${detail}`
  if (statusCode === 401 || statusCode === 403)
    return `xAI refused the Grok account (${statusCode}). Its plan may not include this, or signing in again under ${GROK_SETTINGS} may help. xAI said: ${detail}`
  return `X search failed (${statusCode ?? 'no status'}): ${detail}`
}
