import { withoutInlineThinking } from '../inline-thinking.ts'
import { withoutOuterQuotes } from '@tesselwick/shared/outer-quotes.ts'

const SUGGESTIONS_MAX = 3
/** More does not fit on the row under a reply. */
const SUGGESTION_MAX_CHARS = 80

const MARKER = /^(?:[-•*]|\d+[.)])\s+/
const LABEL = /^\s*(?:suggestion|suggested message|next message|reply)\s*:\s*/i
const NOTHING = /^\(?(?:none|nothing|empty)\.?\)?\.?$/i

/** The messages that a model suggests in its answer, likeliest first. */
export function suggestionsFrom(answer: string): string[] {
  const kept = new Map<string, string>()
  const text = withoutInlineThinking(answer).replace(/<\/?suggestions?>/gi, '')
  for (const written of text.split('\n')) {
    const line = withoutOuterQuotes(written.trim().replace(MARKER, '').replace(LABEL, ''))
    if (!line || line.length > SUGGESTION_MAX_CHARS || NOTHING.test(line)) continue
    const key = line.toLowerCase()
    if (!looksLikeCommentary(line) && !looksUnsendable(line) && !kept.has(key)) kept.set(key, line)
  }
  return Array.from(kept.values()).slice(0, SUGGESTIONS_MAX)
}

/** A word about the suggestions, or about having none. */
const looksLikeCommentary = (line: string) =>
  /:$|^[([].*[)\]]$|^(?:here (?:are|is)|no suggestions?|the (?:person|user)\b|they (?:might|would|may)\b|i (?:would|'d) suggest\b)/i.test(
    line,
  )

/** The agent's voice, markup, or no words at all. */
const looksUnsendable = (line: string) =>
  !/[\p{L}\p{N}]/u.test(line) || /^(?:let me(?! know)|i['’]ll|i will|i can)\b|<\/?[a-z][^>]*>|^```|^#/i.test(line)
