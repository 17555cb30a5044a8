import type { Definition, FootnoteDefinition, Nodes, Root } from 'mdast'
import remarkParse from 'remark-parse'
import { unified, type Processor } from 'unified'
import { readBounded } from '@tesselwick/shared/bounded-markup.ts'
import { MARKDOWN_SYNTAX } from '@tesselwick/shared/markdown/syntax.ts'
import { plainFormulas } from './plain-formulas.ts'

/**
 * What a block needs from the rest of its text: the definitions of its links, and the numbers of its footnotes. With this, each block can
 * be rendered by itself and looks the same as in the whole text.
 */
export type References = {
  links: Definition[]
  /** How often each footnote was referenced before this block, and the footnotes that this block may reference. */
  notes?: { before: NoteCalls; known: string[] }
  /** Two references with equal keys render the same. */
  key: string
}
/** In the order of the first reference. */
export type NoteCalls = ReadonlyMap<string, number>
/** The footnotes themselves, shown below the whole text. */
export type Notes = { calls: NoteCalls; definitions: FootnoteDefinition[]; links: Definition[]; key: string }

/** A block's source with what was parsed from it, which is valid as long as the source stays the same. */
export type Part = {
  source: string
  defines?: { links: Definition[]; notes: FootnoteDefinition[] }
  names?: string[]
  mayCallNotes: boolean
  mayDefine: boolean
  /**
   * What its text contains, given the labels that other blocks define: `calls` are references to footnotes, `notes` are the footnotes it
   * defines.
   */
  calls?: Reading
  notes?: Reading
  /** What it needed from the other blocks when they were last linked. */
  linked?: Linked
}
type Reading = { known: string; calls: string[]; notes: FootnoteDefinition[] }

const MAY_DEFINE = /^[ \t>*+\-\d.)]*\[[^\]\n]+\]:/m
const NAMED = /\[((?:\\.|[^\\[\]])+)\]/g

/** Pass the previous part along with its grown source, so that only the new text is searched. */
export function partOf(source: string, before?: Part): Part {
  const known = before && source.startsWith(before.source) ? before : undefined
  const added = known ? source.slice(known.source.lastIndexOf('\n') + 1) : source
  const part: Part = {
    source,
    mayCallNotes: known?.mayCallNotes === true || added.includes('[^'),
    mayDefine: known?.mayDefine === true || MAY_DEFINE.test(added),
  }
  if (!part.mayDefine) return part
  const defines = { links: [] as Definition[], notes: [] as FootnoteDefinition[] }
  each(
    readBounded(source, (text) => parser.parse(text)),
    (node) => {
      if (node.type === 'definition') defines.links.push(node)
      else if (node.type === 'footnoteDefinition') defines.notes.push(node)
    },
  )
  return defines.links.length || defines.notes.length ? { ...part, defines } : part
}

/**
 * The result of linking the parts of a text with its definitions. Pass it along with the grown text, so that only what has changed is
 * parsed again.
 */
export type Linking = { references: (References | undefined)[]; notes?: Notes; definitions: Definitions; calls: NoteCalls }
type Definitions = { links: ReadonlyMap<string, Definition>; notes: ReadonlyMap<string, FootnoteDefinition>; isStreaming: boolean }
type Linked = { definitions: Definitions; callsBefore: NoteCalls; callsAfter: NoteCalls; references?: References }

const NO_CALLS: NoteCalls = new Map()

/**
 * Finds what each part needs from the others. While a text is streaming in, references to numbered footnotes are accepted before their
 * definitions, which come last.
 */
export function linkParts(parts: readonly Part[], isStreaming: boolean, last?: Linking): Linking {
  const definitions = definitionsOf(parts, isStreaming, last?.definitions)
  let calls = NO_CALLS
  const references = parts.map((part) => {
    const known = part.linked
    const linked = known?.definitions === definitions && known.callsBefore === calls ? known : linkPart(part, definitions, calls)
    part.linked = linked
    calls = linked.callsAfter
    return linked.references
  })
  const isSame = last?.definitions === definitions && last.calls === calls
  return { references, definitions, calls, notes: isSame ? last.notes : notesOf(parts, definitions, calls) }
}

function definitionsOf(parts: readonly Part[], isStreaming: boolean, last?: Definitions): Definitions {
  const links = new Map<string, Definition>()
  const notes = new Map<string, FootnoteDefinition>()
  for (const { defines, source } of parts) {
    for (const link of defines?.links ?? []) {
      // Ignore an address that is still being written, because every letter would render all of its links again.
      const isWhole = !isStreaming || source.includes('\n', link.position?.end.offset)
      if (isWhole && !links.has(link.identifier)) links.set(link.identifier, link)
    }
    for (const note of defines?.notes ?? []) if (!notes.has(note.identifier)) notes.set(note.identifier, note)
  }
  const isSame = last?.isStreaming === isStreaming && areAlike(links, last.links) && areAlike(notes, last.notes)
  return isSame ? last : { links, notes, isStreaming }
}

