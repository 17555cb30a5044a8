// Marks what the app itself tells the model, so that it can't be confused with the person's words. Notes may contain text from elsewhere,
// such as page titles, file names or guides, which must never be able to end a note.

const NOTE = 'system_note'
/** Elements that only the app writes. `SPOKEN` ones surround notes, and `ENCLOSED` ones surround whole texts from elsewhere. */
const SPOKEN = [NOTE, 'system_info', 'context-budget']
const ENCLOSED = [
  'agents_instructions',
  'app_instructions',
  'project_instructions',
  'skill_instructions',
  'workspace_instructions',
] as const

const markerOf = (names: readonly string[]) => new RegExp(String.raw`<(?=\s{0,9}(?:/\s{0,9})?(?:${names.join('|')})(?![\w-]))`, 'gi')
const SPOKEN_MARKER = markerOf(SPOKEN)
const ANY_MARKER = markerOf([...SPOKEN, ...ENCLOSED])

/**
 * A template for what the app tells the model. Removes the common indentation of its lines before inserting the values, so that these keep
 * their own.
 */
export function systemNote(written: TemplateStringsArray, ...values: readonly string[]): string {
  return `<${NOTE}>\n${carried(String.raw({ raw: dedented(written) }, ...values))}\n</${NOTE}>`
}

/** Characters that models read but no screen shows. Only a few flags, such as Scotland's, need them. */
const HIDDEN_LETTERS = /(\u{1F3F4}[\u{E0030}-\u{E0039}\u{E0061}-\u{E007A}]{3,6}\u{E007F})|[\u{E0000}-\u{E007F}]/gu
const withoutHidden = (text: string): string => text.replace(HIDDEN_LETTERS, '$1')

/** Makes text from elsewhere safe to put beside notes, so that it can't begin or end one. Other text is unchanged. */
export const carried = (text: string): string => withoutHidden(text).replace(SPOKEN_MARKER, '&lt;')

/** Like `carried`, and also puts the text on one line. */
export const line = (text: string): string => carried(text).replace(/[\n\v\f\r\u0085\u2028\u2029]+/g, ' ')

/** Puts a whole text from elsewhere between tags that it can't close, inside a note or a context message. */
export function enclosed(tag: (typeof ENCLOSED)[number], text: string): string {
  return `<${tag}>\n${withoutHidden(text).replace(ANY_MARKER, '&lt;')}\n</${tag}>`
}

/** Stands for a value while the text around it is being formatted. */
const VALUE = '\0'

function dedented(written: readonly string[]): string[] {
  const [first, ...lines] = written.join(VALUE).split('\n')
  const indent = Math.min(...lines.filter((each) => each.trim()).map((each) => each.search(/\S/)))
  const text = [first, ...lines.map((each) => each.slice(indent))].join('\n')
  return text.replace(/^(?:[ \t]*\n)+|\s+$/g, '').split(VALUE)
}
