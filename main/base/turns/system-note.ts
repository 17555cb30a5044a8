// What the app itself says to the model stands between markers, apart from the person's words. Notes
// carry text of others (titles of pages, names of files, guides), which must never be able to end one.

const NOTE = 'system_note'
/** Elements that only the app writes, around notes and around whole texts of others. */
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
 * The app's words to the model, as a template: the indentation that its lines share in the code is taken off
 * before values go in, so that a value keeps its own.
 */
export function systemNote(written: TemplateStringsArray, ...values: readonly string[]): string {
  return `<${NOTE}>\n${carried(String.raw({ raw: dedented(written) }, ...values))}\n</${NOTE}>`
}

/** Letters that models read and no screen shows. Only some flags, such as Scotland's, are written with a few of them. */
const HIDDEN_LETTERS = /(\u{1F3F4}[\u{E0030}-\u{E0039}\u{E0061}-\u{E007A}]{3,6}\u{E007F})|[\u{E0000}-\u{E007F}]/gu
const withoutHidden = (text: string): string => text.replace(HIDDEN_LETTERS, '$1')

/** Text of others as it may stand beside notes: it cannot begin or end one. Any other text stays as it is. */
export const carried = (text: string): string => withoutHidden(text).replace(SPOKEN_MARKER, '&lt;')

/** The same where one line is meant. */
export const line = (text: string): string => carried(text).replace(/[\n\v\f\r\u0085\u2028\u2029]+/g, ' ')

/** A whole text of others inside a note or a context message, between tags that it cannot close. */
export function enclosed(tag: (typeof ENCLOSED)[number], text: string): string {
  return `<${tag}>\n${withoutHidden(text).replace(ANY_MARKER, '&lt;')}\n</${tag}>`
}

/** Stands for a value while the written text around it is put in order. */
const VALUE = '\0'

function dedented(written: readonly string[]): string[] {
  const [first, ...lines] = written.join(VALUE).split('\n')
  const indent = Math.min(...lines.filter((each) => each.trim()).map((each) => each.search(/\S/)))
  const text = [first, ...lines.map((each) => each.slice(indent))].join('\n')
  return text.replace(/^(?:[ \t]*\n)+|\s+$/g, '').split(VALUE)
}
