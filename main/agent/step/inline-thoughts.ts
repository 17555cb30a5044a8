import type { TextStreamPart, ToolSet } from 'ai'

type StreamPart = TextStreamPart<ToolSet>
type TextDelta = Extract<StreamPart, { type: 'text-delta' }>
/** `head`: nothing but blanks or a piece of a tag has come. `rest`: the words are about to begin. */
type Reading = { at: 'head' | 'thought' | 'rest'; held: string; closing: string }

const OPENINGS = ['<think>', '<thinking>']

/**
 * Some servers leave a model's thoughts at the head of its text, between tags. Makes what hands them on as thoughts, one part of
 * a streamed reply after another. Tags further on in a text are the model's words.
 */
export function createThoughtReader(): (part: StreamPart) => StreamPart[] {
  const texts = new Map<string, Reading>()

  const read = (part: TextDelta, reading: Reading): StreamPart[] => {
    const thought = `${part.id}:thought`
    const held = reading.held + part.text
    if (reading.at === 'thought') {
      const end = held.indexOf(reading.closing)
      const told = end < 0 ? held.length - startedAtEnd(held, reading.closing) : end
      const words: StreamPart[] = told ? [{ type: 'reasoning-delta', id: thought, text: held.slice(0, told) }] : []
      reading.held = held.slice(told)
      if (end < 0) return words
      Object.assign(reading, { at: 'rest', held: '' })
      const rest = read({ ...part, text: held.slice(end + reading.closing.length) }, reading)
      return [...words, { type: 'reasoning-end', id: thought }, ...rest]
    }
    const said = held.trimStart()
    if (reading.at === 'head') {
      const opening = OPENINGS.find((tag) => said.startsWith(tag))
      if (opening) {
        Object.assign(reading, { at: 'thought', held: '', closing: opening.replace('<', '</') })
        return [{ type: 'reasoning-start', id: thought }, ...read({ ...part, text: said.slice(opening.length) }, reading)]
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
    if (part.type === 'text-start') texts.set(part.id, { at: 'head', held: '', closing: '' })
    const reading = part.type === 'text-delta' || part.type === 'text-end' ? texts.get(part.id) : undefined
    if (!reading) return [part]
    if (part.type === 'text-delta') return read(part, reading)
    if (part.type !== 'text-end') return [part]
    texts.delete(part.id)
    const { at, held } = reading
    if (at === 'thought') {
      const id = `${part.id}:thought`
      return [{ type: 'reasoning-delta', id, text: held }, { type: 'reasoning-end', id }, part]
    }
    return held ? [{ type: 'text-delta', id: part.id, text: held }, part] : [part]
  }
}

/** How much of a tag stands at the end of a text that has not come whole. */
function startedAtEnd(text: string, tag: string): number {
  let length = Math.min(text.length, tag.length - 1)
  while (length && !text.endsWith(tag.slice(0, length))) length--
  return length
}
