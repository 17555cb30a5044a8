import type { ReasoningPart, SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import type { TextStreamPart, ToolSet } from 'ai'

type StreamPart = TextStreamPart<ToolSet>
type TextDelta = Extract<StreamPart, { type: 'text-delta' }>
/** `head`: only white space or part of a tag has arrived. `rest`: the actual text is about to begin. */
type Reading = { at: 'head' | 'thought' | 'rest'; closing: string; hasThought: boolean; held: string }

const OPENINGS = ['<think>', '<thinking>']
const INLINE = { tesselwick: { inline: true } }

/**
 * Some servers send a model's thoughts at the start of its text, between tags. Returns a function that takes the parts of a streamed reply
 * one by one and turns this text into thoughts. Tags later in the text belong to the model's words.
 */
export function createThoughtReader(): (part: StreamPart) => StreamPart[] {
  const texts = new Map<string, Reading>()

  /** Some models write the tags even if they thought nothing. */
  const think = (reading: Reading, textId: string, words: string): StreamPart[] => {
    const id = `${textId}:thought`
    const text = reading.hasThought ? words : words.trimStart()
    if (!text) return []
    const start: StreamPart[] = reading.hasThought ? [] : [{ type: 'reasoning-start', id, providerMetadata: INLINE }]
    reading.hasThought = true
    return [...start, { type: 'reasoning-delta', id, text }]
  }
  const endThought = ({ hasThought }: Reading, textId: string): StreamPart[] =>
    hasThought ? [{ type: 'reasoning-end', id: `${textId}:thought` }] : []

  const read = (part: TextDelta, reading: Reading): StreamPart[] => {
    const held = reading.held + part.text
    if (reading.at === 'thought') {
      const end = held.indexOf(reading.closing)
      const told = end < 0 ? held.length - startedAtEnd(held, reading.closing) : end
      const words = think(reading, part.id, held.slice(0, told))
      reading.held = held.slice(told)
      if (end < 0) return words
      Object.assign(reading, { at: 'rest', held: '' })
      return [...words, ...endThought(reading, part.id), ...read({ ...part, text: held.slice(end + reading.closing.length) }, reading)]
    }
    const said = held.trimStart()
    if (reading.at === 'head') {
      const opening = OPENINGS.find((tag) => said.startsWith(tag))
      if (opening) {
        Object.assign(reading, { at: 'thought', held: '', closing: opening.replace('<', '</') })
        return read({ ...part, text: said.slice(opening.length) }, reading)
      }
      if (OPENINGS.some((tag) => tag.startsWith(said))) {
        reading.held = held
        return []
      }
    } else if (!said) return []
    texts.delete(part.id)
    return [{ ...part, text: reading.at === 'rest' ? said : held }]
  }

  return (part) => {
    if (part.type === 'text-start') texts.set(part.id, { at: 'head', closing: '', hasThought: false, held: '' })
    const reading = part.type === 'text-delta' || part.type === 'text-end' ? texts.get(part.id) : undefined
    if (!reading) return [part]
    if (part.type === 'text-delta') return read(part, reading)
    if (part.type !== 'text-end') return [part]
    texts.delete(part.id)
    const { at, held } = reading
    if (at === 'thought') return [...think(reading, part.id, held), ...endThought(reading, part.id), part]
    return held ? [{ type: 'text-delta', id: part.id, text: held }, part] : [part]
  }
}

/** Returns how many characters of a tag are at the end of a text that is still arriving. */
function startedAtEnd(text: string, tag: string): number {
  let length = Math.min(text.length, tag.length - 1)
  while (length && !text.endsWith(tag.slice(0, length))) length--
  return length
}

/**
 * Whether a thought came inside the model's text. Such a thought must be sent back inside the text, because these servers refuse a request
 * with separate thoughts.
 */
export const isInlineThought = (part: SessionMessagePart): part is ReasoningPart =>
  part.type === 'reasoning' && part.providerMetadata?.tesselwick?.inline === true
export const asWrittenInline = ({ text }: ReasoningPart): string => `<think>${text}</think>\n\n`