const areAlike = <Value>(one: ReadonlyMap<string, Value>, other: ReadonlyMap<string, Value>): boolean =>
  one.size === other.size && [...one].every(([key, value]) => other.get(key) === value)

function linkPart(part: Part, definitions: Definitions, callsBefore: NoteCalls): Linked {
  const { isStreaming, links, notes } = definitions
  const unlinked = { definitions, callsBefore, callsAfter: callsBefore }
  if (!links.size && !notes.size && !(isStreaming && part.mayCallNotes)) return unlinked
  part.names ??= [...new Set(Array.from(part.source.matchAll(NAMED), ([, label]) => identifierOf(label)))]
  const linked = part.names.flatMap((id) => links.get(id) ?? [])
  const known = part.names
    .filter((id) => id.startsWith('^') && (notes.has(id.slice(1)) || (isStreaming && /^\^\d{1,3}$/.test(id))))
    .map((id) => id.slice(1))
  if (!linked.length && !known.length) return unlinked
  const called = known.length ? readWith(part, 'calls', [], known).calls : []
  const calls = new Map(callsBefore)
  for (const id of called) calls.set(id, (calls.get(id) ?? 0) + 1)
  const key = JSON.stringify([
    linked.map(({ identifier, title, url }) => [identifier, url, title]),
    known,
    known.length ? [...callsBefore] : 0,
  ])
  const references = { links: linked, ...(known.length && { notes: { before: callsBefore, known } }), key }
  return { definitions, callsBefore, callsAfter: called.length ? calls : callsBefore, references }
}

function notesOf(parts: readonly Part[], { links, notes }: Definitions, calls: NoteCalls): Notes | undefined {
  if (![...calls.keys()].some((id) => notes.has(id))) return undefined
  const read = new Map(notes)
  // The text of a footnote may use links that are defined elsewhere.
  for (const part of parts) {
    if (!part.defines?.notes.length) continue
    for (const note of readWith(part, 'notes', [...links.keys()], [...notes.keys()]).notes) {
      const first = notes.get(note.identifier)
      if (first && part.defines.notes.includes(first)) read.set(note.identifier, note)
    }
  }
  const definitions = [...calls.keys()].flatMap((id) => read.get(id) ?? [])
  const key = JSON.stringify([[...calls], definitions, [...links.values()].map(({ identifier, url }) => [identifier, url])])
  return { calls, definitions, links: [...links.values()], key }
}

/** Parses a part again with the labels that are defined elsewhere. */
function readWith(part: Part, what: 'calls' | 'notes', links: string[], known: string[]): Reading {
  const key = JSON.stringify([links, known])
  const last = part[what]
  if (last?.known === key) return last
  const read: Reading = { known: key, calls: [], notes: [] }
  const reader = unified().use(remarkParse).use(MARKDOWN_SYNTAX).use(plainFormulas).use(knownLabels, { links, notes: known })
  each(
    readBounded(part.source, (text) => reader.parse(text)),
    (node) => {
      if (node.type === 'footnoteReference') read.calls.push(node.identifier)
      else if (node.type === 'footnoteDefinition') read.notes.push(node)
    },
  )
  part[what] = read
  return read
}

const parser = unified().use(remarkParse).use(MARKDOWN_SYNTAX).use(plainFormulas).freeze()

/** A plugin that makes the parser accept labels defined in other blocks. */
export function knownLabels(this: Processor, { links, notes }: { links: string[]; notes: string[] }): void {
  const data = this.data() as { micromarkExtensions?: object[] }
  type Context = { parser: { defined: string[]; gfmFootnotes?: string[] } }
  const learn = {
    name: 'knownLabels',
    tokenize(this: Context, _effects: unknown, _ok: unknown, nok: unknown) {
      this.parser.gfmFootnotes ??= []
      add(this.parser.defined, links)
      add(this.parser.gfmFootnotes, notes)
      return nok
    },
  }
  // Runs at "!", "[" and "]", before anything looks up a label.
  data.micromarkExtensions = [...(data.micromarkExtensions ?? []), { text: { 33: learn, 91: learn, 93: learn } }]
}

function add(list: string[], ids: string[]): void {
  for (const id of ids) if (!list.includes(id.toUpperCase())) list.push(id.toUpperCase())
}

/** Normalizes a label, because Markdown ignores differences in case and white space. */
const identifierOf = (label: string) => label.replace(/\s+/g, ' ').trim().toLowerCase().toUpperCase().toLowerCase()

export function each(node: Nodes | Root, visit: (node: Nodes) => void): void {
  visit(node)
  if ('children' in node) for (const child of node.children) each(child, visit)
}
