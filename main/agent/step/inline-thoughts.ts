import type { ReasoningPart, SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import type { TextStreamPart, ToolSet } from 'ai'

type StreamPart = TextStreamPart<ToolSet>
type TextDelta = Extract<StreamPart, { type: 'text-delta' }>
/** `head`: nothing but blanks or a piece of a tag has come. `rest`: the words are about to begin. */
type Reading = { at: 'head' | 'thought' | 'rest'; closing: string; hasThought: boolean; held: string }

const OPENINGS = ['<think>', '<thinking>']
const INLINE = { tesselwick: { inline: true } }

/**
 * Some servers leave a model's thoughts at the head of its text, between tags. Makes what hands them on as thoughts, one part of
 * a streamed reply after another. Tags further on in a text are the model's words.
 */
export function createThoughtReader(): (part: StreamPart) => StreamPart[] {
  const texts = new Map<string, Reading>()

  /** Some models write the tags also where they thought nothing. */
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

/** How much of a tag stands at the end of a text that has not come whole. */
function startedAtEnd(text: string, tag: string): number {
  let length = Math.min(text.length, tag.length - 1)
  while (length && !text.endsWith(tag.slice(0, length))) length--
  return length
}

/** A thought that came in the model's text. It goes back there: servers that know of no others refuse a request with one beside it. */
export const isInlineThought = (part: SessionMessagePart): part is ReasoningPart =>
  part.type === 'reasoning' && part.providerMetadata?.tesselwick?.inline === true
export const asWrittenInline = ({ text }: ReasoningPart): string => `<think>${text}</think>\n\n`
