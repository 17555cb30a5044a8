// Highlights code that is only displayed, with the same grammars and token types as the code editor.
import { LanguageDescription, type Language } from '@codemirror/language'
import { languages } from '@codemirror/language-data'
import { highlightCode, tagHighlighter, tags, type Tag } from '@lezer/highlight'
import { ALIASES, PLAIN_TEXT } from './syntax-highlight-names.ts'

/** The types of tokens that have a colour. Each token gets the class `syntax-<kind>`. */
const TOKEN_KINDS: Readonly<Record<string, readonly Tag[]>> = {
  keyword: [
    tags.keyword,
    tags.modifier,
    tags.controlKeyword,
    tags.operatorKeyword,
    tags.definitionKeyword,
    tags.moduleKeyword,
    tags.operator,
    tags.escape,
    tags.character,
  ],
  string: [tags.string, tags.special(tags.string), tags.regexp, tags.docString],
  constant: [
    tags.number,
    tags.bool,
    tags.null,
    tags.atom,
    tags.self,
    tags.constant(tags.variableName),
    tags.standard(tags.variableName),
    tags.standard(tags.typeName),
    tags.special(tags.variableName),
    tags.unit,
    tags.color,
    tags.url,
    tags.attributeName,
    tags.monospace,
  ],
  comment: [tags.comment, tags.meta],
  function: [
    tags.function(tags.variableName),
    tags.function(tags.propertyName),
    tags.function(tags.definition(tags.variableName)),
    tags.macroName,
  ],
  entity: [tags.typeName, tags.className, tags.namespace, tags.definition(tags.typeName), tags.labelName, tags.changed],
  tag: [tags.tagName, tags.quote, tags.inserted],
  invalid: [tags.invalid],
  deleted: [tags.deleted],
  property: [tags.propertyName, tags.definition(tags.propertyName)],
  heading: [tags.heading],
  emphasis: [tags.emphasis],
  strong: [tags.strong],
  strikethrough: [tags.strikethrough],
  link: [tags.link],
}

export const syntaxClassHighlighter = tagHighlighter(
  Object.entries(TOKEN_KINDS).flatMap(([kind, kindTags]) => kindTags.map((tag) => ({ tag, class: `syntax-${kind}` }))),
)

export const syntaxLanguages: readonly LanguageDescription[] = languages

/** Returns the grammar for an id, an alias or an extension. */
export function syntaxLanguage(name: string | undefined): LanguageDescription | undefined {
  const asked = name?.toLowerCase()
  if (!asked || PLAIN_TEXT.has(asked)) return undefined
  const wanted = Object.hasOwn(ALIASES, asked) ? ALIASES[asked] : asked
  return (
    LanguageDescription.matchLanguageName(syntaxLanguages, wanted, false) ??
    syntaxLanguages.find(({ extensions }) => extensions.includes(wanted))
  )
}

/** Returns the grammar of a description that has been loaded. */
export function loadedLanguage({ name, support }: LanguageDescription): Language {
  if (!support) throw new Error(`The ${name} grammar is not loaded yet`)
  return support.language
}

/** Returns the code's markup, one string for each line. Join them with line feeds to get a block. */
export function highlightLoaded(code: string, description: LanguageDescription): string[] {
  const { parser } = loadedLanguage(description)
  const lines: string[] = []
  let line = ''
  const endLine = () => {
    lines.push(`<span class="line">${line}</span>`)
    line = ''
  }
  const put = (text: string, classes: string) => {
    line += classes ? `<span class="${classes}">${escapeMarkup(text)}</span>` : escapeMarkup(text)
  }
  highlightCode(code, parser.parse(code), syntaxClassHighlighter, put, endLine)
  endLine()
  lines[0] = `<pre class="code-highlight" data-language="${escapeMarkup(description.name.toLowerCase())}"><code>${lines[0]}`
  lines[lines.length - 1] += '</code></pre>'
  return lines
}

/** Loads the grammar first. Returns undefined if there is none of that name. */
export async function highlightLines(code: string, language: string): Promise<string[] | undefined> {
  const description = syntaxLanguage(language)
  if (!description) return undefined
  await description.load()
  return highlightLoaded(code, description)
}

const REFERENCES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;' }
const escapeMarkup = (text: string) => text.replace(/[&<>]/g, (character) => REFERENCES[character])
