import { Document, isAlias, isMap, isScalar, parseDocument, visit } from 'yaml'

// Files that people edit by hand hold front matter of other programs too. It outlives every rewrite, in their own writing.

export type OtherKeys = Record<string, unknown>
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
    const others: OtherKeys = {}
    // A reference means nothing without the rest of its document: what it stands for is kept in its place.
    const refers = holdsAlias(document)
    for (const { key, value } of document.contents.items) {
      const name = String(isScalar(key) ? key.value : key)
      const read = (plain as Record<string, unknown>)[name]
      if (ownKeys.has(name)) own[name] = read
      else others[name] = refers ? read : value
    }
    return { isMapping: true, own, ...(Object.keys(others).length ? { others } : {}) }
  } catch {
    // References that multiply beyond measure.
    return undefined
  }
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

/** Values that were read keep their writing, such as 1.10 or a comment. */
export function renderOthers(others: OtherKeys): string {
  const sorted = Object.keys(others).toSorted()
  return new Document(Object.fromEntries(sorted.map((key) => [key, others[key]])), { aliasDuplicateObjects: false })
    .toString({ lineWidth: 0 })
    .trimEnd()
}

/** A text under the keys of other programs, if there are any. */
export function underOthers(text: string, others: OtherKeys | undefined): string {
  const body = text && `${text}\n`
  return others ? ['---', renderOthers(others), '---', ...(body ? ['', body] : [''])].join('\n') : body
}
