import { Document, isAlias, isMap, isNode, isScalar, parseDocument, visit, type Pair } from 'yaml'

// Files that people edit by hand may also have front matter of other programs. It survives every rewrite exactly as it was written.

/** Keys of other programs by name, in their order. */
export type OtherKeys = ReadonlyMap<string, OtherKey>
/** `lines` is the key as it was written, including comments. If missing, `value` is all there is. */
type OtherKey = { value: unknown; lines?: string }
export type Keys = {
  /** The parsed values of the app's own keys. */
  own: Record<string, unknown>
  others?: OtherKeys
}

/** Reads the keys of a front-matter block; returns nothing if it is invalid. A block that isn't a mapping has no keys. */
export function readKeys(block: string, ownKeys: ReadonlySet<string>): (Keys & { isMapping: boolean }) | undefined {
  try {
    const document = parseDocument(block, { logLevel: 'error' })
    if (document.errors.length) return undefined
    const plain: unknown = document.toJS()
    if (!isMap(document.contents)) return { isMapping: false, own: {} }
    const own: Record<string, unknown> = {}
    const others = new Map<string, OtherKey>()
    // An alias means nothing without the rest of its document, so its value is kept instead.
    const refers = holdsAlias(document)
    const { items } = document.contents
    const written = refers ? undefined : linesOfKeys(block, items)
    /** Comments above the app's own keys, which are rewritten. */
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
    // Aliases that expand beyond all measure.
    return undefined
  }
}

/** The lines of each key, and those between it and the previous key. Undefined if keys don't begin their lines, as in braces. */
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
    // Everything below the last key belongs to it.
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

/** Writes the keys as they were. Values without lines of their own come first, sorted by name. */
export function renderOthers(others: OtherKeys): string {
  const values = Array.from(others).flatMap(([key, { lines, value }]) => (lines === undefined ? [[key, value] as const] : []))
  const sorted = values.toSorted(([one], [other]) => (one < other ? -1 : 1))
  const rendered = sorted.length
    ? new Document(Object.fromEntries(sorted), { aliasDuplicateObjects: false }).toString({ lineWidth: 0 })
    : ''
  return `${rendered}${Array.from(others.values(), ({ lines = '' }) => lines).join('')}`.replace(/\n$/, '')
}

/** Puts the keys of other programs above a text, if there are any. */
export function underOthers(text: string, others: OtherKeys | undefined): string {
  const body = text && `${text}\n`
  return others ? ['---', renderOthers(others), '---', ...(body ? ['', body] : [''])].join('\n') : body
}
