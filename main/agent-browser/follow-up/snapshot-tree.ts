/** A control, parsed from a line of `snapshot -i`. */
type SnapshotNode = {
  role: string
  name: string
  ref: string
  /** The other attributes in the brackets. */
  attrs: string[]
  /** The text after the brackets, such as a field's value. */
  tail: string
  depth: number
  line: string
  children: SnapshotNode[]
}

const CONTROL_LINE = /^((?: {2})*)- (\S+)(?: ("(?:[^"\\]|\\.)*"))? \[([^\]]+)\](.*)$/
const REF = /^ref=(\w+)$/

/** Parses a complete `snapshot -i` into a tree. Returns undefined if a line isn't a control, such as the rest of a field's value. */
function parseSnapshot(text: string): SnapshotNode[] | undefined {
  const roots: SnapshotNode[] = []
  const refs = new Set<string>()
  /** The ancestors of the current line, by depth. */
  const above: SnapshotNode[] = []
  for (const line of text.split('\n')) {
    const node = parseLine(line)
    if (!node || refs.has(node.ref) || node.depth > above.length) return undefined
    refs.add(node.ref)
    above.length = node.depth
    ;(above.at(-1)?.children ?? roots).push(node)
    above.push(node)
  }
  return roots
}

function parseLine(line: string): SnapshotNode | undefined {
  const [, indent, role, quoted = '""', bracketed = '', tail = ''] = CONTROL_LINE.exec(line) ?? []
  const all = bracketed.split(', ')
  const ref = all.flatMap((attribute) => REF.exec(attribute)?.[1] ?? [])
  const name = unquoted(quoted)
  if (role === undefined || ref.length !== 1 || name === undefined) return undefined
  const attrs = all.filter((attribute) => !REF.test(attribute))
  return { role, name, ref: ref[0], attrs, tail, depth: indent.length / 2, line, children: [] }
}

function unquoted(text: string): string | undefined {
  try {
    return String(JSON.parse(text))
  } catch {
    return undefined // The program has never used this format before.
  }
}

/** One line for all options of a closed select. Used only if `select` can tell the options apart and the line is shorter than they are. */
function foldedOptions({ attrs, children, depth, ref, role }: SnapshotNode): { depth: number; line: string } | undefined {
  if (role !== 'combobox' || !attrs.includes('expanded=false') || !children.length) return undefined
  if (!children.every((child) => child.role === 'option' && child.name && !child.children.length && !child.tail)) return undefined
  if (new Set(children.map(({ name }) => name)).size < children.length) return undefined
  const options = children.map((child) => [child.name, ...child.attrs.map((attribute) => `[${attribute}]`)].join(' '))
  const line = `${'  '.repeat(depth + 1)}- ${children.length} options, chosen with \`select @${ref} <name>\`: ${options.join(', ')}`
  const unfolded = children.reduce((length, child) => length + child.line.length + 1, 0)
  return line.length + 1 < unfolded ? { depth: depth + 1, line } : undefined
}

/** Folds the closed selects of a snapshot. Any other text is returned unchanged. */
export function foldSnapshotText(text: string): string {
  const linesOf = (node: SnapshotNode): string[] => [node.line, ...(folded(node) ?? node.children.flatMap(linesOf))]
  const folded = (node: SnapshotNode) => {
    const options = foldedOptions(node)
    return options && [options.line]
  }
  return parseSnapshot(text)?.flatMap(linesOf).join('\n') ?? text
}
