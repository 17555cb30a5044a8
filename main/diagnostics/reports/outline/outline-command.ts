import { isRecord } from '@tesselwick/shared/is-record.ts'
import { parse } from 'just-bash'
import { sizeMark } from '../../../../src/shared/problem-reports/size-marks.ts'
import { type Fields } from '../redaction/structural.ts'

/** Longer pieces of a command are replaced by their length. */
const LONGEST_PIECE = 80

type Heredoc = { delimiter: string; stripTabs: boolean; words: string[] }
type Carried = { heredocs: Heredoc[]; longTexts: Set<string> }

/**
 * Replaces the texts in a command (here-documents and long arguments) by their lengths. If one of them can't be located reliably, the whole
 * command is replaced by its length.
 */
export function outlineCommand(command: string): string {
  try {
    const { heredocs, longTexts } = carried(parse(command))
    let outlined = sizeHeredocs(command, heredocs)
    for (const text of Array.from(longTexts).toSorted((one, other) => other.length - one.length)) {
      if (!outlined.includes(text)) return sizeMark(command.length)
      outlined = outlined.replaceAll(text, sizeMark(text.length))
    }
    return outlined.replaceAll(LONG_COMMENT, (_, mark: string, text: string) => mark + sizeMark(text.length))
  } catch {
    return sizeMark(command.length)
  }
}

const LONG_COMMENT = new RegExp(String.raw`((?:^|[\s;])#)([^\n]{${LONGEST_PIECE + 1},})`, 'g')

/** All known types of syntax nodes. An unknown one could contain text anywhere. */
const KNOWN = new Set(
  `Script Statement Pipeline SimpleCommand If For CStyleFor While Until Case CaseItem Subshell Group ArithmeticCommand ConditionalCommand
  FunctionDef Assignment Redirection HereDoc Word Literal SingleQuoted DoubleQuoted Escaped ParameterExpansion CommandSubstitution
  ArithmeticExpansion ProcessSubstitution BraceExpansion Range TildeExpansion Glob LengthSliceError BadSubstitution DefaultValue AssignDefault
  ErrorIfUnset UseAlternative Length Substring PatternRemoval PatternReplacement CaseModification Transform Indirection ArrayKeys
  VarNamePrefix ArithmeticExpression`.split(/\s+/),
)
/** Fields that the parser itself writes, or that repeat what other fields say. */
const NOT_CARRIED = new Set(['type', 'operator', 'sourceText'])

function carried(script: unknown): Carried {
  const [heredocs, longTexts]: [Heredoc[], Set<string>] = [[], new Set()]
  const note = (text: string) => text.length > LONGEST_PIECE && longTexts.add(text)
  /** Escaped spaces split a text into several pieces. */
  const noteEscaped = (parts: readonly unknown[]) => {
    const pieces = parts.map((part) => (isRecord(part) && (part.type === 'Literal' || part.type === 'Escaped') ? String(part.value) : '\0'))
    pieces.join('').split('\0').forEach(note)
  }
  const look = (value: unknown): void => {
    if (Array.isArray(value)) {
      if (value.some((part) => isRecord(part) && part.type === 'Escaped')) noteEscaped(value)
      return value.forEach(look)
    }
    if (!isRecord(value)) return
    if (value.type === 'HereDoc') return void heredocs.push(heredocOf(value))
    if (typeof value.type === 'string' && !KNOWN.has(value.type) && !/^Arith|^Cond/.test(value.type))
      throw new Error(`Unknown ${value.type}`)
    for (const [name, field] of Object.entries(value)) {
      if (typeof field !== 'string') look(field)
      else if (!NOT_CARRIED.has(name)) note(field)
    }
  }
  look(script)
  return { heredocs, longTexts }
}

function heredocOf({ content, delimiter, stripTabs }: Fields): Heredoc {
  const words: string[] = []
  const look = (value: unknown): void => {
    if (Array.isArray(value)) return value.forEach(look)
    if (!isRecord(value)) return
    if (value.type === 'Literal' && typeof value.value === 'string') words.push(value.value)
    else if (value.type === 'Word' || value.type === 'DoubleQuoted') look(value.parts)
  }
  look(content)
  return { delimiter: String(delimiter), stripTabs: stripTabs === true, words }
}

/** Matches anything that could open a here-document, even within quotes. */
const OPENERS = /(?<!<)<<-?[ \t]*([^\s;&|<>()]+)/g
const unquoted = (word: string) => word.replace(/^\$(?=')/, '').replaceAll(/['"\\]/g, '')

function sizeHeredocs(command: string, heredocs: readonly Heredoc[]): string {
  const spelled = Array.from(command.matchAll(OPENERS), ([, word]) => unquoted(word)).toSorted()
  const found = heredocs.map(({ delimiter }) => delimiter).toSorted()
  // A quoted script may contain a here-document that only the program running it understands. It can have a body only if there are further
  // lines.
  if (spelled.join('\n') !== found.join('\n') && (heredocs.length || command.includes('\n'))) throw new Error('Not every opener is one')

  let [result, copied, opener, closed] = ['', 0, 0, 0]
  for (const { delimiter, stripTabs, words } of heredocs) {
    const word = RegExp.escape(delimiter)
    const open = new RegExp(String.raw`(?<!<)<<-?\s*(?:\\?${word}(?![\w'"])|'${word}'|"${word}")`, 'g')
    open.lastIndex = opener
    if (!open.exec(command)) throw new Error('An opener is missing')
    opener = open.lastIndex
    const start = command.indexOf('\n', Math.max(opener, closed)) + 1
    if (!start) throw new Error('A body is missing')
    const close = new RegExp(`^${stripTabs ? '\t*' : ''}${word}$`, 'gm')
    close.lastIndex = start
    const end = close.exec(command)?.index
    const body = end === undefined ? command.length : Math.max(start, end - 1)
    closed = end === undefined ? command.length : close.lastIndex
    const text = command.slice(start, body)
    // The text to remove must be the body that the parser found. The parser leaves out backslashes before escaped characters.
    const plain = `${text}\n`.replaceAll('\\', '')
    let read = 0
    for (const each of words.map((literal) => literal.replaceAll('\\', ''))) {
      const at = plain.indexOf(each, read)
      if (at < 0) throw new Error('Another body')
      read = at + each.length
    }
    result += command.slice(copied, start) + (end === start ? '' : sizeMark(text.length))
    copied = body
  }
  return result + command.slice(copied)
}
