// git's settings as text, read and changed without starting git. Everything that isn't touched stays as the person wrote it.

/** A setting. The key's parts that git compares without regard to case are in lower case. */
export type Setting = { key: string; value: string }

type Place = { from: number; to: number }
type Entry = Setting & Place
type Section = Place & { name: string }
type Parsed = { entries: Entry[]; sections: Section[] }

const BLANK = /(?:\s+|[#;].*)+/y
const HEADER = /\[([\w.-]+)(?:[ \t]+"((?:[^"\\\n]|\\.)*)")?\]/y
const NAME = /([a-z][a-z\d-]*)[ \t]*(=?)[ \t]*/iy
/** Quoted and plain parts of a value. A backslash at the end of a line continues it on the next one. */
const VALUE = /(?:"(?:[^"\\\n]|\\[^])*"|\\\r?\n|\\.|[^"\\#;\n])*/y
const REST = /.*/y

export function settingsIn(text: string): Setting[] {
  return parse(text).entries.map(({ key, value }) => ({ key, value }))
}

/** Sets the only value of a key, or adds another one. */
export function withSetting(text: string, key: string, value: string, { isAdded = false } = {}): string {
  const known = parse(text).entries.filter((entry) => entry.key === key)
  if (!isAdded && known.length > 0) {
    const [last, ...others] = known.toReversed()
    return without(text.slice(0, last.from) + lineOf(key, value) + text.slice(last.to), others)
  }
  const name = key.slice(0, key.lastIndexOf('.'))
  const section = parse(text).sections.findLast((each) => each.name === name)
  const before = section ? text.slice(0, section.to).trimEnd() : text.trimEnd()
  const header = section ? '' : `${before && '\n'}${headerOf(name)}`
  return `${before}${header}\n\t${lineOf(key, value)}\n${section ? text.slice(section.to) : ''}`
}

export function withoutSettings(text: string, isRemoved: (setting: Setting) => boolean): string {
  return without(text, parse(text).entries.filter(isRemoved).toReversed())
}

/** Renames all sections of this name, or removes them if there is no new name. */
export function withSectionNamed(text: string, name: string, newName?: string): string {
  let changed = text
  for (const section of parse(text)
    .sections.filter((each) => each.name === name)
    .toReversed()) {
    const body = text.slice(section.from, section.to).replace(new RegExp(HEADER.source), () => headerOf(newName ?? ''))
    changed = changed.slice(0, section.from) + (newName === undefined ? '' : body) + changed.slice(section.to)
  }
  return changed
}

export const hasSection = (text: string, name: string): boolean => parse(text).sections.some((section) => section.name === name)

/** Later entries must come first. */
function without(text: string, entries: readonly Place[]): string {
  return entries.reduce((left, { from, to }) => {
    const isWholeLine = /(?:^|\n)[ \t]*$/.test(left.slice(0, from))
    return isWholeLine ? left.slice(0, from).trimEnd() + left.slice(to) : left.slice(0, from) + left.slice(to)
  }, text)
}

/** Throws if git couldn't read the text either. */
function parse(text: string): Parsed {
  const [entries, sections]: [Entry[], Section[]] = [[], []]
  let at = text.startsWith('\uFEFF') ? 1 : 0
  const take = (pattern: RegExp) => {
    pattern.lastIndex = at
    const found = pattern.exec(text)
    at += found?.[0].length ?? 0
    return found
  }
  while ((take(BLANK), at < text.length)) {
    const from = at
    const header = take(HEADER)
    const section = sections.at(-1)
    if (header) {
      if (section) section.to = from
      const [, name, inner] = header
      sections.push({ name: name.toLowerCase() + (inner === undefined ? '' : `.${inner.replace(/\\(.)/g, '$1')}`), from, to: text.length })
      continue
    }
    const named = take(NAME)
    if (!named || !section) throw new Error(`bad config line ${text.slice(0, from).split('\n').length}`)
    const [, name, equals] = named
    const value = equals ? plain(take(VALUE)?.[0] ?? '') : 'true'
    take(REST)
    entries.push({ key: `${section.name}.${name.toLowerCase()}`, value, from, to: at })
  }
  return { entries, sections }
}

const ESCAPED: Readonly<Record<string, string>> = { n: '\n', t: '\t', b: '\b' }

function plain(written: string): string {
  const parts = written.trim().matchAll(/"((?:[^"\\]|\\[^])*)"|((?:[^"\\]|\\[^])+)/g)
  return [...parts]
    .map(([, quoted, bare]) =>
      (quoted ?? bare).replace(/\\(\r?\n|[^])/g, (_all, sign: string) => ESCAPED[sign] ?? sign.replace(/\r?\n/, '')),
    )
    .join('')
}

const escaped = (text: string) => text.replace(/[\\"]/g, '\\$&')

function headerOf(name: string): string {
  const [, section, inner] = /^([^.]*)(?:\.([^]*))?$/.exec(name) ?? []
  return inner === undefined ? `[${section}]` : `[${section} "${escaped(inner)}"]`
}

function lineOf(key: string, value: string): string {
  const written = escaped(value).replaceAll('\n', '\\n').replaceAll('\t', '\\t')
  return `${key.slice(key.lastIndexOf('.') + 1)} = ${/^\s|\s$|[#;]/.test(value) ? `"${written}"` : written}`
}
