/*
 * Turns parsed words, flags and piped text into the input object for a capability.
 * howFieldsAreRead says which source fills which field: positional words come first, then flags,
 * then stdin. A field that was not given gets no key, which leaves defaults and missing fields to
 * the later validation. Text becomes a number or JSON only where the field's kind asks for it.
 */
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { parseJson } from '@tesselwick/shared/parse-json.ts'
import type { Capability } from '../capabilities/capability.ts'
import { howFieldsAreRead, type Field } from './fields.ts'
import { unexpectedArguments, type ParsedArgs } from './parse-args.ts'

/** Builds the input that a command line describes. It isn't validated yet. */
export function rawInput(capability: Capability, args: ParsedArgs, stdin: Uint8Array): Record<string, unknown> {
  const { flagged, positional, stdin: piped, takesTheRest } = howFieldsAreRead(capability)
  const input: Record<string, unknown> = {}
  const wordsOf = new Map<Field, string[]>()
  for (const [index, field] of positional.entries()) {
    // Only the last positional field can take several words. With fields `id` and `text` and the
    // words `t1 fix the bug`, index 0 takes `t1` and index 1 takes `fix the bug`, joined by
    // spaces.
    const isRest = takesTheRest && index === positional.length - 1
    const words = args.positional.slice(index, isRest ? undefined : index + 1)
    wordsOf.set(field, words)
    const text = words.join(' ').trim()
    if (isRest && field.kind === 'list') {
      if (words.length) input[field.name] = words.map((word) => itemOf(field, word))
    } else if (text) input[field.name] = readAs(field, text)
  }
  for (const field of flagged) if (args.has(field.flag)) input[field.name] = flagValue(field, args)

  const text = piped ? Buffer.from(stdin).toString('utf8').trim() : ''
  if (!piped || !text) return input
  // Words exist here only if the piped field is positional as well. For kinds other than `json`,
  // words and piped text together are refused, since they would compete for one field.
  const words = wordsOf.get(piped) ?? []
  if (!words.length) input[piped.name] = readAs(piped, text)
  else if (piped.kind !== 'json')
    throw new Error(`${unexpectedArguments(words)} beside the ${piped.name} on stdin. A word with a space in it needs quotes.`)
  return input
}

function flagValue(field: Field, args: ParsedArgs): unknown {
  const { flag, kind } = field
  if (kind === 'boolean') return true
  if (kind === 'list') return args.all(flag).map((value) => itemOf(field, value))
  if (kind === 'pairs') return Object.fromEntries(args.all(flag).map((value) => pairOf(flag, value)))
  // The caller has checked that the flag was given, and parseArgs stores a value for a flag of
  // these kinds, so the empty string is a fallback for the type.
  return readAs(field, args.value(flag) ?? '')
}

function pairOf(flag: string, value: string): [string, string] {
  const equals = value.indexOf('=')
  // Below 1 covers both a missing `=` (-1) and an empty key (0). Only the first `=` splits, so
  // `a=b=c` gives the key `a` and the value `b=c`.
  if (equals < 1) throw new Error(`--${flag} takes <key>=<value> (got "${value}").`)
  return [value.slice(0, equals), value.slice(equals + 1)]
}

const itemOf = ({ ofNumbers }: Field, text: string) => (ofNumbers ? numberOf(text) : text)

/** Text that isn't a number is left as it is, for the schema to refuse. */
const numberOf = (text: string) => (text.trim() && !Number.isNaN(Number(text)) ? Number(text) : text)

function readAs({ acceptsText, kind, name }: Field, text: string): unknown {
  if (kind === 'number') return numberOf(text)
  if (kind !== 'json') return text
  try {
    return parseJson(text, (digits) => {
      throw new Error(`${digits} has more digits than can be handed on. Write it in quotes, if a text is taken there.`)
    })
  } catch (error) {
    // Where the schema admits a string, text that doesn't parse is itself the value: `hello` needs
    // no quotes on the command line, while `{"a":1}` still becomes an object.
    if (acceptsText) return text
    throw new Error(`${name} takes JSON: ${messageOf(error)}`, { cause: error })
  }
}
