import { Document, isAlias, isMap, isNode, isScalar, parseDocument, visit, type Pair } from 'yaml'

// Files that people edit by hand hold front matter of other programs too. It outlives every rewrite, in their own writing.

/** By their names, in their order. */
export type OtherKeys = ReadonlyMap<string, OtherKey>
/** `lines` has the key as it was written, with its comments. Without them the value says it all. */
type OtherKey = { value: unknown; lines?: string }
export type Keys = {
  /** The app's own keys as they read. */
  own: Record<string, unknown>
  others?: OtherKeys
}

/** The keys of a front-matter block, or nothing for one that can't be read. A block that is no mapping has none. */
export function readKeys(block: string, ownKeys: ReadonlySet<string>): (Keys & { isMapping: boolean }) | undefined {
  try {
    const document = parseDocument(block, { logLevel: 'error' })
    if (document.errors.length) return undefined
    const plain: unknown = document.toJS()
    if (!isMap(document.contents)) return { isMapping: false, own: {} }
    const own: Record<string, unknown> = {}
    const others = new Map<string, OtherKey>()
    // A reference means nothing without the rest of its document: what it stands for is kept in its place.
    const refers = holdsAlias(document)
    const { items } = document.contents
    const written = refers ? undefined : linesOfKeys(block, items)
    /** Comments over the app's own keys, which are written anew. */
    let comments = ''
    for (const [index, { key, value }] of items.entries()) {
      const name = String(isScalar(key) ? key.value : key)
      const read = (plain as Record<string, unknown>)[name]
      const { above = '', lines } = written?.[index] ?? {}
      if (ownKeys.has(name)) {
        own[name] = read
        if (above.trim()) comments += above
      } else if (lines === undefined) others.set(name, { value: refers ? read : value })
      else {
        others.set(name, { value, lines: `${comments}${above}${lines}` })
        comments = ''
      }
    }
    return { isMapping: true, own, ...(others.size ? { others } : {}) }
  } catch {
    // References that multiply beyond measure.
    return undefined
  }
}

/** Each key's own lines, and those between it and the key before; nothing where the keys don't begin their lines, as in braces. */
function linesOfKeys(block: string, items: readonly Pair[]): { above: string; lines: string }[] | undefined {
  const text = `${block}\n`
  const startOf = (node: unknown) => (isNode(node) ? node.range?.[0] : undefined)
  const starts = items.map(({ key }) => startOf(key) ?? 0)
  if (starts.some((start) => text[start - 1] !== '\n')) return undefined
  let end = 1
  return items.map(({ key, value }, index) => {
    const isLast = index === items.length - 1
    const [from, next] = [starts[index], isLast ? text.length : starts[index + 1]]
    const above = text.slice(end, from)
    const last = isNode(value) ? value.range : isNode(key) ? key.range : undefined
    // What stands under the last key is that key's.
    end = isLast ? next : Math.min(text.indexOf('\n', Math.max(from, (last?.[2] ?? from) - 1)) + 1, next)
    return { above, lines: text.slice(from, end) }
  })
}

function holdsAlias(document: Document.Parsed) {
  let found = false
  visit(document, (_, node) => {
    if (!isAlias(node)) return undefined
    found = true
    return visit.BREAK
  })
  return found
}

/** As they were written. Values without lines of their own come first, by their names. */
export function renderOthers(others: OtherKeys): string {
  const values = Array.from(others).flatMap(([key, { lines, value }]) => (lines === undefined ? [[key, value] as const] : []))
  const sorted = values.toSorted(([one], [other]) => (one < other ? -1 : 1))
  const rendered = sorted.length
    ? new Document(Object.fromEntries(sorted), { aliasDuplicateObjects: false }).toString({ lineWidth: 0 })
    : ''
  return `${rendered}${Array.from(others.values(), ({ lines = '' }) => lines).join('')}`.replace(/\n$/, '')
}

/** A text under the keys of other programs, if there are any. */
export function underOthers(text: string, others: OtherKeys | undefined): string {
  const body = text && `${text}\n`
  return others ? ['---', renderOthers(others), '---', ...(body ? ['', body] : [''])].join('\n') : body
}
