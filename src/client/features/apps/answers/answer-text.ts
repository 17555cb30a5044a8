import { jsonOf } from '@tesselwick/shared/json-of.ts'
/** Parses several JSON values that follow each other in a text. Returns undefined for anything else, including a single value. */
export function parseSequence(text: string): unknown[] | undefined {
  const values: unknown[] = []
  let [depth, start, isInString] = [0, -1, false]
  for (let at = 0; at < text.length; at++) {
    const character = text[at]
    if (isInString) {
      if (character === '\\') at++
      else if (character === '"') isInString = false
    } else if (character === '"') isInString = true
    else if (character === '[' || character === '{') {
      if (depth++ === 0) start = at
    } else if (character === ']' || character === '}') {
      if (--depth < 0) return undefined
      if (depth > 0) continue
      const value = jsonOf(text.slice(start, at + 1))
      if (value === undefined) return undefined
      values.push(value)
    } else if (depth === 0 && character.trim()) return undefined
  }
  return values.length > 1 ? values : undefined
}

/** Matches the closing line of a block, and the beginning of a sentence. */
const CLOSED = /^[)\]}][;)]*\s*$/
const SENTENCE = /^[A-Z][\w' -]*[\s:.,]/

/** Splits code from the sentences that an app adds after its last line. */
export function splitCode(text: string): { code: string; prose: string } {
  const lines = text.split('\n')
  const at = lines.findIndex((line, index) => index > 0 && CLOSED.test(lines[index - 1]) && SENTENCE.test(line))
  if (at === -1) return { code: text, prose: '' }
  return { code: lines.slice(0, at).join('\n'), prose: lines.slice(at).join('\n').trim() }
}

const CODE_LINE =
  /^\s*(?:import |export |const |let |var |function |class |def |return |#include |package |public |private |SELECT |<[a-z!/][^>]*>)|[;{]\s*$/

export function looksLikeCode(text: string): boolean {
  const lines = text.split('\n').filter((line) => line.trim())
  return lines.length > 1 && lines.filter((line) => CODE_LINE.test(line)).length * 2 > lines.length
}

export function languageOf(code: string): string | undefined {
  if (/^\s*[[{]\s*(?:["[{\]}]|-?\d|true|false|null)/.test(code)) return 'json'
  if (/^\s*<(?:!doctype|[a-z])/i.test(code)) return 'html'
  if (/^\s*(?:SELECT|INSERT|CREATE|WITH)\s/i.test(code)) return 'sql'
  if (/^\s*def \w+\(.*:\s*$/m.test(code)) return 'python'
  return /^\s*(?:import|export|const|let|function|class)\s/m.test(code) ? 'typescript' : undefined
}

export const isLink = (text: string): boolean => /^(?:https?:\/\/|mailto:|tel:)\S+$/i.test(text)
